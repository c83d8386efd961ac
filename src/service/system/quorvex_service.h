#pragma once

#include <atomic>
#include <memory>

#include "service/service_base.h"
#include "service/system/launcher_link.h"
#include "service/system/quorvex_task_handler.h"
#include "service/work_queue.h"

// The system's own work: its keys, the first log-in, and what must be done again and again.
class QuorvexService : public ServiceBase, public std::enable_shared_from_this<QuorvexService> {
 public:
  int id() const override { return System; }
  void start() override;
  void stop() override;
  void request(ServiceTaskPtr task) override;
  void response(ServiceTaskPtr) override {}  // none of its tasks asks for an answer

 private:
  void printLater(const ServiceTaskPtr& task);
  void handleRequest(const ServiceTaskPtr& task);
  void restoreConnections();
  void removeExpiredSessions();
  void removeOldPages();
  void backUpAtNight();
  void giveBackMemory();

  QuorvexTaskHandler handler_;
  LauncherLink launcher_;
  WorkQueue queue_;
  std::chrono::steady_clock::time_point lastBackup_ = std::chrono::steady_clock::now();
  WorkQueue slow_;  // what takes minutes, so that alarms need not wait for it
  WorkQueue reports_;
  std::atomic<int> waitingReports_{0};
};
