#pragma once

#include "data/entity.h"

namespace quorvex::data {

class Device;

// A node of the tree of devices. The parent holds an id and a name only, never the real node: parent and
// child would keep each other alive.
class DeviceGroup : public EntityOf<DeviceGroup> {
 public:
  enum : int { _ID, _NAME, _DESCRIPTION, _PARENT_ID, _DEPTH, _DEVICES, _DEVICE_GROUPS };
  static const Fields& fields();

  void saveRecursive(ptree& tree) const;  // the tree of groups with their devices

  std::shared_ptr<DeviceGroup>& getParentId() { return parent_; }
  std::vector<std::shared_ptr<Device>>& getDevices() { return devices_; }
  std::vector<std::shared_ptr<DeviceGroup>>& getDeviceGroups() { return deviceGroups_; }

 protected:
  bool written(int index) const override;

 private:
  std::shared_ptr<DeviceGroup> parent_;
  std::vector<std::shared_ptr<Device>> devices_;
  std::vector<std::shared_ptr<DeviceGroup>> deviceGroups_;
};
using DeviceGroupPtr = std::shared_ptr<DeviceGroup>;

}  // namespace quorvex::data
