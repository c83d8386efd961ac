#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "rest/web_response.h"

class ServiceTask;
class WebSession;

// A request as the front web server passes it on, and what it collects on its way through the server.
class WebRequest {
 public:
  enum Method { Other, Post, Get, Put, Delete };
  static constexpr int MAX_CONTENT_LENGTH = 10 * 1024 * 1024;  // a body must be shorter

  // FastCGI parameters: texts of the form NAME=value, and a null pointer at the end.
  void parse(const char* const* parameters);
  // False when the text is not JSON; the request then goes on without a body.
  bool parseContent(const std::string& body);
  void dropContent() { json_ = {}; }  // when nobody will read it any more, since it may be large

  const std::string& uri() const { return uri_; }  // without the query string
  const std::string& method() const { return method_; }
  Method methodType() const { return methodType_; }
  bool isHttps() const { return https_; }
  const std::string& address() const { return address_; }  // of the browser
  int contentLength() const { return contentLength_; }
  const std::string& sessionKey() const { return sessionKey_; }
  const std::map<std::string, std::string>& getQueryParameters() const { return query_; }
  const quorvex::ptree& json() const { return json_; }  // empty without a body
  bool hasJson() const { return hasJson_; }             // although it may be {}

  std::string str() const;  // one line for the log

  std::string id;         // the first number after a "/" of the URI
  std::string sessionId;  // of the browser's header, or of the session that it has just been given
  std::shared_ptr<WebSession> session;
  std::shared_ptr<ServiceTask> task;             // sent to its service when the operation has ended
  std::optional<std::chrono::seconds> patience;  // with the task, in place of the settings'
  WebResponse response;

 private:
  void parseQueryParameters(const std::string& text);

  std::string uri_;
  std::string method_;
  std::string sessionKey_;
  std::string address_;
  std::map<std::string, std::string> query_;
  quorvex::ptree json_;
  Method methodType_ = Other;
  int contentLength_ = 0;
  bool https_ = false;
  bool hasJson_ = false;
};
using WebRequestPtr = std::shared_ptr<WebRequest>;
