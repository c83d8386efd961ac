#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "common/singleton.h"
#include "service/service_base.h"

// Knows the running services and takes tasks from one to another.
class ServiceManager : public quorvex::common::Singleton<ServiceManager> {
 public:
  static ServiceManager* instance() { return get(); }

  void registerService(std::shared_ptr<ServiceBase> service);  // in place of an earlier one with its id
  void unregisterService(int id);
  std::shared_ptr<ServiceBase> findService(int id) const;  // null when it is not running

  void postRequest(ServiceTaskPtr task);   // to the service that takes its command
  void postResponse(ServiceTaskPtr task);  // to the service that asked, if one did

  std::string str() const;

 private:
  mutable std::mutex mutex_;  // guards services_; never held while a service is called
  std::map<int, std::shared_ptr<ServiceBase>> services_;
};

// Has the service that takes the command do a task of which nobody awaits the answer.
void post(int command, quorvex::ptree parameter = {});
