#pragma once

#include <memory>

#include "service/service_base.h"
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
  void handleRequest(const ServiceTaskPtr& task);
  void restoreConnections();
  void removeExpiredSessions();

  QuorvexTaskHandler handler_;
  WorkQueue queue_;
  WorkQueue slow_;  // what may take minutes, so that alarms need not wait for it
};
