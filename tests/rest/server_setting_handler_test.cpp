#include "rest/server_setting_handler.h"

#include <filesystem>
#include <fstream>

#include "common/configuration.h"
#include "handler_test.h"

namespace {

using quorvex::Configuration;

class ServerSettings : public HandlerTest<ServerSettingHandler> {
 protected:
  ServerSettings() {
    connection()->execute(
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (10, 1, 'A');"
        "INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID, LSTMOD) VALUES (7, '7', 'Ann', 1, 1);"
        "INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX) VALUES (7, 0)");
  }

  WebRequest set(const std::string& settings) {
    return send("PUT /api/setting/quorvex", "{\"Quorvex\": {" + settings + "}}");
  }

  Configuration& settings = Configuration::instance();
};

TEST_F(ServerSettings, AreShownAndChanged) {
  expect({
      {"GET /api/setting/quorvex", "", R"(0 {"Quorvex":{"session_timeout":"3600",)"},
      {"POST /api/setting/quorvex", "{}", "103"},
      {"PUT /api/setting/quorvex", R"({"session_timeout": 1})", "0"},
      {"PUT /api/setting/quorvex", R"({"Quorvex": {"session_timeout": 60, "fingerprint_format": 3}})", "0"},
      {"PUT /api/setting/quorvex", R"({"Quorvex": {"log_sync_method": 1, "user_sync_method": 2}})",
       "0 122 14a"},
      {"PUT /api/setting/quorvex", R"({"Quorvex": {"log_sync_method": 1, "user_sync_method": 2}})", "0"},
  });
  EXPECT_EQ(settings.sessionTimeout(), 60);
  EXPECT_EQ(settings.fingerprintFormat(), 0);

  std::filesystem::create_directory("system.conf.tmp");  // nothing can be written
  EXPECT_EQ(set(R"("session_timeout": 70)").response.errorCode(), 1000);
  EXPECT_EQ(settings.sessionTimeout(), 60);
}

TEST_F(ServerSettings, TakeAnAddressOnlyWithItsCertificate) {
  EXPECT_EQ(set(R"("https": {"use_ssl": 1}, "server_addr": "127.0.0.2")").response.errorCode(), 1000);
  EXPECT_EQ(settings.serverAddress() + std::to_string(settings.getUseSSL()), "0.0.0.00");

  std::filesystem::create_directories("nginx/conf");
  std::ofstream("nginx/nginx") << "#!/bin/sh\necho >>reloads\n";
  std::filesystem::permissions("nginx/nginx", std::filesystem::perms::owner_all);
  EXPECT_EQ(set(R"("https": {"use_ssl": 1}, "server_addr": "127.0.0.2")").response.errorCode(), 0);
  EXPECT_EQ(settings.getAddrSSL(), "127.0.0.2");
  EXPECT_EQ(set(R"("https": {"use_ssl": 1}, "server_addr": "127.0.0.2")").response.errorCode(), 0);
  EXPECT_EQ(set(R"("https": {"use_ssl": 0})").response.errorCode(), 0);
  EXPECT_EQ(std::filesystem::file_size("reloads"), 2u);
}

TEST_F(ServerSettings, ANewFormatOfFingerprintsEndsTheOldOnes) {
  const auto state = [this] {
    return std::to_string(settings.fingerprintFormat()) + " " + stored("SELECT COUNT(*) FROM T_FNGPTMPL") +
           " " + stored("SELECT FNGPTMPLFM FROM T_DEV");
  };
  const std::string before = state();
  connection()->execute(
      "CREATE TRIGGER broken BEFORE UPDATE ON T_DEV BEGIN SELECT RAISE(ABORT, 'no room'); END");
  WebRequest request = set(R"("fingerprint_format": 2)");
  EXPECT_EQ(request.response.errorCode(), 800);
  EXPECT_EQ(request.task, nullptr);
  EXPECT_EQ(state(), before);

  connection()->execute("DROP TRIGGER broken");
  request = set(R"("fingerprint_format": 2)");
  EXPECT_EQ(request.response.errorCode(), 0);
  EXPECT_EQ(textOf(request.task), R"(149+ {"Quorvex":{"fingerprint_format":"2"},"version":"0"})");
  EXPECT_EQ(state(), "2 0 A");
  EXPECT_EQ(set(R"("fingerprint_format": 2)").task, nullptr);
}

TEST_F(ServerSettings, LeaveTheServersOwnWorkToTheSystemService) {
  std::ofstream("old.bk") << "x";
  const auto backup = [](const std::string& name) { return R"({"file_name": ")" + name + "\"}"; };
  expect({
      {"POST /api/setting/quorvex/db_backup", backup("new"), "0 402"},
      {"POST /api/setting/quorvex/db_backup", backup("old.bk"), "0 402"},
      {"GET /api/setting/quorvex/db_backup", "", "103"},
      {"POST /api/setting/quorvex/db_encrypt", R"({"enable_database_encryption": 1})", "0 409"},
      {"GET /api/setting/quorvex/check_update", "", "0 403"},
      {"POST /api/setting/quorvex/check_update", "", "103"},
      {"POST /api/setting/quorvex/start_update", "", "0 405"},
  });
  for (const char* name : {"", "..", "../old.bk", "nginx/a.bk", "/tmp/a.bk", "site.db", "system.conf",
                           "log.conf", "database.key", "site.db.log.bk", "unfinished_copy"})
    expect({{"POST /api/setting/quorvex/db_backup", backup(name), "30"}});
}

}  // namespace
