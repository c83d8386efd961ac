#include <gtest/gtest.h>

#include "common/crypto/encoding.h"
#include "protocol/frames.h"
#include "service/protocol/commands.h"

using quorvex::crypto::base64_encode;

namespace {

struct ParseCase {
  packet_ptr frame;
  std::string json;  // or "refused"
};

void expectParsed(const std::vector<ParseCase>& cases) {
  for (const ParseCase& c : cases) {
    EXPECT_EQ(parse(c.frame), c.json == "refused" ? c.json : json(c.json)) << c.frame->str();
  }
}

// What the builder sends comes back as a reply.
std::string returned(std::uint16_t sent, const std::string& json, std::uint16_t asked) {
  return parse(reply(asked, std::string(build(sent, json)->payload())));
}

}  // namespace

TEST(Parse, RepliesWithoutPayloadAndWithoutParser) {
  expectParsed({
      {reply(QX2_CMD_KEEP_ALIVE, ""), "{}"},
      {reply(QX2_CMD_SET_USER, "ignored"), "{}"},
      {reply(QX2_CMD_GET_LOG, std::string(48, 'x')), "refused"},
      {reply(QX2_CMD_WRITE_CARD, ""), "{}"},
      {reply(0x7777, ""), "refused"},
  });
  EXPECT_EQ(DevicePacketParser::what(QX2_CMD_GET_DOOR_STATUS), "QX2_CMD_GET_DOOR_STATUS");
  EXPECT_EQ(DevicePacketParser::what(QX2_CMD_STOP_LOG_MON), "QX2_CMD_UNKNOWN");
  EXPECT_EQ(DevicePacketParser::what(0x7777), "QX2_CMD_UNKNOWN");
}

TEST(Parse, LinkAndDiscovery) {
  const std::string found = "c8000000 0100 01 00 3139322e3136382e302e37 00*5 0bc8 02 00*5";
  const std::string noDhcp = "c8000000 0200 01 00 302e302e302e30 00*9 0bc8 02 00*5";
  const std::string slaves = "65000000 0900 0000 66000000 0a00 0100";
  expectParsed({
      {reply(QX2_CMD_HANDSHAKE, std::string(68, '\0'), 200, 9),
       R"({"id": 200, "device_type_id": {"id": 9}})"},
      {reply(QX2_CMD_HANDSHAKE, std::string(64, '\0'), 200, 9), "refused"},
      {reply(QX2_CMD_GET_TIME, "", 1577836800), R"({"DeviceTime": {"datetime": 1577836800}})"},
      {reply(QX2_CMD_UDP_DISCOVER, bytes(found)),
       R"({"rows": [{"id": 200, "device_type_id": {"id": 1, "name": "Terminal One"},
           "lan": {"enable_dhcp": "true", "ip": "192.168.0.7", "device_port": 51211}, "rs485": {"mode": 2}}]})"},
      {reply(QX2_CMD_UDP_DISCOVER, bytes(noDhcp)),
       R"({"rows": [{"id": 200, "device_type_id": {"id": 2, "name": ""},
           "lan": {"enable_dhcp": "true", "ip": "169.254.0.1", "device_port": 51211}, "rs485": {"mode": 2}}]})"},
      {reply(QX2_CMD_UDP_DISCOVER, bytes(found + "00")), "refused"},
      {reply(QX2_CMD_RS485_DISCOVER, bytes(slaves), 2),
       R"({"DeviceCollection": {"total": 2, "rows": [
           {"id": 101, "device_type_id": {"id": 9}}, {"id": 102, "device_type_id": {"id": 10}}]}})"},
      {reply(QX2_CMD_RS485_DISCOVER, "", 0), R"({"DeviceCollection": {"total": 0, "rows": ""}})"},
      {reply(QX2_CMD_RS485_DISCOVER, bytes(slaves), 0x20000002), "refused"},  // times 8 it would be 16
  });
}

