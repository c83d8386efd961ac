#pragma once

#include "data/entity.h"

namespace quorvex::data {

class Device;
class DeviceGroup;
class User;

// One of a user's own ways to prove who he is, as numbers that only the terminals interpret.
class OperationMode : public EntityOf<OperationMode> {
 public:
  enum : int { _USER_ID, _OPERATION_METHOD, _INDEX, _OPERATION_MODE };
  static const Fields& fields();
};

// A node of the tree of user groups. The parent holds an id and a name only, never the real node: parent and
// child would keep each other alive.
class UserGroup : public EntityOf<UserGroup> {
 public:
  enum : int {
    _ID,
    _NAME,
    _DESCRIPTION,
    _PARENT_ID,
    _DEPTH,
    _INHERITED,
    _START_TIME,
    _EXPIRY_TIME,
    _SECURITY_LEVEL,
    _DISABLE_USER,
    _PRIVATE_OPERATION_MODE,
    _PERMISSION_ID,
    _USERS,
    _USER_GROUPS,
    _SYNC_DEVICES,
    _SYNC_DEVICE_GROUPS,
    _USER_COUNT  // where it is not set: that of the users here
  };
  static const Fields& fields();

  using Entity::save;
  void save(ptree& tree) const override;
  void save(ptree& tree, bool recursive, bool countOnly) const;
  void saveRecursive(ptree& tree) const;  // the tree of groups with their members

  Value getValue(int index) const override;

  std::shared_ptr<UserGroup>& getUserGroup() { return parent_; }
  std::vector<std::shared_ptr<User>>& getUsers() { return users_; }
  std::vector<std::shared_ptr<UserGroup>>& getUserGroups() { return userGroups_; }
  std::vector<std::shared_ptr<Device>>& getSyncDevices() { return syncDevices_; }
  std::vector<std::shared_ptr<DeviceGroup>>& getSyncDeviceGroups() { return syncDeviceGroups_; }

 protected:
  void check(int index) override;
  bool written(int index) const override;

 private:
  std::shared_ptr<UserGroup> parent_;
  std::vector<OperationMode> operationModes_;
  std::vector<std::shared_ptr<User>> users_;
  std::vector<std::shared_ptr<UserGroup>> userGroups_;
  std::vector<std::shared_ptr<Device>> syncDevices_;
  std::vector<std::shared_ptr<DeviceGroup>> syncDeviceGroups_;
};
using UserGroupPtr = std::shared_ptr<UserGroup>;

}  // namespace quorvex::data
