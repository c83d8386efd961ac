#pragma once

#include <cstdint>
#include <vector>

#include "rest/web_request_handler.h"

// Terminals: their registration, their settings, and what they can be told to do.
class DeviceHandler : public WebRequestHandler {
 public:
  void assignMapper() override;

  // After devices have been deleted: has terminals forget their doors, and the request's task take leave of
  // them.
  static void unregister(WebRequest& request, const std::vector<std::uint32_t>& ids);

  // After a change that no device was named for: sends the terminals these blocks of their settings, if they
  // still have to take them.
  static void sendDueSettings(int blocks);
};
