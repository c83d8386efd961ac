#include "common/crypto/symmetric.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <stdexcept>

#include "common/crypto/encoding.h"

namespace quorvex::crypto::symmetric {
namespace {

constexpr std::size_t block = 16;

template <class Bytes>
const unsigned char* raw(const Bytes& bytes) {
  return reinterpret_cast<const unsigned char*>(bytes.data());
}

std::string aesCbc(bool encrypt, std::string_view bytes, const KeyArray& key, const Iv& iv) {
  // Found once: the search costs as much as a kilobyte.
  static const EVP_CIPHER* const aes = EVP_CIPHER_fetch(nullptr, "AES-256-CBC", nullptr);
  std::string in(bytes);
  in.resize((in.size() + block - 1) / block * block);
  std::string out(in.size(), '\0');
  int written = 0;
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                               EVP_CIPHER_CTX_free);
  if (!cipher || !EVP_CipherInit_ex(cipher.get(), aes, nullptr, raw(key), raw(iv), encrypt) ||
      !EVP_CIPHER_CTX_set_padding(cipher.get(), 0) ||
      !EVP_CipherUpdate(cipher.get(), reinterpret_cast<unsigned char*>(out.data()), &written, raw(in),
                        static_cast<int>(in.size())))
    throw std::runtime_error(encrypt ? "failed to encrypt" : "failed to decrypt");
  return out;
}

// Browsers take the IV of a body from its key.
Iv ivOf(const KeyArray& key) {
  Iv iv;
  std::copy_n(key.begin(), iv.size(), iv.begin());
  return iv;
}

}  // namespace

std::string encryptAES(std::string_view bytes, const KeyArray& key, const Iv& iv) {
  return aesCbc(true, bytes, key, iv);
}

std::string decryptAES(std::string_view bytes, const KeyArray& key, const Iv& iv) {
  return aesCbc(false, bytes, key, iv);
}

EncryptContents::EncryptContents(const KeyArray& key) : key_(key), iv_(ivOf(key)) {}

std::string EncryptContents::operator()(std::string_view text) {
  constexpr std::size_t whole = 3 * block;
  rest_ += text;
  const std::size_t size = rest_.size() / whole * whole;
  if (size == 0) return "";
  const std::string bytes = encryptAES(std::string_view(rest_).substr(0, size), key_, iv_);
  std::copy_n(bytes.end() - block, block, iv_.begin());
  rest_.erase(0, size);
  return base64_encode(bytes);
}

std::string EncryptContents::finish() {
  const std::size_t padding = block - rest_.size() % block;
  return base64_encode(encryptAES(rest_.append(padding, static_cast<char>(padding)), key_, iv_));
}

std::optional<std::string> DecryptContents(std::string_view text, const KeyArray& key) {
  std::string bytes = base64_decode(text);
  bytes.resize(bytes.size() / block * block);
  if (bytes.empty()) return std::nullopt;
  std::string body = decryptAES(bytes, key, ivOf(key));
  // A body may be filled up with zeros instead.
  const std::size_t padding = static_cast<unsigned char>(body.back());
  if (padding <= block) body.resize(body.size() - padding);
  body.erase(body.find_last_not_of('\0') + 1);
  return body;
}

}  // namespace quorvex::crypto::symmetric
