#pragma once

#include <string>
#include <typeinfo>

#include "service/service_task.h"

// Services never call each other: they exchange tasks through the ServiceManager. `request` and `response`
// only queue the task and return.
//
// `start` begins with ServiceBase::start, and once the threads run it registers the service as its last step.
// `stop` begins with ServiceBase::stop, ends the threads, and takes the service out of the manager as its
// last step; it must accept a service whose `start` failed halfway.
class ServiceBase {
 public:
  enum Id { System = 1, Device = 2, Websocket = 3, Fastcgi = 4 };

  virtual ~ServiceBase() = default;

  virtual int id() const = 0;
  virtual void start() { onInitialize(); }
  virtual void stop() { onUninitialize(); }
  virtual void request(ServiceTaskPtr task) = 0;   // for this service to do
  virtual void response(ServiceTaskPtr task) = 0;  // this service's own task, done by another one

  std::string str() const { return "[Service] id=" + std::to_string(id()) + ",name=" + typeid(*this).name(); }

 protected:
  virtual void onInitialize() {}
  virtual void onUninitialize() {}
};
