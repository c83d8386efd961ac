#pragma once

#include <map>
#include <memory>
#include <string>

#include "common/json_file.h"

// Speaks to a running server as a browser does, through nginx: over HTTPS, or over HTTP with enciphered
// bodies.
class RestClient {
 public:
  enum Protocol { Http, Https };
  explicit RestClient(Protocol protocol = Https) : protocol_(protocol) {}

  struct Reply {
    int status = 0;  // of HTTP
    std::map<std::string, std::string> headers;
    quorvex::ptree json;
    int code() const { return json.get("Response.code", -1); }
  };
  Reply request(const std::string& method, const std::string& uri, const std::string& body = "");
  Reply logIn(const std::string& loginId,
              const std::string& password);  // later requests belong to the session

  const std::string& session() const { return session_; }

 private:
  const Protocol protocol_;
  std::string session_;
};

// The connection over which the server speaks to the browser. What waits throws after half a minute.
class WebSocketClient {
 public:
  WebSocketClient();
  ~WebSocketClient();

  void send(const std::string& text);
  void ping(int times, int size = 125);  // without a look at the pongs
  std::string readBytes(std::size_t size);  // of whole frames, as they come
  quorvex::ptree receive();
  std::string waitForClose();            // the reason
  int bind(const std::string& session);  // the result code

 private:
  struct Impl;
  const std::unique_ptr<Impl> impl_;
};
