#pragma once

#include "rest/web_request_handler.h"

// The tree into which doors are sorted. Access levels may open whole groups.
class DoorGroupHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