TEST(Parse, Scans) {
  const std::string print(384, 'a');
  const std::string base64 = base64_encode(print);
  const auto scanned = [&base64](const std::string& rest) {
    return R"({"FingerprintTemplate": {"enroll_quality": 80, "template0": ")" + base64 +
           R"(", "template_image0": "")" + rest + "}}";
  };
  expectParsed({
      {reply(QX2_CMD_SCAN_CARD, bytes("0a 20 00*30 0100 ffff")),
       R"({"Card": {"card_type": {"id": 1, "type": 10}, "card_id": 256}})"},
      {reply(QX2_CMD_SCAN_CARD, bytes("07 20 ff*32")),
       R"({"Card": {"card_type": {"id": 0, "type": 7},
           "card_id": "115792089237316195423570985008687907853269984665640564039457584007913129639935"}})"},
      {reply(QX2_CMD_SCAN_CARD, bytes("07 20 ff*31")), "refused"},
      {reply(QX2_CMD_SCAN_FINGERPRINT, print, 80), scanned("")},
      {reply(QX2_CMD_SCAN_FINGERPRINT, print + bytes("0200 0300 07000000 00*6"), 80), scanned("")},
      {reply(QX2_CMD_SCAN_FINGERPRINT, print + bytes("ffff ffff 06000000 00*6"), 80), scanned("")},
      {reply(QX2_CMD_SCAN_FINGERPRINT, print.substr(1), 80), "refused"},
  });
  const std::string image =
      parse(reply(QX2_CMD_SCAN_FINGERPRINT, print + bytes("0200 0300 06000000 00*6"), 80));
  EXPECT_NE(image.find(R"("raw_image0":"Qk)"), std::string::npos) << image;  // "BM"
}

TEST(Parse, DoorStatus) {
  const auto door = [](const char* flags, const char* json) {
    return ParseCase{
        reply(QX2_CMD_GET_DOOR_STATUS, bytes("05000000" + std::string(flags) + "00*5 00e10b5e 00*8")),
        R"({"rows": [{"door_id": {"id": 5}, )" + std::string(json) + "}]}"};
  };
  expectParsed({
      door("010000",
           R"("opened": "true", "unlocked": "false", "last_open_time": 1577836800, "alarm": 2, "status": 0)"),
      door("010100",
           R"("opened": "true", "unlocked": "true", "last_open_time": 1577836800, "alarm": 0, "status": 0)"),
      door(
          "000001",
          R"("opened": "false", "unlocked": "false", "last_open_time": 1577836800, "alarm": 1, "status": 0)"),
      {reply(QX2_CMD_GET_DOOR_STATUS, std::string(15, 'x')), R"({"rows": ""})"},
  });
}

TEST(Parse, RecordsComeBack) {
  EXPECT_EQ(
      returned(
          QX2_CMD_SET_ACCESS_GROUP,
          R"({"AccessGroupCollection": {"rows": [{"id": 7, "name": "Lobby", "access_levels": [{"id": 1}]}, {}]}})",
          QX2_CMD_GET_ACCESS_GROUP),
      json(R"({"rows": [{"id": 7, "access_levels": [{"id": 1}]}, {}]})"));
  EXPECT_EQ(returned(QX2_CMD_SET_ACCESS_LEVEL,
                     R"({"AccessLevelCollection": {"rows": [{"id": 3, "access_level_items": [
                         {"schedule_id": {"id": 2}, "doors": [{"id": 10}, {}]}]}, {"id": 4}]}})",
                     QX2_CMD_GET_ACCESS_LEVEL),
            json(R"({"rows": [{"id": 3, "access_level_items": [
                     {"doors": [{"id": 10}], "schedule_id": {"id": 2}}, {"schedule_id": {"id": 2}}]},
                     {"id": 4, "access_level_items": ""}]})"));
  EXPECT_EQ(
      returned(QX2_CMD_SET_HOLIDAY_GROUP,
               R"({"HolidayGroupCollection": {"rows": [{"id": 2, "holidays": [
                         {"start_date": "2021-12-25T00:00:00.00Z", "repeat_interval": 3},
                         {"start_date": "1970-01-01T00:00:00.00Z"}]}]}})",
               QX2_CMD_GET_HOLIDAY_GROUP),
      json(
          R"({"rows": [{"id": 2, "holidays": [{"start_date": "2021-12-25T00:00:00.00Z", "repeat_interval": 3},
                     {"start_date": "1970-01-01T00:00:00.00Z", "repeat_interval": 0}]}]})"));
  EXPECT_EQ(returned(QX2_CMD_SET_DOOR,
                     R"({"DoorCollection": {"rows": [{"id": 5, "entry_device_id": {"id": 200},
                         "relay_output_id": {"device_id": {"id": 200}}}]}})",
                     QX2_CMD_GET_DOOR),
            json(R"({"rows": [{"id": 5, "entry_device_id": {"id": 200}, "exit_device_id": {"id": 0}}]})"));
  EXPECT_EQ(returned(QX2_CMD_SET_BLACK_LIST, R"({"BlackListCollection": [{"card_id": {"card_id": "0007"}}]})",
                     QX2_CMD_GET_BLACK_LIST),
            json(R"({"rows": [{"issue_count": 0, "card_id": 7}]})"));
}

