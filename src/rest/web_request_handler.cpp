#include "rest/web_request_handler.h"

#include <boost/regex.hpp>

#include "rest/guardian.h"

struct WebRequestHandler::Route {
  boost::regex pattern;
  Methods methods;
};

namespace {

const Methods::Method& methodOf(const Methods& methods, WebRequest::Method type) {
  switch (type) {
    case WebRequest::Post:
      return methods.post;
    case WebRequest::Get:
      return methods.get;
    case WebRequest::Put:
      return methods.put;
    case WebRequest::Delete:
      return methods.del;
    default:
      return methods.other;
  }
}

void perform(const Methods::Method& method, WebRequest& request) {
  request.response.setJsonContent({});
  if (const int* const code = std::get_if<int>(&method))
    request.response.setErrorCode(*code);
  else
    std::get<Operation>(method)(request);
}

}  // namespace

WebRequestHandler::WebRequestHandler() = default;
WebRequestHandler::~WebRequestHandler() = default;

bool WebRequestHandler::verifyPermission(const WebRequest& request) const {
  return Guardian::permit(request);
}

void WebRequestHandler::assign(const std::string& pattern, Methods methods) {
  routes_.push_back({boost::regex(pattern), std::move(methods)});
}

bool WebRequestHandler::dispatch(WebRequest& request) const {
  for (const Route& route : routes_) {
    if (!boost::regex_match(request.uri(), route.pattern)) continue;
    if (verifyPermission(request))
      perform(methodOf(route.methods, request.methodType()), request);
    else
      request.response.setErrorCode(20);
    return true;
  }
  return false;
}
