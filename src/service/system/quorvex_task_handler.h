#pragma once

#include <atomic>

#include "service/service_task.h"
#include "service/work_queue.h"

// Does the tasks of the system service that take real work. Failures leave it as exceptions; answering the
// task is up to the service.
class QuorvexTaskHandler {
 public:
  QuorvexTaskHandler();
  ~QuorvexTaskHandler();

  void handleRequest(const ServiceTaskPtr& task);

 private:
  void executeTriggerAction(const ServiceTaskPtr& task);
  void generateReport(ServiceTask& task);

  std::atomic<int> waitingMails_{0};
  WorkQueue mails_;  // one thread, so that a dead mail server holds up nothing else
};
