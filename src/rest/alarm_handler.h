#pragma once

#include "rest/web_request_handler.h"

// What happens on an alarm: the trigger actions, and what their actions choose from.
class AlarmHandler : public WebRequestHandler {
 public:
  void assignMapper() override;

 private:
  // One of the kinds that actions choose from; all have the same operations.
  template <class T>
  void assignSettings(const std::string& path, const std::string& root);
};
