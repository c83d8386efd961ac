#pragma once

#include "rest/web_request_handler.h"

// The site's cards, whoever holds them, and the blacklist of those that terminals refuse.
class CardHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
