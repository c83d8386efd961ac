#include <gtest/gtest.h>

#include "protocol/frames.h"
#include "service/protocol/commands.h"

namespace {

struct BlockCase {
  std::uint32_t mask;
  std::string device;  // the JSON
  std::string block;   // behind its header, in hex
  std::string answer;  // what a reply with that block reads as; empty: the same as `device`
};

// One block in the payload, or none when the builder leaves it out and so refuses.
void expectBlocks(const std::vector<BlockCase>& cases) {
  for (const BlockCase& c : cases) {
    const auto frame = build(QX2_CMD_SET_CONFIG, "{\"Device\": " + c.device + "}", c.mask);
    if (c.block.empty()) {
      EXPECT_FALSE(frame) << c.device;
      continue;
    }
    if (!frame) {
      ADD_FAILURE() << "refused: " << c.device;
      continue;
    }
    EXPECT_EQ(hex(frame->payload().substr(16)), hex(bytes(c.block))) << c.device;
    const auto size = static_cast<std::uint32_t>(frame->payload().size());
    EXPECT_EQ(hex(frame->payload().substr(0, 16)),
              hex(QX2PayloadHeader{c.mask, size - 8}.write() + QX2PayloadHeader{c.mask, size - 16}.write()));
    const std::string device = c.answer.empty() ? c.device : c.answer;
    EXPECT_EQ(parse(reply(QX2_CMD_GET_CONFIG, std::string(frame->payload()))),
              json("{\"Device\": {\"id\": 100, " + device.substr(1) + "}"));
  }
}

std::string repeated(int times, const std::string& element) {
  std::string array = element;
  for (int i = 1; i < times; ++i) array += "," + element;
  return "[" + array + "]";
}

}  // namespace

TEST(Config, SystemAndNetwork) {
  expectBlocks({
      {0x2, R"({"system": {"timezone": -3600, "sync_time": "false", "locked": true, "interphone_type": 2}})",
       "00*768 f0f1ffff 00*36",
       R"({"system": {"timezone": -3600, "sync_time": "false", "locked": "false", "interphone_type": 0}})"},
      {0x2, R"({"system": {"timezone": 0, "sync_time": "true", "locked": "false", "interphone_type": 1}})",
       "00*772 01 0000 01 00*32", ""},
      {0x4, R"({"lan": {"connection_mode": 300, "ip": "192.168.100.200.and.more", "device_port": 70000}})",
       "2c 00*3 3139322e3136382e3130302e3230302e 00*48 0bc8 0cc8 ea05 01 00*33",
       R"({"lan": {"connection_mode": 44, "enable_dhcp": "false", "ip": "192.168.100.200.", "device_port": 51211,
           "gateway": "", "subnet_mask": "", "server_port": 51212, "mtu_size": 1514, "baseband": 1}})"},
      {0x4,
       R"({"lan": {"connection_mode": 1, "enable_dhcp": "true", "ip": "1", "device_port": 1, "gateway": "2",
           "subnet_mask": "3", "server_port": 2, "server_ip": "4", "mtu_size": 1077, "baseband": 5}})",
       "01 01 0000 31 00*15 32 00*15 33 00*15 34 00*15 0100 0200 3504 05 00*33",
       R"({"lan": {"connection_mode": 1, "enable_dhcp": "true", "ip": "1", "device_port": 1, "gateway": "2",
           "subnet_mask": "3", "server_port": 2, "server_ip": "4", "baseband": 5}})"},
      {0x4, "{}", "", ""},
  });
}

