#pragma once

#include <functional>
#include <map>
#include <string>

#include "common/json_file.h"

// The reply to a request: the headers of a CGI program and a JSON object, which always ends with "Response".
class WebResponse {
 public:
  static constexpr char CRLF[] = "\r\n";

  int errorCode() const { return code_; }
  void setErrorCode(int code) { code_ = code; }
  void setErrorMessage(const std::string& message) { message_ = message; }  // in place of the code's own text
  void setTaskId(int task) { task_ = task; }
  void setHeaderItem(const std::string& name, const std::string& value) { header_[name] = value; }
  void setJsonContent(quorvex::ptree&& tree);
  // The rows that follow those in the content, which ends with its only list: some at each call, and none
  // after the last. They are made while the reply is written.
  using Rows = std::function<quorvex::ptree()>;
  void setMoreRows(Rows next) { moreRows_ = std::move(next); }
  void addTaskResult(
      const quorvex::ptree& result);  // its objects, in place of what is there under their keys

  const quorvex::ptree& json() const { return json_; }
  const quorvex::ptree& withResponse();  // the same with "Response", which is put into it

  std::string getHeader() const;
  using Write = std::function<void(const std::string&)>;
  void writeContent(const Write& write);  // in pieces, since it may be long
  std::string getContent();
  std::string toString() { return getHeader() + getContent(); }

 private:
  int code_ = 0;
  int task_ = 0;
  std::string message_;
  std::map<std::string, std::string> header_;
  quorvex::ptree json_;
  Rows moreRows_;
};
