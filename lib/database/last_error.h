#pragma once

#include <string>

namespace quorvex::database {

// The last database failure of the calling thread. A REST reply of code 800 carries its message.
class LastError {
 public:
  enum : int {
    _NO_ERROR = -1,
    _COMPILE_ERROR = 110,
    _EXECUTE_ERROR = 130,
    _EXECUTE_DML_ERROR = 140,
    _RESULT_ERROR = 170,
    _VALIDATION_ERROR = 1200,  // a store refused its input
  };

  static LastError* getInstance();

  bool occured() const { return code_ != _NO_ERROR; }
  int code() const { return code_; }
  const std::string& message() const { return message_; }
  const std::string& query() const { return query_; }

  void reset();
  void setError(int code, const std::string& message);
  void setError(int code, const std::string& message, const std::string& query);
  // For a store that refuses its input: `return LastError::refuse("...")`. Always false.
  static bool refuse(const std::string& message, int code = _VALIDATION_ERROR);

 private:
  friend class LastErrorHelper;

  std::string query_;
  std::string message_;
  int code_ = _NO_ERROR;
  int scopes_ = 0;
};

// Opened first by each store operation: the record starts empty, and what it holds at the end is logged. Only
// the outermost scope does either, so that an operation may call others without losing its error.
class LastErrorHelper {
 public:
  LastErrorHelper();
  ~LastErrorHelper();
  LastErrorHelper(const LastErrorHelper&) = delete;
  LastErrorHelper& operator=(const LastErrorHelper&) = delete;

  void setError(int code, const std::string& message) { error_.setError(code, message); }

 private:
  LastError& error_;
};

}  // namespace quorvex::database
