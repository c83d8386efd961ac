#pragma once

#include <sys/socket.h>

#include <algorithm>
#include <boost/asio.hpp>
#include <boost/asio/ssl.hpp>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <vector>

#include "common/smtp_client.h"
#include "support/scratch.h"

// A mail server on this machine that notes what it is told, line by line, and refuses nothing but recipients
// whose name begins with "no", and what it is asked to. Its certificate is for "localhost", and this process
// trusts it.
class MailServer {
 public:
  using Security = quorvex::SmtpServer::Security;

  // `offers` are the lines that follow EHLO, such as "AUTH PLAIN".
  explicit MailServer(Security security, const std::string& offers = "AUTH PLAIN")
      : security_(security), offers_(offers) {
    const std::string certificate = folder_ / "certificate", key = folder_ / "key";
    const std::string make =
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2"
        " -subj /CN=localhost -addext subjectAltName=DNS:localhost -out " +
        certificate + " -keyout " + key + " 2>" + (folder_ / "log");
    if (std::system(make.c_str()) != 0) throw std::runtime_error("openssl makes no certificate");
    setenv("SSL_CERT_FILE", certificate.c_str(), 1);
    tls_.use_certificate_file(certificate, boost::asio::ssl::context::pem);
    tls_.use_private_key_file(key, boost::asio::ssl::context::pem);
    thread_ = std::thread([this] { serve(); });
  }
  ~MailServer() {
    shutdown(acceptor_.native_handle(), SHUT_RDWR);  // wakes accept()
    thread_.join();
  }

  int port() const { return acceptor_.local_endpoint().port(); }

  // All lines so far, once there have been so many sessions.
  std::string heard(int sessions = 1) {
    std::unique_lock<std::mutex> lock(mutex_);
    ended_.wait(lock, [&] { return sessions_ >= sessions; });
    return heard_;
  }

  // The next line that begins like this, or "greeting", gets another answer than usual; with none the server
  // hangs up.
  void answerNext(const std::string& line, const std::string& answer = "") {
    const std::lock_guard<std::mutex> lock(mutex_);
    answers_.emplace_back(line, answer);
  }

 private:
  using Stream = boost::asio::ssl::stream<boost::asio::ip::tcp::socket>;

  void serve() {
    for (;;) {
      Stream client(context_, tls_);
      boost::system::error_code closed;
      acceptor_.accept(client.next_layer(), closed);
      if (closed) return;
      std::string end = "end";
      try {
        talk(client);
      } catch (const std::exception& e) {
        end = e.what();
      }
      const std::lock_guard<std::mutex> lock(mutex_);
      heard_ += end + "\n";
      ++sessions_;
      ended_.notify_all();
    }
  }

  void talk(Stream& client) {
    namespace asio = boost::asio;
    bool secured = false;
    std::string received;
    const auto secure = [&] {
      client.handshake(Stream::server);
      secured = true;
    };
    const auto say = [&](const std::string& line) {
      if (line.empty()) throw std::runtime_error("hung up");
      const std::string text = line + "\r\n";
      secured ? asio::write(client, asio::buffer(text))
              : asio::write(client.next_layer(), asio::buffer(text));
    };
    const auto hear = [&] {
      auto buffer = asio::dynamic_buffer(received);
      const std::size_t end = secured ? asio::read_until(client, buffer, "\r\n")
                                      : asio::read_until(client.next_layer(), buffer, "\r\n");
      const std::string line = received.substr(0, end - 2);
      received.erase(0, end);
      const std::lock_guard<std::mutex> lock(mutex_);
      heard_ += line + "\n";
      return line;
    };

    if (security_ == Security::Tls) secure();
    say(answerTo("greeting", "220 localhost"));
    for (std::string line = hear(); line != "QUIT"; line = hear()) {
      const std::string word = line.substr(0, 4);
      if (word == "EHLO") {
        say("250-localhost\r\n250-" + std::string(security_ == Security::StartTls ? "STARTTLS" : "8BITMIME") +
            "\r\n250 " + offers_);
      } else if (line == "STARTTLS") {
        say(answerTo(line, "220 go ahead"));
        secure();
      } else if (line == "AUTH LOGIN") {
        say("334 VXNlcm5hbWU6");
        hear();
        say("334 UGFzc3dvcmQ6");
        hear();
        say("235 welcome");
      } else if (line == "AUTH CRAM-MD5") {
        say("334 PDE4OTYuNjk3MTcwOTUyQHBvc3RvZmZpY2U+");
        hear();
        say("235 welcome");
      } else if (line == "DATA") {
        say("354 go on");
        while (hear() != ".") {
        }
        say(answerTo(".", "250 taken"));
      } else {
        say(answerTo(line, line.rfind("RCPT TO:<no", 0) == 0 ? "550 nobody of that name" : "250 yes"));
      }
    }
  }

  std::string answerTo(const std::string& line, const std::string& usual) {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto other = std::find_if(answers_.begin(), answers_.end(),
                                    [&](const auto& each) { return line.rfind(each.first, 0) == 0; });
    if (other == answers_.end()) return usual;
    const std::string answer = other->second;
    answers_.erase(other);
    return answer;
  }

  const Security security_;
  const std::string offers_;
  ScratchFolder folder_;
  boost::asio::io_context context_;
  boost::asio::ssl::context tls_{boost::asio::ssl::context::tls_server};
  boost::asio::ip::tcp::acceptor acceptor_{context_, {boost::asio::ip::address_v4::loopback(), 0}};
  std::thread thread_;

  std::mutex mutex_;  // guards what follows
  std::condition_variable ended_;
  std::string heard_;
  int sessions_ = 0;
  std::vector<std::pair<std::string, std::string>> answers_;
};
