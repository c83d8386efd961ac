#include "rest/front_web_server.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "common/file.h"
#include "support/site_test.h"

namespace {

namespace fs = std::filesystem;

class Certificate : public SiteTest {
 protected:
  // What the web server does with the two files when it starts, and browsers with the certificate.
  static bool fitsFor(const std::string& address) {
    const std::string check =
        "cd nginx/conf && openssl verify -purpose sslserver -CAfile quorvex_cert.crt "
        "quorvex_cert.crt >/dev/null && openssl x509 -in quorvex_cert.crt -noout -checkip " +
        address +
        " -checkhost $(uname -n) | grep -c ' does match' | grep -q 2 && "
        "openssl x509 -in quorvex_cert.crt -noout -subject -checkend 315000000 | grep -q 'CN = " +
        address +
        ", O = Orvanta Inc.' && [ \"$(openssl x509 -in quorvex_cert.crt -noout -pubkey)\" = "
        "\"$(openssl pkey -in quorvex_cert.key -pubout)\" ]";
    return std::system(check.c_str()) == 0;
  }
};

TEST_F(Certificate, IsMadeAnewForAnotherAddressAndWhenAFileIsMissing) {
  EXPECT_THROW(rest::makeCertificate("10.0.0.1"), std::runtime_error);  // there is no folder
  fs::create_directories("nginx/conf");
  EXPECT_TRUE(rest::makeCertificate("10.0.0.1"));
  EXPECT_TRUE(fitsFor("10.0.0.1"));
  EXPECT_EQ(fs::status("nginx/conf/quorvex_cert.key").permissions(),
            fs::perms::owner_read | fs::perms::owner_write);

  const std::string first = quorvex::readFile("nginx/conf/quorvex_cert.key");
  EXPECT_FALSE(rest::makeCertificate("10.0.0.1"));
  EXPECT_EQ(quorvex::readFile("nginx/conf/quorvex_cert.key"), first);

  fs::remove("nginx/conf/quorvex_cert.crt");
  EXPECT_TRUE(rest::makeCertificate("10.0.0.1"));
  EXPECT_TRUE(rest::makeCertificate("10.0.0.2"));
  EXPECT_TRUE(fitsFor("10.0.0.2"));
}

TEST_F(Certificate, StaysWhenOthersHaveSignedIt) {
  fs::create_directories("nginx/conf");
  rest::makeCertificate("10.0.0.1");
  ASSERT_EQ(std::system("cd nginx/conf && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 "
                        "-nodes -subj /CN=Owner -keyout owner.key -out owner.crt 2>/dev/null && "
                        "openssl x509 -in quorvex_cert.crt -CA owner.crt -CAkey owner.key -out signed.crt && "
                        "mv signed.crt quorvex_cert.crt"),
            0);
  EXPECT_FALSE(rest::makeCertificate("10.0.0.2"));
}

TEST_F(Certificate, IsReadAgainByTheWebServer) {
  fs::create_directory("nginx");
  std::ofstream("nginx/nginx") << "#!/bin/sh\necho \"$@\" >>called\n";
  fs::permissions("nginx/nginx", fs::perms::owner_all);
  rest::reloadWebServer();
  EXPECT_EQ(quorvex::readFile("called"), "-s reload -p nginx\n");
}

}  // namespace
