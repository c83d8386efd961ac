#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "service/device/connection_listener.h"
#include "service/service_task.h"

class DeviceConnectionManager;
class DeviceRequest;
class LateTerminals;
struct DeviceThreads;
struct QX2Event;

// The events of terminals: each uploads in portions what its log has, and then sends its events as they come.
class TerminalEvents {
 public:
  TerminalEvents(DeviceThreads& threads, DeviceConnectionManager& links, LateTerminals& late,
                 std::chrono::milliseconds second)
      : threads_(threads), links_(links), late_(late), second_(second) {}

  // The device service's own tasks for a terminal's log. Each time that a terminal is ready its log is asked
  // for anew, and what was under way goes no further.
  void begin(const ServiceTask& task);
  void goOn(const ServiceTaskPtr& task);  // it has been answered
  // Asks again for what could not be stored.
  void uploadUnstored();

  // Stores a portion of a log, on the thread of events. Returns the result code of its frame.
  int store(const DeviceRequest& request, const packet_ptr& answer);
  // An event as it comes.
  void received(const DeviceConnectionPtr& link, const packet_ptr& frame);

 private:
  bool isLast(const ServiceTask& task) const;
  void uploadLater(std::uint32_t device);
  void startAnew(std::uint32_t device, std::uint32_t lastIndex);
  void handleAlarms(std::uint32_t device, const packet_ptr& frame, const std::shared_ptr<void>& backlog);
  void handleEvent(std::uint32_t device, const packet_ptr& frame, const std::vector<std::int64_t>& alarmSets);
  void handleLineEvent(std::uint32_t master, const QX2Event& event);
  void handleReset(std::uint32_t device);

  DeviceThreads& threads_;
  DeviceConnectionManager& links_;
  LateTerminals& late_;
  const std::chrono::milliseconds second_;

  mutable std::mutex mutex_;               // guards what follows
  std::map<std::uint32_t, int> lastTask_;  // its sequence, for each terminal's log
  std::set<std::uint32_t> unstored_;       // terminals with events that could not be stored
};
