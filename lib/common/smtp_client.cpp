#include "common/smtp_client.h"

#include <openssl/hmac.h>

#include <algorithm>
#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/trim.hpp>
#include <boost/asio.hpp>
#include <boost/asio/ssl.hpp>
#include <ctime>
#include <future>
#include <thread>

#include "common/configuration.h"
#include "common/crypto/encoding.h"
#include "common/logger.h"

namespace quorvex {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using boost::system::error_code;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr auto longestTalk = 60s;  // about a mail, or until the log-in; filters take their time
constexpr auto longestCall = 10s;  // to one address, or over a link that may be broken
constexpr auto stopCheck = 100ms;
constexpr std::size_t longestLine = 8192;
constexpr std::size_t longestReply = 65536;
constexpr int usualPorts[] = {25, 465, 587};

std::string address(std::string text, const char* whose) {
  boost::trim(text);
  const std::size_t bracket = text.find('<');
  if (bracket != std::string::npos && text.back() == '>')
    text = text.substr(bracket + 1, text.size() - bracket - 2);
  const auto fits = [](char c) { return c > ' ' && c <= '~' && c != '<' && c != '>'; };
  if (text.empty() || !std::all_of(text.begin(), text.end(), fits))
    throw std::runtime_error(std::string("invalid mail address of the ") + whose);
  return "<" + text + ">";
}

// Encoded words of whole characters, in lines of at most 76.
std::string subjectLine(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
  std::string line = "Subject:";
  for (std::size_t start = 0, end; start < text.size(); start = end) {
    end = std::min(start + 39, text.size());
    while (end < text.size() && end > start + 36 && (text[end] & 0xC0) == 0x80) --end;
    line += (start ? "\r\n =?UTF-8?B?" : " =?UTF-8?B?") +
            crypto::base64_encode(text.substr(start, end - start)) + "?=";
  }
  return line;
}

std::string mailText(const std::string& from, const std::string& to, const std::string& subject,
                     const std::string& text) {
  const std::time_t now = std::time(nullptr);
  std::tm utc;
  char date[40];
  std::strftime(date, sizeof date, "%a, %d %b %Y %H:%M:%S +0000", gmtime_r(&now, &utc));
  const std::string id = crypto::convertByteToChar(crypto::randomBytes(16));
  std::string mail = std::string("Date: ") + date + "\r\nFrom: " + from + "\r\nTo: " + to + "\r\n" +
                     subjectLine(subject) + "\r\nMessage-ID: <" + id +
                     "@quorvex>\r\n"
                     "MIME-Version: 1.0\r\n"
                     "Content-Type: text/plain; charset=UTF-8\r\n"
                     "Content-Transfer-Encoding: base64\r\n";
  const std::string content = crypto::base64_encode(text);
  for (std::size_t i = 0; i < content.size(); i += 76) mail += "\r\n" + content.substr(i, 76);
  return mail;
}

// The system's resolver cannot be interrupted, so it works in a thread that may be left behind.
std::vector<tcp::endpoint> resolve(const std::string& host, int port) {
  std::packaged_task<std::vector<tcp::endpoint>()> task([host, port] {
    asio::io_context context;
    const auto found = tcp::resolver(context).resolve(host, std::to_string(port));
    return std::vector<tcp::endpoint>(found.begin(), found.end());
  });
  auto endpoints = task.get_future();
  std::thread(std::move(task)).detach();
  const auto end = Clock::now() + longestCall;
  while (endpoints.wait_for(stopCheck) != std::future_status::ready)
    if (Clock::now() > end || Configuration::stopServer()) throw std::runtime_error("no address of " + host);
  return endpoints.get();
}

std::string hmacMd5(const std::string& key, const std::string& text) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  if (!HMAC(EVP_md5(), key.data(), static_cast<int>(key.size()),
            reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest, &size))
    throw std::runtime_error("no MD5 here");
  return std::string(reinterpret_cast<const char*>(digest), size);
}

}  // namespace

Mail::Mail(const std::string& from, const std::string& to, const std::string& subject,
           const std::string& content)
    : sender(address(from, "sender")),
      recipient(address(to, "recipient")),
      text(mailText(sender, recipient, subject, content)) {}

class SmtpClient::Session {
 public:
  void open(const SmtpServer& server) {
    const std::string name = boost::trim_copy(server.address);
    connect(resolve(name, server.port ? server.port : usualPorts[server.security]));
    allow(longestTalk);
    if (server.security == SmtpServer::Tls) secure(name);
    expect('2', "the connection");
    greet();
    if (server.security == SmtpServer::StartTls) {
      if (!offers("STARTTLS")) throw std::runtime_error("the server offers no STARTTLS");
      command("STARTTLS", '2');
      // What came before the handshake came from anybody.
      if (!received_.empty()) throw std::runtime_error("unexpected text before the handshake");
      secure(name);
      greet();
    }
    if (!server.user.empty()) logIn(server);
  }

  // What follows has so much time.
  void allow(Clock::duration time) { end_ = Clock::now() + time; }

  // Sends a line and returns the reply, which must begin with that digit. Otherwise `what` was refused.
  std::string command(const std::string& line, char digit, const char* what = "the connection") {
    write(line + "\r\n");
    return expect(digit, what);
  }

