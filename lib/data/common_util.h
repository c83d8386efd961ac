#pragma once

#include "common/crypto/keys.h"

namespace quorvex::data {

// The keys of stored data. The system service fills them in when it starts, before anything is hashed or
// enciphered; until then they are all zero.
class CommonUtil {
 public:
  static inline crypto::keys::KeyArray _ENCRYPT_KEY{};      // of biometric templates
  static inline crypto::keys::KeyArray _HASH_KEY{};         // salts passwords
  static inline crypto::keys::KeyArray _DEVICE_HASH_KEY{};  // salts PINs, as terminals do
};

}  // namespace quorvex::data
