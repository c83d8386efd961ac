#pragma once

#include "service/device/device_request.h"
#include "service/protocol/device_packet_parser.h"

// What the parser asks about comes from the stores.
class StoredSite : public StoredData {
 public:
  std::optional<QX2User> user(const std::string& userId) const override;
  bool deviceExists(std::uint32_t id) const override;
  bool scheduleExists(std::uint32_t id) const override;
  std::optional<int> deviceType(std::uint32_t deviceId) const override;
  std::string deviceTypeName(std::uint32_t type) const override;
};

constexpr int CONFIGURATION_RESET = 0x4500;  // the event

// Whether one of these events, after that index, says that the terminal has lost its settings and all
// records. It then counts as never synchronised. Called before the events are stored: when the process ends
// in between, they are fetched again.
bool noteReset(std::uint32_t device, std::uint32_t lastIndex, std::string_view events);

// Does what an answer of a terminal is for: puts it into the task's result, or into the database.
class DevicePacketHandler {
 public:
  // For a whole answer or a piece of a long one. Returns the result code of its frame.
  int handlePacket(DeviceRequest& request, const packet_ptr& answer) const;

  // Told when a terminal's log is not the one that was read up to the last index.
  using OtherLog = std::function<void(std::uint32_t device, std::uint32_t lastIndex)>;
  OtherLog otherLog;
  std::function<void(std::uint32_t device)> wasReset;  // while it was away

 private:
  StoredSite stored_;
  DevicePacketParser parser_{stored_};
};
