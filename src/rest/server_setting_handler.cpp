#include "rest/server_setting_handler.h"

#include <filesystem>
#include <mutex>

#include "common/configuration.h"
#include "common/file.h"
#include "database/device_helper.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "database/user_helper.h"
#include "rest/front_web_server.h"
#include "rest/resource.h"

using namespace rest;
using namespace quorvex::database;
using quorvex::Configuration;

namespace {

void showSettings(WebRequest& request) {
  request.response.setJsonContent(Configuration::instance().config());
}

// Templates of the old format are of no use, here and on the terminals.
void changeFingerprintFormat(WebRequest& request) {
  const int current = Configuration::instance().fingerprintFormat();
  const int format = request.json().get("Quorvex.fingerprint_format", current);
  if (format == current || format < 0 || format > 2) return;
  Transaction transaction(connection());
  require(transaction.finish(UserHelper::removeAllFingerprint(connection()) &&
                             DeviceHelper::updateFingerprintFormat(connection(), format)),
          800);
  ptree parameter = request.json();
  parameter.put("version", 0);
  attach(request, TASK_FINGERPRINT_FORMAT_CHANGED, std::move(parameter));
}

// Whatever fails or is cut off here, the same request can be sent again: a format of fingerprints is stored
// only when nothing of the old one is left, and an address only with its certificate.
void changeSettings(WebRequest& request) {
  static std::mutex mutex;  // so that each request sees what it has changed itself
  const std::lock_guard<std::mutex> lock(mutex);
  Configuration& settings = Configuration::instance();
  const int logSync = settings.logSyncMethod(), userSync = settings.userSyncMethod(),
            ssl = settings.getUseSSL();
  const std::string address = settings.serverAddress();
  changeFingerprintFormat(request);
  // Who is away may still let somebody pass who has been deleted.
  if (settings.sendsUsers() && request.json().get("Quorvex.user_sync_method", 1) != 1)
    require(SyncHelper::oweUsers(connection()), 800);
  require(settings.parse(request.json()), 1000);

  if (settings.logSyncMethod() != logSync) {
    ptree everyDevice;
    everyDevice.put("Device.id", 0);
    everyDevice.put("Device.all", 1);
    post(TASK_START_LOG_MONITORING, std::move(everyDevice));
  }
  if (settings.userSyncMethod() != userSync) post(TASK_REFRESH_DEVICE_STATUS);
  if (settings.automaticServerUpgrade() == 1) post(TASK_CHECK_AUTO_UPDATE);

  const bool moved = settings.serverAddress() != address;
  if (!moved && settings.getUseSSL() == ssl) return;
  try {
    if (settings.getUseSSL() == 1) makeCertificate(moved ? settings.serverAddress() : "0.0.0.0");
  } catch (const std::exception&) {
    settings.setServerAddress(address);
    settings.setUseSSL(ssl);
    throw;
  }
  reloadWebServer();
}

// A backup never takes the place of another file, nor that of one which the server would take for its own:
// the log's archive, its settings, its key or what an interrupted copy has left. An earlier backup gives way.
bool isBackupName(const std::string& name) {
  const auto endsWith = [&](const std::string& end) {
    return name.size() > end.size() && name.compare(name.size() - end.size(), end.size(), end) == 0;
  };
  if (!quorvex::isPlainName(name) || endsWith(".log.bk") || endsWith(".conf") || endsWith(".key") ||
      name == "unfinished_copy")
    return false;
  return endsWith(".bk") || !std::filesystem::exists(name);
}

void backUp(WebRequest& request) {
  require(isBackupName(request.json().get("file_name", "")), 30);
  attach(request, TASK_BACKUP_DB);
}

}  // namespace

void ServerSettingHandler::assignMapper() {
  assign("/api/setting/quorvex", {103, showSettings, changeSettings});
  assign("/api/setting/quorvex/db_backup", {backUp});
  assign("/api/setting/quorvex/db_encrypt", {passOn(TASK_ENCRYPT_DB)});
  assign("/api/setting/quorvex/check_update", {103, passOn(TASK_CHECK_UPDATE)});
  assign("/api/setting/quorvex/start_update", {passOn(TASK_START_UPDATE)});
}
