#pragma once

#include "rest/web_request_handler.h"

// What terminals have reported.
class EventHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
