#pragma once

#include <exception>
#include <memory>
#include <string>
#include <unordered_map>

struct sqlite3;
struct sqlite3_stmt;

namespace quorvex::database {

// The engine's refusal, with its code by name and number and its own words.
class SqliteException : public std::exception {
 public:
  SqliteException(int code, const std::string& text);
  explicit SqliteException(sqlite3* database);  // its last failure

  int errorCode() const { return code_; }
  bool isDamage() const;  // the file is damaged, or no database at all under this key
  const char* what() const noexcept override { return message_.c_str(); }

 private:
  int code_;
  std::string message_;
};

// The engine's side of a connection, shared with the statements in use: it closes when the last of them is
// gone.
class Database {
 public:
  Database(const std::string& path, const std::string& key);
  ~Database();
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  sqlite3* handle() const { return handle_; }

  // Prepared statements are kept by their text. One that is in use is not there to be taken, so the same text
  // may be running twice.
  sqlite3_stmt* take(const std::string& sql);
  void giveBack(const std::string& sql, sqlite3_stmt* statement);

 private:
  void forgetIdle();

  sqlite3* handle_ = nullptr;
  std::unordered_multimap<std::string, sqlite3_stmt*> idle_;
};

// One open database file with the archive of old event logs attached as "backup". Serves one thread at a
// time.
class Connection {
 public:
  // An empty key means a plain file. Schema changes need foreign keys off.
  Connection(std::string path, std::string key, bool foreignKeys = true, bool attachArchive = true);
  ~Connection();

  bool open();  // false when it fails; the log says why
  void close();
  bool isOpen() const { return database_ != nullptr; }
  const std::string& path() const { return path_; }

  // What has been committed outlives a power cut, unless it may be lost with the power: that saves the wait
  // for the disk. The archive always waits. Not within a transaction.
  void allowLoss(bool allow);

  // Runs every statement of the text; throws SqliteException at the first that fails.
  void execute(const std::string& sql);

  // Throws DatabaseException when the engine refuses. Stores use Transaction.
  void beginTransaction();
  void commitTransaction(bool commit);
  bool inTransaction() const;

  const std::shared_ptr<Database>& database() const { return database_; }  // null when closed

 private:
  void attachArchive();
  void setSynchronous(bool lossAllowed);

  const std::string path_;
  const std::string key_;
  const bool foreignKeys_;
  const bool attachArchive_;
  bool lossAllowed_ = false;
  std::shared_ptr<Database> database_;
};

}  // namespace quorvex::database
