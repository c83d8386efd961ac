#pragma once

#include "service/device/late_terminals.h"
#include "service/device/pending_requests.h"

// Brings all terminals up to date, each by itself: what it has taken is noted when it leaves a request, and
// then it is sent what it still lacks.
class SyncProgress {
 public:
  SyncProgress(DeviceConnectionManager& links, PendingRequests& requests, DeviceThreads& threads,
               std::chrono::milliseconds second)
      : late(60 * second), links_(links), requests_(requests), threads_(threads) {}

  LateTerminals late;

  void left(DeviceRequest& request, const std::vector<DeviceRequest::Leaver>& leavers);
  // Finds out who is behind though nobody has told so.
  void noticeLateTerminals();
  // Names in the service's own task those whose turn it is. False when there is none.
  bool fillIn(ServiceTask& task);

 private:
  bool note(const std::vector<DeviceRequest::Leaver>& leavers) const;

  DeviceConnectionManager& links_;
  PendingRequests& requests_;
  DeviceThreads& threads_;
};