TEST(Config, Rs485) {
  const std::string slaves = repeated(32, R"({"id": 101, "device_type_id": {"id": 9}})");
  const auto channels = [](int count, const std::string& devices) {
    return R"({"rs485": {"mode": 1, "channels": )" +
           repeated(count, R"({"baudrate": 115200, "slave_devices": )" + devices + "}") + "}}";
  };
  expectBlocks({
      // Slaves that were deleted here do not come back.
      {0x8,
       R"({"rs485": {"channels": [{"baudrate": 115200, "slave_devices": [{"id": 101}, {"id": 5}]}, {"baudrate": -1}]}})",
       "03 02 00*34 00c20100 0000 02 00 65000000 00*4 05000000 00*4 00*240 ffffffff 00*260 00*528",
       R"({"rs485": {"mode": 3, "channels": [
           {"baudrate": 115200, "slave_devices": [{"id": 101, "device_type_id": {"id": 0}}]}]}})"},
      {0x8, channels(5, slaves), "", ""},
      {0x8, channels(1, repeated(33, "{}")), "", ""},
      {0x8, R"({"rs485": {"mode": 1}})", "", ""},
  });
  const auto full = build(QX2_CMD_SET_CONFIG, "{\"Device\": " + channels(4, slaves) + "}", 0x8);
  ASSERT_TRUE(full);
  EXPECT_EQ(parse(reply(QX2_CMD_GET_CONFIG, std::string(full->payload()))),
            json("{\"Device\": {\"id\": 100, " + channels(4, slaves).substr(1) + "}"));
  EXPECT_THROW(build(QX2_CMD_SET_CONFIG, R"({"Device": {"rs485": {"channels": [{}]}}})", 0x8),
               boost::property_tree::ptree_error);
}

// Others' settings wait while they are read.
TEST(Config, NoMoreBlocksThanTheMaskHasBits) {
  const auto told = [](int cards) {
    std::string blocks;
    while (cards-- > 0) blocks += QX2PayloadHeader{0x40, 120}.write() + std::string(120, '\0');
    blocks += QX2PayloadHeader{0x80, 44}.write() + std::string(44, '\0');
    const auto size = static_cast<std::uint32_t>(blocks.size());
    return parse(reply(QX2_CMD_GET_CONFIG, QX2PayloadHeader{0xC0, size}.write() + blocks));
  };
  EXPECT_NE(told(31).find("fingerprint"), std::string::npos);
  EXPECT_EQ(told(32).find("fingerprint"), std::string::npos);
}

TEST(Config, Authentication) {
  expectBlocks({
      {0x20,
       R"({"authentication": {"enable_full_access": true, "operation_modes": [{"mode": 3, "schedule_id": {"id": 9}},
           {"mode": 11, "schedule_id": {"id": 1}}, {"mode": -1, "schedule_id": {"id": 1}},
           {"mode": 10, "schedule_id": {"id": 44}}], "operators": [{"user_id": {"user_id": "12"}, "level": 1}, {"level": 2}]}})",
       "00*12 09000000 00*24 2c000000 00*32 00 00 00 01 00 0a 02 00 3132 00*30 01 00*3 00*32 02 00*3 00*288",
       R"({"authentication": {"matching_timeout": 0, "auth_timeout": 10, "enable_private_auth": "false",
           "enable_server_matching": "false", "enable_detect_face": "false", "enable_full_access": "true",
           "operators": [{"user_id": {"user_id": "12"}, "level": 1}],
           "operation_modes": [{"mode": 3, "schedule_id": {"id": 9}}]}})"},
      {0x20, R"({"authentication": {"operators": )" + repeated(11, R"({"level": 1})") + "}}", "", ""},
      {0x20,
       R"({"authentication": {"operation_modes": )" +
           repeated(12, R"({"mode": 1, "schedule_id": {"id": 1}})") + "}}",
       "", ""},
  });
}

