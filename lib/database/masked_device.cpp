#include "database/masked_device.h"

#include <map>
#include <mutex>

#include "database/device_helper.h"

namespace quorvex::database {

using data::Device;

namespace {

constexpr int everySection = -1;
constexpr int slave = 2;

int sectionsOf(Connection* connection, std::int64_t type) {
  static std::mutex mutex;                   // guards the masks
  static std::map<std::int64_t, int> masks;  // by type; they only change with the schema
  const std::lock_guard<std::mutex> lock(mutex);
  if (masks.empty())
    for (const data::DeviceTypePtr& each : DeviceHelper::getDeviceTypes(connection))
      masks[each->getValueInt(data::DeviceType::_TYPE_UID)] =
          static_cast<int>(each->getValueInt(data::DeviceType::_JSON_MASK));
  const auto mask = masks.find(type);
  return mask == masks.end() ? everySection : mask->second;
}

}  // namespace

void saveMaskedDevice(Connection* connection, Device device, ptree& tree) {
  int sections = sectionsOf(connection, device.getValueInt(Device::_DEVICE_TYPE_ID));
  if (device.getValueInt(Device::_RS485_MODE) == slave && device.getValueInt(Device::_PARENT_DEVICE_ID))
    sections &= ~(Device::LanBlock | Device::WlanBlock);
  device.reset(Device::_WLAN_AUTH_KEY);
  device.reset(Device::_VOIP_PASSWORD);
  device.save(tree, sections);
}

}  // namespace quorvex::database
