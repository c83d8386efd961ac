#pragma once

#include <string>
#include <vector>

#include "service/protocol/device_packet_builder.h"
#include "service/protocol/device_packet_parser.h"

// "07000000 4c6f626279 00*139": hex digits, a byte that repeats, blanks anywhere.
std::string bytes(const std::string& hex);
std::string hex(std::string_view bytes);

// "option param1 param2: " and the payload in hex.
std::string content(const packet_ptr& frame);

// A site with the devices 100 to 199, of type 6 from 190 on, schedules 1 to 9 and one user.
class SmallSite : public StoredData {
 public:
  std::optional<QX2User> user(const std::string& userId) const override {
    if (userId != "42") return {};
    return QX2User{"42", 0, 7, 1, 2, 0};
  }
  bool deviceExists(std::uint32_t id) const override { return id >= 100 && id < 200; }
  bool scheduleExists(std::uint32_t id) const override { return id >= 1 && id < 10; }
  std::optional<int> deviceType(std::uint32_t id) const override {
    if (!deviceExists(id)) return {};
    return id < 190 ? 1 : 6;
  }
  std::string deviceTypeName(std::uint32_t type) const override { return type == 1 ? "Terminal One" : ""; }
};

constexpr std::uint32_t ALL_BLOCKS = 0xFFFFFFFF;

// The frame, or null when the builder refuses.
packet_ptr build(std::uint16_t command, const std::string& json, std::uint32_t mask = ALL_BLOCKS);

struct BuildCase {
  std::uint16_t command;
  std::string json;
  std::string header;   // "option param1 param2"; empty: refused
  std::string payload;  // in hex
};
void expectBuilt(const std::vector<BuildCase>& cases);

// A reply of terminal 100 unless the header says otherwise.
packet_ptr reply(std::uint16_t command, const std::string& payload, std::uint32_t param1 = 0,
                 std::uint32_t param2 = 0, std::uint32_t device = 100);
// One for every parser.
std::vector<packet_ptr> soundReplies();
// The JSON, or "refused".
std::string parse(const packet_ptr& frame);
// One spelling for JSON texts that say the same.
std::string json(const std::string& text);
