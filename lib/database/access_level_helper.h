#pragma once

#include <map>

#include "data/access_level.h"
#include "data/query.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of access levels, each with its items: some doors, or a door group for all doors that are in it
// but not in groups below, and the schedule in which they open. Every change gives the level a new version.
class AccessLevelHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;
  using Orders = std::vector<data::SortOrder>;

  // Writes the new ids into the level and its items.
  [[nodiscard]] static bool createAccessLevel(Connection* connection, data::AccessLevel& level);
  // Changes what is set. Items that are set take the place of the stored ones.
  [[nodiscard]] static bool updateAccessLevels(Connection* connection, const Ids& ids,
                                               data::AccessLevel level);
  // Also from the access groups.
  [[nodiscard]] static bool deleteAccessLevel(Connection* connection, const Ids& ids);
  [[nodiscard]] static bool deleteAllAccessLevel(Connection* connection);

  // For the store of doors. Takes deleted doors out of the items, and away the items that are left without
  // one.
  [[nodiscard]] static bool deleteAccessLevelDoor(Connection* connection, const Ids& doors);
  // Doors have come into these groups or left them.
  [[nodiscard]] static bool doorGroupsChanged(Connection* connection, const Ids& doorGroups);
  // Other terminals serve these doors now, or none. They may know only their own doors of a level
  // (ServedDoors).
  [[nodiscard]] static bool doorsMoved(Connection* connection, const Ids& doors);

  // Terms are LIKE patterns, of which name or description must match one. A limit of 0 means all levels.
  static std::vector<data::AccessLevelPtr> getAccessLevels(Connection* connection, const Terms& terms,
                                                           unsigned offset, unsigned limit, int& total,
                                                           const Orders& orders);
  // Null when there is none.
  static data::AccessLevelPtr getAccessLevel(Connection* connection, std::int64_t id);
  static Ids getAccessLevelIds(Connection* connection, const Terms& terms);
  static bool stillExist(Connection* connection, std::int64_t id);
  static bool isDuplicatedName(Connection* connection, const std::string& name, std::int64_t except = -1);

  // As terminals need them, which know no door groups: each item has the doors of its group. By row and in
  // the order of the ids, deleted levels too.
  static std::vector<data::AccessLevelPtr> read(Connection* connection, const Ids& ids);
};

// A terminal keeps 128 doors of a level. Of levels with more each is sent those that it and its slaves serve,
// also when there are none.
class ServedDoors {
 public:
  ServedDoors(Connection* connection, const std::vector<std::shared_ptr<data::Entity>>& levels);

  bool any() const { return !items_.empty(); }  // such levels are among them
  void keep(std::uint32_t device) const;        // all other doors leave these levels

 private:
  struct Item {
    std::int64_t level;
    data::AccessLevelItemPtr item;
    std::map<std::uint32_t, std::vector<std::shared_ptr<data::Door>>> doors;  // by terminal
  };
  std::vector<Item> items_;
};

}  // namespace quorvex::database
