#pragma once

#include "rest/web_request_handler.h"

// How each operator likes the pages. Every operator may see and change this.
class PreferenceHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
  bool verifyPermission(const WebRequest&) const override { return true; }
};
