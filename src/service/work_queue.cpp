#include "service/work_queue.h"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <thread>
#include <vector>

#include "common/logger.h"

namespace asio = boost::asio;

struct WorkQueue::Impl {
  asio::io_context context;
  asio::executor_work_guard<asio::io_context::executor_type> guard{context.get_executor()};
  std::vector<std::thread> threads;

  void run() {
    for (;;) {
      try {
        context.run();
        return;
      } catch (const std::exception& e) {
        log(Error, "SYS") << "error : " << e.what();
      } catch (...) {
        log(Error, "SYS") << "error : unhandled exception";
      }
    }
  }
};

WorkQueue::WorkQueue() : impl_(std::make_unique<Impl>()) {}

WorkQueue::~WorkQueue() {
  stop();
}

void WorkQueue::start(int threads) {
  if (impl_->context.stopped()) impl_->context.restart();
  for (int i = 0; i < threads; ++i) impl_->threads.emplace_back([this] { impl_->run(); });
}

void WorkQueue::post(Work work) {
  asio::post(impl_->context, std::move(work));
}

void WorkQueue::postAfter(std::chrono::milliseconds delay, Work work) {
  const auto timer = std::make_shared<asio::steady_timer>(impl_->context, delay);
  timer->async_wait([timer, work = std::move(work)](const boost::system::error_code& error) {
    if (!error) work();
  });
}

void WorkQueue::stop() {
  impl_->context.stop();
  for (std::thread& thread : impl_->threads) thread.join();
  impl_->threads.clear();
}

bool WorkQueue::stopped() const {
  return impl_->context.stopped();
}

asio::io_context& WorkQueue::context() {
  return impl_->context;
}
