#pragma once

#include "rest/web_request_handler.h"

// Doors, and what an operator makes them do.
class DoorHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
