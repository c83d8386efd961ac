#pragma once

#include "data/user_group.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of the tree into which users are sorted. The users of a group can have its validity period, be in
// its access groups and in those of the groups above it, and be sent to devices of its choice.
//
// The root is always there, and so is every group above a user who cannot be deleted. Where an operation
// takes an operator's user id, it neither moves nor deletes users whom he doesn't reach; "" stands for the
// system, which reaches everybody but user "1".
class UserGroupHelper {
 public:
  using Ids = std::vector<std::int64_t>;

  // Sets the group's id. It inherits unless it says otherwise, and its lists are taken as in an update.
  // Throws 65648 without a parent, 65647 for an unknown one, 65676 without a name or for an id that is taken,
  // 65646 when a sibling has the name, and 65667 for another period than the parent's when it should be the
  // same.
  [[nodiscard]] static bool createUserGroup(Connection* connection, data::UserGroup& group,
                                            const std::string& operatorId);

  // Changes what is set in `group`. Of its lists, users who are left out go to the root, and child groups
  // that are left out are deleted with everything in them. People and access groups that terminals must be
  // told of get a new version. Throws
  //   65643 for a parent or child groups of several groups at once,
  //   65647 for an unknown parent, 65677 for one below the groups or among them,
  //   65678 for a child group above the groups or among them,
  //   65646 when a sibling has the name,
  //   65637 when a user would come to be in more than 16 access groups.
  [[nodiscard]] static bool updateUserGroups(Connection* connection, const Ids& ids, data::UserGroup group,
                                             const std::string& operatorId);

  // Deletes the groups with all users and groups below them, but for those who stay and the groups above
  // them. Users go first, in portions: should one fail, those before it are gone, and terminals are to be
  // told.
  [[nodiscard]] static bool deleteUserGroups(Connection* connection, const Ids& ids,
                                             const std::string& operatorId);
  // The root stays.
  [[nodiscard]] static bool deleteAllUserGroups(Connection* connection, const std::string& operatorId);

  // The groups whose name or description is like the first term, with the number of their users.
  static std::vector<data::UserGroupPtr> getUserGroups(Connection* connection,
                                                       const std::vector<std::string>& terms, unsigned offset,
                                                       unsigned limit, int& total);
  // One group with its users, or with all users and groups below it. Null when there is none. Of more than
  // 20,000 users it has the number alone: a list with some of them, sent back, would take the others out.
  static data::UserGroupPtr getUserGroup(Connection* connection, std::int64_t id, bool recursive);
  // The user groups that are members of an access group, with the number of all users below them.
  static std::vector<data::UserGroupPtr> getUserGroupsByAccessGroup(Connection* connection,
                                                                    std::int64_t accessGroup);
  // The access groups that these groups are in through those above them.
  static Ids getRelatedAccessGroup(Connection* connection, const Ids& ids);

  static Ids getAllUserGroupIds(Connection* connection);
  static std::int64_t getDefaultUserGroupId(Connection* connection, std::int64_t otherwise = -1);  // the root
  static bool stillExist(Connection* connection, std::int64_t id);
};

}  // namespace quorvex::database