TEST(Parse, Schedules) {
  const std::string free = R"("time_segments": "")";
  EXPECT_EQ(returned(QX2_CMD_SET_SCHEDULE,
                     R"({"ScheduleCollection": {"rows": [{"id": 2, "daily_schedules": [
                         {"day_index": 6, "time_segments": [{"start_time": 0, "end_time": 1440}]}],
                         "holiday_schedules": [{"holiday_group_id": {"id": 3}}]}]}})",
                     QX2_CMD_GET_SCHEDULE),
            json(R"({"rows": [{"id": 2, "use_daily_iteration": "false",
                     "holiday_schedules": [{"holiday_group_id": {"id": 3}, "time_segments": ""}], "daily_schedules": [
                     {"day_index": 0, "time_segments": ""}, {"day_index": 1, "time_segments": ""},
                     {"day_index": 2, "time_segments": ""}, {"day_index": 3, "time_segments": ""},
                     {"day_index": 4, "time_segments": ""}, {"day_index": 5, "time_segments": ""},
                     {"day_index": 6, "time_segments": [{"start_time": 0, "end_time": 1440}]}]}]})"));
  EXPECT_EQ(
      returned(QX2_CMD_SET_SCHEDULE,
               R"({"ScheduleCollection": {"rows": [{"id": 2, "use_daily_iteration": true,
                         "start_date": "2020-01-01T00:00:00.00Z", "daily_schedules": [{"day_index": 0}]}]}})",
               QX2_CMD_GET_SCHEDULE),
      json(
          R"({"rows": [{"id": 2, "use_daily_iteration": "true", "holiday_schedules": "", "days_of_iteration": 1,
                     "start_date": "2020-01-01T00:00:00.00Z",
                     "daily_schedules": [{"day_index": 0, "time_segments": ""}]}]})"));
}

TEST(Parse, Users) {
  const auto user = [](const char* id, const char* parts) {
    return std::string(build(QX2_CMD_SET_USER,
                             R"({"UserCollection": [{"user_id": ")" + std::string(id) + "\"" + parts + "}]}")
                           ->payload());
  };
  const std::string bare = R"("start_datetime": "2020-01-01T00:00:00.00Z")";
  expectParsed({
      {reply(QX2_CMD_GET_USER,
             user("42", R"(, "updated_count": 7, "name": "Ann", "pin": "/w==", "disabled": true,
          "start_datetime": "2020-01-01T00:00:00.00Z", "security_level": 4, "access_groups": [{"id": 5}],
          "private_operation_modes": [{"operation_mode": 3}, {"operation_mode": 8}, {"operation_mode": 4}],
          "cards": [{"card_id": "256", "card_type": {"type": 10}}], "fingerprint_templates": [{}, {}])"),
             0, 9),
       R"({"UserCollection": {"total": 9, "rows": [{"user_id": 42, "updated_count": 7, "disabled": "true", "flag": 0,
           "cards_count": 1, "cards": [{"card_id": 256, "card_type": {"id": 1, "type": 10}, "wiegand_format_id": {"id": 0}}],
           "fingerprint_templates_count": 2, "fingerprint_templates": [
             {"finger_mask": 0, "template0": ")" +
           base64_encode(std::string(384, '\0')) + R"(", "template1": ")" +
           base64_encode(std::string(384, '\0')) + R"("},
             {"finger_mask": 0, "template0": ")" +
           base64_encode(std::string(384, '\0')) + R"(", "template1": ")" +
           base64_encode(std::string(384, '\0')) + R"("}],
           "face_templates_count": 0, "start_datetime": "2020-01-01T00:00:00.00Z", "security_level": 4,
           "private_operation_modes": [{"operation_method": 1, "operation_mode": 3, "index": 0},
                                       {"operation_method": 0, "operation_mode": 8, "index": 1}],
           "name": "Ann", "pin": "/wAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=", "access_groups": [{"id": 5}]}]}})"},
      {reply(QX2_CMD_GET_USER, ""), R"({"UserCollection": {"total": 0, "rows": ""}})"},
  });
  const auto flag = [&](const std::string& payload) {
    quorvex::ptree result = quorvex::parseJson(parse(reply(QX2_CMD_GET_USER, payload)));
    return result.get_child("UserCollection.rows").front().second.get("flag", -1);
  };
  EXPECT_EQ(flag(user("43", "")), 1);                         // not in the database
  EXPECT_EQ(flag(user("42", R"(, "updated_count": 8)")), 2);  // changed since
}