TEST(Config, CardFingerprintAndDisplay) {
  expectBlocks({
      {0x40, R"({"card": {"byte_order": 1, "use_wiegand_format": "true"}})", "01 01 00*118", ""},
      {0x80,
       R"({"fingerprint": {"security_level": 1, "fast_mode": 2, "sensitivity": 3, "show_image": "true",
           "scan_timeout": 1000, "template_format": 5, "sensor_mode": 4, "advanced_enrollment": "false"}})",
       "01 02 03 04 0500 e803 00 00 01 00*33", ""},
      {0x400,
       R"({"display": {"language": 66051, "background": 4, "background_theme": 6, "volume": 5, "use_voice": "true",
           "menu_timeout": 8, "message_timeout": 10, "backlight_timeout": 12, "display_datetime": "false", "date_type": 7,
           "time_format": 16, "home_formation": 17, "shortcut_home": "12345678"}})",
       "03020100 04 05 06 07 0800 0a00 0c00 00 01 10 11 0000 3132333435363738 00*48", ""},
  });
}

TEST(Config, OutputSignals) {
  const std::string off = R"({"enabled": "false", "count": 0, "signals": )";
  const std::string dark = off + repeated(3, R"({"color": 0, "duration": 0, "delay": 0})") + "}";
  const std::string mute =
      off + repeated(3, R"({"tone": 0, "fadeout": "false", "duration": 0, "delay": 0})") + "}";
  std::string others;
  for (int i = 2; i < 15; ++i) {
    others += R"(, {"status": )" + std::to_string(i) + R"(, "led": )" + dark + R"(, "buzzer": )" + mute + "}";
  }
  const std::string answer = R"({"output_signals": [{"status": 0, "led": )" + dark + R"(, "buzzer": )" +
                             mute + R"(},
      {"status": 1,
       "led": {"enabled": "true", "count": -1, "signals": [{"color": 1, "duration": 2000, "delay": 3},
               {"color": 0, "duration": 0, "delay": 0}, {"color": 0, "duration": 0, "delay": 0}]},
       "buzzer": {"enabled": "true", "count": 2, "signals": [{"tone": 1, "fadeout": "true", "duration": 2, "delay": 3},
               {"tone": 0, "fadeout": "false", "duration": 0, "delay": 0},
               {"tone": 0, "fadeout": "false", "duration": 0, "delay": 0}]}})" +
                             others + "]}";
  const std::string pattern = R"({"count": 0})";  // one without signals has none in its JSON
  expectBlocks({
      {0x1000,
       R"({"output_signals": [{"status": 1,
           "led": {"enabled": false, "count": -1, "signals": [{"color": 1, "duration": 2000, "delay": 3}]},
           "buzzer": {"count": 2, "signals": [{"tone": 1, "fadeout": true, "duration": 2, "delay": 3}]}},
           {"status": 15, "led": )" +
           pattern + R"(, "buzzer": )" + pattern + "}]}",
       "00*22 01 00 0000 01 00 d007 0300 00*12 00*318 00*22 01 00 0200 01 01 0200 0300 00*12 00*318", answer},
      // A device without the section gets an empty one, which clears what it has.
      {0x1000, "{}", "00*724",
       R"({"output_signals": [{"status": 0, "led": )" + dark + R"(, "buzzer": )" + mute +
           R"(}, {"status": 1, "led": )" + dark + R"(, "buzzer": )" + mute + "}" + others + "]}"},
  });
  EXPECT_THROW(build(QX2_CMD_SET_CONFIG, R"({"Device": {"output_signals": [{"led": {}}]}})", 0x1000),
               boost::property_tree::ptree_error);
}

TEST(Config, TimeAndAttendance) {
  const std::string unused = R"(, {"enabled": "false", "icon": 0, "label": ""})";
  std::string others;
  for (int i = 2; i < 16; ++i) others += unused;
  expectBlocks({
      {0x200000,
       R"({"tna": {"mode": 1, "fixed_code": 2, "required": "true", "tna_keys": [
           {"schedule_id": {"id": 258}, "enabled": "true", "icon": 3, "label": "In"},
           {"enabled": "true", "icon": 4, "label": "Out"})" +
           others + "]}}",
       "01 02 01 00 02010000 00*60 01 01 00*14 496e 00*46 4f7574 00*45 00*672 03 04 00*14 00*32", ""},
      {0x200000, R"({"tna": {}})", "", ""},
  });
  EXPECT_TRUE(build(QX2_CMD_SET_CONFIG,
                    R"({"Device": {"tna": {"tna_keys": )" + repeated(17, R"({"label": "In"})") + "}}}",
                    0x200000));
}

