#include "rest/web_response.h"

#include <algorithm>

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
  moreRows_ = nullptr;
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

void WebResponse::writeContent(const Write& write) {
  // Texts have no line breaks, so this is where the rows of {"UserCollection": {"rows": [...]}} end.
  const std::string endOfRows = "\n        ]";
  std::string text = quorvex::writeJson(withResponse());
  if (moreRows_) {
    const std::size_t end = std::min(text.rfind(endOfRows), text.size());
    write(text.substr(0, end));
    text.erase(0, end);
    for (ptree rows; moreRows_().swap(rows), !rows.empty();) {
      ptree list;
      list.put_child("Collection.rows", ptree()).swap(rows);
      const std::string more = quorvex::writeJson(list);
      const std::size_t begin = more.find('[') + 1;
      write("," + more.substr(begin, more.rfind(endOfRows) - begin));
    }
  }
  write(text);
}

std::string WebResponse::getContent() {
  std::string content;
  writeContent([&](const std::string& text) { content += text; });
  return content;
}

std::string WebResponse::getHeader() const {
  const int status = WebResponseCode::httpStatus(code_);
  std::string text = "Status: " + std::to_string(status) + ' ' + statusString(status) + CRLF;
  for (const auto& [name, value] : header_) text += name + ": " + value + CRLF;
  return text + CRLF;
}
