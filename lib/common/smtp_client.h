#pragma once

#include <memory>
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

// One session with a mail server, over in a minute at most and at once when this server stops. Certificates
// are checked against those that the machine trusts. What fails throws std::runtime_error.
class SmtpClient {
 public:
  explicit SmtpClient(const SmtpServer& server);  // connects and logs in
  ~SmtpClient();                                  // says goodbye
  SmtpClient(const SmtpClient&) = delete;
  SmtpClient& operator=(const SmtpClient&) = delete;

  // Subject and text are UTF-8. After a failure, such as a refused recipient, the next mail may still pass.
  void send(const std::string& from, const std::string& to, const std::string& subject,
            const std::string& text);

 private:
  class Session;
  const std::unique_ptr<Session> session_;
};

}  // namespace quorvex
