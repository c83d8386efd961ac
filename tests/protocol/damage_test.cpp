#include <gtest/gtest.h>

#include <boost/log/core.hpp>

#include "protocol/frames.h"
#include "service/protocol/commands.h"

namespace {

std::string payloadOf(std::uint16_t command, const std::string& json, std::uint32_t mask = ALL_BLOCKS) {
  return std::string(build(command, json, mask)->payload());
}

// A sound reply for every parser.
std::vector<packet_ptr> replies() {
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

void parseDamaged(const packet_ptr& frame, const std::string& payload) {
  const SmallSite site;
  quorvex::ptree result;
  const auto damaged = reply(frame->getUInt16(QX2_CMD), payload, frame->getUInt32(QX2_PARAM1));
  EXPECT_LE(DevicePacketParser::parsableSizeForUser(damaged), payload.size());
  DevicePacketParser(site).parse(damaged, result);
}

}  // namespace

// No reply, however damaged, makes a parser read beyond it, throw or hang.
class Damage : public testing::Test {
 protected:
  void SetUp() override {
    for (const packet_ptr& frame : frames) EXPECT_NE(parse(frame), "refused") << frame->str();
    boost::log::core::get()->set_logging_enabled(false);  // each damage is a line
  }
  void TearDown() override { boost::log::core::get()->set_logging_enabled(true); }

  const std::vector<packet_ptr> frames = replies();
};

TEST_F(Damage, CutAnywhere) {
  for (const packet_ptr& frame : frames) {
    for (std::size_t i = 0; i < frame->payload().size(); ++i) {
      ASSERT_NO_THROW(parseDamaged(frame, std::string(frame->payload().substr(0, i))))
          << frame->str() << " " << i;
    }
  }
}

TEST_F(Damage, ChangedAnywhere) {
  for (const packet_ptr& frame : frames) {
    std::string payload(frame->payload());
    for (std::size_t i = 0; i < payload.size(); ++i) {
      const char sound = payload[i];
      payload[i] = static_cast<char>(~sound);
      ASSERT_NO_THROW(parseDamaged(frame, payload)) << frame->str() << " " << i;
      payload[i] = static_cast<char>(sound + 1);  // a count or a size that is a little too large
      if (sound) {
        ASSERT_NO_THROW(parseDamaged(frame, payload)) << frame->str() << " " << i;
      }
      payload[i] = sound;
    }
  }
}
