#pragma once

#include <functional>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

#include "rest/web_request.h"

// Ends an operation with a result code. Without a message the reply has the code's own text.
class Refusal : public std::runtime_error {
 public:
  explicit Refusal(int code, const std::string& message = "") : std::runtime_error(message), code_(code) {}
  int code() const { return code_; }

 private:
  int code_;
};

// What a resource does with each method: an operation, or the result code for a method that it doesn't take.
// An operation fills the request's response, whose code is 0 unless it says otherwise.
using Operation = std::function<void(WebRequest&)>;
struct Methods {
  using Method = std::variant<int, Operation>;
  Method post = 103, get = 103, put = 103, del = 103, other = 103;
};

// A group of resources. Its operations keep nothing between requests, which come on several threads.
class WebRequestHandler {
 public:
  virtual ~WebRequestHandler();

  virtual void assignMapper() = 0;  // assigns the routes
  // Whether the session's user may do this: by the table of the guard, unless a handler is open to everybody.
  virtual bool verifyPermission(const WebRequest& request) const;

  // False when no route matches. The first one that does decides.
  bool dispatch(WebRequest& request) const;

 protected:
  WebRequestHandler();

  // The regular expression must match the whole path.
  void assign(const std::string& pattern, Methods methods);

 private:
  struct Route;
  std::vector<Route> routes_;
};
