#include "rest/front_web_server.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>
#include <sys/utsname.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <stdexcept>

#include "common/configuration.h"
#include "common/file.h"
#include "common/logger.h"

using quorvex::Configuration;

namespace rest {
namespace {

const std::string keyFile = "nginx/conf/quorvex_cert.key";
const std::string certificateFile = "nginx/conf/quorvex_cert.crt";

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

void check(bool ok) {
  if (!ok) throw std::runtime_error("failed to make a certificate");
}

void addName(X509_NAME* name, const char* field, const std::string& value) {
  const auto* const bytes = reinterpret_cast<const unsigned char*>(value.c_str());
  check(X509_NAME_add_entry_by_txt(name, field, MBSTRING_ASC, bytes, -1, -1, 0));
}

void addExtension(X509* certificate, int id, const std::string& value) {
  X509V3_CTX context;
  X509V3_set_ctx_nodb(&context);
  X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
  const Owned<X509_EXTENSION> extension(X509V3_EXT_conf_nid(nullptr, &context, id, value.c_str()),
                                        X509_EXTENSION_free);
  check(extension && X509_add_ext(certificate, extension.get(), -1));
}

// Whoever comes by one of these is not warned. A name of other characters could bring entries of its own.
std::string namesOf(const std::string& address) {
  utsname board{};
  uname(&board);
  const std::string name = board.nodename;
  const bool sound = !name.empty() && std::all_of(name.begin(), name.end(), [](unsigned char c) {
    return std::isalnum(c) || c == '-' || c == '.' || c == '_';
  });
  return "IP:" + address + (sound ? ",DNS:" + name : "");
}

Owned<X509> makeSelfSigned(EVP_PKEY* key, const std::string& address) {
  constexpr long tenYears = 3650L * 24 * 60 * 60;
  Owned<X509> certificate(X509_new(), X509_free);
  X509* const x = certificate.get();
  // Firefox refuses a second certificate of the same name and number for good.
  std::uint64_t number = 0;
  check(RAND_bytes(reinterpret_cast<unsigned char*>(&number), sizeof number) == 1);
  check(x && X509_set_version(x, 2) && ASN1_INTEGER_set_uint64(X509_get_serialNumber(x), number) &&
        X509_gmtime_adj(X509_getm_notBefore(x), 0) && X509_gmtime_adj(X509_getm_notAfter(x), tenYears) &&
        X509_set_pubkey(x, key));

  X509_NAME* const name = X509_get_subject_name(x);
  addName(name, "C", "KR");
  addName(name, "CN", address);
  addName(name, "O", "Orvanta Inc.");
  check(X509_set_issuer_name(x, name));

  addExtension(x, NID_basic_constraints, "critical,CA:TRUE");
  // Chromium speaks to no server whose key may not sign and encipher.
  addExtension(x, NID_key_usage, "critical,digitalSignature,keyEncipherment,keyCertSign,cRLSign");
  addExtension(x, NID_subject_alt_name, namesOf(address));
  addExtension(x, NID_subject_key_identifier, "hash");
  addExtension(x, NID_netscape_cert_type, "server,sslCA");
  addExtension(x, NID_netscape_comment, "Orvanta Inc.");
  check(X509_sign(x, key, EVP_sha256()));
  return certificate;
}

// Whether nginx's present certificate may stay. One that others have signed is the owner's.
bool isGoodFor(const std::string& address) {
  const Owned<BIO> file(BIO_new_file(certificateFile.c_str(), "r"), BIO_free_all);
  const Owned<X509> present(file ? PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr) : nullptr,
                            X509_free);
  if (!present || !std::filesystem::exists(keyFile)) return false;
  if (X509_NAME_cmp(X509_get_subject_name(present.get()), X509_get_issuer_name(present.get())) != 0)
    return true;
  return address == Configuration::instance().getAddrSSL() &&
         X509_check_ip_asc(present.get(), address.c_str(), 0) == 1;
}

// The text that `write` puts into a BIO.
template <class Write>
std::string pem(Write write) {
  const Owned<BIO> bio(BIO_new(BIO_s_mem()), BIO_free_all);
  check(bio && write(bio.get()));
  char* text = nullptr;
  const long size = BIO_get_mem_data(bio.get(), &text);
  return std::string(text, size);
}

// A board without a network still needs a name in its certificate.
std::string firstAddress() {
  const auto addresses = Configuration::getServerIpList();
  return addresses.empty() ? "127.0.0.1" : addresses.front().second.get("ip", "");
}

}  // namespace

bool makeCertificate(std::string address) {
  if (address == "0.0.0.0") address = firstAddress();
  if (isGoodFor(address)) return false;

  const Owned<EVP_PKEY> key(EVP_RSA_gen(2048), EVP_PKEY_free);
  check(key != nullptr);
  const Owned<X509> certificate = makeSelfSigned(key.get(), address);
  const std::string keyText = pem([&](BIO* bio) {
    return PEM_write_bio_PrivateKey(bio, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  });
  const std::string certificateText =
      pem([&](BIO* bio) { return PEM_write_bio_X509(bio, certificate.get()); });

  // The web server starts only with a certificate and a key that belong together. Killed between the two,
  // this leaves no certificate, and the web server's start makes both.
  quorvex::writeFile(keyFile + ".new", keyText, 0600);
  quorvex::writeFile(certificateFile + ".new", certificateText);
  std::filesystem::remove(certificateFile);
  std::filesystem::rename(keyFile + ".new", keyFile);
  std::filesystem::rename(certificateFile + ".new", certificateFile);
  Configuration::instance().setAddrSSL(address);
  return true;
}

void reloadWebServer() {
  log(Info, "SYS") << "reload webserver";
  // Standard output belongs to the launcher.
  if (std::system("nginx/nginx -s reload -p nginx >&2") != 0)
    log(Warning, "SYS") << "the web server did not reload";
}

}  // namespace rest
