#pragma once

#include <stdexcept>

namespace quorvex::data {

// A value that an entity refuses. The code becomes the result code of the request that sent it.
class DataException : public std::runtime_error {
 public:
  explicit DataException(int code) : DataException("", code) {}
  DataException(const char* message, int code) : std::runtime_error(message), code_(code) {}

  int errorCode() const { return code_; }

 private:
  int code_;
};

}  // namespace quorvex::data
