#pragma once

#include "rest/web_request_handler.h"

// What terminals have reported, the alerts that it has raised, and the types of events.
class EventHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
};
