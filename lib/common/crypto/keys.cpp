#include "common/crypto/keys.h"

#include <stdexcept>

#include "common/crypto/encoding.h"
#include "common/crypto/symmetric.h"

namespace quorvex::crypto::keys {
namespace {

// Every database keeps tokens that only these two can read. They never change.
constexpr KeyArray tokenKey = toKey("BEi}oaYGsh]}62^]+Ly(|-:v0nfeZ*3");
constexpr KeyArray hashSalt = toKey(")_pp~MG<]@c*dg&T6Nf>@~^,7/wJ)V2");

std::string saltedDigest(const KeyArray& salt, std::string_view data) {
  return sha256(std::string(salt.begin(), salt.end()).append(data));
}

}  // namespace

std::string encryptSHA256Base64(std::string_view text, const KeyArray& salt) {
  return base64_encode(saltedDigest(salt, text));
}

std::string encryptKey(std::string_view seed) {
  const KeyArray bytes = toKey(seed.substr(0, seed.find('\0')));
  return convertByteToChar(symmetric::encryptAES({bytes.data(), bytes.size()}, tokenKey));
}

KeyArray generateKeyFromEncToken(std::string_view token) {
  if (token.size() != 64 || token.find_first_not_of("0123456789abcdefABCDEF") != token.npos)
    throw std::runtime_error("invalid encryption token");
  std::string cipher = convertCharToByte(token);
  cipher.resize(32);
  return toKey(saltedDigest(hashSalt, symmetric::decryptAES(cipher, tokenKey)));
}

std::optional<KeyArray> getSessionEncryptKey(std::string_view base64) {
  if (base64.empty()) return std::nullopt;
  return toKey(base64_decode_fixed_len(base64, 32));
}

}  // namespace quorvex::crypto::keys
