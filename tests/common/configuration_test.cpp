#include "common/configuration.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "common/crypto/crypto.h"
#include "in_scratch_folder.h"

namespace quorvex {

using std::string;
using testing::ElementsAre;
using testing::IsSupersetOf;

using ConfigurationTest = InScratchFolder;

std::vector<string> keysOf(const ptree& tree) {
  std::vector<string> keys;
  for (const auto& [key, child] : tree) keys.push_back(key);
  return keys;
}

TEST_F(ConfigurationTest, AFirstStartWritesBothFiles) {
  EXPECT_FALSE(Configuration().load());

  const ptree settings = readJsonFile("system.conf").get_child("Quorvex");
  EXPECT_THAT(
      keysOf(settings),
      IsSupersetOf({"session_timeout", "restore_connection_timeout", "keep_alive_timeout", "server_port",
                    "database_con_string", "firmware_dir", "resource_dir", "database_type",
                    "user_sync_method", "log_sync_method", "check_duplicate_id_at_devices",
                    "automatic_server_upgrade", "upgrade_when", "fingerprint_format", "https", "http"}));
  EXPECT_EQ(settings.get<string>("database_con_string"), "db/quorvex2.db");
  EXPECT_EQ(settings.get<string>("https.use_ssl"), "0");
  EXPECT_THAT(keysOf(settings.get_child("http")), ElementsAre("port", "root_path"));

  Configuration next;
  EXPECT_TRUE(next.load());
  EXPECT_EQ(next.serverAddress(), "0.0.0.0");
  EXPECT_EQ(next.getUserCsvCharSet(), "EUC-KR");
  const ptree option = next.getDefaultUserCsvOption();
  EXPECT_EQ(option.get<string>("filename"), "user.csv");
  EXPECT_EQ(option.get_child("columns").size(), 7u);
  EXPECT_EQ(option.get_child("columns").back().second.get<string>("json_column_name"), "security_level");
}

TEST_F(ConfigurationTest, ABrokenFileIsKeptAside) {
  write("system.conf", "{\"Quorvex\": {\"server_port\": \"4000\",}}");
  write("user_csv_option.conf", "{");
  Configuration configuration;
  EXPECT_FALSE(configuration.load());
  EXPECT_EQ(configuration.serverPort(), 51212);
  EXPECT_EQ(configuration.getDefaultUserCsvOption().get_child("columns").size(), 7u);
  EXPECT_EQ(read("system.conf.bad"), "{\"Quorvex\": {\"server_port\": \"4000\",}}");
  EXPECT_EQ(read("user_csv_option.conf.bad"), "{");
  EXPECT_TRUE(Configuration().load());

  write("system.conf", "a second slip");
  EXPECT_FALSE(Configuration().load());
  EXPECT_EQ(read("system.conf.bad"), "{\"Quorvex\": {\"server_port\": \"4000\",}}");
  EXPECT_EQ(read("system.conf.bad2"), "a second slip");
}

TEST_F(ConfigurationTest, ABrowserSetsWhatIsInRange) {
  const struct {
    string key, dflt;
    std::vector<string> accepted, refused;
  } settings[] = {
      {"session_timeout", "3600", {"0", "1000000"}, {"-1"}},
      {"fingerprint_format", "0", {"0", "2"}, {"-1", "3"}},
      {"automatic_server_upgrade", "1", {"0", "1"}, {"-1", "2"}},
      {"upgrade_when", "0", {"0"}, {"-1", "1"}},
      {"check_duplicate_id_at_devices", "0", {"0", "1"}, {"-1", "2"}},
      {"https.use_ssl", "0", {"-1", "1000000"}, {}},
      {"log_sync_method", "0", {"0", "1"}, {"-1", "2"}},
      {"user_sync_method", "1", {"0", "2"}, {"-1", "3"}},
      {"server_port", "51212", {}, {"-1", "65536"}},
      {"server_addr", "", {"127.0.0.7"}, {"board", "10.0.0"}},
      {"time_format", "", {"hh:mm"}, {}},
      {"date_format", "", {"yyyy/MM/dd"}, {}},
  };
  Configuration().load();
  for (const auto& [key, dflt, accepted, refused] : settings) {
    SCOPED_TRACE(key);
    const string path = "Quorvex." + key;
    const auto set = [&path = path](const string& value) {
      ptree wanted;
      wanted.put(path, value);
      Configuration configuration;
      configuration.load();
      EXPECT_TRUE(configuration.parse(wanted));
    };
    const auto stored = [&path = path] { return readJsonFile("system.conf").get(path, ""); };
    EXPECT_EQ(stored(), dflt);
    for (const string& value : accepted) {
      set(value);
      EXPECT_EQ(stored(), value);
    }
    for (const string& value : refused) {
      set(value);
      EXPECT_EQ(stored(), accepted.empty() ? dflt : accepted.back());
    }
  }
}

TEST_F(ConfigurationTest, WhatTheFileLacksHasItsDefault) {
  const Configuration configuration;
  EXPECT_EQ(configuration.syncAccessGroupTimeout(), 300);
  EXPECT_EQ(configuration.backupLogTableMonths(), 2);
  EXPECT_EQ(configuration.webRequestTimeout(), 60);
  EXPECT_EQ(configuration.serverAddress(), "0.0.0.0");
  EXPECT_TRUE(configuration.isPacketEncryptionEnabled());
  EXPECT_TRUE(configuration.isHttpEncryptionEnabled());
  EXPECT_FALSE(configuration.isDatabaseEncryptionEnabled());
}

TEST_F(ConfigurationTest, ValuesInTheFileThatMakeNoSenseReadAsDefaults) {
  write("system.conf", R"({"Quorvex": {"session_timeout": "abc", "keep_alive_timeout": " 30 ",
                           "fingerprint_format": "7", "enable_http_encryption": "no",
                           "enable_packet_encryption": "0"}})");
  Configuration configuration;
  configuration.load();
  EXPECT_EQ(configuration.sessionTimeout(), 3600);
  EXPECT_EQ(configuration.keepAliveTimeout(), 30);
  EXPECT_TRUE(configuration.isHttpEncryptionEnabled());
  EXPECT_FALSE(configuration.isPacketEncryptionEnabled());
}