TEST(Config, TriggerActions) {
  expectBlocks({
      {0x200,
       R"({"trigger_actions": [
           {"input_type": 1, "input_device_id": {"id": 100}, "input_event_id": {"code": 22016},
            "output_device_id": {"id": 101}, "output_function_mask": 8},
           {"input_type": 7, "input_device_id": {"id": 99}},
           {"input_device_id": {"id": 100}, "input_port": 1, "input_switch": 1, "input_duration": 100,
            "input_schedule_id": {"id": 2}, "output_device_id": {"id": 101}, "output_type": 1, "output_relay": 2,
            "output_signal_id": {"id": 3, "count": 4, "on_duration": 5, "off_duration": 6, "delay": 7}},
           {"input_type": 1, "output_function_mask": 2}]})",
       "03 000000"
       "64000000 01 000000 00560000 00000000 65000000 03 00*27 "
       "64000000 02 000000 01 01 6400 02000000 65000000 06 000000 02 000000 03000000 0400 0500 0600 0700 "
       "00*8 "
       "00000000 01 00*43 00*6000 00*32",
       R"({"trigger_actions": [
           {"index": 0, "input_device_id": {"id": 100}, "input_type": 1, "input_event_id": {"code": 22016},
            "output_device_id": {"id": 101}, "output_type": 0, "output_function_mask": 8},
           {"index": 1, "input_device_id": {"id": 100}, "input_type": 0, "input_port": 1, "input_switch": 1,
            "input_duration": 100, "input_schedule_id": {"id": 2}, "output_device_id": {"id": 101}, "output_type": 1,
            "output_relay": 2, "output_signal_id": {"id": 3, "count": 4, "on_duration": 5, "off_duration": 6, "delay": 7}},
           {"index": 2, "input_device_id": {"id": 0}, "input_type": 1, "input_event_id": {"code": 0},
            "output_device_id": {"id": 0}}]})"},
      {0x200, "{}", "00*6180", R"({"trigger_actions": ""})"},
  });
  const auto full =
      build(QX2_CMD_SET_CONFIG, R"({"Device": {"trigger_actions": )" + repeated(129, "{}") + "}}", 0x200);
  ASSERT_TRUE(full);
  EXPECT_EQ(hex(full->payload().substr(16, 4)), "80000000");
}

TEST(Config, Wiegand) {
  expectBlocks({
      {0x2000,
       R"({"wiegand": {"wiegand_in_out": 1, "out_pulse_width": 40, "out_pulse_interval": 10000,
           "enable_bypass_mode": true, "enable_fail_code": false, "fail_code": 300, "format_id": {"id": 5},
           "wiegand_format": {"length": 26, "id_fields": ["YWI=", "/w=="], "parity_fields": ["YQ==", "", "", "Yg==", "Yw=="],
                              "parity_types": [0, 1], "parity_positions": [0, 25]}}})",
       "01 01 00 2c 2800 1027 05000000 1a000000 6162 00*30 ff 00*31 00*64 61 00*31 00*64 62 00*31 00010000 "
       "00190000 00*32",
       R"({"wiegand": {"wiegand_in_out": 1, "out_pulse_width": 40, "out_pulse_interval": 10000,
           "enable_bypass_mode": "true", "enable_fail_code": "false", "fail_code": 44, "format_id": {"id": 5}}})"},
  });
  EXPECT_THROW(
      build(QX2_CMD_SET_CONFIG, R"({"Device": {"wiegand": {"wiegand_format": {"id_fields": []}}}})", 0x2000),
      boost::property_tree::ptree_error);
}

