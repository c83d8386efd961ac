#pragma once

#include "rest/web_request_handler.h"

// The site's cards, whoever holds them.
class CardHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
