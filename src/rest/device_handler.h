#pragma once

#include <cstdint>
#include <vector>

#include "rest/web_request_handler.h"

// Terminals: their registration, their settings, and what they can be told to do.
class DeviceHandler : public WebRequestHandler {
 public:
  void assignMapper() override;

  // Deletes registered devices with their slaves and takes them out of all doors, or ends the operation. The
  // request's task then takes leave of the terminals.
  static void deleteDevice(WebRequest& request, const std::vector<std::uint32_t>& ids);

  // After a change that no device was named for: sends the terminals these blocks of their settings, if they
  // still have to take them.
  static void sendDueSettings(int blocks);
};
