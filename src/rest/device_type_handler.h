#pragma once

#include "rest/web_request_handler.h"

// The models of terminals, and the firmware and resource files that the server has for them.
class DeviceTypeHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
