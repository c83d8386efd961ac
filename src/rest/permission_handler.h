#pragma once

#include "rest/web_request_handler.h"

// What operators may do, and who they are.
class PermissionHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
