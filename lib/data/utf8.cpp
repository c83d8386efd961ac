#include "data/utf8.h"

#include <algorithm>

namespace quorvex::data {
namespace {

bool continues(char byte) {
  return (byte & 0xC0) == 0x80;
}

}  // namespace

std::size_t utf8length(const std::string& text) {
  return text.size() - std::count_if(text.begin(), text.end(), continues);
}

void cutUtf8(std::string& text, std::size_t bytes) {
  if (text.size() <= bytes) return;
  while (bytes > 0 && continues(text[bytes])) --bytes;
  text.resize(bytes);
}

}  // namespace quorvex::data
