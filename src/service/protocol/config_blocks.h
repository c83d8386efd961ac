#pragma once

#include <vector>

#include "common/logger.h"
#include "service/protocol/fields.h"
#include "service/protocol/stored_data.h"

// One section of a terminal's settings, a record of fixed size.
struct ConfigBlock {
  std::uint32_t type;  // one bit of the configuration mask
  const char* key;     // of the section in the device's JSON
  std::size_t size;
  const char* sizeError;
  Layout layout;
  // What the layout does not carry: build before it, parse after it. build may refuse the section.
  bool (*build)(const ptree& section, std::string& body) = nullptr;
  void (*parse)(std::string_view body, ptree& section, const StoredData& stored) = nullptr;

  // Without the section: left out, or all zero, which clears what the terminal has.
  severity_level severity = Error;
  const char* missing = "json has no data";
  bool clears = false;
};
extern const std::vector<ConfigBlock> configBlocks;  // in the order in which they are sent
constexpr std::uint32_t FACTORY_BLOCK = 0x1;
