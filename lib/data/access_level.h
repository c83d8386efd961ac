#pragma once

#include "data/entity.h"

namespace quorvex::data {

class Door;

// Some doors, or the doors of a group, and the schedule in which they open.
class AccessLevelItem : public EntityOf<AccessLevelItem> {
 public:
  enum : int { _ID, _DOORS, _DOOR_GROUP_ID, _DOOR_GROUP_NM, _SCHEDULE_ID, _SCHEDULE_NM };
  static const Fields& fields();

  std::vector<std::shared_ptr<Door>>& getDoors() { return doors_; }

 private:
  std::vector<std::shared_ptr<Door>> doors_;
};
using AccessLevelItemPtr = std::shared_ptr<AccessLevelItem>;

// Where and when the members of an access group may pass.
class AccessLevel : public EntityOf<AccessLevel> {
 public:
  enum : int { _ID, _NAME, _DESCRIPTION, _ACCESS_LEVEL_ITEMS };
  static const Fields& fields();

  std::vector<AccessLevelItemPtr>& getAccessLevelItems() { return items_; }

 private:
  std::vector<AccessLevelItemPtr> items_;
};
using AccessLevelPtr = std::shared_ptr<AccessLevel>;

}  // namespace quorvex::data
