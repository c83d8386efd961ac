#pragma once

#include <chrono>
#include <functional>
#include <memory>

namespace boost::asio {
class io_context;
}

// A service's queue and the threads that work on it. What runs here uses its service by plain pointer: the
// service stops the queue before it goes, and one that its own queue kept alive would never go.
class WorkQueue {
 public:
  using Work = std::function<void()>;

  WorkQueue();
  ~WorkQueue();  // stops

  void start(int threads);

  // An exception that leaves the work is logged, and its thread goes on.
  void post(Work work);
  void postAfter(std::chrono::milliseconds delay, Work work);

  // Returns when the threads have ended; never called on one of them. Works in every state. What has not
  // begun stays undone.
  void stop();
  bool stopped() const;  // long work looks here now and then

  // For the sockets and timers of the queue's owner.
  boost::asio::io_context& context();

 private:
  struct Impl;
  const std::unique_ptr<Impl> impl_;
};
