#pragma once

#include "service/device/device_request.h"
#include "service/protocol/device_packet_parser.h"

class TerminalEvents;

// What the parser asks about comes from the stores.
class StoredSite : public StoredData {
 public:
  std::optional<QX2User> user(const std::string& userId) const override;
  bool deviceExists(std::uint32_t id) const override;
  bool scheduleExists(std::uint32_t id) const override;
  std::optional<int> deviceType(std::uint32_t deviceId) const override;
  std::string deviceTypeName(std::uint32_t type) const override;
};

// Does what an answer of a terminal is for: puts it into the task's result, or into the database.
class DevicePacketHandler {
 public:
  explicit DevicePacketHandler(TerminalEvents& events) : events_(events) {}

  // A terminal has refused to delete records: the command that asks whether it still has them. 0: there is
  // nothing to ask.
  std::uint16_t questionAfter(const DeviceRequest& request, const packet_ptr& answer) const;
  // For a whole answer or a piece of a long one. Returns the result code of its frame.
  int handlePacket(DeviceRequest& request, const packet_ptr& answer) const;

 private:
  TerminalEvents& events_;
  StoredSite stored_;
  DevicePacketParser parser_{stored_};
};
