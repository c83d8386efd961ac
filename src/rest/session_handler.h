#pragma once

#include "rest/web_request_handler.h"

// Logging in and out.
class SessionHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
  bool verifyPermission(const WebRequest&) const override { return true; }
};
