#pragma once

#include <memory>

#include "service/protocol/packet.h"

class DeviceConnection;
using DeviceConnectionPtr = std::shared_ptr<DeviceConnection>;

class ConnectionListener {
 public:
  virtual ~ConnectionListener() = default;

  // On the link's own strand, but for a link that is announced once more as ready: that comes from whoever
  // wanted to dial its terminal. Throws nothing.
  virtual void statusChanged(const DeviceConnectionPtr& link, int status) = 0;
  // On that strand too: a part of an answer, or a whole message that the terminal began. What it throws ends
  // the link.
  virtual void packetReceived(const DeviceConnectionPtr& link, const packet_ptr& frame) = 0;
};

class UdpConnectionListener {
 public:
  virtual ~UdpConnectionListener() = default;

  virtual void packetReceived(const packet_ptr& answer) = 0;
};
