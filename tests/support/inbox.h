#pragma once

#include <condition_variable>
#include <mutex>
#include <stdexcept>
#include <vector>

#include "service/service_base.h"

// Keeps what reaches it.
class Inbox : public ServiceBase {
 public:
  explicit Inbox(int id) : id_(id) {}
  int id() const override { return id_; }
  void request(ServiceTaskPtr task) override { take(std::move(task)); }
  void response(ServiceTaskPtr task) override { take(std::move(task)); }

  ServiceTaskPtr next() {
    std::unique_lock<std::mutex> lock(mutex_);
    if (!came_.wait_for(lock, std::chrono::seconds(30), [&] { return !tasks_.empty(); }))
      throw std::runtime_error("no task came");
    const ServiceTaskPtr task = tasks_.back();
    tasks_.pop_back();
    return task;
  }

 private:
  void take(ServiceTaskPtr task) {
    const std::lock_guard<std::mutex> lock(mutex_);
    tasks_.push_back(std::move(task));
    came_.notify_one();
  }

  const int id_;
  std::mutex mutex_;
  std::condition_variable came_;
  std::vector<ServiceTaskPtr> tasks_;
};
