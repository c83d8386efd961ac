#include "rest/web_request_handler.h"

#include <algorithm>
#include <boost/algorithm/string/predicate.hpp>
#include <boost/regex.hpp>
#include <cctype>
#include <set>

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

// Whether a deletion names no ids, which means everything, but asks for some as a list is asked, or for
// "ids".
bool searchesWhatToDelete(const WebRequest& request) {
  const std::string last = request.uri().substr(request.uri().rfind('/') + 1);
  const auto& parameters = request.getQueryParameters();
  if (request.methodType() != WebRequest::Delete || parameters.count("id") || std::isdigit(last[0]))
    return false;
  static const std::set<std::string> ofLists = {"query", "group_id", "limit", "offset", "order_by"};
  return std::any_of(parameters.begin(), parameters.end(), [](const auto& parameter) {
    return ofLists.count(parameter.first) || boost::istarts_with(parameter.first, "id");
  });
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
    if (!verifyPermission(request))
      request.response.setErrorCode(20);
    else if (searchesWhatToDelete(request))
      throw Refusal(30);
    else
      perform(methodOf(route.methods, request.methodType()), request);
    return true;
  }
  return false;
}
