#pragma once

#include <vector>

#include "common/json_file.h"
#include "service/protocol/packet.h"

// JSON to payloads. Stateless: one object serves all threads.
class DevicePacketBuilder {
 public:
  // Appends the payload for the frame's command and sets the header fields that go with it. The mask names
  // the sections of a configuration. False, after a log line, when the tree lacks what the payload needs or
  // the command has none to build; throws boost::property_tree::ptree_error for a row without a key that must
  // be there. The frame is then not fit for sending.
  bool build(const packet_ptr& frame, const quorvex::ptree& tree, std::uint32_t mask) const;

  // A built frame of users as several shorter ones, in the same order; each says how many users it has. A
  // command to a door has to wait for the message that has begun.
  static std::vector<packet_ptr> portionsOfUsers(const packet_ptr& frame);
};
