#include <unistd.h>

#include <boost/asio/ip/tcp.hpp>
#include <cerrno>
#include <filesystem>
#include <future>

#include "behind_nginx.h"
#include "common/file.h"
#include "database/connection.h"
#include "support/fastcgi_client.h"

namespace {

TEST_F(BehindNginx, LetsTheOperatorInAndOut) {
  for (const auto protocol : {RestClient::Https, RestClient::Http}) {
    RestClient browser(protocol);
    RestClient::Reply reply = browser.request("GET", "/api/users");
    EXPECT_EQ(reply.status, 401);
    EXPECT_EQ(reply.code(), 10);
    reply = browser.logIn(name, "wrong");
    EXPECT_EQ(reply.status, 400);
    EXPECT_EQ(reply.code(), 101);

    reply = browser.logIn(name, password);
    EXPECT_EQ(reply.status, 200);
    EXPECT_EQ(reply.json.get("User.login_id", ""), name);
    EXPECT_EQ(browser.request("GET", "/api/pending_request/1").code(), 1024);
    EXPECT_EQ(browser.request("POST", "/api/no/such/resource", "{}").code(), 103);
    EXPECT_EQ(browser.request("POST", "/api/logout").code(), 0);
    EXPECT_EQ(browser.request("GET", "/api/pending_request/1").code(), 10);
    EXPECT_EQ(server.log().find(browser.session()), std::string::npos);
  }
  EXPECT_EQ(server.log().find(password), std::string::npos);
  server.waitForLog("POST:/api/login is refused with 101: ");
  server.waitForLog("a log-in from 127.0.0.1 is refused");
}

TEST(Nginx, StartsWithADamagedCertificate) {
  RunningServer server;
  const std::string damaged(1000, '\0');
  for (const char* file : {"nginx/conf/quorvex_cert.key", "nginx/conf/quorvex_cert.crt"})
    quorvex::writeFile(server.path(file), damaged);
  EXPECT_NO_THROW(server.startNginx());
  EXPECT_EQ(server.read("nginx/conf/quorvex_cert.key.bad"), damaged);
}

TEST_F(BehindNginx, StoresLargeBodiesForOperatorsAlone) {
  const std::string large(1000000, 'x');
  boost::asio::ip::tcp::iostream stranger("127.0.0.1", "80");
  stranger.expires_after(std::chrono::seconds(30));
  stranger << "POST /api/users HTTP/1.1\r\nHost: site\r\nContent-Length: 9000000\r\n\r\n"
           << large << std::flush;
  std::string status;
  std::getline(stranger, status);
  EXPECT_EQ(status, "HTTP/1.1 401 Unauthorized\r") << "the rest never comes";
  EXPECT_TRUE(std::filesystem::is_empty(server.path("nginx/temp/client_body")));

  RestClient browser;
  browser.logIn(name, password);
  const RestClient::Reply reply =
      browser.request("POST", "/api/users", R"({"User": {"user_id": "7", "name": ")" + large + R"("}})");
  EXPECT_EQ(reply.code(), 131074) << "the server has read the name, which is too long";
}

TEST_F(BehindNginx, StopsWhileABrowserWaitsForTerminals) {
  using namespace std::chrono_literals;
  RestClient browser;
  browser.logIn(name, password);
  auto waiting = std::async(std::launch::async, [&] {
    return browser.request("POST", "/api/devices/udp_search", R"({"UdpSearchOption": {"timeout": "50"}})")
        .code();
  });
  server.waitForLog("udp_search");
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(server.stop(), 0);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
  EXPECT_EQ(waiting.get(), 4);
}

TEST_F(BehindNginx, StartsAgainOnItsOldConnections) {
  RestClient browser;
  browser.logIn(name, password);
  WebSocketClient socket;
  EXPECT_EQ(socket.bind(browser.session()), 0);
  EXPECT_EQ(server.stop(), 0);
  start();
  EXPECT_EQ(browser.request("GET", "/api/pending_request/1").code(), 10);
  EXPECT_EQ(RestClient().logIn(name, password).code(), 0);
  EXPECT_EQ(server.told(), "");
}

// Or nginx would end the list in order where it is cut.
TEST_F(BehindNginx, BreaksTheConnectionWhenItIsKilledInTheMiddleOfAList) {
  quorvex::database::Connection site(server.path("db/quorvex2.db"), "");
  ASSERT_TRUE(site.open());
  site.execute(
      "WITH N (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM N WHERE I < 20000)"
      "INSERT INTO T_USR (USRID, NM, USRGRUID) SELECT 1000 + I, 'Ann', 1 FROM N");
  RestClient browser;
  browser.logIn(name, password);
  const int front = fastcgi::ask({{"REQUEST_METHOD", "GET"},
                                  {"DOCUMENT_URI", "/api/users"},
                                  {"HTTPS", "on"},
                                  {"HTTP_QX_SESSION_ID", browser.session()}});
  char bytes[65536];
  ssize_t size = read(front, bytes, sizeof bytes);
  EXPECT_GT(size, 0);
  EXPECT_EQ(server.stop(SIGKILL), -SIGKILL);
  while (size > 0) size = read(front, bytes, sizeof bytes);
  EXPECT_TRUE(size < 0 && errno == ECONNRESET);
  close(front);
}

}  // namespace
