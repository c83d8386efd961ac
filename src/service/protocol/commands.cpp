#include "service/protocol/commands.h"

#include "common/logger.h"
#include "service/protocol/device_packet_builder.h"
#include "service/protocol/device_packet_parser.h"
#include "service/protocol/payloads.h"
#include "service/protocol/records.h"

namespace {

using Build = bool (*)(packet&, const ptree&, std::uint32_t mask);
using Parse = bool (*)(packet&, ptree&, const StoredData&);

bool noPayload(packet&, const ptree&, std::uint32_t) {
  return true;
}
bool nothing(packet&, ptree&, const StoredData&) {
  return true;
}
bool events(packet&, ptree&, const StoredData&) {
  return false;
}  // for the event log, not for JSON

template <const RecordKind& kind>
bool records(packet& frame, const ptree& tree, std::uint32_t) {
  return buildRecords(kind, frame, tree);
}
template <const RecordKind& kind>
bool ids(packet& frame, const ptree& tree, std::uint32_t) {
  return buildIds(kind, frame, tree);
}
template <const RecordKind& kind>
bool rows(packet& frame, ptree& result, const StoredData&) {
  return parseRecords(kind, frame, result);
}

struct Command {
  std::uint16_t code;
  const char* name;
  Build build;  // null: who sends the command fills in the header and needs no builder
  Parse parse;  // null: the server does not send it
  bool urgent = false;
};

#define NAMED(code) code, #code
constexpr const char* UNNAMED = "QX2_CMD_UNKNOWN";
constexpr bool URGENT = true;

constexpr Command commands[] = {
    {0, UNNAMED, noPayload, nullptr},
    {NAMED(QX2_CMD_HANDSHAKE), nullptr, parseHandshake},
    {NAMED(QX2_CMD_KEEP_ALIVE), nullptr, nothing},
    {NAMED(QX2_CMD_SET_CONFIG), buildSetConfig, nothing},
    {NAMED(QX2_CMD_GET_CONFIG), noPayload, parseDeviceConfig},
    {NAMED(QX2_CMD_RESET_CONFIG), nullptr, nothing},
    {NAMED(QX2_CMD_GET_DEFAULT_CONFIG), noPayload, parseDeviceConfig},
    {NAMED(QX2_CMD_GET_INFO), nullptr, parseDeviceInfo},
    {NAMED(QX2_CMD_UPDATE_FIRMWARE), buildUpdateFirmware, nothing},
    {NAMED(QX2_CMD_FACTORY_RESET), nullptr, nothing},
    {NAMED(QX2_CMD_RESET_DATABASE), nullptr, nothing},
    {NAMED(QX2_CMD_REBOOT_DEVICE), nullptr, nothing},
    {NAMED(QX2_CMD_SET_TIME), nullptr, parseDeviceTime},
    {NAMED(QX2_CMD_GET_TIME), nullptr, parseDeviceTime},
    {NAMED(QX2_CMD_RS485_DISCOVER), noPayload, parseDiscoverSlaves},
    {NAMED(QX2_CMD_RS485_SET_SLAVE), buildSetSlaveDevice, nothing},
    {NAMED(QX2_CMD_UPDATE_RESOURCE), buildUpdateResource, nothing},
    {NAMED(QX2_CMD_RUN_ACTION), buildAction, nothing, URGENT},
    {NAMED(QX2_CMD_SCAN_CARD), nullptr, parseScanCard},
    {QX2_CMD_WRITE_CARD, UNNAMED, nullptr, nothing},
    {QX2_CMD_ERASE_CARD, UNNAMED, nullptr, nothing},
    {NAMED(QX2_CMD_SCAN_FINGERPRINT), nullptr, parseScanFingerprint},
    {NAMED(QX2_CMD_VERIFY_FINGERPRINT), buildVerifyFingerprint, nothing},
    {NAMED(QX2_CMD_GET_LOG), nullptr, events},
    {NAMED(QX2_CMD_START_LOG_MON), nullptr, events},
    {QX2_CMD_STOP_LOG_MON, UNNAMED, nullptr, nothing},
    {NAMED(QX2_CMD_SET_USER), buildUsers, nothing},
    {NAMED(QX2_CMD_GET_USER), buildUserIDs, parseUsers},
    {NAMED(QX2_CMD_DEL_USER), buildUserIDs, nothing},
    {NAMED(QX2_CMD_SET_ACCESS_GROUP), records<accessGroupKind>, nothing},
    {NAMED(QX2_CMD_GET_ACCESS_GROUP), ids<accessGroupKind>, rows<accessGroupKind>},
    {NAMED(QX2_CMD_DEL_ACCESS_GROUP), ids<accessGroupKind>, nothing},
    {NAMED(QX2_CMD_SET_ACCESS_GROUP_MEMBERS), buildAccessGroupMembers, nothing},
    {0x0411, UNNAMED, ids<accessGroupKind>, nothing},
    {NAMED(QX2_CMD_SET_ACCESS_LEVEL), records<accessLevelKind>, nothing},
    {NAMED(QX2_CMD_GET_ACCESS_LEVEL), ids<accessLevelKind>, rows<accessLevelKind>},
    {NAMED(QX2_CMD_DEL_ACCESS_LEVEL), ids<accessLevelKind>, nothing},
    {NAMED(QX2_CMD_SET_SCHEDULE), records<scheduleKind>, nothing},
    {NAMED(QX2_CMD_GET_SCHEDULE), ids<scheduleKind>, rows<scheduleKind>},
    {NAMED(QX2_CMD_DEL_SCHEDULE), ids<scheduleKind>, nothing},
    {NAMED(QX2_CMD_SET_HOLIDAY_GROUP), records<holidayGroupKind>, nothing},
    {NAMED(QX2_CMD_GET_HOLIDAY_GROUP), ids<holidayGroupKind>, rows<holidayGroupKind>},
    {NAMED(QX2_CMD_DEL_HOLIDAY_GROUP), ids<holidayGroupKind>, nothing},
    {NAMED(QX2_CMD_SET_BLACK_LIST), buildBlackList, nothing},
    {NAMED(QX2_CMD_GET_BLACK_LIST), buildBlackList, parseBlackList},
    {NAMED(QX2_CMD_DEL_BLACK_LIST), buildBlackList, nothing},
    {NAMED(QX2_CMD_SET_DOOR), records<doorKind>, nothing},
    {NAMED(QX2_CMD_GET_DOOR), ids<doorKind>, rows<doorKind>},
    {NAMED(QX2_CMD_DEL_DOOR), ids<doorKind>, nothing},
    {NAMED(QX2_CMD_LOCK_DOOR), ids<doorKind>, nothing, URGENT},
    {NAMED(QX2_CMD_UNLOCK_DOOR), ids<doorKind>, nothing, URGENT},
    {NAMED(QX2_CMD_GET_DOOR_STATUS), ids<doorKind>, parseDoorStatus},
    {NAMED(QX2_CMD_CLEAR_DOOR_ALARM), ids<doorKind>, nothing, URGENT},
    {NAMED(QX2_CMD_DEL_APB_ZONE), nullptr, nothing},
    {NAMED(QX2_CMD_CLEAR_APB_ZONE), buildUserIDs, nothing, URGENT},
    {QX2_CMD_SET_FIRE_ALARM, UNNAMED, nullptr, nothing, URGENT},
    {NAMED(QX2_CMD_UDP_DISCOVER), noPayload, parseUdpDiscover},
    {NAMED(QX2_CMD_UDP_GET_CONFIG), noPayload, parseDeviceConfig},
    {QX2_CMD_UDP_SET_CONFIG, UNNAMED, buildSetConfig, nothing},
    {QX2_CMD_UDP_RESET, UNNAMED, noPayload, nothing},
    {NAMED(QX2_CMD_NOTIFY_EVENT), nullptr, events},
};

const Command& commandOf(std::uint16_t code) {
  static constexpr Command unknown = {0, UNNAMED, nullptr, nullptr};
  for (const Command& command : commands) {
    if (command.code == code) return command;
  }
  return unknown;
}

}  // namespace

bool isUrgent(std::uint16_t command) {
  return commandOf(command).urgent;
}

bool DevicePacketBuilder::build(const packet_ptr& frame, const ptree& tree, std::uint32_t mask) const {
  const std::uint16_t code = frame->getUInt16(QX2_CMD);
  if (const Build build = commandOf(code).build) return build(*frame, tree, mask);
  log(Debug, "SYS") << "no builder for command: " << code;
  return false;
}

bool DevicePacketParser::parse(const packet_ptr& frame, ptree& result) const {
  const std::uint16_t code = frame->getUInt16(QX2_CMD);
  const Parse parse = commandOf(code).parse;
  if (!parse) {
    log(Debug, "SYS") << "no parser for command: " << code;
    return false;
  }
  // As many as the access levels of a large site have with their doors. Besides records there is little.
  const bool records = code >= QX2_CMD_GET_USER && code <= QX2_CMD_GET_DOOR;
  const ElementLimit limit(records ? 300'000 : 2'000);
  try {
    return parse(*frame, result, stored_);
  } catch (const std::length_error&) {
    log(Warning, "SYS") << "more than a terminal can have: " << frame->str();
    return false;
  }
}

std::string DevicePacketParser::what(std::uint16_t command) {
  return commandOf(command).name;
}
