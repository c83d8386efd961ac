#pragma once

#include "rest/web_request_handler.h"

// The people of the site.
class UserHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
