#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "common/singleton.h"
#include "database/connection.h"

namespace quorvex::database {

// Owns the database connections: one for each thread, opened at the thread's first request.
class ConnectionManager : public common::Singleton<ConnectionManager> {
 public:
  static constexpr int sqlite = 10001;  // the only kind of database there is

  ConnectionManager();

  // Creates the database when it is missing and brings its schema up to date. Throws DatabaseException.
  void init(int type, const std::string& path, const std::string& key);

  // The calling thread's connection, valid until clear().
  Connection* connection();

  // For good, what the calling thread writes may be lost with the power: it is fetched or sent again.
  void allowLoss();

  std::string getEncryptionKey() const { return key_; }

  // Closes every connection, for whoever moves the database files. No other thread may be using one.
  void clear();

 private:
  bool isEmpty(const std::string& path);
  void create();
  bool update();
  Connection* ownConnection();  // of the calling thread, perhaps not open yet

  int type_ = 0;
  std::string path_;
  std::string key_;
  std::mutex mutex_;  // guards the map
  std::map<std::thread::id, std::unique_ptr<Connection>> connections_;
};

// The calling thread's connection to the site's database.
inline Connection* connection() {
  return ConnectionManager::get()->connection();
}

}  // namespace quorvex::database
