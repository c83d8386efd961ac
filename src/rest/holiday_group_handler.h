#pragma once

#include "rest/web_request_handler.h"

// Lists of holidays, on which schedules may have other times.
class HolidayGroupHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
