#include "protocol/frames.h"

#include <gtest/gtest.h>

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
