#pragma once

#include "rest/web_request_handler.h"

// What operators see first: how many alerts there have been, how full the site is, and notices.
class DashboardHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
