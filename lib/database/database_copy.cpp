#include "database/database_copy.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>

#include "common/file.h"
#include "common/logger.h"
#include "database/last_error.h"
#include "database/statement.h"
#include "database/transaction.h"

namespace quorvex::database {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr int portion = 1000;  // pages
constexpr auto pause = 5ms;
constexpr int operationsBetweenLooks = 50'000;  // of the engine, for some megabytes

fs::path unfinished(const std::string& target) {
  return fs::path(target).replace_filename("unfinished_copy");
}

void removeUnfinishedCopy(const std::string& target) {
  const fs::path path = unfinished(target);
  fs::remove(path);
  fs::remove(path.string() + "-journal");
}

// Makes the new names of a folder's files outlive a power cut.
void syncFolderOf(const std::string& path) {
  const fs::path folder = fs::absolute(path).parent_path();
  const int file = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (file < 0) return;
  fsync(file);
  close(file);
}

// An empty or missing file is whatever it is opened as.
bool fits(const std::string& path, bool encrypted) {
  const std::string plain = "SQLite format 3";
  std::string start(plain.size(), '\0');
  std::ifstream file(path, std::ios::binary);
  file.read(start.data(), static_cast<std::streamsize>(start.size()));
  return file.gcount() == 0 || (start != plain) == encrypted;
}

std::uintmax_t sizeOf(const std::string& path) {
  std::error_code missing;
  const std::uintmax_t size = fs::file_size(path, missing);
  return missing ? 0 : size;
}

// A copy that is being written.
class Copy {
 public:
  Copy(const DatabaseFile& from, const std::string& target, const Stopped& stopped)
      : target_(target), path_(unfinished(target)), stopped_(stopped) {
    removeUnfinishedCopy(target);
    if (stopped && !hasRoom(path_, databaseSize(from.path)))
      throw std::runtime_error("the disk has no room for " + target);
    file_ = open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file_ < 0) throw std::runtime_error("cannot write " + path_ + ": " + std::strerror(errno));
  }
  ~Copy() {
    close(file_);
    if (!finished_) removeUnfinishedCopy(target_);
  }
  Copy(const Copy&) = delete;
  Copy& operator=(const Copy&) = delete;

  const std::string& path() const { return path_; }

  // Called again and again. What is written reaches the disk in small parts, so that an event that is stored
  // meanwhile never waits for all of it.
  bool goesOn() { return fdatasync(file_) == 0 && !(stopped_ && stopped_()); }

  void finish() {
    if (fsync(file_) != 0) throw std::runtime_error("cannot write " + path_ + ": " + std::strerror(errno));
    fs::rename(path_, target_);
    finished_ = true;
    syncFolderOf(target_);
  }

 private:
  const std::string target_, path_;
  const Stopped& stopped_;
  int file_;
  bool finished_ = false;
};

void open(Connection& connection, const std::string& path) {
  if (!connection.open()) throw std::runtime_error("cannot open " + path);
}

}  // namespace

std::uintmax_t databaseSize(const std::string& path) {
  return sizeOf(path) + sizeOf(path + "-wal");
}

void copyDatabase(const DatabaseFile& from, const std::string& target, const Stopped& stopped) {
  Copy copy(from, target, stopped);
  {
    Connection source(from.path, from.key, true, false);
    open(source, from.path);
    // Without it the engine would begin anew with every write of others.
    const Snapshot snapshot(&source);
    (Statement(&source) << "SELECT 1 FROM sqlite_master").exists();

    Database into(copy.path(), from.key);
    sqlite3_backup* const backup =
        sqlite3_backup_init(into.handle(), "main", source.database()->handle(), "main");
    if (!backup) throw SqliteException(into.handle());
    int result;
    while ((result = sqlite3_backup_step(backup, portion)) == SQLITE_OK && copy.goesOn())
      std::this_thread::sleep_for(pause);
    sqlite3_backup_finish(backup);
    if (result == SQLITE_OK) throw std::runtime_error("given up: " + target);
    if (result != SQLITE_DONE) throw SqliteException(result, sqlite3_errstr(result));
  }
  copy.finish();
}

void exportDatabase(const DatabaseFile& from, const DatabaseFile& target, const Stopped& stopped) {
  Copy copy(from, target.path, stopped);
  {
    // One of its own: after a failure it would keep the copy attached.
    Connection source(from.path, from.key, false, false);
    open(source, from.path);
    const auto look = [](void* copy) { return static_cast<Copy*>(copy)->goesOn() ? 0 : 1; };
    sqlite3_progress_handler(source.database()->handle(), operationsBetweenLooks, look, &copy);
    Statement attach(&source);
    if (!(attach << "ATTACH DATABASE " << copy.path() << " AS encrypted KEY " << target.key).run())
      throw std::runtime_error(LastError::getInstance()->message());
    source.execute("BEGIN; SELECT sqlcipher_export('encrypted'); COMMIT; DETACH DATABASE encrypted");
  }
  copy.finish();
}

bool settleDatabase(const std::string& path, bool encrypted) {
  for (const std::string& target : {path, std::string()}) removeUnfinishedCopy(target);
  const std::string exported = path + ".enc";
  if (fits(path, encrypted)) {
    if (fs::remove(exported)) log(Info, "SYS") << "delete temp db :" << exported;
    return true;
  }
  if (!fs::exists(exported) || !fits(exported, encrypted)) return false;
  log(Info, "SYS") << "rename encrypt db file : " << exported << " >> " << path;
  for (const char* journal : {"-wal", "-shm"}) fs::remove(path + journal);
  fs::rename(exported, path);
  syncFolderOf(path);
  return true;
}

void requireReadable(const DatabaseFile& file) {
  const Database database(file.path, file.key);
  if (sqlite3_exec(database.handle(), "SELECT 1 FROM sqlite_master", nullptr, nullptr, nullptr) != SQLITE_OK)
    throw SqliteException(database.handle());
}

std::string setAside(const std::string& path, const std::string& ending) {
  const std::string kept = freePath(path + ending);
  for (const char* part : {"-wal", "-shm", ""})
    if (fs::exists(path + part)) fs::rename(path + part, kept + part);
  return kept;
}

}  // namespace quorvex::database
