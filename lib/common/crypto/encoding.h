#pragma once

#include <string>
#include <string_view>

// Bytes travel in std::string throughout the server.
namespace quorvex::crypto {

std::string base64_encode(std::string_view bytes);

// Ends at the first character outside the alphabet: "=", a blank, a line break.
std::string base64_decode(std::string_view text);

// Always `size` bytes: filled up with zeros, and all zero when the text holds more.
std::string base64_decode_fixed_len(std::string_view text, std::size_t size);

std::string convertByteToChar(std::string_view bytes);  // lower-case hex digits

// Leaves out zero bytes: the keys of what is stored depend on it.
std::string convertCharToByte(std::string_view hex);

std::string sha256(std::string_view bytes);  // 32 bytes

std::string randomBytes(std::size_t count);  // fit for keys

}  // namespace quorvex::crypto