  void write(const std::string& text) {
    step([&](auto done) {
      secured_ ? asio::async_write(stream_, asio::buffer(text), done)
               : asio::async_write(socket_, asio::buffer(text), done);
    });
  }

 private:
  // To the first address that answers.
  void connect(const std::vector<tcp::endpoint>& endpoints) {
    for (std::size_t i = 0; i < endpoints.size(); ++i) {
      allow(longestCall);
      try {
        return step([&](auto done) { socket_.async_connect(endpoints[i], done); });
      } catch (const std::exception&) {
        if (i + 1 == endpoints.size()) throw;
        socket_.close();
      }
    }
  }

  // Runs one operation to its end. One that takes too long ends the session.
  template <class Start>
  void step(Start start) {
    error_code result;
    start([&](const error_code& error, const auto&...) { result = error; });
    context_.restart();
    while (!context_.stopped() && Clock::now() < end_ && !Configuration::stopServer())
      context_.run_for(stopCheck);
    if (!context_.stopped()) {
      socket_.close();
      context_.run();
      result = asio::error::timed_out;
    }
    if (result) throw boost::system::system_error(result);
  }

  std::string readLine() {
    step([&](auto done) {
      const auto buffer = asio::dynamic_buffer(received_, longestLine);
      secured_ ? asio::async_read_until(stream_, buffer, '\n', done)
               : asio::async_read_until(socket_, buffer, '\n', done);
    });
    const std::size_t end = received_.find('\n') + 1;
    const std::string line = received_.substr(0, end);
    received_.erase(0, end);
    return line;
  }

  // A reply of several lines has a "-" behind the code of all but the last.
  std::string expect(char digit, const char* what) {
    std::string reply, line;
    do {
      line = readLine();
      reply += line;
      if (reply.size() > longestReply) throw std::runtime_error("endless reply");
    } while (line.size() > 3 && line[3] == '-');
    if (reply[0] != digit)
      throw SmtpRefusal(
          std::string("the server refuses ") + what + ": " + reply.substr(0, reply.find_first_of("\r\n")),
          reply[0] == '4');
    return reply;
  }

  void secure(const std::string& host) {
    tls_.set_default_verify_paths();
    stream_.set_verify_mode(asio::ssl::verify_peer);
    stream_.set_verify_callback(asio::ssl::host_name_verification(host));
    error_code noAddress;
    asio::ip::make_address(host, noAddress);
    if (noAddress) SSL_set_tlsext_host_name(stream_.native_handle(), host.c_str());
    step([&](auto done) { stream_.async_handshake(asio::ssl::stream_base::client, done); });
    secured_ = true;
  }

  void greet() {
    const asio::ip::address own = socket_.local_endpoint().address();
    offers_ = command("EHLO [" + std::string(own.is_v6() ? "IPv6:" : "") + own.to_string() + "]", '2');
    boost::to_upper(offers_);
  }

  // Lines are like "250-AUTH LOGIN PLAIN".
  bool offers(const std::string& extension, const std::string& kind = "") const {
    std::istringstream lines(offers_);
    for (std::string line; std::getline(lines, line);)
      if (line.find(extension) == 4 && line.find(kind) != std::string::npos) return true;
    return false;
  }

  void logIn(const SmtpServer& server) {
    using crypto::base64_encode;
    const char* const what = "the log-in";
    if (offers("AUTH", " PLAIN")) {
      command("AUTH PLAIN " + base64_encode('\0' + server.user + '\0' + server.password), '2', what);
    } else if (offers("AUTH", " LOGIN")) {
      command("AUTH LOGIN", '3', what);
      command(base64_encode(server.user), '3', what);
      command(base64_encode(server.password), '2', what);
    } else if (offers("AUTH", " CRAM-MD5")) {
      const std::string question = crypto::base64_decode(command("AUTH CRAM-MD5", '3', what).erase(0, 4));
      const std::string proof = crypto::convertByteToChar(hmacMd5(server.password, question));
      command(base64_encode(server.user + ' ' + proof), '2', what);
    } else {
      throw std::runtime_error("the server offers no log-in with a password");
    }
  }

  Clock::time_point end_;
  asio::io_context context_;
  asio::ssl::context tls_{asio::ssl::context::tls_client};
  asio::ssl::stream<tcp::socket> stream_{context_, tls_};
  tcp::socket& socket_ = stream_.next_layer();
  bool secured_ = false;
  std::string received_;  // and not yet read
  std::string offers_;    // the reply to EHLO
};

SmtpClient::SmtpClient(const SmtpServer& server) : session_(std::make_unique<Session>()) {
  session_->open(server);
}

SmtpClient::~SmtpClient() {
  try {
    session_->write("QUIT\r\n");
  } catch (const std::exception& e) {
    log(Debug, "SYS") << "mail server: " << e.what();
  }
}

void SmtpClient::send(const Mail& mail) {
  session_->allow(longestTalk);
  session_->command("MAIL FROM:" + mail.sender, '2', "the sender");
  session_->command("RCPT TO:" + mail.recipient, '2', "the recipient");
  session_->command("DATA", '3', "the text");
  session_->command(mail.text + "\r\n.", '2', "the text");
}

bool SmtpClient::isReady() {
  try {
    session_->allow(longestCall);
    session_->command("RSET", '2');
    return true;
  } catch (const std::exception& e) {
    log(Debug, "SYS") << "mail server: " << e.what();
    return false;
  }
}

}  // namespace quorvex
