#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "common/crypto/encoding.h"
#include "protocol/frames.h"
#include "service/protocol/commands.h"
#include "support/scratch.h"

using quorvex::crypto::base64_encode;

TEST(Build, CommandsWithoutPayload) {
  expectBuilt({
      {QX2_CMD_GET_CONFIG, "{}", "0 0 0", ""},
      {QX2_CMD_UDP_DISCOVER, "{}", "0 0 0", ""},
      {QX2_CMD_GET_INFO, "{}", "", ""},  // its sender needs no builder
      {0x7777, "{}", "", ""},
  });
}

TEST(Build, IdsOfRecords) {
  expectBuilt({
      {QX2_CMD_GET_ACCESS_GROUP, R"({"AccessGroupCollection": {"rows": [{"id": 5}, {"id": 9}]}})", "0 2 0",
       "05000000 09000000"},
      {QX2_CMD_DEL_ACCESS_LEVEL, R"({"AccessLevelCollection": {"rows": [{"id": 4294967295}, {}]}})", "0 2 0",
       "ffffffff 00000000"},
      {QX2_CMD_DEL_SCHEDULE, R"({"ScheduleCollection": {"rows": []}})", "1 0 0", ""},  // all of them
      {QX2_CMD_DEL_DOOR, R"({"DoorCollection": {"rows": []}})", "1 0 0", ""},
      {QX2_CMD_DEL_DOOR, R"({"DoorCollection": {"total": 0}})", "", ""},
      {QX2_CMD_SET_HOLIDAY_GROUP, "{}", "", ""},
  });
}

TEST(Build, AccessGroupsAndLevels) {
  expectBuilt({
      {QX2_CMD_SET_ACCESS_GROUP,
       R"({"AccessGroupCollection": {"rows": [{"id": 7, "name": "Lobby", "access_levels": [{"id": 1}, {"id": 3}]}]}})",
       "0 1 0", "07000000 4c6f626279 00*139 02 000000 01000000 03000000 00*504"},
      {QX2_CMD_SET_ACCESS_GROUP_MEMBERS,
       R"({"AccessGroupCollection": {"rows": [
           {"id": 4, "users": [{"user_id": "12"}, {"name": "nobody"}, {"user_id": ""}]}, {"id": 5}]}})",
       "0 2 0", "04000000 01000000 3132 00*30 05000000 00000000"},
      {QX2_CMD_SET_ACCESS_LEVEL,
       R"({"AccessLevelCollection": {"rows": [{"id": 3, "access_level_items": [
           {"schedule_id": {"id": 2}, "doors": [{"id": 10}, {"id": 11}]}, {"schedule_id": {"id": 9}},
           {"schedule_id": {"id": 5}, "doors": [{"id": 12}]}]}]}})",
       "0 1 0", "03000000 00*144 03 000000 0a000000 02000000 0b000000 02000000 0c000000 05000000 00*1000"},
  });
}

TEST(Build, ListsEndWhereTheRecordHasNoMoreRoom) {
  std::string levels, segments, doors;
  for (int i = 1; i <= 300; ++i) {
    levels += (i > 1 ? "," : "") + ("{\"id\": " + std::to_string(i) + "}");
  }
  const auto group =
      build(QX2_CMD_SET_ACCESS_GROUP,
            "{\"AccessGroupCollection\": {\"rows\": [{\"access_levels\": [" + levels + "]}]}}");
  ASSERT_TRUE(group);
  EXPECT_EQ(hex(group->payload().substr(148, 4)), "80000000");
  EXPECT_EQ(hex(group->payload().substr(660)), "80000000");
  const auto level = build(
      QX2_CMD_SET_ACCESS_LEVEL,
      "{\"AccessLevelCollection\": {\"rows\": [{\"access_level_items\": [{\"doors\": [" + levels + "]}]}]}}");
  ASSERT_TRUE(level);
  EXPECT_EQ(hex(level->payload().substr(148, 4)), "80000000");
  EXPECT_EQ(hex(level->payload().substr(1168)), "8000*7 ");
}

