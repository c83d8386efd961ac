#pragma once

#include "rest/web_request_handler.h"

// How readers make numbers of cards.
class WiegandFormatHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
