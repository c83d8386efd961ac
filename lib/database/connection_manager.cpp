#include "database/connection_manager.h"

#include <sqlite3.h>

#include <filesystem>

#include "common/logger.h"
#include "database/database_copy.h"
#include "database/database_exception.h"
#include "database/schema_maintainer.h"
#include "database/statement.h"

namespace quorvex::database {
namespace {

constexpr int upgradeTries = 4;

// Of the thread and not of its connection, which clear() closes, and which a later thread with the same id
// takes over.
thread_local bool lossAllowed = false;

void removeDatabase(const std::string& path) {
  for (const char* part : {"", "-wal", "-shm"}) std::filesystem::remove(path + part);
}

}  // namespace

ConnectionManager::ConnectionManager() {
  if (sqlite3_config(SQLITE_CONFIG_MULTITHREAD) != SQLITE_OK)
    log(Error, "SYS") << "error on change threadmode.";
}

void ConnectionManager::init(int type, const std::string& path, const std::string& key) {
  type_ = type;
  path_ = path;
  key_ = key;
  const std::filesystem::path folder = std::filesystem::path(path).parent_path();
  const bool newSite = !folder.empty() && std::filesystem::create_directories(folder);
  const bool missing = !std::filesystem::exists(path);
  if (missing) log(newSite ? Info : Error, "SYS") << "database file does not exist.";
  if (missing || isEmpty(path)) create();

  for (int failed = 1; !update(); ++failed) {
    if (failed == upgradeTries)
      throw DatabaseException(DatabaseException::_SCHEMA_UPDATE_ERROR, "failed to update database schema.");
    log(Warning, "SYS") << "retry to update database schema. (" << failed << ")";
  }
}

// As a process leaves it that was killed while it made the database.
bool ConnectionManager::isEmpty(const std::string& path) {
  Connection connection(path, key_, false, false);
  return connection.open() && !(Statement(&connection) << "SELECT 1 FROM sqlite_master").exists();
}

void ConnectionManager::create() {
  const std::string archive = path_ + ".log.bk";
  if (std::filesystem::exists(archive) && !isEmpty(archive))
    log(Error, "SYS") << "the old events of another database are now in " << setAside(archive, ".old");
  Connection connection(path_, key_, false);
  if (connection.open() && SchemaMaintainer(&connection).create()) return;
  connection.close();
  removeDatabase(path_);  // half-made, it would keep every later start from making a whole one
  removeDatabase(archive);
  throw DatabaseException(DatabaseException::_SCHEMA_UPDATE_ERROR);
}

bool ConnectionManager::update() {
  Connection connection(path_, key_, false);
  connection.open();
  return SchemaMaintainer(&connection).update();
}

Connection* ConnectionManager::connection() {
  if (type_ != sqlite || path_.empty()) throw DatabaseException(66640);
  Connection* const connection = ownConnection();
  connection->allowLoss(lossAllowed);
  if (!connection->isOpen()) connection->open();  // which may wait for another thread's write
  return connection;
}

Connection* ConnectionManager::ownConnection() {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::unique_ptr<Connection>& connection = connections_[std::this_thread::get_id()];
  if (!connection) connection = std::make_unique<Connection>(path_, key_);
  return connection.get();
}

void ConnectionManager::allowLoss() {
  lossAllowed = true;
  if (!path_.empty()) ownConnection()->allowLoss(true);
}

void ConnectionManager::clear() {
  const std::lock_guard<std::mutex> lock(mutex_);
  connections_.clear();
}

}  // namespace quorvex::database
