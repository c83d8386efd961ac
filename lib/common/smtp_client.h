#pragma once

#include <memory>
#include <stdexcept>
#include <string>

namespace quorvex {

struct SmtpServer {
  enum Security { Plain, Tls, StartTls };

  std::string address;
  Security security = Plain;
  int port = 0;           // 0: the usual one
  std::string user = {};  // empty: no log-in
  std::string password = {};
};

// A mail keeps its date and its id however often it is sent.
struct Mail {
  // All text is UTF-8. An address may stand behind a name: "Gate <alarm@site.example>". One that is none
  // throws std::runtime_error.
  Mail(const std::string& from, const std::string& to, const std::string& subject, const std::string& text);

  std::string sender, recipient;  // in brackets
  std::string text;               // with its header
};

// What the server answers instead of a yes.
struct SmtpRefusal : std::runtime_error {
  SmtpRefusal(const std::string& what, bool isTemporary) : runtime_error(what), temporary(isTemporary) {}
  const bool temporary;  // later the same may pass
};

// One session with a mail server, over at once when this server stops. Certificates are checked against those
// that the machine trusts. What fails throws std::runtime_error.
class SmtpClient {
 public:
  explicit SmtpClient(const SmtpServer& server);  // connects and logs in
  ~SmtpClient();                                  // says goodbye
  SmtpClient(const SmtpClient&) = delete;
  SmtpClient& operator=(const SmtpClient&) = delete;

  void send(const Mail& mail);  // takes a minute at most
  bool isReady();  // for one more mail, whatever became of the last; else the link has broken off

 private:
  class Session;
  const std::unique_ptr<Session> session_;
};

}  // namespace quorvex
