#include <openssl/bio.h>
#include <openssl/evp.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "browser.h"

namespace {

// Written from what a browser knows, not with the server's own functions: the key is the text's 32 bytes, the
// IV is the first half of it, and the padding is the usual one.
std::string cipher(bool encrypt, const std::string& bytes, const std::string& key) {
  std::vector<unsigned char> out(bytes.size() + 16);
  int size = 0, rest = 0;
  const auto* const raw = reinterpret_cast<const unsigned char*>(key.data());
  const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> aes(EVP_CIPHER_CTX_new(),
                                                                       EVP_CIPHER_CTX_free);
  if (!EVP_CipherInit(aes.get(), EVP_aes_256_cbc(), raw, raw, encrypt) ||
      !EVP_CipherUpdate(aes.get(), out.data(), &size, reinterpret_cast<const unsigned char*>(bytes.data()),
                        static_cast<int>(bytes.size())) ||
      !EVP_CipherFinal(aes.get(), out.data() + size, &rest))
    throw std::runtime_error("the body is not enciphered as expected");
  return {out.begin(), out.begin() + size + rest};
}

std::string toBase64(const std::string& bytes) {
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
  text.resize(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                              reinterpret_cast<const unsigned char*>(bytes.data()),
                              static_cast<int>(bytes.size())));
  return text;
}

std::string fromBase64(const std::string& text) {
  std::string bytes(text.size(), '\0');
  const int size =
      EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                      reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
  bytes.resize(std::max(size, 0) - std::count(text.begin(), text.end(), '='));
  return bytes;
}

// One request over a connection of its own.
std::string exchange(bool https, const std::string& request) {
  static SSL_CTX* const tls = SSL_CTX_new(TLS_client_method());
  const std::unique_ptr<BIO, void (*)(BIO*)> server(
      https ? BIO_new_ssl_connect(tls) : BIO_new_connect("127.0.0.1:80"), BIO_free_all);
  if (https) BIO_set_conn_hostname(server.get(), "127.0.0.1:443");
  if (BIO_write(server.get(), request.data(), static_cast<int>(request.size())) <= 0)
    throw std::runtime_error("nginx does not answer");
  std::string reply;
  char buffer[65536];
  for (int n; (n = BIO_read(server.get(), buffer, sizeof buffer)) > 0;) reply.append(buffer, n);
  return reply;
}

RestClient::Reply parse(const std::string& text, std::string& body) {
  RestClient::Reply reply;
  std::istringstream lines(text);
  std::string line;
  lines >> line >> reply.status;
  std::getline(lines, line);
  while (std::getline(lines, line) && line != "\r") {
    const std::size_t colon = line.find(": ");
    reply.headers[line.substr(0, colon)] = line.substr(colon + 2, line.size() - colon - 3);
  }
  body.assign(std::istreambuf_iterator<char>(lines), {});
  return reply;
}

}  // namespace

RestClient::Reply RestClient::request(const std::string& method, const std::string& uri,
                                      const std::string& body) {
  const std::string ownKey = toBase64("a key that the browser has made.");
  const bool enciphered = protocol_ == Http;
  const std::string& key = session_.empty() ? ownKey : session_;
  const std::string content =
      enciphered && !body.empty() ? toBase64(cipher(true, body, fromBase64(key))) : body;

  std::string text =
      method + ' ' + uri + " HTTP/1.0\r\nContent-Length: " + std::to_string(content.size()) + "\r\n";
  if (enciphered) text += "qx-session-key: " + ownKey + "\r\n";
  if (!session_.empty()) text += "qx-session-id: " + session_ + "\r\n";

  std::string answer;
  Reply reply = parse(exchange(protocol_ == Https, text + "\r\n" + content), answer);
  const auto fresh = reply.headers.find("qx-session-id");
  if (fresh != reply.headers.end()) session_ = fresh->second;
  if (enciphered)
    answer = cipher(false, fromBase64(answer), fromBase64(session_.empty() ? ownKey : session_));
  reply.json = quorvex::parseJson(answer);
  return reply;
}

RestClient::Reply RestClient::logIn(const std::string& loginId, const std::string& password) {
  return request("POST", "/api/login",
                 R"({"User": {"login_id": ")" + loginId + R"(", "password": ")" + password + R"("}})");
}
