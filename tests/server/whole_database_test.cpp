// What is done with the database as a whole, while operators go on changing it.

#include <filesystem>
#include <thread>

#include "behind_nginx.h"
#include "database/statement.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using quorvex::database::Connection;
using quorvex::database::Statement;

class WholeDatabase : public BehindNginx {
 protected:
  WholeDatabase() {
    logIn();
    writer_ = std::thread([this] { addUsers(); });
  }
  ~WholeDatabase() override {
    ending_ = true;
    writer_.join();
  }

  void logIn() {
    browser_ = std::make_unique<RestClient>();
    browser_->logIn(name, password);
  }

  int ask(const std::string& path, const std::string& body) {
    return browser_->request("POST", "/api/setting/quorvex/" + path, body).code();
  }

  void waitForUsers(int more) {
    const int wanted = answered + more;
    for (int i = 0; i < 3000 && answered < wanted; ++i) std::this_thread::sleep_for(10ms);
    ASSERT_GE(answered, wanted);
  }

  // The users that the writer was told are stored are there, up to this one.
  void expectUsers(const std::string& file, const std::string& key, int last) {
    Connection connection(file, key, true, false);
    ASSERT_TRUE(connection.open());
    EXPECT_EQ((Statement(&connection) << "PRAGMA integrity_check").value<std::string>(), "ok");
    EXPECT_GE((Statement(&connection) << "SELECT COUNT(*) FROM T_USR WHERE NM = 'Ann Onymous'").value<int>(),
              last);
  }

  std::atomic<int> answered{0};

 private:
  // Another operator, who logs in again whenever the server has gone.
  void addUsers() {
    auto other = std::make_unique<RestClient>();
    for (int id = 10; !ending_;) try {
        const std::string user =
            R"({"User": {"name": "Ann Onymous", "user_group_id": {"id": 1}, "user_id": )";
        const int code = other->request("POST", "/api/users", user + std::to_string(id) + "}}").code();
        if (code == 0) ++answered;
        if (code == 0 || code == 202) ++id;
        if (code == 10 || code == 11) {
          other = std::make_unique<RestClient>();
          other->logIn(name, password);
        }
      } catch (const std::exception&) {
        std::this_thread::sleep_for(50ms);  // nginx says that the server is away
      }
  }

  std::unique_ptr<RestClient> browser_;
  std::atomic<bool> ending_{false};
  std::thread writer_;
};

TEST_F(WholeDatabase, IsBackedUpAndPutBack) {
  waitForUsers(20);
  const int before = answered;
  EXPECT_EQ(ask("db_backup", R"({"file_name": "copy.bk"})"), 0);
  expectUsers(server.path("copy.bk"), "", before);
  waitForUsers(1);

  server.stop();
  for (const char* file : {"db/quorvex2.db-wal", "db/quorvex2.db-shm"}) fs::remove(server.path(file));
  fs::rename(server.path("copy.bk"), server.path("db/quorvex2.db"));
  start();
  waitForUsers(1);
}

TEST_F(WholeDatabase, ChangesItsEncryptionAndBack) {
  for (const int on : {1, 0, 1, 0}) {
    waitForUsers(20);
    EXPECT_EQ(ask("db_encrypt", R"({"enable_database_encryption": )" + std::to_string(on) + "}"), 0);
    EXPECT_EQ(server.stop(0), 0) << "it ends by itself";
    const int before = answered;
    const std::string key = "x'" + server.read("database.key").substr(0, 64) + "'";
    expectUsers(server.path("db/quorvex2.db"), on ? key : "", before);
    for (const auto& file : fs::directory_iterator(server.path("db"))) {
      const std::string bytes = server.read("db/" + file.path().filename().string());
      const bool plain = bytes.rfind("SQLite", 0) == 0 && bytes.size() > 100000;
      EXPECT_EQ(bytes.find("Onymous") != std::string::npos, !on && plain) << file.path();
    }
    start();
    logIn();
  }
}

}  // namespace
