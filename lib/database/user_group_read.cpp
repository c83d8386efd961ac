#include <algorithm>

#include "data/device.h"
#include "data/device_group.h"
#include "database/entity_row.h"
#include "database/group_tree.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"

namespace quorvex::database {
namespace {

using data::UserGroup;
using data::UserGroupPtr;
using Ids = UserGroupHelper::Ids;
using Groups = EntitiesById<UserGroup>;  // each kind of row names its group as OWNER

Groups readGroups(Connection* connection, const Ids& ids) {
  Statement rows(connection), devices(connection), deviceGroups(connection);
  rows << "SELECT G.USRGRUID AS OWNER, G.*, U.STTDT, U.EXPDT, P.NM AS PARENTNM FROM T_USRGR G"
          " JOIN T_USR U ON U.USRUID = G.USRGRUID AND U.ISUSRGR = 'Y' AND U.DEL = 'N'"
          " LEFT JOIN T_USRGR P ON P.USRGRUID = G.PARENTUSRGRUID WHERE G.USRGRUID IN "
       << ids;
  Groups groups("OWNER", rows, [](const Row& row) {
    UserGroup group = entityOf<UserGroup>(row);
    if (group.getUserGroup())
      group.getUserGroup()->setValue(UserGroup::_NAME, data::Value(row.get<std::string>("PARENTNM")));
    return group;
  });
  devices << "SELECT L.USRUID AS OWNER, D.DEVID, D.NM FROM T_ATMSYNDEVS L"
             " JOIN T_DEV D ON D.DEVID = L.DEVUID AND D.DEL = 'N' WHERE L.USRUID IN "
          << ids;
  groups.attach(devices, [](UserGroup& group, const Row& row) {
    group.getSyncDevices().push_back(std::make_shared<data::Device>(entityOf<data::Device>(row)));
  });
  deviceGroups << "SELECT L.USRUID AS OWNER, D.DEVGRUID, D.NM FROM T_ATMSYNDEVGRS L"
                  " JOIN T_DEVGR D ON D.DEVGRUID = L.DEVGRUID AND D.DEL = 'N' WHERE L.USRUID IN "
               << ids;
  groups.attach(deviceGroups, [](UserGroup& group, const Row& row) {
    group.getSyncDeviceGroups().push_back(
        std::make_shared<data::DeviceGroup>(entityOf<data::DeviceGroup>(row)));
  });
  return groups;
}

// Hangs onto each group the children of these parents that are its own. A child may be a parent in turn.
void readChildren(const Statement& parents, const Groups& groups) {
  Statement rows(parents.connection()), links(parents.connection());
  rows << "SELECT USRGRUID AS OWNER, USRGRUID, NM, DEP FROM T_USRGR WHERE PARENTUSRGRUID IN " << parents
       << " AND " << Sql{userGroupTree.live};
  links << "SELECT PARENTUSRGRUID AS OWNER, USRGRUID FROM T_USRGR WHERE PARENTUSRGRUID IN " << parents;
  const Groups children("OWNER", rows);
  const auto hang = [&](UserGroup& group, const Row& row) {
    for (const UserGroupPtr& child : children.inOrder({row.get<std::int64_t>("USRGRUID")}))
      group.getUserGroups().push_back(child);
  };
  groups.attach(links, hang);
  children.attach(links, hang);
}

void countUsers(UserGroup& group, const Statement& groups) {
  Statement users(groups.connection());
  users << "SELECT COUNT(*) FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRGRUID IN " << groups;
  group.setValue(UserGroup::_USER_COUNT, users.value<int>());
}

}  // namespace

std::vector<UserGroupPtr> UserGroupHelper::getUserGroups(Connection* connection,
                                                         const std::vector<std::string>& terms,
                                                         unsigned offset, unsigned limit, int& total) {
  const LastErrorHelper errors;
  std::vector<std::string> first = terms;
  first.resize(std::min<std::size_t>(terms.size(), 1));
  Statement found(connection), order(connection);
  found << "SELECT USRGRUID FROM T_USRGR WHERE " << Sql{userGroupTree.live} << " AND "
        << matches(connection, first, {"NM", "DSCR"}, Any);
  order << " ORDER BY USRGRUID";
  const Ids ids = page(found, order, offset, limit, total);

  const Groups groups = readGroups(connection, ids);
  readChildren(Statement(connection) << ids, groups);
  for (const UserGroupPtr& group : groups.inOrder(ids))
    countUsers(*group, Statement(connection) << Ids{group->getValueInt(UserGroup::_ID)});
  return groups.inOrder(ids);
}

UserGroupPtr UserGroupHelper::getUserGroup(Connection* connection, std::int64_t id, bool recursive) {
  const LastErrorHelper errors;
  const Groups groups = readGroups(connection, {id});
  const auto found = groups.inOrder({id});
  if (found.empty()) return nullptr;
  Statement tree(connection), users(connection);
  recursive ? tree << below(connection, userGroupTree, {id}) : tree << Ids{id};
  readChildren(tree, groups);
  countUsers(*found[0], tree);
  if (found[0]->getValueInt(UserGroup::_USER_COUNT) > mostRows) return found[0];
  users << "SELECT USRUID, USRID, NM, USRGRUID AS OWNERID FROM T_USR"
           " WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRGRUID IN "
        << tree;
  users.each([&](const Row& row) { found[0]->getUsers().push_back(UserHelper::memberOf(row)); });
  return found[0];
}

std::vector<UserGroupPtr> UserGroupHelper::getUserGroupsByAccessGroup(Connection* connection,
                                                                      std::int64_t accessGroup) {
  Statement members(connection);
  members << "SELECT G.USRGRUID FROM T_ACSGRUSS M JOIN T_USRGR G ON G.USRGRUID = M.USRUID WHERE M.ACSGRUID = "
          << accessGroup;
  const Ids ids = members.list<std::int64_t>();
  const Groups groups = readGroups(connection, ids);
  readChildren(Statement(connection) << ids, groups);
  for (const UserGroupPtr& group : groups.inOrder(ids))
    countUsers(*group, below(connection, userGroupTree, {group->getValueInt(UserGroup::_ID)}));
  return groups.inOrder(ids);
}

Ids UserGroupHelper::getRelatedAccessGroup(Connection* connection, const Ids& ids) {
  Statement groups(connection);
  groups << "SELECT DISTINCT A.ACSGRUID FROM T_ACSGR A JOIN T_ACSGRUSS M ON M.ACSGRUID = A.ACSGRUID"
            " WHERE A.DEL = 'N' AND M.USRUID NOT IN "
         << ids << " AND M.USRUID IN " << above(connection, userGroupTree, ids) << " ORDER BY A.ACSGRUID";
  return groups.list<std::int64_t>();
}

Ids UserGroupHelper::getAllUserGroupIds(Connection* connection) {
  return (Statement(connection) << "SELECT USRGRUID FROM T_USRGR WHERE " << Sql{userGroupTree.live})
      .list<std::int64_t>();
}

std::int64_t UserGroupHelper::getDefaultUserGroupId(Connection* connection, std::int64_t otherwise) {
  return (Statement(connection) << "SELECT USRGRUID FROM T_USRGR WHERE PARENTUSRGRUID IS NULL AND "
                                << Sql{userGroupTree.live})
      .value<std::int64_t>(otherwise);
}

bool UserGroupHelper::stillExist(Connection* connection, std::int64_t id) {
  return (Statement(connection) << "SELECT 1 FROM T_USRGR WHERE USRGRUID = " << id << " AND "
                                << Sql{userGroupTree.live})
      .exists();
}

}  // namespace quorvex::database
