#pragma once

#include "common/crypto/symmetric.h"

namespace quorvex {

// The cipher of terminal frames. Each call starts from the same IV, so one object serves both directions of a
// link, as long as nobody calls setKey meanwhile.
class Crypto {
 public:
  using KeyArray = crypto::keys::KeyArray;

  // Built in, as terminals have them. Use Configuration::terminalKey() and terminalPinKey(), which give a
  // site's own where it has set them.
  static const KeyArray DEFAULT_COMMUNICATION_ENC_KEY;
  static const KeyArray PIN_HASH_KEY;

  explicit Crypto(const KeyArray& key) { setKey(key); }
  void setKey(const KeyArray& key);

  // Whole blocks of 16 bytes: what is missing at the end counts as zeros, which decrypt leaves in place.
  std::string encrypt(std::string_view bytes) const;
  std::string decrypt(std::string_view bytes) const;

 private:
  KeyArray key_;
  crypto::symmetric::Iv iv_;
};

}  // namespace quorvex
