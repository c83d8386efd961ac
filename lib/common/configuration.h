#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "common/crypto/keys.h"
#include "common/json_file.h"

namespace quorvex {

// The settings of the process, kept in "system.conf", and the columns of user CSV files, kept in
// "user_csv_option.conf". A getter answers with the setting's default when the file has no sound value; the
// defaults and ranges stand in one table in the source file. A setter answers false and changes nothing when
// the value is out of range, else it rewrites the file.
class Configuration {
 public:
  static Configuration& instance();

  // Once at start. False when one of the files was missing or broken and has been replaced by the defaults.
  bool load();

  int sessionTimeout() const { return get<int>("session_timeout"); }
  int syncAccessGroupTimeout() const { return get<int>("sync_access_group_timeout"); }
  int fingerprintFormat() const { return get<int>("fingerprint_format"); }
  int automaticServerUpgrade() const { return get<int>("automatic_server_upgrade"); }
  int upgradeWhen() const { return get<int>("upgrade_when"); }
  int backupLogTableMonths() const { return get<int>("backup_logtable_months"); }
  int webRequestTimeout() const { return get<int>("web_request_timeout"); }
  int getUseSSL() const { return get<int>("https.use_ssl"); }
  std::string getAddrSSL() const { return get<std::string>("https.ssl_addr"); }
  int keepAliveTimeout() const { return get<int>("keep_alive_timeout"); }
  int logSyncMethod() const { return get<int>("log_sync_method"); }
  bool fetchesEvents() const { return logSyncMethod() == 0; }  // from terminals, by itself
  int restoreConnectionTimeout() const { return get<int>("restore_connection_timeout"); }
  int serverPort() const { return get<int>("server_port"); }
  int userSyncMethod() const { return get<int>("user_sync_method"); }
  bool sendsUsers() const { return userSyncMethod() == 1; }  // to terminals, by itself
  int databaseType() const { return get<int>("database_type"); }
  std::string serverAddress() const;  // "0.0.0.0" when none is set
  std::string databaseConnectionString() const { return get<std::string>("database_con_string"); }
  std::string firmwareDirectory() const { return get<std::string>("firmware_dir"); }
  std::string resourceDirectory() const { return get<std::string>("resource_dir"); }
  bool isPacketEncryptionEnabled() const { return get<bool>("enable_packet_encryption"); }
  bool isHttpEncryptionEnabled() const { return get<bool>("enable_http_encryption"); }
  bool isDatabaseEncryptionEnabled() const { return get<bool>("enable_database_encryption"); }

  // The key that a terminal's link starts with and the salt of PIN digests: the site's own where one is set,
  // else what is built in. They throw std::runtime_error when the setting has not 31 characters.
  crypto::keys::KeyArray terminalKey() const;
  crypto::keys::KeyArray terminalPinKey() const;

  std::string getUserCsvCharSet() const;
  ptree getDefaultUserCsvOption() const;

  bool setSessionTimeout(int seconds) { return set("session_timeout", seconds); }
  bool setWebRequestTimeout(int seconds) { return set("web_request_timeout", seconds); }
  bool setUseSSL(int on) { return set("https.use_ssl", on); }
  bool setAddrSSL(const std::string& address) { return set("https.ssl_addr", address); }
  bool setUserSyncMethod(int method) { return set("user_sync_method", method); }
  bool setServerAddress(const std::string& address) { return set("server_addr", address); }
  bool setDatabaseConnectionString(const std::string& path) { return set("database_con_string", path); }

  // False when the file could not be written: the next start would then open the database the old way.
  bool setEnableDatabaseEncryption(bool on);

  // Takes over what a browser may set and leaves out the rest. Refused values are dropped, and so are an
  // address and a port on which the next start could not listen. False when the file could not be written:
  // everything is then as it was.
  bool parse(const ptree& tree);

  // All settings but the terminals' keys, with the addresses of this board, for the browser.
  ptree config() const;

  // Rows of "ip" and "version" ("v4"), without the loopback.
  static ptree getServerIpList();

  // The flag that ends the process. A signal handler may raise it.
  static void stopServer(bool stop) { stop_ = stop; }
  static bool stopServer() { return stop_; }

 private:
  struct Setting;
  static const Setting settings[];
  static const Setting& find(const char* key);

  // T is int, bool or std::string.
  template <class T>
  T get(const char* key) const;
  template <class T>
  T value(const Setting& setting) const;  // with the lock held
  template <class T>
  bool set(const char* key, const T& wanted);
  template <class T>
  bool put(const Setting& setting, const T& wanted);  // without writing the file
  template <class T>
  bool take(const Setting& setting, const ptree& tree);  // from a browser
  void takeBack(const ptree& before);

  crypto::keys::KeyArray secret(const char* key, const crypto::keys::KeyArray& builtIn) const;
  ptree copy() const;
  bool canListenAt(const std::string& address) const;
  bool canListenOn(const std::string& port) const;
  bool save();
  void setDefault();
  void setDefaultUserCsvOption();

  mutable std::mutex mutex_;  // guards both trees; never held while a file is written
  ptree tree_;
  ptree csvOption_;
  int firstPort_ = 0;   // on which this process itself listens
  std::mutex writing_;  // one writer of "system.conf" at a time, so that the latest settings are written last

  static inline std::atomic<bool> stop_{false};
};

}  // namespace quorvex
