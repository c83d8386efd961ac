#pragma once

#include "common/json_file.h"
#include "service/protocol/packet.h"
#include "service/protocol/stored_data.h"

// Payloads to JSON. Stateless: one object serves all threads.
class DevicePacketParser {
 public:
  explicit DevicePacketParser(const StoredData& stored) : stored_(stored) {}

  // Puts what the payload of a reply holds into the result; true also for replies without anything to read.
  // False for a payload that is not what it should be, or says more than a terminal can have, and for
  // commands without a parser. Event records are for QX2Event. Passes on what the stores throw.
  bool parse(const packet_ptr& frame, quorvex::ptree& result) const;

  // The name of a command for log lines.
  static std::string what(std::uint16_t command);

  // How much of a reply to QX2_CMD_GET_USER that is still arriving are whole users.
  static std::size_t parsableSizeForUser(const packet_ptr& frame);

 private:
  const StoredData& stored_;
};
