#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>

// Of many who have much to do, lets one at a time go on.
class Turns : public std::enable_shared_from_this<Turns> {
 public:
  using Turn = std::shared_ptr<void>;  // ends when nobody holds it any more

  void ask(std::function<void(Turn)> begin) {
    {
      const std::lock_guard<std::mutex> lock(mutex_);
      if (stopped_) return;
      waiting_.push_back(std::move(begin));
    }
    next();
  }
  void stop() {
    const std::lock_guard<std::mutex> lock(mutex_);
    stopped_ = true;
    waiting_.clear();
  }

 private:
  void next() {
    std::function<void(Turn)> begin;
    {
      const std::lock_guard<std::mutex> lock(mutex_);
      if (taken_ || waiting_.empty()) return;
      taken_ = true;
      begin = std::move(waiting_.front());
      waiting_.pop_front();
    }
    begin(Turn(nullptr, [self = shared_from_this()](std::nullptr_t) {
      {
        const std::lock_guard<std::mutex> lock(self->mutex_);
        self->taken_ = false;
      }
      self->next();
    }));
  }

  std::mutex mutex_;  // guards what follows
  std::deque<std::function<void(Turn)>> waiting_;
  bool taken_ = false;
  bool stopped_ = false;
};