TEST_F(ConfigurationTest, ABrowserSetsOnlyWhatItMay) {
  Configuration configuration;
  configuration.load();
  configuration.parse(parseJson(R"({"Quorvex": {
      "session_timeout": 600, "server_port": "70000", "user_sync_method": "x", "server_addr": "127.0.0.7",
      "date_format": "yyyy", "https": {"use_ssl": "1"}, "database_con_string": "/etc/passwd",
      "terminal_key": "1234567890123456789012345678901", "enable_http_encryption": "false", "new": "1"}})"));
  Configuration next;
  next.load();
  EXPECT_EQ(next.sessionTimeout(), 600);
  EXPECT_EQ(next.serverPort(), 51212);
  EXPECT_EQ(next.userSyncMethod(), 1);
  EXPECT_EQ(next.serverAddress(), "127.0.0.7");
  EXPECT_EQ(next.config().get("Quorvex.date_format", ""), "yyyy");
  EXPECT_EQ(next.getUseSSL(), 1);
  EXPECT_EQ(next.databaseConnectionString(), "db/quorvex2.db");
  EXPECT_EQ(next.terminalKey(), Crypto::DEFAULT_COMMUNICATION_ENC_KEY);
  EXPECT_TRUE(next.isHttpEncryptionEnabled());
  EXPECT_FALSE(next.config().get_child_optional("Quorvex.new"));
}

TEST_F(ConfigurationTest, ABrowserSetsNoAddressAndPortThatKeepTheNextStartFromListening) {
  const int other = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(other, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(other, 1), 0);
  getsockname(other, reinterpret_cast<sockaddr*>(&address), &size);
  const string taken = std::to_string(ntohs(address.sin_port));

  Configuration configuration;
  configuration.load();
  const auto set = [&](const string& key, const string& value) {
    EXPECT_TRUE(configuration.parse(parseJson(R"({"Quorvex": {")" + key + R"(": ")" + value + R"("}})")));
    return configuration.config().get("Quorvex." + key, "");
  };
  EXPECT_EQ(set("server_port", taken), "51212");
  EXPECT_EQ(set("server_port", "0"), "51212");
  EXPECT_EQ(set("server_addr", "192.0.2.1"), "");  // of another board
  EXPECT_EQ(set("server_addr", "127.0.0.1"), "127.0.0.1");
  EXPECT_EQ(set("server_addr", "0.0.0.0"), "0.0.0.0");
  EXPECT_EQ(set("server_addr", ""), "");

  // This process listens on the port of its start, which can therefore be set again.
  write("system.conf", R"({"Quorvex": {"server_port": ")" + taken + R"("}})");
  configuration.load();
  EXPECT_EQ(set("server_port", "4000"), "4000");
  EXPECT_EQ(set("server_port", taken), taken);
  close(other);
}

