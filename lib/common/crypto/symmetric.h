#pragma once

#include "common/crypto/keys.h"

namespace quorvex::crypto::symmetric {

using keys::KeyArray;
using Iv = std::array<char, 16>;

// AES-256-CBC over whole blocks: a last block that is not full is filled up with zeros, and no padding is
// added or removed. Stored templates use the IV of zeros.
std::string encryptAES(std::string_view bytes, const KeyArray& key, const Iv& iv = {});
std::string decryptAES(std::string_view bytes, const KeyArray& key, const Iv& iv = {});

// HTTP bodies: base64 of the padded and enciphered text, which may come in pieces.
//
//   EncryptContents encrypt(key);
//   out << encrypt("{\"User\": ") << encrypt("{}}") << encrypt.finish();
class EncryptContents {
 public:
  explicit EncryptContents(const KeyArray& key);
  std::string operator()(std::string_view text);
  std::string finish();

 private:
  const KeyArray key_;
  Iv iv_;             // then the last block
  std::string rest_;  // which does not fill up both its blocks and their base64
};

// None when the text holds no whole block. Zeros at the end of the body are dropped.
std::optional<std::string> DecryptContents(std::string_view text, const KeyArray& key);

}  // namespace quorvex::crypto::symmetric
