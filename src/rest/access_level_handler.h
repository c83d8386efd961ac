#pragma once

#include "rest/web_request_handler.h"

// Where and when members of access groups may pass.
class AccessLevelHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