TEST(Build, Schedules) {
  const std::string worked = "01 000000 1c02 3804 00*16 ";  // 540 to 1080
  expectBuilt({
      {QX2_CMD_SET_SCHEDULE,
       R"({"ScheduleCollection": {"rows": [{"id": 2, "daily_schedules": [
           {"day_index": 1, "time_segments": [{"start_time": 540, "end_time": 1080}]},
           {"day_index": -1, "time_segments": [{"start_time": 1, "end_time": 2}]},
           {"day_index": 5, "time_segments": [{"start_time": 540, "end_time": 1080}]},
           {"day_index": 7}, {"day_index": 6, "time_segments": [{"end_time": 1}]}],
           "holiday_schedules": [{"holiday_group_id": {"id": 3}, "time_segments": [{"start_time": 540, "end_time": 1080}]}]}]}})",
       "0 1 0",
       "02000000 00*144 00 01 0000 00*24 " + worked + "00*72 " + worked + "00*2024 03000000 " + worked +
           "00*84"},
      // A cycle that begins on a date: 2020-01-01 is 5e0be100. Its length may be unknown.
      {QX2_CMD_SET_SCHEDULE,
       R"({"ScheduleCollection": {"rows": [{"id": 2, "use_daily_iteration": true,
           "start_date": "2020-01-01T00:00:00.00Z", "daily_schedules": [
           {"day_index": 0}, {"day_index": 2, "time_segments": [{"start_time": 540, "end_time": 1080}]}]}]}})",
       "0 1 0", "02000000 00*144 01 00 0000 00e10b5e 02 000000 00*48 " + worked + "00*2088 00*112"},
      {QX2_CMD_SET_SCHEDULE,
       R"({"ScheduleCollection": {"rows": [{"id": 2, "use_daily_iteration": true, "days_of_iteration": 10,
           "start_date": "2020-01-01T00:00:00.00Z", "daily_schedules": [
           {"day_index": 0, "time_segments": [{"start_time": 540, "end_time": 1080}]}]}]}})",
       "0 1 0", "02000000 00*144 01 00 0000 00e10b5e 0a 000000 " + worked + "00*2136 00*112"},
  });
}

TEST(Build, HolidaysThatHaveADate) {
  expectBuilt({
      {QX2_CMD_SET_HOLIDAY_GROUP,
       R"({"HolidayGroupCollection": {"rows": [{"id": 2, "holidays": [
           {"start_date": "2021-12-25T00:00:00.00Z", "repeat_interval": 3},
           {"start_date": "soon, I should think", "repeat_interval": 3}, {"repeat_interval": 3},
           {"start_date": "2021-01-01T00:00:00.00Z"}, {"start_date": "1970-01-01T00:00:00.00Z"},
           {"start_date": "1969-12-31T00:00:00.00Z"}, {"start_date": "2200-01-01T00:00:00.00Z"},
           {"start_date": "1948-02-29T00:00:00.00Z", "repeat_interval": 3}]}]}})",
       "0 1 0",
       "02000000 00*144 06 000000 005fc661 03000000 0066ee5f 00000000 00000000 00000000 01000000 00000000 "
       "ffffffff 00000000 802f1004 03000000 00*976"},
  });
}

TEST(Build, Blacklist) {
  expectBuilt({
      {QX2_CMD_SET_BLACK_LIST,
       R"({"BlackListCollection": [{"issue_count": 0, "card_id": {"card_id": "1000"}}, {"issue_count": 0},
           {"issue_count": 2, "user_id": {"user_id": "42"}}]})",
       "0 2 0", "00*30 03e8 0000 3432 00*30 0200"},
      {QX2_CMD_DEL_BLACK_LIST, R"({"BlackListCollection": []})", "0 0 0", ""},
      {QX2_CMD_DEL_BLACK_LIST, "{}", "", ""},
  });
}

TEST(Build, CardNumbersAreDecimal) {
  const auto card = [](const std::string& number) {
    return hex(build(QX2_CMD_SET_BLACK_LIST,
                     R"({"BlackListCollection": [{"card_id": {"card_id": ")" + number + "\"}}]}")
                   ->payload()
                   .substr(0, 32));
  };
  EXPECT_EQ(card("1"), "00*31 01");
  EXPECT_EQ(card("0123"), "00*31 7b");
  EXPECT_EQ(card("115792089237316195423570985008687907853269984665640564039457584007913129639935"), "ff*32 ");
  EXPECT_EQ(card("115792089237316195423570985008687907853269984665640564039457584007913129639937"),
            "00*31 01");
  for (const char* noNumber : {"", "0x10", "-1", "12a", " 1"})
    EXPECT_EQ(card(noNumber), "00*32 ") << noNumber;
}

