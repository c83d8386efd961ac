#pragma once

#include "data/entity.h"

namespace quorvex::data {

class AccessGroup;
class Device;
class DoorGroup;
class DoorTriggerAction;
class Schedule;

class Door : public EntityOf<Door> {
 public:
  enum : int {
    _ID,
    _NAME,
    _DESCRIPTION,
    _ENTRY_DEVICE_ID,
    _EXIT_DEVICE_ID,
    _UNLOCK_SCHEDULE_ID,
    _LOCK_SCHEDULE_ID,
    _OPEN_DURATION,
    _OPEN_TIMEOUT,
    _OPEN_ONCE,
    _RELAY_OPEN_CONDITION,
    _DOOR_GROUP_ID,
    _ALARM_STATUS,
    _ALARM_STATUS_TIME,
    _RELAY_STATUS,
    _RELAY_STATUS_TIME,
    _SENSOR_STATUS,
    _SENSOR_STATUS_TIME,
    _APB_TYPE,
    _APB_RESET_TIME,
    _APB_ACTION_WHEN_FAILED,
    _DOUBLE_MODE_TIMEOUT,
    _DOUBLE_MODE_SCHEDULE_ID,
    _DOUBLE_MODE_DEVICE_INDEX,
    _DOUBLE_MODE_APPROVAL_TYPE,
    _DOUBLE_MODE_ACCESS_GROUPS,
    _RELAY_DEVICE_ID,
    _RELAY_INDEX,
    _SENSOR_DEVICE_ID,
    _SENSOR_INPUT_INDEX,
    _SENSOR_TYPE,
    _EXIT_BUTTON_DEVICE_ID,
    _EXIT_BUTTON_INPUT_INDEX,
    _EXIT_BUTTON_TYPE,
    _TRIGGER_ACTION,
    _DOOR_STATUS  // a set of alarm bits
  };
  static const Fields& fields();

  std::shared_ptr<Device>& getEntryDeviceId() { return entryDevice_; }
  std::shared_ptr<Device>& getExitDeviceId() { return exitDevice_; }
  std::shared_ptr<Schedule>& getUnlockScheduleId() { return unlockSchedule_; }
  std::shared_ptr<Schedule>& getLockScheduleId() { return lockSchedule_; }
  std::shared_ptr<DoorGroup>& getDoorGroupId() { return doorGroup_; }
  std::shared_ptr<Schedule>& getDoubleModeScheduleId() { return doubleModeSchedule_; }
  std::shared_ptr<Device>& getRelayDeviceId() { return relayDevice_; }
  std::shared_ptr<Device>& getSensorDeviceId() { return sensorDevice_; }
  std::shared_ptr<Device>& getExitButtonDeviceId() { return exitButtonDevice_; }
  std::vector<std::shared_ptr<AccessGroup>>& getDoubleModeAccessGroups() { return doubleModeAccessGroups_; }
  std::vector<std::shared_ptr<DoorTriggerAction>>& getTriggerActions() { return triggerActions_; }

 protected:
  void check(int index) override;
  bool written(int index) const override;

 private:
  std::shared_ptr<Device> entryDevice_;
  std::shared_ptr<Device> exitDevice_;
  std::shared_ptr<Schedule> unlockSchedule_;
  std::shared_ptr<Schedule> lockSchedule_;
  std::shared_ptr<DoorGroup> doorGroup_;
  std::shared_ptr<Schedule> doubleModeSchedule_;
  std::shared_ptr<Device> relayDevice_;
  std::shared_ptr<Device> sensorDevice_;
  std::shared_ptr<Device> exitButtonDevice_;
  std::vector<std::shared_ptr<AccessGroup>> doubleModeAccessGroups_;
  std::vector<std::shared_ptr<DoorTriggerAction>> triggerActions_;
};
using DoorPtr = std::shared_ptr<Door>;

// A node of the tree of doors. The parent holds an id and a name only, never the real node: parent and child
// would keep each other alive.
class DoorGroup : public EntityOf<DoorGroup> {
 public:
  enum : int { _ID, _NAME, _DESCRIPTION, _PARENT_ID, _DEPTH, _DOORS, _DOOR_GROUPS };
  static const Fields& fields();

  std::shared_ptr<DoorGroup>& getParentId() { return parent_; }
  std::vector<DoorPtr>& getDoors() { return doors_; }
  std::vector<std::shared_ptr<DoorGroup>>& getDoorGroups() { return doorGroups_; }

 protected:
  void check(int index) override;

 private:
  std::shared_ptr<DoorGroup> parent_;
  std::vector<DoorPtr> doors_;
  std::vector<std::shared_ptr<DoorGroup>> doorGroups_;
};
using DoorGroupPtr = std::shared_ptr<DoorGroup>;

}  // namespace quorvex::data
