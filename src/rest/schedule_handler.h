#pragma once

#include "rest/web_request_handler.h"

// When access levels hold, and when doors stand open or shut.
class ScheduleHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
