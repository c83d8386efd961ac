#pragma once

#include <string>

namespace quorvex::data {

// Characters of a UTF-8 text.
std::size_t utf8length(const std::string& text);

// Cuts the text to that many bytes, but never within a character.
void cutUtf8(std::string& text, std::size_t bytes);

}  // namespace quorvex::data
