#pragma once

#include "rest/web_request_handler.h"

// The tree into which terminals are sorted.
class DeviceGroupHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