TEST(Build, Doors) {
  expectBuilt({
      {QX2_CMD_SET_DOOR, R"({"DoorCollection": {"rows": [
           {"id": 4}, {"id": 5, "relay_output_id": {"device_id": {"id": 200}}}]}})",
       "0 1 0", "05000000 00*152 c8000000 00*24 01000000 00*332 01000000 00*1476"},
      {QX2_CMD_SET_DOOR, R"({"DoorCollection": {"rows": [{"id": 5,
           "entry_device_id": {"id": 200}, "exit_device_id": {"id": 201},
           "relay_output_id": {"device_id": {"id": 202}, "relay_index": 1},
           "sensor_input_id": {"device_id": {"id": 203}, "input_index": 2, "type": 1},
           "exit_button_input_id": {"input_index": 3, "type": 1},
           "open_duration": 3, "open_timeout": 10, "open_once": true,
           "dual_authentication": {"schedule_id": {"id": 1}, "device": 2, "approval_type": 1, "timeout": 15,
                                   "approval_groups": [{"id": 8}, {"id": 9}]},
           "door_anti_passback": {"apb_type": 1, "reset_time": 30},
           "trigger_actions": [
             {"input_event_id": {"code": 22016}, "output_device_id": {"id": 200}, "output_type": 1, "output_relay": 2,
              "output_signal_id": {"id": 7, "count": 3, "on_duration": 100, "off_duration": 200, "delay": 50}},
             {"input_event_id": {"code": 22016}, "output_type": 1},
             {"input_event_id": {"code": 22528}, "output_device_id": {"id": 200}, "output_type": 2},
             {"input_event_id": {"code": 23040}, "output_device_id": {"id": 201}, "output_function_mask": 16}]}]}})",
       "0 1 0",
       "05000000 00*144 c8000000 c9000000 ca000000 01 000000 cb000000 02 01 0000 00*8 03000000 0a000000 01 "
       "000000"
       "c8000000 06 000000 02 000000 07000000 0300 6400 c800 3200 00*8 00*128 "
       "c8000000 08 00*27 00*128 "
       "01000000 02 01 0000 0f000000 02 000000 08000000 09000000 00*56 "
       "05000000 00*144 01 02 00*6 08070000 c9000000 01 00*27 00*128 "
       "c8000000 00000000 c9000000 01 000000 00*1072"},
  });
}

TEST(Build, DoorsKeepFiveActionsAndTheZoneOnlyWithAType) {
  std::string actions;
  for (int i = 1; i <= 6; ++i) {
    actions +=
        (i > 1 ? "," : "") + ("{\"input_event_id\": {\"code\": 22016}, \"output_device_id\": {\"id\": " +
                              std::to_string(i) + "}}");
  }
  const auto frame =
      build(QX2_CMD_SET_DOOR, R"({"DoorCollection": {"rows": [{"id": 5, "entry_device_id": {"id": 1},
      "relay_output_id": {"device_id": {"id": 200}}, "door_anti_passback": {}, "trigger_actions": [)" +
                                  actions + "]}]}}");
  ASSERT_TRUE(frame);
  EXPECT_EQ(hex(frame->payload().substr(192 + 4 * 32, 40)), "0500*39 ");
  EXPECT_EQ(hex(frame->payload().substr(592, 4)), "00000000");
  EXPECT_EQ(hex(frame->payload().substr(740, 12)),
            "000100*6 805101"
            "00");
}

