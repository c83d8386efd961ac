#pragma once

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

#include "service/service_task.h"

// The talk with the launcher, the program that started this one, installs its new versions and starts it
// again whenever it ends. Each line on standard input and output is a message.
class LauncherLink {
 public:
  explicit LauncherLink(int input = STDIN_FILENO) : input_(input) {}
  ~LauncherLink() { stop(); }

  void start();
  void stop();  // questions without an answer stay so

  // Passes on TASK_CHECK_UPDATE, TASK_CHECK_AUTO_UPDATE or TASK_START_UPDATE, which is answered with what the
  // launcher says, or 1022 when it says nothing for three seconds.
  void ask(const ServiceTaskPtr& task);

  // Ends this process, so that the launcher can replace it.
  static void acceptUpdate(const std::string& how = "");

 private:
  using Clock = std::chrono::steady_clock;
  struct Question {
    ServiceTaskPtr task;
    Clock::time_point asked;
  };

  void run();
  bool read();  // false at the end of the input
  void take(const std::string& line);
  void answer(const std::string& line, bool automatic);
  ServiceTaskPtr oldestQuestion(Clock::time_point askedBefore = Clock::time_point::max());
  std::size_t waiting();
  void startUpgrade();
  void upgradeWhenIdle();

  int input_;
  std::string rest_;  // of the input: what has not been taken yet
  std::thread thread_;
  std::atomic<bool> stopping_{false};

  // A new version waits until nobody is logged in.
  bool upgrading_ = false;
  int sessions_ = 0;
  Clock::time_point nextLook_;

  std::mutex mutex_;  // guards the questions, and keeps their lines in the same order
  std::deque<Question> questions_;
};
