#include "common/charset.h"

#include <cerrno>
#include <stdexcept>

namespace quorvex::charset {

converter::converter(const std::string& to, const std::string& from)
    : handle_(iconv_open(to.c_str(), from.c_str())) {
  if (handle_ != reinterpret_cast<iconv_t>(-1)) return;
  throw std::runtime_error(errno == EINVAL ? "not supported from " + from + " to " + to : "unknown error");
}

std::string converter::convert(const std::string& text) const {
  iconv(handle_, nullptr, nullptr, nullptr, nullptr);  // forget what a text that failed left behind
  std::string in = text, result;
  char* next = in.data();
  std::size_t left = in.size();
  char piece[1024];
  for (bool ended = false; !ended;) {
    ended = left == 0;  // then what it held back comes: Vietnamese letters may still get a tone
    char* end = piece;
    std::size_t room = sizeof piece;
    const bool failed =
        iconv(handle_, ended ? nullptr : &next, &left, &end, &room) == static_cast<std::size_t>(-1);
    if (failed && errno != E2BIG)
      throw std::runtime_error(errno == EILSEQ || errno == EINVAL ? "invalid multibyte chars"
                                                                  : "unknown error");
    result.append(piece, end);
  }
  return result;
}

}  // namespace quorvex::charset
