#include "data/device_group.h"

#include "data/device.h"

namespace quorvex::data {

const Fields& DeviceGroup::fields() {
  static const Fields fields{
      {_ID, "DEVGRUID", Int32, "id", Short | Always},
      {_NAME, "NM", Text, "name", Short | Always, characters(48, "invalid length of name")},
      {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, "invalid length of description")},
      {_PARENT_ID, "PARENTDEVGRUID", Reference, "parent_id", 0, part<&DeviceGroup::parent_>(anyHeld, Brief)},
      {_DEPTH, "DEP", Int32, "depth"},
      {_DEVICES, "", Relation, "devices", Strict, part<&DeviceGroup::devices_>()},
      {_DEVICE_GROUPS, "", Relation, "device_groups", Strict, part<&DeviceGroup::deviceGroups_>()}};
  return fields;
}

bool DeviceGroup::written(int index) const {
  return (index != _ID && index != _NAME) || getValueInt(_ID) != 0;
}

void DeviceGroup::saveRecursive(ptree& tree) const {
  write(tree, [](const Field& field) {
    return (field.rules & Short) || field.index == _DEPTH || field.index == _DEVICES;
  });
  saveTree(tree, "device_groups", deviceGroups_);
}

}  // namespace quorvex::data
