#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "common/qx2_records.h"

// What the parser asks the site's data about, on the thread that parses.
class StoredData {
 public:
  virtual ~StoredData() = default;

  virtual std::optional<QX2User> user(const std::string& userId) const = 0;
  virtual bool deviceExists(std::uint32_t id) const = 0;
  virtual bool scheduleExists(std::uint32_t id) const = 0;
  virtual std::optional<int> deviceType(std::uint32_t deviceId) const = 0;
  virtual std::string deviceTypeName(std::uint32_t type) const = 0;  // empty for an unknown type
};
