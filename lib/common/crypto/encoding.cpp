#include "common/crypto/encoding.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <stdexcept>

namespace quorvex::crypto {
namespace {

unsigned char* raw(std::string& bytes) {
  return reinterpret_cast<unsigned char*>(bytes.data());
}

const unsigned char* raw(std::string_view bytes) {
  return reinterpret_cast<const unsigned char*>(bytes.data());
}

bool isDigit(char c) {
  return c >= '0' && c <= '9';
}

bool isBase64(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || isDigit(c) || c == '+' || c == '/';
}

int hexValue(char c) {
  if (isDigit(c)) return c - '0';
  return c >= 'a' ? c - 'a' + 10 : c - 'A' + 10;
}

}  // namespace

std::string base64_encode(std::string_view bytes) {
  std::string text((bytes.size() + 2) / 3 * 4, '\0');
  EVP_EncodeBlock(raw(text), raw(bytes), static_cast<int>(bytes.size()));
  return text;
}

std::string base64_decode(std::string_view text) {
  std::string digits(text.begin(), std::find_if_not(text.begin(), text.end(), isBase64));
  const std::size_t size = digits.size() * 3 / 4;
  digits.resize((digits.size() + 3) / 4 * 4, 'A');  // the decoder takes whole groups; an A is six zero bits
  std::string bytes(digits.size() / 4 * 3, '\0');
  EVP_DecodeBlock(raw(bytes), raw(digits), static_cast<int>(digits.size()));
  bytes.resize(size);
  return bytes;
}

std::string base64_decode_fixed_len(std::string_view text, std::size_t size) {
  std::string bytes = base64_decode(text);
  if (bytes.size() > size) bytes.clear();
  bytes.resize(size);
  return bytes;
}

std::string convertByteToChar(std::string_view bytes) {
  std::string hex;
  for (const unsigned char byte : bytes) {
    hex += "0123456789abcdef"[byte >> 4];
    hex += "0123456789abcdef"[byte & 15];
  }
  return hex;
}

std::string convertCharToByte(std::string_view hex) {
  std::string bytes;
  for (std::size_t i = 0; i < hex.size(); i += 2) {
    const int low = i + 1 < hex.size() ? hexValue(hex[i + 1]) : 0;
    if (const char byte = static_cast<char>(hexValue(hex[i]) * 16 + low)) bytes += byte;
  }
  return bytes;
}

std::string sha256(std::string_view bytes) {
  std::string digest(32, '\0');
  if (!EVP_Digest(bytes.data(), bytes.size(), raw(digest), nullptr, EVP_sha256(), nullptr))
    throw std::runtime_error("cannot make a digest");
  return digest;
}

std::string randomBytes(std::size_t count) {
  std::string bytes(count, '\0');
  if (RAND_bytes(raw(bytes), static_cast<int>(count)) != 1) throw std::runtime_error("no random bytes");
  return bytes;
}

}  // namespace quorvex::crypto
