#include "data/door.h"

#include "data/access_group.h"
#include "data/device.h"
#include "data/schedule.h"
#include "data/trigger_action.h"

namespace quorvex::data {

const Fields& Door::fields() {
  static const Codes contact = codes({"O", "C"}, 1);
  static const Fields fields{
      {_ID, "DRUID", Int32, "id", Short},
      {_NAME, "NM", Text, "name", Short, characters(48, "invalid length of name")},
      {_DOOR_STATUS, "STA", Int32, "status", Short},
      {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, "invalid length of description")},
      {_ENTRY_DEVICE_ID, "INSDEVUID", Reference, "entry_device_id", 0,
       part<&Door::entryDevice_>(Device::_DEVICE_ID)},
      {_EXIT_DEVICE_ID, "OUSDEVUID", Reference, "exit_device_id", 0,
       part<&Door::exitDevice_>(Device::_DEVICE_ID)},
      {_UNLOCK_SCHEDULE_ID, "ULDSCHUID", Reference, "unlock_schedule_id", 0,
       part<&Door::unlockSchedule_>(Schedule::_NAME)},
      {_LOCK_SCHEDULE_ID, "LCKDSCHUID", Reference, "lock_schedule_id", 0,
       part<&Door::lockSchedule_>(Schedule::_NAME)},
      {_OPEN_DURATION, "OPDRTSS", Int32, "open_duration"},
      {_OPEN_TIMEOUT, "OPTMOSS", Int32, "open_timeout"},
      {_OPEN_ONCE, "ISTLCK", Flag, "open_once"},
      {_RELAY_OPEN_CONDITION, "RELOPCND", Int32, "relay_open_condition"},
      {_DOOR_GROUP_ID, "DRGRUID", Reference, "door_group_id", 0, part<&Door::doorGroup_>(DoorGroup::_ID)},

      // The live state passes through, it is never stored.
      {_ALARM_STATUS, "", Int32, "door_status.alarm_status"},
      {_ALARM_STATUS_TIME, "", PlainTime, "door_status.alarm_status_time"},
      {_RELAY_STATUS, "", Int32, "door_status.relay_status"},
      {_RELAY_STATUS_TIME, "", PlainTime, "door_status.relay_status_time"},
      {_SENSOR_STATUS, "", Int32, "door_status.sensor_status"},
      {_SENSOR_STATUS_TIME, "", PlainTime, "door_status.sensor_status_time"},

      {_APB_TYPE, "APBTYP", Code, "door_anti_passback.apb_type", 0, codes({"", "S", "H"})},
      {_APB_ACTION_WHEN_FAILED, "APBOPWHNDSCN", Code, "door_anti_passback.open_when_disconnected", 0,
       codes({"N", "Y"})},
      {_APB_RESET_TIME, "APBRESMM", Int32, "door_anti_passback.reset_time"},

      {_DOUBLE_MODE_SCHEDULE_ID, "DBLMDSCHUID", Reference, "dual_authentication.schedule_id", 0,
       part<&Door::doubleModeSchedule_>(Schedule::_ID)},
      {_DOUBLE_MODE_TIMEOUT, "DBLMDTMOSS", Int32, "dual_authentication.timeout"},
      {_DOUBLE_MODE_DEVICE_INDEX, "DBLMDDEVOPT", Int32, "dual_authentication.device"},
      {_DOUBLE_MODE_APPROVAL_TYPE, "DBLMDAPRVTYP", Int32, "dual_authentication.approval_type"},
      {_DOUBLE_MODE_ACCESS_GROUPS, "", Relation, "dual_authentication.approval_groups", 0,
       part<&Door::doubleModeAccessGroups_>()},
      {_TRIGGER_ACTION, "", Relation, "trigger_actions", 0, part<&Door::triggerActions_>()},

      {_RELAY_DEVICE_ID, "RELDEVIDX", Reference, "relay_output_id.device_id", 0,
       part<&Door::relayDevice_>(Device::_DEVICE_ID)},
      {_RELAY_INDEX, "RELIDX", Int32, "relay_output_id.relay_index"},
      {_SENSOR_DEVICE_ID, "SNSDEVIDX", Reference, "sensor_input_id.device_id", 0,
       part<&Door::sensorDevice_>(Device::_DEVICE_ID)},
      {_SENSOR_INPUT_INDEX, "SNSINPIDX", Int32, "sensor_input_id.input_index"},
      {_SENSOR_TYPE, "SNSTYP", Code, "sensor_input_id.type", 0, contact},
      {_EXIT_BUTTON_DEVICE_ID, "EXTBTNDEVIDX", Reference, "exit_button_input_id.device_id", 0,
       part<&Door::exitButtonDevice_>(Device::_DEVICE_ID)},
      {_EXIT_BUTTON_INPUT_INDEX, "EXTBTNINPIDX", Int32, "exit_button_input_id.input_index"},
      {_EXIT_BUTTON_TYPE, "EXTBTNTYP", Code, "exit_button_input_id.type", 0, contact}};
  return fields;
}

void Door::check(int index) {
  const std::int64_t value = getValueInt(index);
  if (index == _DOUBLE_MODE_DEVICE_INDEX && (value < 0 || value > 3)) setValue(index, 0);
  if (index == _DOUBLE_MODE_APPROVAL_TYPE && (value < 0 || value > 2)) setValue(index, 0);
}

// The terminals decide by the presence of an object, so none is written without what makes it one.
bool Door::written(int index) const {
  const auto has = [](const auto& held) { return held && held->isSet(0); };
  switch (index) {
    case _APB_ACTION_WHEN_FAILED:
    case _APB_RESET_TIME:
      return isSet(_APB_TYPE);
    case _DOUBLE_MODE_TIMEOUT:
    case _DOUBLE_MODE_DEVICE_INDEX:
    case _DOUBLE_MODE_APPROVAL_TYPE:
      return has(doubleModeSchedule_);
    case _RELAY_INDEX:
      return has(relayDevice_);
    case _SENSOR_INPUT_INDEX:
    case _SENSOR_TYPE:
      return has(sensorDevice_);
    case _EXIT_BUTTON_INPUT_INDEX:
    case _EXIT_BUTTON_TYPE:
      return has(exitButtonDevice_);
    default:
      return true;
  }
}

const Fields& DoorGroup::fields() {
  static const Fields fields{
      {_ID, "DRGRUID", Int32, "id", Short | Always},
      {_NAME, "NM", Text, "name", Short, characters(48, "invalid length of name")},
      {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, "invalid length of description")},
      {_PARENT_ID, "PARENTDRGRUID", Reference, "parent_id", 0, part<&DoorGroup::parent_>(_ID, Brief)},
      {_DEPTH, "DEP", Int32, "depth"},
      {_DOORS, "", Relation, "doors", 0, part<&DoorGroup::doors_>(anyHeld, Brief)},
      {_DOOR_GROUPS, "", Relation, "door_groups", 0, part<&DoorGroup::doorGroups_>()}};
  return fields;
}

// A parent without an id, null for one, is none: the group stays where it is.
void DoorGroup::check(int index) {
  if (index == _PARENT_ID && !parent_->isSet(_ID)) reset(_PARENT_ID);
}

}  // namespace quorvex::data
