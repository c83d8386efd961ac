#pragma once

#include <memory>
#include <vector>

#include "service/service_base.h"

// The running system: one database and the services that share it.
class server {
 public:
  // Throws nothing: a failure is logged and told to the launcher, and what was started before it runs on.
  void start();
  void stop();

  // Starts the service. Each one is built after the one before it has started, so it can post tasks to it.
  void add(std::shared_ptr<ServiceBase> service);

 private:
  std::vector<std::shared_ptr<ServiceBase>> services_;  // in the order of their start
};