TEST_F(ConfigurationTest, TheKeysOfTerminalsStayOnTheBoard) {
  const string key = "abcdefghijklmnopqrstuvwxyz01234", pinKey = "43210zyxwvutsrqponmlkjihgfedcba";
  write("system.conf", "{\"Quorvex\": {\"terminal_key\": \"" + key + "\", \"terminal_pin_key\": \"" + pinKey +
                           "\", \"server_port\": \"4000\"}}");
  const auto ownersOnly = std::filesystem::perms::owner_read | std::filesystem::perms::owner_write;
  std::filesystem::permissions("system.conf", ownersOnly);
  Configuration configuration;
  configuration.load();
  EXPECT_EQ(configuration.terminalKey(), crypto::keys::toKey(key));
  EXPECT_EQ(configuration.terminalPinKey(), crypto::keys::toKey(pinKey));
  EXPECT_EQ(Configuration().terminalPinKey(), Crypto::PIN_HASH_KEY);

  const ptree addresses = Configuration::getServerIpList();
  for (const auto& [key, row] : addresses) {
    EXPECT_EQ(row.get<string>("version"), "v4");
    EXPECT_THAT(row.get<string>("ip"), testing::Not(testing::StartsWith("127.")));
  }
  EXPECT_EQ(configuration.config().get_child("Quorvex.server_ip_list", ptree()), addresses);
  const string shown = writeJson(configuration.config());
  EXPECT_THAT(shown, testing::HasSubstr("4000"));
  EXPECT_THAT(shown, testing::Not(testing::ContainsRegex(key + "|" + pinKey + "|terminal_")));

  configuration.setSessionTimeout(60);  // the file keeps the keys, what it holds besides, and its permissions
  Configuration next;
  next.load();
  EXPECT_EQ(next.terminalKey(), crypto::keys::toKey(key));
  EXPECT_THAT(read("system.conf"), testing::Not(testing::HasSubstr("server_ip_list")));
  EXPECT_EQ(std::filesystem::status("system.conf").permissions(), ownersOnly);

  write("system.conf", R"({"Quorvex": {"terminal_key": "short"}})");
  next.load();
  EXPECT_THROW(next.terminalKey(), std::runtime_error);
}

TEST_F(ConfigurationTest, ASettingThatCannotBeWrittenHoldsUntilTheEnd) {
  Configuration configuration;
  configuration.load();
  std::filesystem::create_directory("system.conf.tmp");
  EXPECT_TRUE(configuration.setSessionTimeout(60));
  EXPECT_EQ(configuration.sessionTimeout(), 60);
  EXPECT_FALSE(configuration.setEnableDatabaseEncryption(true));
  // A browser is told instead, and everything is as before.
  EXPECT_FALSE(configuration.parse(
      parseJson(R"({"Quorvex": {"session_timeout": 5, "fingerprint_format": 2, "date_format": "yyyy"}})")));
  EXPECT_EQ(configuration.sessionTimeout(), 60);
  EXPECT_EQ(configuration.config().get("Quorvex.date_format", ""), "");
  Configuration next;
  next.load();
  EXPECT_EQ(next.sessionTimeout(), 3600);
}

// A process that saves all the time is killed at any moment: the file is whole and as new as the last setter
// that returned.
TEST_F(ConfigurationTest, AKilledProcessLeavesAWholeFile) {
  Configuration().load();
  int last = 0;
  for (int round = 0; round < 60; ++round) {
    int done[2];
    ASSERT_EQ(pipe(done), 0);
    const pid_t child = fork();
    if (child == 0) {
      Configuration configuration;
      configuration.load();
      for (int i = last + 1;; ++i) {
        configuration.setSessionTimeout(i);
        if (::write(done[1], &i, sizeof i) != sizeof i) _exit(1);
      }
    }
    close(done[1]);
    EXPECT_EQ(::read(done[0], &last, sizeof last), static_cast<ssize_t>(sizeof last));
    usleep(round * 37);  // another moment each time
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    while (::read(done[0], &last, sizeof last) == sizeof last) continue;
    close(done[0]);

    Configuration next;
    ASSERT_TRUE(next.load()) << "round " << round;
    EXPECT_GE(next.sessionTimeout(), last);
    EXPECT_LE(next.sessionTimeout(), last + 1);
    EXPECT_EQ(next.firmwareDirectory(), "firmware");
    last = next.sessionTimeout();
  }
}

}  // namespace quorvex
