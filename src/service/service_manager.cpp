#include "service/service_manager.h"

#include "common/logger.h"

namespace {

int serviceFor(int command) {
  switch (command & 0xFF00) {
    case 0x100:
      return ServiceBase::Device;
    case 0x200:
      return ServiceBase::Websocket;
    case 0x400:
      return ServiceBase::System;
    default:
      return 0;
  }
}

}  // namespace

void ServiceManager::registerService(std::shared_ptr<ServiceBase> service) {
  const std::lock_guard<std::mutex> lock(mutex_);
  services_[service->id()] = std::move(service);
}

void ServiceManager::unregisterService(int id) {
  const std::lock_guard<std::mutex> lock(mutex_);
  services_.erase(id);
}

std::shared_ptr<ServiceBase> ServiceManager::findService(int id) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = services_.find(id);
  return found == services_.end() ? nullptr : found->second;
}

void ServiceManager::postRequest(ServiceTaskPtr task) {
  log(Debug, "SYS") << "post request: " << task->str();
  if (const auto service = findService(serviceFor(task->command())))
    service->request(std::move(task));
  else
    log(Error, "SYS") << "service is not running";
}

void ServiceManager::postResponse(ServiceTaskPtr task) {
  if (task->requester() == 0) return;
  if (const auto service = findService(task->requester())) {
    log(Debug, "SYS") << "post response: " << task->str();
    service->response(std::move(task));
  } else {
    log(Error, "SYS") << "service is not running: " << task->str();
  }
}

std::string ServiceManager::str() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return "[ServiceManager] count=" + std::to_string(services_.size());
}

void post(int command, quorvex::ptree parameter) {
  ServiceManager::instance()->postRequest(ServiceTask::createTask(command, std::move(parameter)));
}
