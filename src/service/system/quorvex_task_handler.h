#pragma once

#include "service/service_task.h"
#include "service/system/alarm_mails.h"

// Does the tasks of the system service that take real work. Failures leave it as exceptions; answering the
// task is up to the service.
class QuorvexTaskHandler {
 public:
  void handleRequest(const ServiceTaskPtr& task);

 private:
  void executeTriggerAction(const ServiceTaskPtr& task);
  void generateReport(ServiceTask& task);

  AlarmMails mails_;
};
