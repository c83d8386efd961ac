#pragma once

#include <sstream>
#include <string>
#include <vector>

#include "rest/uri_dispatcher.h"
#include "rest/web_session.h"
#include "service/service_task.h"

// The request of a line such as "GET /api/users?limit=3", from a browser on which this user has logged in.
inline WebRequest requestOf(const std::string& line, const std::string& body = "",
                            const std::string& user = "1") {
  const std::size_t blank = line.find(' '), question = std::min(line.find('?'), line.size());
  const std::vector<std::string> parameters = {
      "REQUEST_METHOD=" + line.substr(0, blank),
      "DOCUMENT_URI=" + line.substr(blank + 1, question - blank - 1),
      "QUERY_STRING=" + (question == line.size() ? "" : line.substr(question + 1))};
  std::vector<const char*> texts;
  for (const std::string& parameter : parameters) texts.push_back(parameter.c_str());
  texts.push_back(nullptr);

  WebRequest request;
  request.parse(texts.data());
  if (!body.empty()) request.parseContent(body);
  request.session = std::make_shared<WebSession>();
  request.session->generateId();
  request.session->setOperator(0, user, "");
  return request;
}

// A task as "117 {...}": its command in hexadecimal digits, "+" when the request waits for it, and its
// parameter.
inline std::string textOf(const ServiceTaskPtr& task) {
  if (!task) return "";
  std::ostringstream text;
  text << std::hex << task->command() << (task->sync() ? "+ " : " ")
       << quorvex::writeJson(task->parameter(), false);
  return text.str().substr(0, text.str().size() - 1);  // without the line feed
}
