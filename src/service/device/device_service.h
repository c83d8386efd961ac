#pragma once

#include <atomic>
#include <chrono>
#include <set>

#include "service/device/device_connection_manager.h"
#include "service/device/device_packet_handler.h"
#include "service/device/device_threads.h"
#include "service/device/pending_requests.h"
#include "service/device/sync_progress.h"
#include "service/device/terminal_events.h"
#include "service/device/udp_connection.h"
#include "service/service_base.h"

// Keeps the links to all terminals, and does the tasks that concern them. How a task travels, and on which of
// the DeviceThreads:
//
//   DeviceService        the sender's      finds its row in the table of tasks, which names the thread
//   DeviceCommand        that one          makes a DeviceRequest of it
//   PendingRequests      that one          keeps the request, and gives its frames to the links
//   DeviceConnection     main              writes the frames, and reads what the terminal answers
//   PendingRequests      main              finds the request that waits for the answer
//   DevicePacketHandler  by the answer     puts it into the task's result, or into the database
//   SyncProgress         records           notes what a terminal has now that it has answered everything
//   DeviceService        records or main   adds to the result what each terminal answered; then the task goes
//   back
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
  void taskConnectDevice(const quorvex::ptree& parameter);
  void taskDisconnectDevice(const quorvex::ptree& parameter);
  void taskRestoreConnection();
  void bringSettingsUpToDate();
  void handleRequestEnd(const DeviceRequest& request);

  // Terminals come and go
  void statusChanged(const DeviceConnectionPtr& link, int status) override;
  void handleReadyStatus(const DeviceConnectionPtr& link, bool first);
  void handleClosedStatus(const DeviceConnectionPtr& link);

  // What comes from them
  void packetReceived(const DeviceConnectionPtr& link, const packet_ptr& frame) override;
  void packetReceived(const packet_ptr& answer) override;

  const std::chrono::milliseconds second_;
  std::atomic<std::chrono::steady_clock::time_point> settingsChecked_{};
  DeviceThreads threads_;  // first, so that sockets and timers go before them
  DeviceConnectionManager links_{threads_.main, *this};
  UdpConnection udp_{threads_.main, *this};
  PendingRequests requests_{threads_, links_, udp_, answers_, second_};
  SyncProgress progress_{links_, requests_, threads_, second_};
  TerminalEvents events_{threads_, links_, progress_.late, second_};
  DevicePacketHandler answers_{events_};
};
