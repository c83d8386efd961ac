#include "service/system/database_tasks.h"

#include <algorithm>
#include <filesystem>
#include <mutex>

#include "common/configuration.h"
#include "common/file.h"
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
  try {
    database::LogHelper::backupLogTables(database::connection(),
                                         Configuration::instance().backupLogTableMonths());
  } catch (const std::exception& e) {
    log(Error, "SYS") << "old events stay until the next backup: " << e.what();
  }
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
  // All is exported again when the server stops. Nobody would hear of a failure then.
  const std::uintmax_t due = database::databaseSize(path()) + database::databaseSize(path() + archive);
  if (!hasRoom(path(), due - std::min(due, database::databaseSize(backup))))
    throw std::runtime_error("the disk has no room to export " + path() + " again");
  fs::remove(backup);
  fs::create_hard_link(exported, backup);
}

// "" when it is lost. The engine then takes the file for no database.
std::string archiveKey(const std::string& file) try {
  return databaseKey(file);
} catch (const std::exception& e) {
  log(Error, "SYS") << e.what();
  return "";
}

// The archive does not fit when a backup has been put back that is older than a switch. One that cannot be
// read gives way to a new one: the doors need no old events.
void prepareArchive(const std::string& file, bool encrypted, const std::string& key) try {
  if (!database::settleDatabase(file, encrypted)) {
    change.oldKey = encrypted ? "" : archiveKey(file);
    change.newKey = key;
    database::requireReadable({file, change.oldKey});
    exportFile(file, file + ".enc", isStopping);
    database::settleDatabase(file, encrypted);
  }
  if (fs::exists(file)) database::requireReadable({file, key});
} catch (const database::SqliteException& e) {
  if (!e.isDamage()) throw;
  log(Error, "SYS") << "old events cannot be read, and are now in " << database::setAside(file, ".bad")
                    << ": " << e.what();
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
  prepareArchive(path() + archive, encrypted, key);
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
  if (lock && !change.accepted) moveOldEvents();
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
  try {
    const std::string files[] = {path(), path() + archive};
    for (const std::string& file : files) exportFile(file, file + ".enc", nullptr);
    if (!Configuration::instance().setEnableDatabaseEncryption(change.on))
      throw std::runtime_error("cannot write the setting");
    for (const std::string& file : files) database::settleDatabase(file, change.on);
  } catch (const std::exception& e) {
    log(Error, "SYS") << "thread encrypt db exception : " << e.what();
  }
}
