#pragma once

#include "rest/web_request_handler.h"

// Terminals that need not be registered: finding them, and giving them a network address.
class DeviceSearchHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