TEST(Parse, UsersWithPartsOfTheirOwn) {
  // The server sends neither photos nor faces; terminals do.
  expectParsed({
      {reply(QX2_CMD_GET_USER,
             bytes("88000000 1c000000 80000000 02000000 ffff 08000000 0a000000 00000000 02000000 6162")),
       R"({"UserCollection": {"total": 0, "rows": [{"photo": "YWI="}]}})"},
      {reply(QX2_CMD_GET_USER, bytes("04000000 c8000000 04000000 c0000000 4b c7c1 c3a9 00*187")),
       R"({"UserCollection": {"total": 0, "rows": [{"name": "K"}]}})"},  // not in UTF-8
      {reply(QX2_CMD_GET_USER, bytes("08000000 12000000 08000000 0a000000 00000000 03000000 6162")),
       "refused"},
      {reply(QX2_CMD_GET_USER, bytes("04000000 0a000000 04000000 02000000 6162")),
       "refused"},  // not a whole name
      {reply(QX2_CMD_GET_USER, bytes("04000000 0a000000 10000000 02000000 6162")),
       "refused"},  // not in the mask
      {reply(QX2_CMD_GET_USER, bytes("08000000 0a000000 08000000 ffffffff 6162")), "refused"},
      {reply(QX2_CMD_GET_USER, bytes("08000000 03000000 080000")), "refused"},
      {reply(QX2_CMD_GET_USER, bytes("08000000 0b000000 08000000 02000000 6162")), "refused"},
  });
}

TEST(Parse, WholeUsersOfAReplyThatIsStillArriving) {
  const std::string two(
      build(QX2_CMD_SET_USER, R"({"UserCollection": [{"user_id": "1"}, {"user_id": "2"}]})")->payload());
  const std::size_t one = two.size() / 2;
  const auto whole = [&](std::size_t arrived) {
    return DevicePacketParser::parsableSizeForUser(reply(QX2_CMD_GET_USER, two.substr(0, arrived)));
  };
  EXPECT_EQ(whole(8), 0u);
  EXPECT_EQ(whole(one - 1), 0u);
  EXPECT_EQ(whole(one), one);
  EXPECT_EQ(whole(two.size() - 1), one);
  EXPECT_EQ(whole(two.size()), two.size());
}

// As JSON they would fill the memory.
TEST(Parse, RepliesWithMoreThanATerminalCanHave) {
  const struct {
    std::uint16_t command;
    std::string record;
    int sound, tooMany;
  } cases[] = {
      {QX2_CMD_GET_ACCESS_LEVEL, std::string(1176, 50), 2000, 3000},  // each with as many doors
      {QX2_CMD_GET_USER,  // who say that they have 255 cards, fingers and faces
       bytes("01000000 38000000 01000000 30000000 37 00*35 ff*3 00*9"), 100, 400},
      {QX2_CMD_GET_DOOR_STATUS, std::string(16, '1'), 1000, 2001},
  };
  for (const auto& c : cases) {
    const auto parsed = [&c](int times) {
      std::string records;
      while (times-- > 0) records += c.record;
      return parse(reply(c.command, records));
    };
    EXPECT_NE(parsed(c.sound), "refused") << c.command;
    EXPECT_EQ(parsed(c.tooMany), "refused") << c.command;
  }
}

TEST(Parse, EventRecords) {
  const std::string record = bytes("01000000 00e10b5e c8000000 61*32 0056 02 ff");
  const QX2Event event = QX2Event::read(record);
  EXPECT_EQ(event.userId, std::string(32, 'a'));
  EXPECT_EQ(event.code, 0x5600);
  EXPECT_EQ(event.tnaKey, 2);
  EXPECT_EQ(hex(event.write()), hex(record.substr(0, 47) + '\0'));
  EXPECT_THROW(QX2Event::read(record.substr(0, 46)), std::out_of_range);
}