TEST(Build, Actions) {
  expectBuilt({
      {QX2_CMD_RUN_ACTION,
       R"({"output_device_id": {"id": 3000000000}, "output_type": 1, "output_relay": 1,
           "output_signal_id": {"id": 9, "count": 65537, "delay": 5}})",
       "0 0 0", "005ed0b2 06 000000 01 000000 09000000 0100 0000 0000 0500 00*8"},
      {QX2_CMD_RUN_ACTION,
       R"({"output_device_id": {"id": 7}, "output_function_mask": 16, "output_relay": 1})", "0 0 0",
       "07000000 01 00*27"},
      {QX2_CMD_RUN_ACTION, R"({"output_device_id": {"id": 7}, "output_function_mask": 4098})", "0 0 0",
       "07000000 02 00*27"},
      {QX2_CMD_RUN_ACTION, R"({"output_device_id": {"id": 7}, "output_function_mask": 3})", "", ""},
      {QX2_CMD_RUN_ACTION, R"({"output_device_id": {"id": 7}, "output_type": 2})", "", ""},
      {QX2_CMD_RUN_ACTION, R"({"output_function_mask": 16})", "", ""},
  });
}

TEST(Build, SlavesAndFingerprintsToVerify) {
  const std::string print = base64_encode(std::string(384, 'a'));
  const std::string other = base64_encode(std::string(384, 'b'));
  const std::string cut = base64_encode(std::string(383, 'b'));
  expectBuilt({
      {QX2_CMD_RS485_SET_SLAVE,
       R"({"DeviceCollection": {"rows": [{"id": 101, "device_type_id": {"id": 9}}, {"id": 102}]}})", "0 2 0",
       "65000000 0900 01 00 66000000 ff00 01 00"},
      {QX2_CMD_RS485_SET_SLAVE, R"({"DeviceCollection": {"rows": []}})", "0 0 0", ""},
      {QX2_CMD_RS485_SET_SLAVE, "{}", "", ""},
      {QX2_CMD_VERIFY_FINGERPRINT,
       R"({"FingerprintTemplate": {"template0": ")" + print + R"(", "template1": ")" + other + "\"}}",
       "0 0 0", "61*384 62*384"},
      {QX2_CMD_VERIFY_FINGERPRINT,
       R"({"FingerprintTemplate": {"template0": ")" + print + R"(", "template1": ")" + cut + "\"}}", "", ""},
      {QX2_CMD_VERIFY_FINGERPRINT, "{}", "", ""},
  });
}

TEST(Build, Users) {
  const std::string bare = "01000000 30000000 3132 00*46 02000000 0c000000 00*8 ffffff 00 ";
  expectBuilt({
      {QX2_CMD_SET_USER, R"({"UserCollection": [{"user_id": "12"}]})", "0 1 0", "03000000 4c000000" + bare},
      // The second has no id: it is left out and not counted.
      {QX2_CMD_SET_USER,
       R"({"UserCollection": [{"user_id": "12", "access_groups": [], "cards": []}, {"user_id": ""}]})",
       "0 1 0", "03010000 54000000" + bare + "00010000 00000000"},
      {QX2_CMD_SET_USER, R"({"UserCollection": [{"user_id": "12", "name": "Ann", "pin": "/w==", "flag": 3,
           "disabled": true, "updated_count": 65538, "security_level": 4, "face_templates": [{}],
           "start_datetime": "2020-01-01T00:00:00.00Z", "expiry_datetime": "never",
           "private_operation_modes": [{"operation_mode": 3}, {"operation_mode": 8}, {"operation_mode": 4}, {}],
           "cards": [{"card_id": "256", "card_type": {"type": 10}}, {}],
           "fingerprint_templates": [{"finger_mask": true, "template0": "YWI="}],
           "access_groups": [{"id": 5}, {"id": 6}]}]})",
       "0 1 0",
       "77010000 a4040000"
       "01000000 30000000 3132 00*31 83 0200 02 01 01 00*9 "
       "02000000 0c000000 00e10b5e 00000000 ff 03 08 04"
       "04000000 c0000000 416e6e 00*189 "
       "10000000 20000000 ff 00*31 "
       "20000000 44000000 0a 20 00*30 0100 01 20 00*32 "
       "40000000 04030000 00 01 0000 6162 00*766 "
       "00010000 08000000 05000000 06000000"},
      {QX2_CMD_SET_USER, R"({"UserCollection": []})", "0 0 0", ""},
      {QX2_CMD_SET_USER, "{}", "", ""},
      {QX2_CMD_DEL_USER,
       R"({"UserCollection": [{"user_id": "7"}, {"user_id": "0123456789012345678901234567890123"}]})",
       "0 2 0",
       "00000000 40000000 37 00*31 30313233343536373839303132333435363738393031323334353637383930 31"},
      {QX2_CMD_GET_USER, "{}", "0 0 0", ""},  // all users
      {QX2_CMD_GET_USER, R"({"UserCollection": [{"user_id": "7"}, {}]})", "", ""},
  });
}

