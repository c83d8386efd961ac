#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <set>

#include "service/device/device_request.h"

class DeviceConnectionManager;
class DevicePacketHandler;
class UdpConnection;
struct DeviceThreads;

// The requests to terminals, from their sending to the answered task.
class PendingRequests {
 public:
  PendingRequests(DeviceThreads& threads, DeviceConnectionManager& links, UdpConnection& udp,
                  const DevicePacketHandler& answers, std::chrono::milliseconds second)
      : threads_(threads), links_(links), udp_(udp), answers_(answers), second_(second) {}

  // Told when terminals have left a request, and when it has ended, with its task still to be answered.
  std::function<void(DeviceRequest& request, const std::vector<DeviceRequest::Leaver>& leavers)> left;
  std::function<void(const DeviceRequest& request)> ended;

  void send(const DeviceRequestPtr& request);
  // For requests whose frames leave while they are being built. It ends with close().
  void open(const DeviceRequestPtr& request);
  void close(const DeviceRequestPtr& request);
  void breakOff(const DeviceRequestPtr& request, int code);  // the rest could not be built

  void received(const packet_ptr& part, const DeviceConnectionPtr& link);  // null: the discovery link
  void linkClosed(const DeviceConnectionPtr& link, const std::vector<std::uint32_t>& devices);

  // Terminals that have not answered all records that they were sent, those of one request aside.
  std::set<std::uint32_t> busyTerminals(const DeviceRequest* besides = nullptr) const;
  // For those who wait until the terminal has everything: it has, or something keeps it from that.
  void endWaits(std::uint32_t device, int code);
  std::set<std::uint32_t> awaitedTerminals() const;
  void clear();  // with the threads stopped

 private:
  void add(const DeviceRequestPtr& request);
  void transmit(const DeviceRequestPtr& request);
  void watch(const DeviceRequestPtr& request, std::chrono::milliseconds time);
  void handleTimeout(const DeviceRequestPtr& request);
  void handlePacket(const DeviceRequestPtr& request, const packet_ptr& answer);
  void changed(const DeviceRequestPtr& request);
  void goOn(const DeviceRequestPtr& request);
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
