#include "rest/web_response.h"

#include "common/web_response_code.h"

using quorvex::ptree;
using quorvex::webservice::WebResponseCode;

namespace {

const char* statusString(int status) {
  switch (status) {
    case 200:
      return "OK";
    case 400:
      return "Bad Request";
    case 401:
      return "Unauthorized";
    case 403:
      return "Forbidden";
    default:
      return "Internal Server Error";
  }
}

}  // namespace

void WebResponse::setJsonContent(ptree&& tree) {
  setHeaderItem("content-type", "application/json");
  json_.swap(tree);
}

void WebResponse::addTaskResult(const ptree& result) {
  quorvex::putObjects(result, json_);
}

const ptree& WebResponse::withResponse() {
  ptree response;
  if (task_ != 0) response.put("task_id", task_);
  response.put("code", code_);
  response.put("link", "/help");
  response.put("message", message_.empty() ? WebResponseCode::message(code_) : message_);
  json_.put_child("Response", response);
  return json_;
}

std::string WebResponse::getHeader() const {
  const int status = WebResponseCode::httpStatus(code_);
  std::string text = "Status: " + std::to_string(status) + ' ' + statusString(status) + CRLF;
  for (const auto& [name, value] : header_) text += name + ": " + value + CRLF;
  return text + CRLF;
}
