#pragma once

#include "data/door.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of the tree into which doors are sorted. Its root, group 1, is always there as it is.
class DoorGroupHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;

  // Writes the new id into the group. False without a live parent; throws 65653 for the name of a sibling.
  [[nodiscard]] static bool createDoorGroup(Connection* connection, data::DoorGroup& group);
  // Changes what is set and throws as above, or 65638 when a group would be below itself.
  [[nodiscard]] static bool updateDoorGroups(Connection* connection, const Ids& ids, data::DoorGroup values);
  // With all groups and doors below them.
  [[nodiscard]] static bool deleteDoorGroups(Connection* connection, const Ids& ids);
  [[nodiscard]] static bool deleteAllDoorGroups(Connection* connection) {
    return deleteDoorGroups(connection, {1});
  }

  static bool stillExist(Connection* connection, std::int64_t id);
  // The group with all groups and doors below it. Null when there is none.
  static data::DoorGroupPtr getDoorGroup(Connection* connection, std::int64_t id);
  // A page of the tree: groups and doors in the order of their paths whose name matches one of the terms.
  // What has its parent on the page stands below it alone. The total counts all groups of the page.
  static std::vector<data::DoorGroupPtr> getDoorGroups(Connection* connection, const Terms& terms,
                                                       unsigned offset, unsigned limit, int& total);
  static Ids getDoorGroupIds(Connection* connection, const Terms& terms);  // without the root
};

}  // namespace quorvex::database