TEST(Config, HeaderSaysWhatFollows) {
  const auto header = [](const std::string& device, std::uint32_t mask) {
    const auto frame = build(QX2_CMD_UDP_SET_CONFIG, "{\"Device\": " + device + "}", mask);
    return frame ? hex(frame->payload().substr(0, 8)) : "refused";
  };
  EXPECT_EQ(header("{}", 0), "00*8 ");
  EXPECT_EQ(header(R"({"version": {}, "wlan": {}})", 0x11), "00*8 ");  // never sent
  EXPECT_EQ(header(R"({"lan": {}})", 0x6), "0400000074000000");        // no "system"
  EXPECT_EQ(header(R"({"card": {}})", 0x6), "refused");
  EXPECT_FALSE(build(QX2_CMD_SET_CONFIG, "{}", 0));
  const auto all =
      build(QX2_CMD_SET_CONFIG, R"({"Device": {"system": {}, "lan": {}, "rs485": {"channels": []},
      "authentication": {}, "card": {}, "fingerprint": {}, "display": {}, "tna": {"mode": 0}, "wiegand": {"wiegand_format":
      {"id_fields": [], "parity_fields": [], "parity_types": [], "parity_positions": []}}}})");
  ASSERT_TRUE(all);
  EXPECT_EQ(all->payload().size(), 10904u);
}

TEST(Config, ReadOnlySections) {
  const std::string version =
      "01000000 bc000000 00*12 5175 00*30 010203 00 040506 00*5 0708ff 00*33 61 00*31 62 00*31 00*32 ";
  const std::string wlan = "10000000 84000000 01 02 03 04 6e6574 00*29 736563726574 00*58 00*32 ";
  const std::string both = "11000000 50010000 " + version + wlan;
  EXPECT_EQ(
      parse(reply(QX2_CMD_GET_CONFIG, bytes(both))),
      json(R"({"Device": {"id": 100, "version": {"product_name": "Qu", "firmware_rev": "b", "qxcore_rev": "a",
                     "hardware": "1.2.3", "firmware": "7.8.255", "kernel": "4.5.6"},
                     "wlan": {"enabled": "true", "operation_mode": 2, "auth_type": 3, "encryption_type": 4, "essid": "net"}}})"));
  // Terminals of one type fill no other block, whatever they send.
  const std::string old = parse(reply(QX2_CMD_GET_CONFIG, bytes(both), 0, 0, 190));
  EXPECT_NE(old.find("version"), std::string::npos);
  EXPECT_EQ(old.find("wlan"), std::string::npos);
}

TEST(Config, BrokenBlocksCostOnlyThemselves) {
  const std::string card = "40000000 78000000 01 00*119 ";
  const std::string read =
      R"({"Device": {"id": 100, "card": {"byte_order": 1, "use_wiegand_format": "false"}}})";
  const std::pair<std::string, std::string> cases[] = {
      {"00000000 00000000", R"({"Device": {"id": 100}})"},
      {"40000000 80000000 " + card, read},
      {"00000000 80000000 " + card, R"({"Device": {"id": 100}})"},  // not in the mask
      {"c0000000 89000000 80000000 01000000 ff " + card, read},     // a size of its own
      {"40080000 89000000 00080000 01000000 ff " + card, read},     // a block nobody knows
      {"c0000000 88000000 " + card + "80000000 2c000000", read},    // cut
      {"c0000000 84000000 " + card + "80000000", read},
      {"40000000 88000000 " + card + "80000000", "refused"},  // less than the header says
      {"40000000 ffffffff " + card, "refused"},
      {"40000000", "refused"},
      {"", "refused"},
  };
  for (const auto& [payload, expected] : cases) {
    EXPECT_EQ(parse(reply(QX2_CMD_GET_CONFIG, bytes(payload))),
              expected == "refused" ? expected : json(expected))
        << payload;
  }
}
