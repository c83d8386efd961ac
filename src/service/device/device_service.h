#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <set>

#include "service/device/device_completion.h"
#include "service/device/device_connection_manager.h"
#include "service/device/device_packet_handler.h"
#include "service/device/device_task_handler.h"
#include "service/device/late_terminals.h"
#include "service/device/udp_connection.h"
#include "service/device/work_lane.h"
#include "service/service_base.h"

// Keeps the links to all terminals, does the tasks that concern them, and takes in what they report.
class DeviceService : public ServiceBase,
                      public std::enable_shared_from_this<DeviceService>,
                      private ConnectionListener,
                      private UdpConnectionListener {
 public:
  // Tests let the time of terminals run faster.
  explicit DeviceService(std::chrono::milliseconds second = std::chrono::seconds(1));

  int id() const override { return ServiceBase::Device; }
  void start() override;
  void stop() override;
  void request(ServiceTaskPtr task) override;
  void response(ServiceTaskPtr task) override;

 private:
  void onInitialize() override;

  // Tasks
  void handleTaskRequest(const ServiceTaskPtr& task);
  void handleTaskResponse(const ServiceTaskPtr& task);
  void taskConnectDevice(const quorvex::ptree& parameter);
  void taskDisconnectDevice(const quorvex::ptree& parameter);
  void taskRestoreConnection();

  // Requests to terminals, from their sending to the answered task
  void sendRequest(const DeviceRequestPtr& request);
  void transmit(const DeviceRequestPtr& request);
  void callbackTaskHandler(const DeviceRequestPtr& request, const packet_ptr& frame, int code);
  void completeIfDone(const DeviceRequestPtr& request);
  void complete(const DeviceRequestPtr& request);
  void watch(const DeviceRequestPtr& request, std::chrono::milliseconds time);
  void handleRequestTimeout(const DeviceRequestPtr& request);
  void handleRequestComplete(const DeviceRequestPtr& request);
  std::vector<DeviceRequestPtr> pendingRequests() const;

  // Terminals that are behind
  void noteProgress(const DeviceRequest& request, const Outcome& outcome);
  void noticeLateTerminals();
  std::set<std::uint32_t> busyTerminals() const;
  void bringUpToDate();
  bool fillInLateTerminals(ServiceTask& task);

  // What comes from terminals
  void statusChanged(const DeviceConnectionPtr& link, int status) override;
  void packetReceived(const DeviceConnectionPtr& link, const packet_ptr& frame) override;
  void packetReceived(const packet_ptr& answer) override;
  void received(const packet_ptr& part, const DeviceConnectionPtr& link);
  void handlePacket(const DeviceRequestPtr& request, const packet_ptr& answer);
  void refreshStatus(std::uint32_t device, const quorvex::ptree& notice = {});
  void handleReadyStatus(const DeviceConnectionPtr& link, bool first);
  void handleClosedStatus(const DeviceConnectionPtr& link);
  void handleAlarms(std::uint32_t device, const packet_ptr& frame, const std::shared_ptr<void>& backlog);
  void handleEvent(std::uint32_t device, const packet_ptr& frame, const std::vector<std::int64_t>& alarmSets);
  void handleLineEvent(std::uint32_t master, const QX2Event& event);
  void handleReset(std::uint32_t device);
  void startAnew(std::uint32_t device, std::uint32_t lastIndex);
  void uploadLater(std::uint32_t device);
  bool isLastLogTask(const ServiceTask& task) const;

  const std::chrono::milliseconds second_;
  // First, so that sockets and timers go before them. What is written for terminals is written on records_,
  // so that no door waits for a busy disk.
  WorkQueue main_, log_, user_, records_;
  WorkQueue alarms_;                 // what alarms switch: nothing that writes, or waits for others
  WorkLane synchronisation_{main_};  // tasks that concern records
  WorkLane settings_{main_};         // the last edit must be sent last

  DeviceConnectionManager links_{main_, *this};
  UdpConnection udp_{main_, *this};
  DeviceTaskHandler tasks_{links_};
  DevicePacketHandler answers_;
  LateTerminals late_{60 * second_};
  std::atomic<bool> lateAreAsked_{false};  // a task is under way to them

  mutable std::mutex mutex_;  // guards what follows
  std::map<int, DeviceRequestPtr> pending_;
  std::set<std::uint32_t> unstored_;       // terminals with events that could not be stored
  std::map<std::uint32_t, int> logTasks_;  // the sequence of the last task for each terminal's event log
};
