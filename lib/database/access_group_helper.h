#pragma once

#include "data/access_group.h"
#include "data/query.h"
#include "database/pieces.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of access groups: their members, who are users and user groups, may pass where and when their
// access levels say. Every change gives the group a new version.
class AccessGroupHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;
  using Orders = std::vector<data::SortOrder>;

  // Writes the new id into the group. Throws 65637 when a user would be in more than 16 groups.
  [[nodiscard]] static bool createAccessGroup(Connection* connection, data::AccessGroup& group);
  // Changes what is set and throws as above. Lists that are set take the place of the stored ones.
  [[nodiscard]] static bool updateAccessGroups(Connection* connection, const Ids& ids,
                                               data::AccessGroup group);
  // Gives groups a new version, so that the terminals are sent their members again.
  [[nodiscard]] static bool updateModified(Connection* connection, const Ids& ids);
  [[nodiscard]] static bool deleteAccessGroup(Connection* connection, const Ids& ids);
  [[nodiscard]] static bool deleteAllAccessGroup(Connection* connection);

  // For stores that change users. Where terminals are not sent users (Configuration::sendsUsers()), they are
  // told with each access group who is in it. Then groups that a user joins or leaves have changed as well:
  //
  //   const AccessGroupHelper::Members before = AccessGroupHelper::membersAmong(connection, users);
  //   ... && AccessGroupHelper::membersChanged(connection, users, before);
  using Members = std::vector<std::pair<std::int64_t, std::int64_t>>;  // access group and user, in order
  static Members membersAmong(Connection* connection, const Ids& users);
  [[nodiscard]] static bool membersChanged(Connection* connection, const Ids& users, const Members& before);

  // Terms are LIKE patterns, one of which must be found in the name or description of the group, of one of
  // its access levels, or of their schedules, door groups or doors. A limit of 0 means all groups.
  static Pieces<data::AccessGroupPtr> getAccessGroups(Connection* connection, const Terms& terms,
                                                      unsigned offset, unsigned limit, int& total,
                                                      const Orders& orders);
  // Null when there is none.
  static data::AccessGroupPtr getAccessGroup(Connection* connection, std::int64_t id);
  static Ids getAccessGroupIds(Connection* connection, const Terms& terms);
  static bool stillExist(Connection* connection, std::int64_t id);
  static bool isDuplicatedName(Connection* connection, const std::string& name, std::int64_t except = -1);
  // Whether one of the access levels opens a door of a device that lets everybody pass.
  static bool includedFullAccessDevice(Connection* connection, const Ids& accessLevels);

  // With their levels, but without members. By row and in the order of the ids, deleted groups too.
  static std::vector<data::AccessGroupPtr> read(Connection* connection, const Ids& ids);
};

}  // namespace quorvex::database
