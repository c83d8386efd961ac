#pragma once

#include <iconv.h>

#include <string>

namespace quorvex::charset {

// Converts whole texts, as in converter("EUC-KR", "UTF-8"). Throws std::runtime_error for a pair of character
// sets that is not known and for a text that does not convert.
class converter {
 public:
  converter(const std::string& to, const std::string& from);
  ~converter() { iconv_close(handle_); }
  converter(const converter&) = delete;
  converter& operator=(const converter&) = delete;

  std::string convert(const std::string& text) const;

 private:
  iconv_t handle_;
};

}  // namespace quorvex::charset
