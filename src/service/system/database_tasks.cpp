#include "service/system/database_tasks.h"

#include <filesystem>
#include <mutex>

#include "common/configuration.h"
#include "common/logger.h"
#include "database/connection_manager.h"
#include "database/database_copy.h"
#include "database/log_helper.h"
#include "service/database_key.h"

namespace fs = std::filesystem;
using namespace quorvex;

namespace {

std::mutex copying;  // held while one of the tasks runs
struct Switch {
  bool accepted = false;
  bool on = false;
  std::string oldKey, newKey;
} change;  // guarded by copying

const std::string archive = ".log.bk";

std::string path() {
  return Configuration::instance().databaseConnectionString();
}

bool isStopping() {
  return Configuration::stopServer();
}

void moveOldEvents() {
  log(Info, "SYS") << "start backup log tables";
  database::LogHelper::backupLogTables(database::connection(),
                                       Configuration::instance().backupLogTableMonths());
  log(Info, "SYS") << "end backup log tables";
}

void exportFile(const std::string& file, const std::string& target, const database::Stopped& stopped) {
  log(Info, "SYS") << "start encrypt/decrypt db :" << target;
  database::exportDatabase({file, change.oldKey}, {target, change.newKey}, stopped);
  log(Info, "SYS") << "end encrypt/decrypt db :" << target;
}

// The first export is also the standing backup: one that is not encrypted must not stay beside a database
// that is. So it gives way last, when nothing can fail any more.
void exportFirst() {
  const std::string backup = path() + ".bk", exported = path() + ".enc";
  exportFile(path(), exported, isStopping);
  moveOldEvents();
  exportFile(path() + archive, path() + archive + ".enc", isStopping);
  fs::remove(backup);
  fs::create_hard_link(exported, backup);
}

}  // namespace

std::string prepareDatabase() {
  const bool encrypted = Configuration::instance().isDatabaseEncryptionEnabled();
  if (!database::settleDatabase(path(), encrypted))
    throw std::runtime_error("system.conf " + std::string(encrypted ? "sets" : "does not set") +
                             " enable_database_encryption, but " + path() + " is " +
                             (encrypted ? "not encrypted" : "no plain database") +
                             (fs::exists("system.conf.bad") ? "; mend system.conf.bad and put it back" : ""));
  const std::string key = encrypted ? databaseKey(path()) : "";
  const std::string events = path() + archive;
  // It does not fit when a backup has been put back that is older than a switch.
  if (!database::settleDatabase(events, encrypted)) {
    change.oldKey = encrypted ? "" : databaseKey(events);
    change.newKey = key;
    exportFile(events, events + ".enc", isStopping);
    database::settleDatabase(events, encrypted);
  }
  return key;
}

void backUpDatabase(ServiceTask& task) {
  const std::string name = task.parameter().get("file_name", "");
  if (name.empty()) return task.setResponseCode(30);
  const std::unique_lock<std::mutex> lock(copying, std::try_to_lock);
  if (!lock || change.accepted) return task.setResponseCode(1020);

  const bool standing = task.parameter().get("auto_delete", 0) != 0;
  const std::string target = standing ? path() + ".bk" : name;
  log(Info, "SYS") << "DB Backup Start :" << target;
  try {
    const std::string key = database::ConnectionManager::get()->getEncryptionKey();
    database::copyDatabase({path(), key}, target, isStopping);
  } catch (const std::exception& e) {
    log(Error, "SYS") << "DB Backup Error: " << e.what();
    return task.setResponseCode(800);
  }
  log(Info, "SYS") << "DB Backup End :" << target;
}

void archiveOldEvents() {
  const std::unique_lock<std::mutex> lock(copying, std::try_to_lock);
  if (!lock || change.accepted) return;
  try {
    moveOldEvents();
  } catch (const std::exception& e) {
    log(Error, "SYS") << "old events stay until the next backup: " << e.what();
  }
}

void encryptDatabase(ServiceTask& task) {
  const std::unique_lock<std::mutex> lock(copying, std::try_to_lock);
  if (!lock || change.accepted) return task.setResponseCode(1020);
  const auto wanted = task.parameter().get_optional<int>("enable_database_encryption");
  if (!wanted || (*wanted != 0) == Configuration::instance().isDatabaseEncryptionEnabled())
    return task.setResponseCode(1000);
  try {
    change.on = *wanted != 0;
    change.oldKey = database::ConnectionManager::get()->getEncryptionKey();
    change.newKey = change.on ? newDatabaseKey() : "";
    exportFirst();
    change.accepted = true;
  } catch (const std::exception& e) {
    log(Error, "SYS") << "error on encrypt db : " << e.what();
    for (const char* file : {".enc", ".log.bk.enc"}) fs::remove(path() + file);
    task.setResponseCode(1000);
  }
}

void finishEncryption() {
  const std::lock_guard<std::mutex> lock(copying);
  if (!change.accepted) return;
  const auto never = [] { return false; };
  try {
    const std::string files[] = {path(), path() + archive};
    for (const std::string& file : files) exportFile(file, file + ".enc", never);
    if (!Configuration::instance().setEnableDatabaseEncryption(change.on))
      throw std::runtime_error("cannot write the setting");
    for (const std::string& file : files) database::settleDatabase(file, change.on);
  } catch (const std::exception& e) {
    log(Error, "SYS") << "thread encrypt db exception : " << e.what();
  }
}
