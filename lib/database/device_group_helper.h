#pragma once

#include "data/device_group.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of the tree of device groups. Groups with one parent have different names.
class DeviceGroupHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;

  // Writes the new id into the group. False without a parent; throws 65645 for a name that is taken.
  [[nodiscard]] static bool create(Connection* connection, data::DeviceGroup& group);
  // Changes what is set. A list of devices or child groups takes the place of the stored one: what it leaves
  // out is deleted, what it names moves here. Such a list is for one group, but an empty one does for
  // several. Throws 65645 for a name that is taken, and 65706 for a group that would be below itself.
  [[nodiscard]] static bool update(Connection* connection, const Ids& ids, data::DeviceGroup values);

  // Deletes the groups with all groups and devices below them. The root itself stays.
  [[nodiscard]] static bool remove(Connection* connection, const Ids& ids);
  [[nodiscard]] static bool deleteAllDeviceGroups(Connection* connection);

  static bool stillExist(Connection* connection, std::int64_t id);
  // Groups of which name or description match one of the terms (LIKE patterns). Parent 0 means any, a limit
  // of 0 all rows.
  static std::vector<data::DeviceGroupPtr> getDeviceGroups(Connection* connection, const Terms& terms,
                                                           unsigned offset, unsigned limit,
                                                           std::int64_t parent, int& total);
  static Ids getDeviceGroupIds(Connection* connection, const Terms& terms);

  // One group with its devices and child groups or, when recursive, the whole tree below it. Null when there
  // is none.
  static data::DeviceGroupPtr getDeviceGroup(Connection* connection, std::int64_t id, bool recursive);
};

}  // namespace quorvex::database
