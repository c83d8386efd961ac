#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <set>

#include "service/device/device_completion.h"

class DevicePacketHandler;
class UdpConnection;
struct DeviceThreads;

// The requests to terminals, from their sending to the answered task.
class PendingRequests {
 public:
  PendingRequests(DeviceThreads& threads, DeviceConnectionManager& links, UdpConnection& udp,
                  const DevicePacketHandler& answers, std::chrono::milliseconds second)
      : threads_(threads), links_(links), udp_(udp), answers_(answers), second_(second) {}

  // Told when a request's task has been answered.
  std::function<void(const DeviceRequest& request, const Outcome& outcome)> completed;

  void send(const DeviceRequestPtr& request);
  // For requests whose frames leave while they are being built: see DeviceCallbackRequest.
  void sendNext(const DeviceRequestPtr& request, const packet_ptr& frame, int code);

  void received(const packet_ptr& part, const DeviceConnectionPtr& link);  // null: the discovery link
  void linkClosed(const DeviceConnectionPtr& link);

  // They are being sent records just now, and may take them yet.
  std::set<std::uint32_t> busyTerminals() const;
  void clear();  // with the threads stopped

 private:
  void transmit(const DeviceRequestPtr& request);
  void watch(const DeviceRequestPtr& request, std::chrono::milliseconds time);
  void handleTimeout(const DeviceRequestPtr& request);
  void handlePacket(const DeviceRequestPtr& request, const packet_ptr& answer);
  void completeIfDone(const DeviceRequestPtr& request);
  void complete(const DeviceRequestPtr& request);
  void answerTask(const DeviceRequestPtr& request);
  bool isPending(const DeviceRequestPtr& request) const;
  std::vector<DeviceRequestPtr> all() const;

  DeviceThreads& threads_;
  DeviceConnectionManager& links_;
  UdpConnection& udp_;
  const DevicePacketHandler& answers_;
  const std::chrono::milliseconds second_;

  mutable std::mutex mutex_;                 // guards pending_
  std::map<int, DeviceRequestPtr> pending_;  // by the sequence of their tasks
};
