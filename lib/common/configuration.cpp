#include "common/configuration.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <optional>
#include <type_traits>

#include "common/crypto/crypto.h"
#include "common/file.h"
#include "common/logger.h"

namespace quorvex {
namespace {

constexpr char settingsFile[] = "system.conf";
constexpr char csvFile[] = "user_csv_option.conf";

struct Range {
  int lowest, highest;
};
constexpr Range fromZero{0, INT_MAX};
constexpr Range zeroOrOne{0, 1};

enum Where { nowhere, browser = 1, fresh = 2, both = browser | fresh };

std::string path(const char* key) {
  return std::string("Quorvex.") + key;
}

bool isAddress(const std::string& text) {
  in6_addr address;
  return inet_pton(AF_INET, text.c_str(), &address) == 1 || inet_pton(AF_INET6, text.c_str(), &address) == 1;
}

// An empty address stands for all.
bool canBind(const std::string& address, const std::string& port) {
  addrinfo hints{}, *found = nullptr;
  hints.ai_flags = AI_PASSIVE | AI_NUMERICHOST | AI_NUMERICSERV;
  hints.ai_family = address.empty() ? AF_INET : AF_UNSPEC;
  hints.ai_socktype = SOCK_STREAM;
  if (getaddrinfo(address.empty() ? nullptr : address.c_str(), port.c_str(), &hints, &found) != 0)
    return false;
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> target(found, freeaddrinfo);
  const int socket = ::socket(target->ai_family, target->ai_socktype | SOCK_CLOEXEC, 0);
  const int on = 1;  // links that have ended keep a port for a minute
  const bool bound = setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
                     bind(socket, target->ai_addr, target->ai_addrlen) == 0;
  if (socket >= 0) close(socket);
  return bound;
}

// A file that is there but cannot be read is kept under another name, because the defaults take its place.
bool read(const std::string& file, ptree& tree, const char* failure) {
  if (!std::filesystem::exists(file)) {  // as in a new site
    log(Info, "DBG") << file << " is made with the defaults";
    return false;
  }
  try {
    tree = readJsonFile(file);
    return true;
  } catch (const std::exception& e) {
    log(Error, "DBG") << failure << e.what();  // with the line in round brackets
  }
  const std::string kept = freePath(file + ".bad");
  if (std::rename(file.c_str(), kept.c_str()) == 0)
    log(Error, "DBG") << "the defaults take the place of " << file << ", which is now " << kept;
  else
    log(Error, "DBG") << "failed to keep the broken " << file << ": " << std::strerror(errno);
  return false;
}

}  // namespace

struct Configuration::Setting {
  const char* key;
  const char* dflt;
  Where where;                      // whether a browser may set it and whether it stands in a fresh file
  std::optional<Range> range = {};  // of a whole number that is set here
  bool (Configuration::*works)(const std::string& value) const = nullptr;  // asked before a browser sets it
};

const Configuration::Setting Configuration::settings[] = {
    {"session_timeout", "3600", both, fromZero},
    {"restore_connection_timeout", "60", fresh},
    {"keep_alive_timeout", "60", fresh},
    {"server_port", "51212", both, Range{0, 65535}, &Configuration::canListenOn},
    {"database_con_string", "db/quorvex2.db", fresh},
    {"firmware_dir", "firmware", fresh},
    {"resource_dir", "resource", fresh},
    {"database_type", "10001", fresh},
    {"user_sync_method", "1", both, Range{0, 2}},  // sent: 0 when asked, 1 when changed, 2 when imported
    {"log_sync_method", "0", both, zeroOrOne},     // fetched: 0 as events happen, 1 when asked
    {"check_duplicate_id_at_devices", "0", both, zeroOrOne},
    {"automatic_server_upgrade", "1", both, zeroOrOne},
    {"upgrade_when", "0", both, Range{0, 0}},
    {"fingerprint_format", "0", both, Range{0, 2}},
    {"https.use_ssl", "0", both, Range{INT_MIN, INT_MAX}},
    {"http.port", "80", fresh},
    {"http.root_path", "html", fresh},
    {"date_format", "", browser},
    {"time_format", "", browser},
    {"server_addr", "", browser, {}, &Configuration::canListenAt},
    {"sync_access_group_timeout", "300", nowhere},
    {"backup_logtable_months", "2", nowhere},
    {"web_request_timeout", "60", nowhere, fromZero},
    {"https.ssl_addr", "", nowhere},
    {"enable_packet_encryption", "true", nowhere},
    {"enable_http_encryption", "true", nowhere},
    {"enable_database_encryption", "false", nowhere},
    {"terminal_key", "", nowhere},
    {"terminal_pin_key", "", nowhere},
};

const Configuration::Setting& Configuration::find(const char* key) {
  const auto found = std::find_if(std::begin(settings), std::end(settings),
                                  [key](const Setting& setting) { return !std::strcmp(setting.key, key); });
  if (found == std::end(settings)) throw std::logic_error(std::string("no setting ") + key);
  return *found;
}

template <class T>
T Configuration::value(const Setting& setting) const {
  if (const auto stored = tree_.get_optional<T>(path(setting.key))) return *stored;
  return ptree(setting.dflt).get_value<T>();
}

template <class T>
T Configuration::get(const char* key) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return value<T>(find(key));
}

