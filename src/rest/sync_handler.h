#pragma once

#include "rest/web_request_handler.h"

// For service tools: what each terminal holds of the access rules, by the versions recorded for it.
class SyncHandler : public WebRequestHandler {
 public:
  void assignMapper() override;
  bool verifyPermission(const WebRequest&) const override { return true; }
};
