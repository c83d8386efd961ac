#include <cstdio>
#include <fstream>
#include <thread>

#include "behind_nginx.h"
#include "support/real_browser.h"

namespace {

using namespace std::chrono_literals;

std::string outputOf(const std::string& command) {
  std::string text;
  FILE* const pipe = popen(command.c_str(), "r");
  for (int c; (c = fgetc(pipe)) != EOF;) text += static_cast<char>(c);
  pclose(pipe);
  return text;
}

class Operator : public BehindNginx {
 protected:
  Operator() { browser.logIn(name, password); }

  // The content and the status.
  static std::string curl(const std::string& file, const std::string& options = "") {
    return outputOf("curl -skf --noproxy '*' -w '%{http_code}' " + options + " https://127.0.0.1/" + file);
  }

  RestClient browser;
};

TEST_F(Operator, ChangesSettingsThatLast) {
  const auto certificate = [] {
    return outputOf(
        "openssl s_client -connect 127.0.0.1:443 </dev/null 2>/dev/null |"
        " openssl x509 -noout -subject");
  };
  const auto setting = [this](const std::string& key) {
    return browser.request("GET", "/api/setting/quorvex").json.get("Quorvex." + key, "");
  };
  const auto set = [this](const std::string& settings) {
    return browser.request("PUT", "/api/setting/quorvex", "{\"Quorvex\": {" + settings + "}}").code();
  };
  EXPECT_EQ(certificate().find("CN = 127.0.0."), std::string::npos);
  // Ports of nginx and of the server itself: the next start would fail. And the address of another board.
  for (const char* port : {"80", "9000", "9002"})
    EXPECT_EQ(set(std::string(R"("server_addr": "192.0.2.1", "server_port": )") + port), 0);
  EXPECT_EQ(setting("server_addr") + setting("server_port"), "51212");

  EXPECT_EQ(set(R"("server_addr": "127.0.0.2", "https": {"use_ssl": 1}, "session_timeout": 600)"), 0);
  // While nginx changes over, its old processes still answer now and then.
  bool shown = false;
  for (const auto end = std::chrono::steady_clock::now() + 30s;
       !shown && std::chrono::steady_clock::now() < end;)
    shown = certificate().find("CN = 127.0.0.2,") != std::string::npos;
  EXPECT_TRUE(shown);

  EXPECT_EQ(server.stop(), 0);
  start();
  browser.logIn(name, password);
  EXPECT_EQ(setting("server_addr") + " " + setting("session_timeout"), "127.0.0.2 600");
  EXPECT_EQ(set(R"("server_addr": "")"), 0) << "though there is no network whose address to certify";
}

TEST_F(Operator, WatchesTheDoorsOverHttps) {
  EXPECT_EQ(
      browser.request("PUT", "/api/setting/quorvex", R"({"Quorvex": {"https": {"use_ssl": 1}}})").code(), 0);
  // The page tells what it has heard by asking for it.
  std::ofstream(server.path("nginx/html/page.html"))
      << "<script> const session = '" << browser.session() << R"(';
    const socket = new WebSocket('wss://' + location.host + '/api/websocket');
    socket.onopen = () => socket.send('QX-SESSION-ID=' + session);
    socket.onmessage = message => fetch('/api/heard/' + JSON.parse(message.data).Response.code,
                                        {headers: {'qx-session-id': session}});
  </script>)";
  const RealBrowser page("https://127.0.0.1/page.html");
  server.waitForLog("GET:/api/heard/0\n");
}

TEST_F(Operator, PutsAndGetsFilesThatStrangersDoNot) {
  const std::string header = "-H 'qx-session-id: " + browser.session() + "' ",
                    upload = "-X PUT -d 'user_id,name' ";
  std::ofstream(server.path("large")) << std::string(20 << 20, 'x');
  std::ofstream(server.path("nginx/html/report/page.svg")) << "<svg/>";
  std::ofstream(server.path("nginx/html/report/page.txt")) << "Ann";

  EXPECT_EQ(curl("download/users.csv", upload), "401");
  EXPECT_EQ(server.read("nginx/html/download/users.csv"), "");
  EXPECT_EQ(curl("download/users.csv", header + upload), "201");
  EXPECT_EQ(server.read("nginx/html/download/users.csv"), "user_id,name");
  EXPECT_EQ(curl("download/large.csv", header + "-T " + server.path("large")), "201");
  EXPECT_EQ(server.read("nginx/html/download/large.csv").size(), 20u << 20);
  EXPECT_EQ(curl("download/users.csv", header), "user_id,name200");
  EXPECT_EQ(curl("download/users.csv"), "user_id,name200");  // a link in the operator's page
  EXPECT_EQ(curl("download/users.csv", "--interface 127.0.0.9"), "401");
  EXPECT_EQ(curl("report/page.svg"), "<svg/>200");
  EXPECT_EQ(curl("report/page.svg", "--interface 127.0.0.9"), "401");
  EXPECT_EQ(curl("report/page.txt", header), "404");
  for (const char* const people : {"api/users", "report/page.svg", "report/page.txt", "download/users.csv"})
    EXPECT_EQ(curl(people, "-o /dev/null -w '%header{cache-control}'"), "no-store") << people;
  EXPECT_EQ(curl("index.html", "-o /dev/null -w '%header{cache-control}'"), "");
  EXPECT_EQ(browser.request("POST", "/api/setting/quorvex/start_update").code(),
            1022);  // no launcher answers

  EXPECT_EQ(browser.request("POST", "/api/logout").code(), 0);
  EXPECT_EQ(curl("download/users.csv", header), "401");
  EXPECT_EQ(curl("download/users.csv", header + upload), "401");
}

TEST_F(Operator, PrintsAList) {
  const auto print = [this] {
    const RestClient::Reply reply = browser.request("POST", "/api/users/report?limit=1");
    EXPECT_EQ(reply.code(), 0);
    return reply.json.get_child("FileCollection");
  };
  EXPECT_EQ(print().get("total", ""), "0") << "there is no engine";

  // It gets a template, the rows, and the beginning of the names of its files.
  std::ofstream(server.path("report/engine")) << "#!/bin/sh\ncp $2 $3_1.svg\necho $3_1.svg\n";
  std::filesystem::permissions(server.path("report/engine"), std::filesystem::perms::owner_all);
  const auto files = print();
  ASSERT_EQ(files.get("total", ""), "1");
  const auto& file = files.get_child("rows").front().second;
  EXPECT_EQ(file.get("type", ""), "image/svg+xml");
  EXPECT_EQ(curl(file.get("uri", "").substr(1)).substr(0, 2), "1,") << "the user id of the only user";
}

}  // namespace
