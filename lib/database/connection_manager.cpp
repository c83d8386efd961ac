#include "database/connection_manager.h"

#include <sqlite3.h>

#include <filesystem>

#include "common/logger.h"
#include "database/database_exception.h"
#include "database/schema_maintainer.h"

namespace quorvex::database {
namespace {

constexpr int upgradeTries = 4;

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
  if (!folder.empty()) std::filesystem::create_directories(folder);
  if (!std::filesystem::exists(path)) create();

  for (int failed = 1; !update(); ++failed) {
    if (failed == upgradeTries)
      throw DatabaseException(DatabaseException::_SCHEMA_UPDATE_ERROR, "failed to update database schema.");
    log(Warning, "SYS") << "retry to update database schema. (" << failed << ")";
  }
}

void ConnectionManager::create() {
  log(Error, "SYS") << "database file does not exist.";
  const std::string archive = path_ + ".log.bk";
  const bool hadArchive = std::filesystem::exists(archive);
  Connection connection(path_, key_, false);
  if (connection.open() && SchemaMaintainer(&connection).create()) return;
  connection.close();
  removeDatabase(path_);  // half-made, it would keep every later start from making a whole one
  if (!hadArchive) removeDatabase(archive);
  throw DatabaseException(DatabaseException::_SCHEMA_UPDATE_ERROR);
}

bool ConnectionManager::update() {
  Connection connection(path_, key_, false);
  connection.open();
  return SchemaMaintainer(&connection).update();
}

Connection* ConnectionManager::connectionForLog() {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (type_ != sqlite || path_.empty()) throw DatabaseException(66640);
  std::unique_ptr<Connection>& connection = connections_[std::this_thread::get_id()];
  if (!connection) connection = std::make_unique<Connection>(path_, key_);
  if (!connection->isOpen()) connection->open();
  return connection.get();
}

void ConnectionManager::clear() {
  const std::lock_guard<std::mutex> lock(mutex_);
  connections_.clear();
}

}  // namespace quorvex::database
