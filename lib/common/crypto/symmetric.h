#pragma once

#include "common/crypto/keys.h"

namespace quorvex::crypto::symmetric {

using keys::KeyArray;
using Iv = std::array<char, 16>;

// AES-256-CBC over whole blocks: a last block that is not full is filled up with zeros, and no padding is
// added or removed. Stored templates use the IV of zeros.
std::string encryptAES(std::string_view bytes, const KeyArray& key, const Iv& iv = {});
std::string decryptAES(std::string_view bytes, const KeyArray& key, const Iv& iv = {});

// HTTP bodies: base64 of the padded and enciphered text. An empty body stays empty.
std::string EncryptContents(std::string_view body, const KeyArray& key);

// None when the text holds no whole block. Zeros at the end of the body are dropped.
std::optional<std::string> DecryptContents(std::string_view text, const KeyArray& key);

}  // namespace quorvex::crypto::symmetric
