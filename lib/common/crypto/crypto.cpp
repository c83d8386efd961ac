#include "common/crypto/crypto.h"

#include "common/crypto/encoding.h"

namespace quorvex {

const Crypto::KeyArray Crypto::DEFAULT_COMMUNICATION_ENC_KEY =
    crypto::keys::toKey("2hady$dK^wVj*MSgAr[}l8Ga=RgH1Mp");
const Crypto::KeyArray Crypto::PIN_HASH_KEY = crypto::keys::toKey("iJ5ER.6F&2u2w~rwQQaY<Ij08{P><7k");

void Crypto::setKey(const KeyArray& key) {
  key_ = crypto::keys::toKey(crypto::sha256(std::string(key.begin(), key.end()).append(32, '\x01')));
  for (std::size_t i = 0; i < iv_.size(); ++i) iv_[i] = key[i] ^ key_[i];
}

std::string Crypto::encrypt(std::string_view bytes) const {
  return crypto::symmetric::encryptAES(bytes, key_, iv_);
}

std::string Crypto::decrypt(std::string_view bytes) const {
  return crypto::symmetric::decryptAES(bytes, key_, iv_);
}

}  // namespace quorvex
