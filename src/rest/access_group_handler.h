#pragma once

#include "rest/web_request_handler.h"

// Who may pass, by access levels.
class AccessGroupHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
