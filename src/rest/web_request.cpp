#include "rest/web_request.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "common/logger.h"

namespace {

WebRequest::Method methodOf(const std::string& name) {
  if (name == "POST") return WebRequest::Post;
  if (name == "GET") return WebRequest::Get;
  if (name == "PUT") return WebRequest::Put;
  if (name == "DELETE") return WebRequest::Delete;
  return WebRequest::Other;
}

// What is no number counts as too long.
int lengthOf(const std::string& text) {
  const char* const first = text.data() + (text[0] == '+');
  const char* const last = text.data() + text.size();
  int length = 0;
  const auto [end, error] = std::from_chars(first, last, length);
  return error == std::errc() && end == last ? length : WebRequest::MAX_CONTENT_LENGTH;
}

// Ends at an escape that is none.
std::string decodeUrl(const std::string& text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '%') {
      unsigned char byte = 0;
      const char* const digits = text.data() + i + 1;
      if (i + 2 >= text.size() || std::from_chars(digits, digits + 2, byte, 16).ptr == digits) break;
      out += static_cast<char>(byte);
      i += 2;
    } else {
      out += text[i] == '+' ? ' ' : text[i];
    }
  }
  return out;
}

bool belongsToName(char c) {
  return std::isalnum(static_cast<unsigned char>(c)) ||
         std::string_view("_+%-[]").find(c) != std::string_view::npos;
}

}  // namespace

void WebRequest::parse(const char* const* parameters) {
  for (; *parameters; ++parameters) {
    const std::string entry = *parameters;
    const std::size_t equals = entry.find('=');
    if (equals == std::string::npos || equals + 1 == entry.size()) continue;
    const std::string name = entry.substr(0, equals), value = entry.substr(equals + 1);
    if (name == "DOCUMENT_URI")
      uri_ = value;
    else if (name == "CONTENT_LENGTH")
      contentLength_ = lengthOf(value);
    else if (name == "REQUEST_METHOD")
      method_ = value, methodType_ = methodOf(value);
    else if (name == "HTTP_QX_SESSION_ID")
      sessionId = value;
    else if (name == "HTTP_QX_SESSION_KEY")
      sessionKey_ = value;
    else if (name == "REMOTE_ADDR")
      address_ = value;
    else if (name == "QUERY_STRING")
      parseQueryParameters(value);
    else if (name == "HTTPS")
      https_ = value == "on";
  }
}

// Takes each name=value up to the next "&" and passes over everything else.
void WebRequest::parseQueryParameters(const std::string& text) {
  std::size_t from = 0;
  for (std::size_t equals; (equals = text.find('=', from)) != std::string::npos;) {
    std::size_t name = equals;
    while (name > from && belongsToName(text[name - 1])) --name;
    from = equals + 1;
    if (name == equals) continue;
    const std::size_t end = std::min(text.find('&', from), text.size());
    const std::string key = decodeUrl(text.substr(name, equals - name));
    std::string value = decodeUrl(text.substr(from, end - from));
    if (key == "id" && query_.count(key)) value = query_[key] + ' ' + value;  // a form names each by itself
    query_[key] = std::move(value);
    from = end;
  }
}

bool WebRequest::parseContent(const std::string& body) {
  try {
    quorvex::parseJson(body).swap(json_);  // an assignment would copy it
    return hasJson_ = true;
  } catch (const std::exception& e) {
    log(Error, "SYS") << "content is not json format: " << e.what();
    return false;
  }
}

// A stranger chooses both: they must neither look like lines of the log nor fill it.
std::string WebRequest::str() const {
  std::string text = "[WebRequest] " + method_.substr(0, 20) + ':' + uri_.substr(0, 200);
  std::replace_if(
      text.begin(), text.end(), [](unsigned char c) { return std::iscntrl(c); }, '?');
  return text;
}
