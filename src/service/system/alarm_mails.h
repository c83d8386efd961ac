#pragma once

#include <atomic>
#include <chrono>
#include <vector>

#include "common/smtp_client.h"
#include "data/alarm.h"
#include "service/work_queue.h"

// Mails the messages of alarms. What fails is logged and holds up none of the others.
class AlarmMails {
 public:
  using Pauses = std::vector<std::chrono::milliseconds>;

  // Whom the server puts off is tried again after each of the pauses. Many servers want to see a mail of a
  // stranger again after just five minutes.
  explicit AlarmMails(Pauses pauses = {std::chrono::seconds(310), std::chrono::minutes(30)});
  ~AlarmMails();

  void send(quorvex::data::AlarmAction& action);

 private:
  struct Delivery {
    quorvex::SmtpServer server;
    std::vector<quorvex::Mail> mails;
    std::size_t tries = 0;
  };

  void post(Delivery delivery, std::chrono::milliseconds pause);
  void deliver(Delivery delivery);

  const Pauses pauses_;
  std::atomic<int> waiting_{0};
  WorkQueue queue_;  // one thread, so that a dead mail server holds up nothing else
};
