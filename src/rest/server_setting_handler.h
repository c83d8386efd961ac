#pragma once

#include "rest/web_request_handler.h"

// The server's own settings, and what it does for itself: backups, encryption and updates.
class ServerSettingHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
