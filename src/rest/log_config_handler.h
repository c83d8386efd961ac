#pragma once

#include "rest/web_request_handler.h"

// What the server logs, and where.
class LogConfigHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
