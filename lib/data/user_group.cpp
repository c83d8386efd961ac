#include "data/user_group.h"

#include "data/device.h"
#include "data/device_group.h"
#include "data/user.h"

namespace quorvex::data {

const Fields& OperationMode::fields() {
  static const Fields fields{{_USER_ID, "USRUID", Int32, "user_id.user_id", NoSave},
                             {_OPERATION_METHOD, "OPRMTH", Int16, "operation_method", Short},
                             {_INDEX, "IDX", Int32, "index", Short},
                             {_OPERATION_MODE, "OPRMD", Int32, "operation_mode", Short}};
  return fields;
}

const Fields& UserGroup::fields() {
  static const Fields fields{
      {_ID, "USRGRUID", Int32, "id", Short | Always},
      {_NAME, "NM", Text, "name", Short, characters(48, "invalid length of name")},
      {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, "invalid length of description")},
      {_PARENT_ID, "PARENTUSRGRUID", Reference, "parent_id", 0,
       part<&UserGroup::parent_>(UserGroup::_ID, Brief)},
      {_DEPTH, "DEP", Int32, "depth"},
      {_INHERITED, "IHR", Flag, "inherited", Strict},
      {_START_TIME, "STTDT", Time, "start_datetime", Joined | Strict},
      {_EXPIRY_TIME, "EXPDT", Time, "expiry_datetime", Joined | Strict},
      {_SECURITY_LEVEL, "", Int16, "security_level"},
      {_DISABLE_USER, "", Flag, "disable_user"},
      {_PERMISSION_ID, "", Int32, "permission_id"},
      {_PRIVATE_OPERATION_MODE, "", Relation, "private_operation_mode", Strict,
       part<&UserGroup::operationModes_>(anyHeld, Brief)},
      {_USERS, "", Relation, "users", Strict, part<&UserGroup::users_>(anyHeld, Brief)},
      {_USER_COUNT, "", Int32, "user_count", NoLoad | Always},
      {_USER_GROUPS, "", Relation, "user_groups", Strict, part<&UserGroup::userGroups_>(anyHeld, Brief)},
      {_SYNC_DEVICES, "", Relation, "sync_devices", Strict, part<&UserGroup::syncDevices_>(anyHeld, Brief)},
      {_SYNC_DEVICE_GROUPS, "", Relation, "sync_device_groups", Strict,
       part<&UserGroup::syncDeviceGroups_>(anyHeld, Brief)}};
  return fields;
}

void UserGroup::check(int index) {
  // Its people get the period, and could not be saved with another.
  if ((index == _START_TIME || index == _EXPIRY_TIME) && !getValueDateTime(index).is_special())
    setValue(index, User::nearestPeriodTime(getValueDateTime(index)));
  if (index == _EXPIRY_TIME && isSet(_START_TIME) &&
      getValueDateTime(_EXPIRY_TIME) < getValueDateTime(_START_TIME))
    throw std::runtime_error("expirty_time must be greater than start_time");
}

bool UserGroup::written(int index) const {
  return index != _NAME || !getValueString(_NAME).empty();
}

Value UserGroup::getValue(int index) const {
  if (index == _USER_COUNT && !isSet(index)) return static_cast<std::int64_t>(users_.size());
  return Entity::getValue(index);
}

void UserGroup::save(ptree& tree) const {
  save(tree, false, false);
}

void UserGroup::save(ptree& tree, bool recursive, bool countOnly) const {
  write(tree, [&](const Field& field) {
    return !(countOnly && field.index == _USERS) && !(recursive && field.index == _USER_GROUPS);
  });
  if (recursive) saveTree(tree, "user_groups", userGroups_);
}

void UserGroup::saveRecursive(ptree& tree) const {
  write(tree, [](const Field& field) {
    return (field.rules & Short) || field.index == _DEPTH || field.index == _USERS;
  });
  saveTree(tree, "user_groups", userGroups_);
}

}  // namespace quorvex::data
