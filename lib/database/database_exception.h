#pragma once

#include <exception>
#include <string>

namespace quorvex::database {

// The error of the database layer and of every store. It carries a result code of the program-wide table;
// what() is that code's text, details() also says what the engine or the store had to add.
class DatabaseException : public std::exception {
 public:
  enum : int {
    _TRANSACTION_BEGIN_ERROR = 66644,
    _TRANSACTION_END_ERROR = 66645,
    _SCHEMA_UPDATE_ERROR = 66646,
    _QUERY_COMPILE_ERROR = 196608,
  };

  explicit DatabaseException(int code, const std::string& detail = "", int engineCode = 0);

  int errorCode() const { return code_; }
  int engineCode() const { return engineCode_; }  // of SQLite, when a statement has failed there
  const char* what() const noexcept override;
  const std::string& details() const { return details_; }

 private:
  int code_, engineCode_;
  std::string details_;
};

// For a change without which nothing may go on: throws 800 when it is not stored.
inline void requireStored(bool stored) {
  if (!stored) throw DatabaseException(800);
}

}  // namespace quorvex::database