TEST(Build, PortionsOfUsersThatADoorCanWaitFor) {
  std::string users, payload;
  for (int i = 1; i <= 100; ++i)
    users += (i > 1 ? "," : "") + ("{\"user_id\": " + std::to_string(i)) +
             R"(, "fingerprint_templates": [{}, {}, {}, {}, {}, {}, {}, {}, {}, {}]})";
  const auto frame = build(QX2_CMD_SET_USER, "{\"UserCollection\": [" + users + "]}");
  frame->setUInt16(QX2_OPTION, 1);
  std::string counts;
  for (const packet_ptr& portion : DevicePacketBuilder::portionsOfUsers(frame)) {
    EXPECT_LE(portion->payload().size(), 256u << 10);
    counts += content(portion).substr(0, 7) + ",";
    payload += portion->payload();
  }
  EXPECT_EQ(counts, "1 33 0:,1 33 0:,1 33 0:,1 1 0: ,");
  EXPECT_EQ(payload, frame->payload());
}

TEST(Build, ResourcesFromTheBrowser) {
  expectBuilt({
      {QX2_CMD_UPDATE_RESOURCE, R"({"total": 1, "type": 1, "rows": [{"data": "YWJj"}]})", "1 16 1",
       "00000000 54455854 04000000 61626300"},
      {QX2_CMD_UPDATE_RESOURCE,
       R"({"total": 2, "type": 3, "rows": [{"data": "YWJj", "slot": 9}, {"data": "YWJj", "slot": 10}]})",
       "3 15 1", "09000000 504e4700 03000000 616263"},
      {QX2_CMD_UPDATE_RESOURCE, R"({"total": 1, "type": 5, "rows": [{"data": "YWJj"}]})", "5 0 0", ""},
  });
  EXPECT_THROW(build(QX2_CMD_UPDATE_RESOURCE, R"({"total": 1, "rows": [{"slot": 1}]})"),
               boost::property_tree::ptree_error);
}

TEST(Build, FilesWithTheRightTrailerAndPlace) {
  const ScratchFolder scratch;
  const auto before = std::filesystem::current_path();
  std::filesystem::current_path(scratch.path());  // where the directories of the settings begin
  std::filesystem::create_directories("firmware/folder");
  std::filesystem::create_directory("resource");
  const auto write = [](const char* path, const std::string& content) { std::ofstream(path) << content; };
  const std::string firmware = "image" + bytes("466d5467 0900 00*42");
  write("firmware/good", firmware);
  write("firmware/short", firmware.substr(6));
  write("outside", firmware);
  write("resource/good", "sounds" + bytes("52735263 0900 00*42"));
  expectBuilt({
      {QX2_CMD_UPDATE_FIRMWARE, R"({"filename": "good", "device_type": 9})", "1 53 0", hex(firmware)},
      {QX2_CMD_UPDATE_FIRMWARE, R"({"filename": "good", "device_type": 8})", "", ""},
      {QX2_CMD_UPDATE_FIRMWARE, R"({"filename": "short", "device_type": 9})", "", ""},
      {QX2_CMD_UPDATE_FIRMWARE, R"({"filename": "../outside", "device_type": 9})", "", ""},
      {QX2_CMD_UPDATE_FIRMWARE, R"({"filename": "folder", "device_type": 9})", "", ""},
      {QX2_CMD_UPDATE_FIRMWARE, "{}", "", ""},
      {QX2_CMD_UPDATE_RESOURCE, R"({"total": 0, "rows": [], "filename": "good", "device_type": 9})", "0 54 0",
       "736f756e6473 52735263 0900 00*42"},
  });
  std::filesystem::current_path(before);
}
