#pragma once

#include "data/entity.h"

namespace quorvex::data {

class AccessLevel;
class User;
class UserGroup;

// Who may pass, and by its access levels where and when.
class AccessGroup : public EntityOf<AccessGroup> {
 public:
  enum : int {
    _ID,
    _NAME,
    _DESCRIPTION,
    _USERS,
    _USER_GROUPS,
    _ACCESS_LEVELS,
    _USER_UID,  // the member for whom the group was read
    _USER_COUNT
  };
  static const Fields& fields();

  using Entity::save;
  void save(ptree& tree) const override { save(tree, true); }
  void save(ptree& tree, bool detail) const;  // else without the users of its user groups

  Value getValue(int index) const override;

  std::vector<std::shared_ptr<User>>& getUsers() { return users_; }
  std::vector<std::shared_ptr<UserGroup>>& getUserGroups() { return userGroups_; }
  std::vector<std::shared_ptr<AccessLevel>>& getAccessLevels() { return accessLevels_; }

 private:
  std::vector<std::shared_ptr<User>> users_;
  std::vector<std::shared_ptr<UserGroup>> userGroups_;
  std::vector<std::shared_ptr<AccessLevel>> accessLevels_;
};
using AccessGroupPtr = std::shared_ptr<AccessGroup>;

}  // namespace quorvex::data
