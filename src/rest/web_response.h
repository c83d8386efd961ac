#pragma once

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
  void addTaskResult(
      const quorvex::ptree& result);  // its objects, in place of what is there under their keys

  const quorvex::ptree& json() const { return json_; }
  const quorvex::ptree& withResponse();  // the same with "Response", which is put into it

  std::string getHeader() const;
  std::string getContent() { return quorvex::writeJson(withResponse()); }
  std::string toString() { return getHeader() + getContent(); }

 private:
  int code_ = 0;
  int task_ = 0;
  std::string message_;
  std::map<std::string, std::string> header_;
  quorvex::ptree json_;
};