template int Configuration::get(const char*) const;
template bool Configuration::get(const char*) const;
template std::string Configuration::get(const char*) const;

template <class T>
bool Configuration::put(const Setting& setting, const T& wanted) {
  if constexpr (std::is_same_v<T, int>) {
    if (wanted < setting.range->lowest || wanted > setting.range->highest) return false;
  } else if constexpr (std::is_same_v<T, std::string>) {
    // The terminals' listener binds to it: a host name would keep the server from starting.
    if (!std::strcmp(setting.key, "server_addr") && !wanted.empty() && !isAddress(wanted)) return false;
  }
  const std::lock_guard<std::mutex> lock(mutex_);
  tree_.put(path(setting.key), wanted);
  return true;
}

template <class T>
bool Configuration::set(const char* key, const T& wanted) {
  if (!put(find(key), wanted)) return false;
  save();
  return true;
}

template bool Configuration::set(const char*, const int&);
template bool Configuration::set(const char*, const std::string&);

Configuration& Configuration::instance() {
  static Configuration* const configuration = new Configuration;  // threads may ask until the very end
  return *configuration;
}

bool Configuration::load() {
  ptree settings, csvOption;
  const bool found = read(settingsFile, settings, "failed to load configuration: ");
  const bool csvFound = read(csvFile, csvOption, "failed to load user csv option: ");
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    tree_ = settings;
    csvOption_ = csvOption;
  }
  if (!found) setDefault();
  if (!csvFound) setDefaultUserCsvOption();
  firstPort_ = serverPort();
  return found && csvFound;
}

void Configuration::setDefault() {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    for (const Setting& setting : settings)
      if (setting.where & fresh) tree_.put(path(setting.key), setting.dflt);
  }
  save();
}

void Configuration::setDefaultUserCsvOption() {
  ptree option, columns;
  for (const char* name :
       {"user_id", "name", "phone", "email", "start_datetime", "expiry_datetime", "security_level"}) {
    ptree column;
    column.put("json_column_name", name);
    column.put("csv_column_name", name);
    columns.push_back({"", column});
  }
  option.put("filename", "user.csv");
  option.put("charset", "EUC-KR");
  option.put_child("columns", columns);
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    csvOption_ = option;
  }
  try {
    writeJsonFile(csvFile, option);
  } catch (const std::exception& e) {
    log(Warning, "DBG") << "failed to save user csv option: " << e.what();
  }
}

bool Configuration::save() {
  const std::lock_guard<std::mutex> writing(writing_);
  try {
    writeJsonFile(settingsFile, copy());
    return true;
  } catch (const std::exception& e) {
    log(Warning, "DBG") << "failed to save configuration: " << e.what();
    return false;
  }
}

