#pragma once

#include "rest/web_request_handler.h"

// The people of the site.
class UserHandler : public WebRequestHandler {
 public:
  void assignMapper() override;

  // Has `remove` delete people, and the terminals told. The audit trail calls them what `target` and `named`
  // say. A failure ends the operation.
  static void deletePeople(WebRequest& request, const std::string& target, const std::string& named,
                           const std::function<bool()>& remove);
};
