#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace quorvex::crypto::keys {

using KeyArray = std::array<char, 32>;

// The first 32 bytes, filled up with zeros.
constexpr KeyArray toKey(std::string_view bytes) {
  KeyArray key{};
  for (std::size_t i = 0; i < key.size() && i < bytes.size(); ++i) key[i] = bytes[i];
  return key;
}

// The form in which passwords and PINs are stored and compared: base64 of SHA-256 over salt and text, always
// 44 characters.
std::string encryptSHA256Base64(std::string_view text, const KeyArray& salt);

// The token under which a key's seed (31 characters) is stored in the database, and the key that belongs to
// it.
std::string encryptKey(std::string_view seed);
KeyArray generateKeyFromEncToken(std::string_view token);  // throws std::runtime_error for what is no token

// The key of enciphered HTTP bodies from a session header; none for an empty one.
std::optional<KeyArray> getSessionEncryptKey(std::string_view base64);

}  // namespace quorvex::crypto::keys