ptree Configuration::copy() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return tree_;
}

std::string Configuration::serverAddress() const {
  const std::string address = get<std::string>("server_addr");
  return address.empty() ? "0.0.0.0" : address;
}

crypto::keys::KeyArray Configuration::secret(const char* key, const crypto::keys::KeyArray& builtIn) const {
  const std::string text = get<std::string>(key);
  if (text.empty()) return builtIn;
  if (text.size() != 31) throw std::runtime_error(path(key) + " must have 31 characters");
  return crypto::keys::toKey(text);
}

crypto::keys::KeyArray Configuration::terminalKey() const {
  return secret("terminal_key", Crypto::DEFAULT_COMMUNICATION_ENC_KEY);
}

crypto::keys::KeyArray Configuration::terminalPinKey() const {
  return secret("terminal_pin_key", Crypto::PIN_HASH_KEY);
}

std::string Configuration::getUserCsvCharSet() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return csvOption_.get("charset", "EUC-KR");
}

ptree Configuration::getDefaultUserCsvOption() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return csvOption_;
}

bool Configuration::setEnableDatabaseEncryption(bool on) {
  if (on == isDatabaseEncryptionEnabled()) return true;
  put(find("enable_database_encryption"), on);
  return save();
}

// At another board's address no terminal would get in.
bool Configuration::canListenAt(const std::string& address) const {
  return canBind(address, "0");
}

// With a port that is taken the next start would fail, and REST with it, so that nobody could take it back.
// Port 0 would be another one after each start, where no terminal finds the server.
bool Configuration::canListenOn(const std::string& port) const {
  return port == std::to_string(firstPort_) || (port != "0" && canBind("", port));
}

template <class T>
bool Configuration::take(const Setting& setting, const ptree& tree) {
  const auto wanted = tree.get_optional<T>(path(setting.key));
  if (!wanted) return false;
  ptree text;
  text.put_value(*wanted);
  if (setting.works && !(this->*setting.works)(text.data())) {
    log(Warning, "SYS") << "the server could not listen with the new " << setting.key;
    return false;
  }
  return put(setting, *wanted);
}

bool Configuration::parse(const ptree& tree) {
  const ptree before = copy();
  bool changed = false;
  for (const Setting& setting : settings)
    if (setting.where & browser)
      changed |= setting.range ? take<int>(setting, tree) : take<std::string>(setting, tree);
  if (!changed || save()) return true;
  takeBack(before);
  return false;
}

void Configuration::takeBack(const ptree& before) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (const Setting& setting : settings) {
    if (!(setting.where & browser)) continue;
    tree_.put(path(setting.key), before.get(path(setting.key), setting.dflt));
  }
}

ptree Configuration::config() const {
  const ptree addresses = getServerIpList();
  ptree tree = copy();
  if (const auto shown = tree.get_child_optional("Quorvex"))
    for (const char* secret : {"terminal_key", "terminal_pin_key"}) shown->erase(secret);
  if (!addresses.empty()) tree.put_child("Quorvex.server_ip_list", addresses);
  return tree;
}

ptree Configuration::getServerIpList() {
  ptree list;
  ifaddrs* found = nullptr;
  if (getifaddrs(&found) != 0) {
    log(Warning, "DBG") << "failed to save ip list: " << std::strerror(errno);
    return list;
  }
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> interfaces(found, freeifaddrs);
  for (const ifaddrs* i = found; i; i = i->ifa_next) {
    if (!i->ifa_addr || i->ifa_addr->sa_family != AF_INET || i->ifa_flags & IFF_LOOPBACK) continue;
    char ip[INET_ADDRSTRLEN];
    inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(i->ifa_addr)->sin_addr, ip, sizeof ip);
    ptree row;
    row.put("ip", ip);
    row.put("version", "v4");
    list.push_back({"", row});
  }
  return list;
}

}  // namespace quorvex
