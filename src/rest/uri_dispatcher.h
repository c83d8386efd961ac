#pragma once

#include <memory>
#include <vector>

#include "rest/web_request_handler.h"

// Finds the handler of a request. Handlers are asked in the order in which they were registered.
class UriDispatcher {
 public:
  void registerHandler(std::unique_ptr<WebRequestHandler> handler);

  // False when no handler knows the path. What an operation throws becomes the result code and its message.
  bool dispatch(WebRequest& request) const;

 private:
  std::vector<std::unique_ptr<WebRequestHandler>> handlers_;
};
