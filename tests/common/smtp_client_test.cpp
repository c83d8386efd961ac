#include "common/smtp_client.h"

#include <gmock/gmock.h>

#include <future>
#include <regex>

#include "common/configuration.h"
#include "common/crypto/encoding.h"
#include "support/mail_server.h"

using quorvex::Mail;
using quorvex::SmtpClient;
using quorvex::SmtpServer;

namespace {

// What the server heard, without what differs from mail to mail.
std::string heardBy(MailServer& server) {
  return std::regex_replace(server.heard(), std::regex("(Date|Message-ID): .*"), "$1");
}

TEST(SmtpClient, SendsMailsInEachKindOfSession) {
  const struct {
    SmtpServer::Security security;
    std::string offers, logIn;
  } cases[] = {{SmtpServer::Plain, "AUTH LOGIN", "AUTH LOGIN\ndQ==\ncA==\n"},
               {SmtpServer::Plain, "AUTH DIGEST-MD5 CRAM-MD5",
                "AUTH CRAM-MD5\ndSA4ZmVmNjNjMmUyYTkyMzI5OTIzYWMwMzUzY2I1YjAzYw==\n"},
               {SmtpServer::Tls, "auth login plain", "AUTH PLAIN AHUAcA==\n"},
               {SmtpServer::StartTls, "AUTH PLAIN", "STARTTLS\nEHLO [127.0.0.1]\nAUTH PLAIN AHUAcA==\n"}};
  for (const auto& [security, offers, logIn] : cases) {
    MailServer server(security, offers);
    {
      SmtpClient client({" localhost ", security, server.port(), "u", "p"});
      client.send({"Gate <door@site>", "ann@site", "Alarm\r\nBcc: x", std::string(60, 'a')});
    }
    EXPECT_EQ(
        heardBy(server),
        "EHLO [127.0.0.1]\n" + logIn +
            "MAIL FROM:<door@site>\nRCPT TO:<ann@site>\nDATA\n"
            "Date\nFrom: <door@site>\nTo: <ann@site>\nSubject: =?UTF-8?B?QWxhcm0gIEJjYzogeA==?=\nMessage-ID\n"
            "MIME-Version: 1.0\nContent-Type: text/plain; charset=UTF-8\nContent-Transfer-Encoding: "
            "base64\n\n"
            "YWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFh\nYWFh\n."
            "\nQUIT\nend\n");
  }
}

TEST(SmtpClient, ARefusedRecipientDoesNotStopTheOthers) {
  MailServer server(SmtpServer::Plain);
  {
    SmtpClient client({"127.0.0.1", SmtpServer::Plain, server.port()});
    EXPECT_THROW(client.send({"door@site", "nobody@site", "Alarm", ""}), quorvex::SmtpRefusal);
    EXPECT_TRUE(client.isReady());
    client.send({"door@site", "ann@site", "Tür: 門門門門門門門門門門門門門", ""});
  }
  const std::string heard = heardBy(server);
  EXPECT_EQ(heard.substr(0, heard.find("Date")),
            "EHLO [127.0.0.1]\nMAIL FROM:<door@site>\nRCPT TO:<nobody@site>\n"
            "RSET\nMAIL FROM:<door@site>\nRCPT TO:<ann@site>\nDATA\n");
  EXPECT_NE(heard.find("Subject: =?UTF-8?B?" + quorvex::crypto::base64_encode("Tür: 門門門門門門門門門門門") +
                       "?=\n"
                       " =?UTF-8?B?" +
                       quorvex::crypto::base64_encode("門門") + "?=\n"),
            std::string::npos)
      << heard;
}

TEST(SmtpClient, WritesToAddressesAlone) {
  for (const char* const address : {"", "x>\r\nDATA", "Ann <x>\r\nDATA>", "Ann <ann@site", "ann site"})
    EXPECT_THROW(Mail("door@site", address, "Alarm", ""), std::runtime_error) << address;
}

TEST(SmtpClient, TrustsNoOtherServer) {
  const auto failure = [](const char* name, SmtpServer::Security security, const MailServer& server) {
    try {
      SmtpClient client({name, security, server.port()});
      return std::string();
    } catch (const std::runtime_error& e) {
      return std::string(e.what());
    }
  };
  MailServer plain(SmtpServer::Plain), meddling(SmtpServer::StartTls), secure(SmtpServer::Tls);
  meddling.answerNext("STARTTLS", "220 go ahead\r\n250 not from the server");
  EXPECT_EQ(failure("localhost", SmtpServer::StartTls, plain), "the server offers no STARTTLS");
  EXPECT_EQ(failure("localhost", SmtpServer::StartTls, meddling), "unexpected text before the handshake");
  EXPECT_THAT(failure("127.0.0.1", SmtpServer::Tls, secure), testing::HasSubstr("certificate verify failed"));
  EXPECT_EQ(failure("localhost", SmtpServer::Tls, secure), "");
}

TEST(SmtpClient, GivesUpASilentServerWhenThisOneStops) {
  boost::asio::io_context context;
  boost::asio::ip::tcp::acceptor silent(context, {boost::asio::ip::address_v4::loopback(), 0});
  auto session = std::async(std::launch::async, [&] {
    SmtpClient client({"127.0.0.1", SmtpServer::Plain, silent.local_endpoint().port()});
  });
  const auto link = silent.accept();
  quorvex::Configuration::stopServer(true);
  EXPECT_EQ(session.wait_for(std::chrono::seconds(1)), std::future_status::ready);
  quorvex::Configuration::stopServer(false);
  EXPECT_THROW(session.get(), std::runtime_error);
}

}  // namespace
