#pragma once

#include <gtest/gtest.h>

#include <condition_variable>

#include "database/connection_manager.h"
#include "database/statement.h"
#include "service/device/device_service.h"
#include "service/protocol/commands.h"
#include "service/service_manager.h"
#include "support/scratch.h"
#include "support/terminal_simulator.h"

// Stands for a service that exchanges tasks with the device service.
class Neighbour : public ServiceBase {
 public:
  explicit Neighbour(Id id) : id_(id) {}
  int id() const override { return id_; }
  void request(ServiceTaskPtr task) override { keep(task); }
  void response(ServiceTaskPtr task) override { keep(task); }

  // The first task that fits, which is then forgotten. Null: none came.
  template <class Fits>
  ServiceTaskPtr next(Fits fits) {
    std::unique_lock<std::mutex> lock(mutex_);
    ServiceTaskPtr found;
    changed_.wait_for(lock, std::chrono::seconds(30), [&] {
      const auto task = std::find_if(tasks_.begin(), tasks_.end(), fits);
      if (task == tasks_.end()) return false;
      found = *task;
      tasks_.erase(task);
      return true;
    });
    return found;
  }

 private:
  void keep(const ServiceTaskPtr& task) {
    const std::lock_guard<std::mutex> lock(mutex_);
    tasks_.push_back(task);
    changed_.notify_all();
  }

  const Id id_;
  std::mutex mutex_;  // guards tasks_
  std::condition_variable changed_;
  std::vector<ServiceTaskPtr> tasks_;
};

// A site with a database of its own and the running device service.
class DeviceSite : public testing::Test {
 protected:
  DeviceSite() {
    quorvex::database::ConnectionManager::get()->init(quorvex::database::ConnectionManager::sqlite,
                                                      folder_ / "site.db", "");
    ServiceManager::instance()->registerService(browsers);
    ServiceManager::instance()->registerService(operators);
  }
  ~DeviceSite() override {
    if (service) service->stop();
    quorvex::database::ConnectionManager::get()->clear();
  }

  void start(std::chrono::milliseconds second = std::chrono::seconds(1)) {
    service = std::make_shared<DeviceService>(second);
    service->start();
  }

  void sql(const std::string& statements) { connection()->execute(statements); }
  int number(const std::string& query) {
    quorvex::database::Statement statement(connection());
    statement << quorvex::database::Sql{query};
    return statement.value<int>(-1);
  }
  bool waitFor(const std::string& query, int value) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (number(query) != value) {  // which may soon change again
      if (std::chrono::steady_clock::now() > end) return false;
      std::this_thread::yield();
    }
    return true;
  }
  static quorvex::database::Connection* connection() { return quorvex::database::connection(); }
  // Devices that connect to the server by themselves.
  void add(const std::vector<int>& devices, int master = 0) {
    for (const int id : devices)
      sql("INSERT INTO T_DEV (DEVID, NM, DEVTYPUID, CNCTMD, PARENTDEVID, UDTCNT) VALUES (" +
          std::to_string(id) + ", 'device " + std::to_string(id) + "', 1, 'D', " +
          (master ? std::to_string(master) : "NULL") + ", 1)");
  }

  static TerminalSimulator::Options terminal(std::uint32_t id) {
    TerminalSimulator::Options options;
    options.id = id;
    return options;
  }

  // Whether browsers are told that the device has this status.
  bool waitStatus(std::uint32_t device, int status) {
    return browsers->next([&](const ServiceTaskPtr& each) {
      return each->command() == TASK_NOTIFY_DEVICE_STATUS &&
             each->parameter().get("Device.id", 0u) == device &&
             each->parameter().get("Device.status", -1) == status;
    }) != nullptr;
  }

  ServiceTaskPtr post(int command, const std::string& parameter) {
    const auto task = ServiceTask::createTask(command);
    task->setParameter(quorvex::parseJson(parameter));
    task->setRequester(ServiceBase::Fastcgi);
    ServiceManager::instance()->postRequest(task);
    return task;
  }
  // The answered task, or null.
  ServiceTaskPtr wait(const ServiceTaskPtr& task) {
    return operators->next([&task](const ServiceTaskPtr& each) { return each == task; });
  }
  // The answer as "code: result".
  std::string ask(int command, const std::string& parameter) {
    const ServiceTaskPtr task = wait(post(command, parameter));
    if (!task) return "no answer";
    std::string result = quorvex::writeJson(task->result(), false);
    result.pop_back();
    return std::to_string(task->responseCode()) + ": " + result;
  }

  const ScratchFolder folder_;
  const std::shared_ptr<Neighbour> browsers = std::make_shared<Neighbour>(ServiceBase::Websocket);
  const std::shared_ptr<Neighbour> operators = std::make_shared<Neighbour>(ServiceBase::Fastcgi);
  std::shared_ptr<DeviceService> service;
};
