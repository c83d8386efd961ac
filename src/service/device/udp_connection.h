#pragma once

#include <memory>
#include <string>

#include "service/device/connection_listener.h"

class WorkQueue;
struct LinkSettings;

// The link to terminals that have no address yet, or not one that the server knows: every frame is one
// datagram to all of them, and those that it concerns answer.
class UdpConnection {
 public:
  UdpConnection(WorkQueue& queue, UdpConnectionListener& listener);
  ~UdpConnection();

  void open(const LinkSettings& settings);  // throws std::exception
  bool send(const packet_ptr& frame);
  void stop();  // with the queue stopped

 private:
  struct Socket;

  WorkQueue& queue_;
  UdpConnectionListener& listener_;
  std::unique_ptr<Socket> socket_;
};

// The frame in a datagram, or null when it is no sound one.
packet_ptr openDatagram(const std::string& bytes, const LinkSettings& settings);
