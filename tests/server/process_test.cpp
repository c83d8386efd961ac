#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "common/json_file.h"
#include "database/connection.h"
#include "database/schema_maintainer.h"
#include "support/browser.h"
#include "support/running_server.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using boost::asio::ip::tcp;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

void useDatabase(const RunningServer& server, const std::string& path, bool encrypted = false) {
  quorvex::ptree settings;
  settings.put("Quorvex.database_con_string", path);
  settings.put("Quorvex.enable_database_encryption", encrypted);
  quorvex::writeJsonFile(server.path("system.conf"), settings);
}

// False when the key is not the database's.
bool isReady(const std::string& database, const std::string& key = "") {
  quorvex::database::Connection connection(database, key, true, false);
  return connection.open() && !quorvex::database::SchemaMaintainer(&connection).isOutOfDate();
}

TEST(Process, RunsInItsOwnFolderAndMakesWhatItLacks) {
  RunningServer server;
  for (const char* file : {"system.conf", "log.conf"}) fs::remove(server.path(file));
  fs::create_directory(server.path("elsewhere"));
  server.start(server.path("elsewhere"), "../quorvex");
  server.waitForLog("start quorvex server");
  EXPECT_EQ(server.stop(), 0);

  for (const char* file : {"system.conf", "log.conf", "user_csv_option.conf"})
    EXPECT_NO_THROW(quorvex::readJsonFile(server.path(file)));
  EXPECT_TRUE(isReady(server.path("db/quorvex2.db")));
  EXPECT_TRUE(fs::is_empty(server.path("elsewhere")));
  EXPECT_EQ(server.told(), "");
  EXPECT_THAT(
      server.log(),
      ContainsRegex("(^|\n)[0-9][0-9]/[0-9][0-9]/[0-9][0-9] [0-9][0-9]:[0-9][0-9]:[0-9][0-9]\\.[0-9]+ "
                    "I <SYS> start quorvex server\n"));
  EXPECT_THAT(server.log(), HasSubstr("I <SYS> stop quorvex server\n"));
}

TEST(Process, StartsOnAFullDisk) {
  RunningServer server;
  const std::string disk = server.path("db");
  fs::create_directory(disk);
  ASSERT_EQ(mount("none", disk.c_str(), "tmpfs", 0, "size=60m"), 0);
  for (const char* file : {"before", "after"}) {
    server.start();
    EXPECT_NO_THROW(server.waitForLog("fastcgi service is started")) << file;
    server.stop();
    std::ofstream ballast(disk + "/" + file);
    while (ballast << 'x' << std::string(4095, 'x') << std::flush) continue;
  }
  umount(disk.c_str());
}

TEST(Process, TellsTheLauncherThatItCannotStart) {
  RunningServer server;
  const auto cannotStart = [&server](const std::string& reason) {
    server.start();
    server.waitForLog("failed to start server: " + reason);
    EXPECT_EQ(server.stop(SIGINT), 0);
    EXPECT_EQ(server.told(), "res_set_quorvex_error\n");
  };
  useDatabase(server, "system.conf/quorvex2.db");
  cannotStart("");
  useDatabase(server, "db/quorvex2.db");
  const std::map<int, std::string> reasons{{9000, "failed to open fastcgi socket on port 9000: "},
                                           {9002, "failed to listen on port 9002: "},
                                           {51212, "failed to listen on port 51212 of 0.0.0.0: "}};
  for (const auto& [port, reason] : reasons) {
    boost::asio::io_context context;
    const tcp::acceptor taken(context, tcp::endpoint(tcp::v4(), port));
    cannotStart(reason);
  }
}

// A browser must get in to set the address right.
TEST(Process, StartsThoughItsAddressIsAnothers) {
  for (const std::string address : {"192.0.2.1", "2001:db8::1"}) {
    RunningServer server;
    quorvex::ptree settings;
    settings.put("Quorvex.server_addr", address);
    quorvex::writeJsonFile(server.path("system.conf"), settings);
    server.start();
    server.waitForLog("fastcgi service is started");
    EXPECT_THAT(server.log(), ContainsRegex("E <NET> .*" + address));
    ASSERT_EQ(std::system(("ip address add " + address + " dev lo").c_str()), 0);
    boost::asio::io_context context;
    EXPECT_NO_THROW(tcp::socket(context).connect({boost::asio::ip::make_address(address), 51212})) << address;
    // The next test has the same network.
    EXPECT_EQ(std::system(("ip address flush dev lo to " + address).c_str()), 0);
  }
}

