#include "database/connection.h"

#include <sqlite3.h>

#include <atomic>
#include <chrono>
#include <iostream>
#include <thread>

#include "common/logger.h"
#include "database/database_exception.h"
#include "database/id_list.h"

namespace quorvex::database {
namespace {

constexpr int busyTimeoutMs = 60000;
constexpr std::size_t mostIdleStatements = 300;
constexpr std::size_t longestIdleStatement = 10000;  // a search with many words takes megabytes, prepared
constexpr char journalLimit[] = "journal_size_limit = 8000000";  // it keeps no more after a great change

// The engine's own handler soon looks only every 100 ms, and misses the moments in which the lock is free.
int waitForLock(void*, int times) {
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return times < busyTimeoutMs;
}

std::string codeName(int code) {
  static const char* const names[] = {
      "SQLITE_OK",       "SQLITE_ERROR",   "SQLITE_intERNAL", "SQLITE_PERM",     "SQLITE_ABORT",
      "SQLITE_BUSY",     "SQLITE_LOCKED",  "SQLITE_NOMEM",    "SQLITE_READONLY", "SQLITE_intERRUPT",
      "SQLITE_IOERR",    "SQLITE_CORRUPT", "SQLITE_NOTFOUND", "SQLITE_FULL",     "SQLITE_CANTOPEN",
      "SQLITE_PROTOCOL", "SQLITE_EMPTY",   "SQLITE_SCHEMA",   "SQLITE_TOOBIG",   "SQLITE_CONSTRAint",
      "SQLITE_MISMATCH", "SQLITE_MISUSE",  "SQLITE_NOLFS",    "SQLITE_AUTH",     "SQLITE_FORMAT",
      "SQLITE_RANGE"};
  return code >= 0 && code < static_cast<int>(std::size(names)) ? names[code] : "UNKNOWN_ERROR";
}

}  // namespace

SqliteException::SqliteException(int code, const std::string& text)
    : code_(code), message_(codeName(code) + "[" + std::to_string(code) + "]: " + text) {
  // The log has no room left either.
  static std::atomic_flag told = ATOMIC_FLAG_INIT;
  if (code == SQLITE_FULL && !told.test_and_set()) std::cerr << "the disk is full" << std::endl;
}

SqliteException::SqliteException(sqlite3* database)
    : SqliteException(sqlite3_errcode(database), sqlite3_errmsg(database)) {}

bool SqliteException::isDamage() const {
  if (code_ == SQLITE_CORRUPT || code_ == SQLITE_NOTADB) return true;
  return message_.find(sqlite3_errstr(SQLITE_CORRUPT)) != std::string::npos;  // an export tells no code
}

Database::Database(const std::string& path, const std::string& key) {
  const int result = sqlite3_open(path.c_str(), &handle_);
  if (result != SQLITE_OK) {
    const SqliteException error(result, handle_ ? sqlite3_errmsg(handle_) : "");
    sqlite3_close_v2(handle_);
    throw error;
  }
  sqlite3_busy_handler(handle_, waitForLock, nullptr);
  if (!key.empty()) sqlite3_key(handle_, key.data(), static_cast<int>(key.size()));
  registerIdList(handle_);
}

Database::~Database() {
  forgetIdle();
  sqlite3_close_v2(handle_);
}

void Database::forgetIdle() {
  for (const auto& [sql, statement] : idle_) sqlite3_finalize(statement);
  idle_.clear();
}

sqlite3_stmt* Database::take(const std::string& sql) {
  const auto found = idle_.find(sql);
  if (found != idle_.end()) {
    sqlite3_stmt* const statement = found->second;
    idle_.erase(found);
    return statement;
  }
  sqlite3_stmt* statement = nullptr;
  if (sqlite3_prepare_v2(handle_, sql.data(), static_cast<int>(sql.size()), &statement, nullptr) != SQLITE_OK)
    throw SqliteException(handle_);
  return statement;
}

void Database::giveBack(const std::string& sql, sqlite3_stmt* statement) {
  sqlite3_reset(statement);
  sqlite3_clear_bindings(statement);
  if (sql.size() > longestIdleStatement) {
    sqlite3_finalize(statement);
    return;
  }
  if (idle_.size() >= mostIdleStatements) forgetIdle();  // those of long ago would keep out today's
  idle_.emplace(sql, statement);
}

Connection::Connection(std::string path, std::string key, bool foreignKeys, bool attachArchive)
    : path_(std::move(path)),
      key_(std::move(key)),
      foreignKeys_(foreignKeys),
      attachArchive_(attachArchive) {}

Connection::~Connection() = default;

bool Connection::open() {
  close();
  if (path_.empty()) return false;
  try {
    if (!key_.empty()) log(Debug, "SYS") << "try open encrypted database.";
    database_ = std::make_shared<Database>(path_, key_);
    execute("PRAGMA journal_mode = WAL; PRAGMA " + std::string(journalLimit));
    execute(foreignKeys_ ? "PRAGMA foreign_keys = ON" : "PRAGMA foreign_keys = OFF");
    if (attachArchive_) attachArchive();
    setSynchronous(lossAllowed_);
    return true;
  } catch (const SqliteException& e) {
    log(Error, "SYS") << e.what();
    close();
    return false;
  }
}

void Connection::close() {
  database_.reset();
}

void Connection::attachArchive() {
  const std::string archive = path_ + ".log.bk";
  const std::string sql = "ATTACH DATABASE ? AS 'backup' KEY ?";
  sqlite3_stmt* const statement = database_->take(sql);
  sqlite3_bind_text(statement, 1, archive.data(), static_cast<int>(archive.size()), SQLITE_TRANSIENT);
  sqlite3_bind_text(statement, 2, key_.data(), static_cast<int>(key_.size()), SQLITE_TRANSIENT);
  const bool attached = sqlite3_step(statement) == SQLITE_DONE;
  const SqliteException error(database_->handle());
  sqlite3_finalize(statement);
  if (!attached) throw error;
  // It waits for the disk on every thread: what the main file notes as told is not asked for again.
  execute("PRAGMA backup.journal_mode = WAL; PRAGMA backup.synchronous = FULL; PRAGMA backup." +
          std::string(journalLimit));
}

void Connection::allowLoss(bool allow) {
  if (allow == lossAllowed_) return;
  if (database_) setSynchronous(allow);
  lossAllowed_ = allow;
}

void Connection::setSynchronous(bool lossAllowed) {
  execute(lossAllowed ? "PRAGMA synchronous = NORMAL" : "PRAGMA synchronous = FULL");
}

void Connection::execute(const std::string& sql) {
  if (!database_) throw SqliteException(SQLITE_MISUSE, "Database not open");
  char* text = nullptr;
  const int result = sqlite3_exec(database_->handle(), sql.c_str(), nullptr, nullptr, &text);
  const std::unique_ptr<char, decltype(&sqlite3_free)> owner(text, sqlite3_free);
  if (result != SQLITE_OK) throw SqliteException(result, text ? text : "");
}

void Connection::beginTransaction() {
  if (!database_) throw DatabaseException(66639);
  try {
    execute("BEGIN IMMEDIATE TRANSACTION");
  } catch (const SqliteException& e) {
    log(Error, "SYS") << e.what();
    throw DatabaseException(DatabaseException::_TRANSACTION_BEGIN_ERROR, e.what());
  }
}

void Connection::commitTransaction(bool commit) {
  if (!database_) throw DatabaseException(66639);
  if (!commit && !inTransaction()) return;  // a full disk makes the engine roll back by itself
  try {
    execute(commit ? "COMMIT TRANSACTION" : "ROLLBACK TRANSACTION");
  } catch (const SqliteException& e) {
    log(Error, "SYS") << e.what();
    // An open transaction would swallow the thread's later writes.
    if (inTransaction()) sqlite3_exec(database_->handle(), "ROLLBACK", nullptr, nullptr, nullptr);
    throw DatabaseException(DatabaseException::_TRANSACTION_END_ERROR, e.what());
  }
}

bool Connection::inTransaction() const {
  return database_ && !sqlite3_get_autocommit(database_->handle());
}

}  // namespace quorvex::database
