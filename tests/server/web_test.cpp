#include <future>

#include "behind_nginx.h"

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

}  // namespace
