#include "common/crypto/crypto.h"

#include <gtest/gtest.h>

#include <numeric>

#include "common/crypto/encoding.h"

namespace quorvex::crypto {

using keys::KeyArray;
using std::string;

const KeyArray counting = [] {  // 00 01 02 ... 1F
  KeyArray key;
  std::iota(key.begin(), key.end(), 0);
  return key;
}();

TEST(Base64, BothWays) {
  const char* const cases[][2] = {{"", ""},        {"f", "Zg=="},          {"fo", "Zm8="},
                                  {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}, {"\xfb\xff\xfe", "+//+"}};
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(base64_encode(bytes), text);
    EXPECT_EQ(base64_decode(text), bytes);
  }
  const string all = randomBytes(100000);
  EXPECT_EQ(base64_decode(base64_encode(all)), all);
}

TEST(Base64, DecodingEndsWhereTheTextIsNoLongerBase64) {
  const char* const cases[][2] = {{"Zm9v\nYmFy", "foo"}, {"Zm8", "fo"}, {"Zg", "f"},   {"Z", ""},
                                  {"Zm9vY", "foo"},      {"=Zm9v", ""}, {" Zm9v", ""}, {"Zm9v-Zm9v", "foo"}};
  for (const auto& [text, bytes] : cases) EXPECT_EQ(base64_decode(text), bytes) << text;
  EXPECT_EQ(base64_decode_fixed_len("Zm9v", 5), string("foo\0\0", 5));
  EXPECT_EQ(base64_decode_fixed_len("Zm9v", 2), string(2, '\0'));
}

TEST(Hex, BothWays) {
  EXPECT_EQ(convertByteToChar(string("\0\xab", 2)), "00ab");
  EXPECT_EQ(convertCharToByte("0a00ff"), "\x0a\xff");  // zero bytes are left out
  EXPECT_EQ(convertCharToByte("aBc"), "\xab\xc0");
}

string encrypted(const string& body, std::size_t piece = 1000) {
  symmetric::EncryptContents encrypt(counting);
  string text;
  for (std::size_t at = 0; at < body.size(); at += piece) text += encrypt(body.substr(at, piece));
  return text + encrypt.finish();
}

TEST(Symmetric, BodiesAreWhatBrowsersMakeOfThem) {
  EXPECT_EQ(encrypted("hello"), "f9Etr7fpWZ0LhJrYwuPCHw==");
  const string inPieces(500, 'x');
  for (const std::size_t piece : {1, 47, 48, 100}) EXPECT_EQ(encrypted(inPieces, piece), encrypted(inPieces));
  for (const string body : {"hello", "sixteen bytes ok", "{\"User\": {\"name\": \"\xed\x99\x8d\"}}"}) {
    const string text = encrypted(body);
    EXPECT_EQ(base64_decode(text).size(), body.size() / 16 * 16 + 16);
    EXPECT_EQ(symmetric::DecryptContents(text, counting), body);
  }
  EXPECT_EQ(symmetric::DecryptContents(encrypted(string("a\0\0", 3)), counting), "a");
}

TEST(Symmetric, HostileBodiesAreRefusedOrHarmless) {
  for (const char* text : {"", "=", "Zg", "AAAAAAAAAAAAAAAAAAAA", "not base64"})
    EXPECT_FALSE(symmetric::DecryptContents(text, counting)) << text;
  for (int i = 0; i < 1000; ++i) {
    const auto body = symmetric::DecryptContents(base64_encode(randomBytes(40)), counting);
    ASSERT_TRUE(body);
    EXPECT_LE(body->size(), 32u);
  }
}

TEST(Symmetric, BlobsAreWholeBlocksUnderAnIvOfZeros) {
  // openssl enc -aes-256-cbc -nopad -K 000102..1f -iv 0, of 20 bytes and 12 zeros
  const string plain = "a fingerprint templ.", cipher = symmetric::encryptAES(plain, counting);
  EXPECT_EQ(convertByteToChar(cipher), "78ca8bd65c8193524bdf4e3a3947135efbb92ea5eba5ba830de531b0e28f69bf");
  EXPECT_EQ(symmetric::decryptAES(cipher, counting), plain + string(12, '\0'));
  EXPECT_EQ(symmetric::decryptAES(cipher.substr(0, 17), counting).substr(0, 16), plain.substr(0, 16));
  EXPECT_EQ(symmetric::encryptAES("", counting), "");
}

TEST(Keys, DigestsAreSaltedAndInBase64) {
  // printf 'SALTsecret' | openssl dgst -sha256 -binary | base64, with the 32 bytes of the salt
  EXPECT_EQ(keys::encryptSHA256Base64("secret", counting), "Azy0kfEpaM/U2ct01Zn/3M08QhWgCkm4QzCnZCz9na8=");
}

TEST(Keys, AStoredTokenAlwaysGivesTheSameKey) {
  // Databases hold such tokens (this one has a zero byte, which reading leaves out): when this fails, no
  // stored password and no template can be read any more.
  const string token = keys::encryptKey("a seed of thirty-one bytes, 005");
  EXPECT_EQ(token, "b39eed578cc707aa4b2410e19d605557bef73eb5069feb007cb20990607581fb");
  const KeyArray key = keys::generateKeyFromEncToken(token);
  EXPECT_EQ(convertByteToChar({key.data(), key.size()}),
            "231e04c77d19f830b328984803ae553cfe7f66d7894513eee4ae280c5375b49c");
  for (const string& broken : {string(), token.substr(2), token + "00", "xy" + token.substr(2)})
    EXPECT_THROW(keys::generateKeyFromEncToken(broken), std::runtime_error);
}

TEST(Keys, TheSessionHeaderHoldsTheKeyOfBodies) {
  EXPECT_EQ(keys::getSessionEncryptKey(""), std::nullopt);
  EXPECT_EQ(keys::getSessionEncryptKey("Zm9v"), keys::toKey("foo"));
  EXPECT_EQ(keys::getSessionEncryptKey(base64_encode({counting.data(), 32})), counting);
  EXPECT_EQ(keys::getSessionEncryptKey(base64_encode(string(33, 'x'))), KeyArray{});
}

TEST(Crypto, FramesAreWhatTerminalsMakeOfThem) {
  const Crypto cipher(counting);
  const string plain = "0123456789abcdefg";
  for (int i = 0; i < 2; ++i)  // no call changes the IV of the next
    EXPECT_EQ(convertByteToChar(cipher.encrypt(plain)),
              "d3de4a2c4c3d0e19497a9431f1fa762a20f1a2abbc584d898ca6fa3ecac4bb30");
  EXPECT_EQ(cipher.decrypt(cipher.encrypt(plain)), plain + string(15, '\0'));
  EXPECT_EQ(cipher.encrypt(""), "");

  Crypto other(Crypto::DEFAULT_COMMUNICATION_ENC_KEY);
  EXPECT_NE(other.encrypt(plain), cipher.encrypt(plain));
  other.setKey(counting);
  EXPECT_EQ(other.encrypt(plain), cipher.encrypt(plain));
}

}  // namespace quorvex::crypto
