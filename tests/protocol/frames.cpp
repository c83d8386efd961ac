#include "protocol/frames.h"

#include <gtest/gtest.h>

#include "service/protocol/commands.h"

std::string bytes(const std::string& hex) {
  std::string result;
  for (std::size_t i = 0; i < hex.size();) {
    if (hex[i] == ' ') {
      ++i;
    } else if (hex[i] == '*') {
      std::size_t digits = 0;
      const int times = std::stoi(hex.substr(i + 1), &digits);
      result.append(times - 1, result.back());
      i += 1 + digits;
    } else {
      result += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
      i += 2;
    }
  }
  return result;
}

std::string hex(std::string_view bytes) {
  std::string result;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    std::size_t times = 1;
    while (i + times < bytes.size() && bytes[i + times] == bytes[i]) ++times;
    char digits[3];
    std::snprintf(digits, sizeof(digits), "%02x", static_cast<unsigned char>(bytes[i]));
    result += digits;
    if (times < 5) continue;
    result += "*" + std::to_string(times) + " ";
    i += times - 1;
  }
  return result;
}

std::string content(const packet_ptr& frame) {
  return std::to_string(frame->getUInt16(QX2_OPTION)) + " " + std::to_string(frame->getUInt32(QX2_PARAM1)) +
         " " + std::to_string(frame->getUInt32(QX2_PARAM2)) + ": " + hex(frame->payload());
}

packet_ptr build(std::uint16_t command, const std::string& json, std::uint32_t mask) {
  const auto frame = packet::createCommandPacket(command, 0);
  return DevicePacketBuilder().build(frame, quorvex::parseJson(json), mask) ? frame : nullptr;
}

void expectBuilt(const std::vector<BuildCase>& cases) {
  for (const BuildCase& c : cases) {
    const auto frame = build(c.command, c.json);
    if (c.header.empty()) {
      EXPECT_FALSE(frame) << c.json;
    } else if (frame) {
      EXPECT_EQ(content(frame), c.header + ": " + hex(bytes(c.payload))) << c.json;
    } else {
      ADD_FAILURE() << "refused: " << c.json;
    }
  }
}

packet_ptr reply(std::uint16_t command, const std::string& payload, std::uint32_t param1,
                 std::uint32_t param2, std::uint32_t device) {
  const auto frame = packet::createResponsePacket(packet::createCommandPacket(command, device));
  frame->setUInt32(QX2_PARAM1, param1);
  frame->setUInt32(QX2_PARAM2, param2);
  frame->write(payload);
  return frame;
}

std::string parse(const packet_ptr& frame) {
  const SmallSite site;
  quorvex::ptree result;
  return DevicePacketParser(site).parse(frame, result) ? quorvex::writeJson(result, false) : "refused";
}

std::string json(const std::string& text) {
  return quorvex::writeJson(quorvex::parseJson(text), false);
}

namespace {

std::string payloadOf(std::uint16_t command, const std::string& json, std::uint32_t mask = ALL_BLOCKS) {
  return std::string(build(command, json, mask)->payload());
}

}  // namespace

std::vector<packet_ptr> soundReplies() {
  std::vector<packet_ptr> frames = {
      reply(QX2_CMD_HANDSHAKE, std::string(68, '\0')),
      reply(QX2_CMD_UDP_DISCOVER, std::string(32, '1')),
      reply(QX2_CMD_RS485_DISCOVER, std::string(24, '1'), 3),
      reply(QX2_CMD_SCAN_CARD, std::string(34, '1')),
      reply(QX2_CMD_SCAN_FINGERPRINT, std::string(384, '1') + bytes("0200 0300 06000000 00*6")),
      reply(QX2_CMD_GET_DOOR_STATUS, std::string(32, '1')),
      reply(QX2_CMD_GET_BLACK_LIST, std::string(68, '1')),
      reply(QX2_CMD_GET_DOOR, std::string(2000, '1')),
      reply(QX2_CMD_GET_ACCESS_GROUP,
            payloadOf(QX2_CMD_SET_ACCESS_GROUP,
                      R"({"AccessGroupCollection": {"rows": [{"access_levels": [{}]}]}})")),
      reply(QX2_CMD_GET_ACCESS_LEVEL,
            payloadOf(QX2_CMD_SET_ACCESS_LEVEL,
                      R"({"AccessLevelCollection": {"rows": [{"access_level_items": [
                                                    {"doors": [{"id": 1}]}]}]}})")),
      reply(QX2_CMD_GET_SCHEDULE, payloadOf(QX2_CMD_SET_SCHEDULE, R"({"ScheduleCollection": {"rows": [
                                      {"daily_schedules": [{"time_segments": [{}]}], "holiday_schedules": [{}]}]}})")),
      reply(QX2_CMD_GET_HOLIDAY_GROUP,
            payloadOf(QX2_CMD_SET_HOLIDAY_GROUP,
                      R"({"HolidayGroupCollection": {"rows": [{"holidays": [{}]}]}})")),
      reply(QX2_CMD_GET_USER,
            payloadOf(QX2_CMD_SET_USER, R"({"UserCollection": [{"user_id": "42", "name": "Ann", "pin": "YQ==",
                                  "cards": [{}], "fingerprint_templates": [{}], "access_groups": [{}]}, {"user_id": "1"}]})") +
                bytes("08000000 12000000 08000000 0a000000 00000000 02000000 6162")),
      reply(QX2_CMD_GET_CONFIG, bytes("11000000 50010000 01000000 bc000000 31*188 10000000 84000000 31*132")),
  };
  const std::pair<std::uint32_t, const char*> sections[] = {
      {0x2, R"({"system": {}})"},
      {0x4, R"({"lan": {}})"},
      {0x8, R"({"rs485": {"channels": [{"baudrate": 1, "slave_devices": [{"id": 100}]}]}})"},
      {0x20, R"({"authentication": {"operators": [{"user_id": {"user_id": "1"}, "level": 1}]}})"},
      {0xC0, R"({"card": {}, "fingerprint": {}})"},
      {0x200, R"({"trigger_actions": [{"output_type": 1}, {"input_type": 1}]})"},
      {0x400, R"({"display": {}})"},
      {0x1000, "{}"},
      {0x2000, R"({"wiegand": {"wiegand_format": {"id_fields": [], "parity_fields": [], "parity_types": [],
                   "parity_positions": []}}})"},
      {0x200000, R"({"tna": {"mode": 1}})"},
  };
  for (const auto& [mask, device] : sections) {
    frames.push_back(reply(QX2_CMD_GET_CONFIG,
                           payloadOf(QX2_CMD_SET_CONFIG, "{\"Device\": " + std::string(device) + "}", mask)));
  }
  return frames;
}
