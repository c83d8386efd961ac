#pragma once

#include "rest/web_request_handler.h"

// The tree into which users are sorted.
class UserGroupHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