TEST(Process, WaitsForTheEndOfAnotherInItsFolder) {
  RunningServer server;
  const int other = open(server.path("").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  ASSERT_EQ(flock(other, LOCK_EX), 0);
  for (const bool ends : {false, true}) {
    server.start();
    server.waitForLog("waits for the end of another server");
    EXPECT_THAT(server.log(), Not(HasSubstr("start quorvex server")));
    if (ends) {
      close(other);
      server.waitForLog("start quorvex server");
    }
    EXPECT_EQ(server.stop(), 0);
  }
}

TEST(Process, KeepsBrokenSettingsAside) {
  RunningServer server;
  server.start();
  server.waitForLog("fastcgi service is started");
  EXPECT_EQ(server.stop(), 0);
  const auto login = server.firstLogin();

  const std::string broken = "{\"Quorvex\": {\n\"server_port\": \"50000\"";
  std::ofstream(server.path("system.conf")) << broken;
  server.start();
  server.waitForLog("start quorvex server");
  EXPECT_EQ(server.stop(), 0);
  EXPECT_EQ(server.read("system.conf.bad"), broken);
  EXPECT_THAT(server.log(), ContainsRegex("E <DBG> failed to load configuration: .*\\(2\\): expected"));
  EXPECT_THAT(server.log(), HasSubstr("system.conf.bad"));
  EXPECT_THAT(server.log(), Not(HasSubstr("database file does not exist"))) << "the site keeps its own";
  EXPECT_EQ(server.firstLogin(), login);
  EXPECT_EQ(quorvex::readJsonFile(server.path("system.conf")).get<int>("Quorvex.server_port"), 51212);
}

TEST(Process, EnciphersTheDatabaseUnderAKeyOfItsOwn) {
  RunningServer server;
  useDatabase(server, "db/quorvex2.db", true);
  for (int run = 0; run < 2; ++run) {  // the second one finds the key
    server.start();
    server.waitForLog("start quorvex server");
    EXPECT_EQ(server.stop(), 0);
    EXPECT_EQ(server.told(), "");
  }
  EXPECT_THAT(server.read("database.key"), ContainsRegex("^[0-9a-f]+\n$"));
  EXPECT_EQ(fs::status(server.path("database.key")).permissions(),
            fs::perms::owner_read | fs::perms::owner_write);
  const std::string digits = server.read("database.key").substr(0, 64);
  EXPECT_TRUE(isReady(server.path("db/quorvex2.db"), "x'" + digits + "'"));
  EXPECT_FALSE(isReady(server.path("db/quorvex2.db")));

  fs::remove(server.path("database.key"));
  server.start();
  server.waitForLog("database.key of db/quorvex2.db is missing");
  EXPECT_EQ(server.stop(), 0);
  EXPECT_FALSE(fs::exists(server.path("database.key"))) << "the place of the lost one stays free";

  std::ofstream(server.path("db/quorvex2.db")) << "SQLite format 3";
  server.start();
  server.waitForLog("db/quorvex2.db is not encrypted");
  EXPECT_EQ(server.stop(), 0);
}

TEST(Site, ServesItsPages) {
  for (const char* const certificate :
       {": >quorvex_cert.crt",  // as a power cut may leave it
                                // One to which Chromium doesn't speak.
        "openssl req -x509 -newkey rsa:2048 -nodes -subj /C=KR/CN=10.1.2.3/O=old -addext "
        "keyUsage=critical,keyCertSign,cRLSign "
        "-keyout quorvex_cert.key -out quorvex_cert.crt 2>/dev/null"}) {
    RunningServer server;
    const std::string folder = "cd '" + server.path("nginx/conf") + "' && ";
    ASSERT_EQ(std::system((folder + certificate).c_str()), 0);
    server.startNginx();
    for (const char* const url : {"http://localhost/", "https://localhost/"}) {
      const std::string command = "curl --silent --insecure --output /dev/null --write-out '%{http_code}' " +
                                  std::string(url) + " >'" + server.path("answer") + "'";
      EXPECT_EQ(std::system(command.c_str()), 0);
      EXPECT_EQ(server.read("answer"), "200") << url;
    }
    const std::string verify =
        "openssl verify -purpose sslserver -CAfile quorvex_cert.crt quorvex_cert.crt >/dev/null";
    EXPECT_EQ(std::system((folder + verify).c_str()), 0) << certificate;
    const std::string names =
        "openssl x509 -in quorvex_cert.crt -noout -ext subjectAltName | grep -q 10.1.2.3";
    EXPECT_EQ(std::system((folder + names).c_str()) == 0, certificate[0] == 'o') << "the address stays";
  }
}

// Doors and sirens need no nginx, but browsers do.
TEST(Site, StartsNginxWheneverItCanAndEndsIt) {
  RunningServer server;
  const std::string ports = server.path("nginx/conf/nginx_http.conf");
  std::ofstream(ports) << "listen;";
  server.start(server.path(""), "./launcher");
  server.waitForLog("fastcgi service is started");
  std::ofstream(ports) << "listen 80;";
  const auto [name, password] = server.firstLogin();
  pid_t master = 0;
  const auto waitForAnother = [&] {
    const pid_t last = master;
    const auto deadline = std::chrono::steady_clock::now() + 30s;
    while ((master == 0 || master == last) && std::chrono::steady_clock::now() < deadline) {
      std::this_thread::sleep_for(10ms);
      master = std::atoi(server.read("nginx/logs/nginx.pid").c_str());
    }
    return master != last;
  };
  for (const bool killed : {false, true}) {
    if (killed) kill(master, SIGKILL);  // its workers live on
    ASSERT_TRUE(waitForAnother());
    RestClient browser;
    EXPECT_EQ(browser.logIn(name, password).code(), 0);
    EXPECT_EQ(browser.request("POST", "/api/setting/quorvex/start_update").code(), 1021) << "there is none";
  }
  EXPECT_FALSE(fs::exists(server.path("nginx/logs/error.log"))) << "it grows while another has the port";
  EXPECT_EQ(server.stop(), 0);
  EXPECT_NE(kill(-master, 0), 0) << "nginx has gone, too";

  std::filesystem::remove(server.path("quorvex"));
  server.start(server.path(""), "./launcher");
  ASSERT_TRUE(waitForAnother());
  EXPECT_EQ(server.stop(), 0) << "though no server lives";
  EXPECT_NE(kill(-master, 0), 0) << "nginx has gone, too";
}

}  // namespace
