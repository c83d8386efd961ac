#include "database/access_group_helper.h"

#include <algorithm>

#include "common/configuration.h"
#include "data/access_level.h"
#include "data/date_time_util.h"
#include "data/door.h"
#include "database/access_level_helper.h"
#include "database/access_reach.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/transaction.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"

namespace quorvex::database {

using data::AccessGroup;
using data::AccessGroupPtr;
using data::AccessLevel;
using data::AccessLevelPtr;
using data::User;

namespace {

using Ids = AccessGroupHelper::Ids;

constexpr int mostLevels = 128;  // of a group, at a terminal

bool replaceLevels(Connection* connection, std::int64_t id, AccessGroup& group) {
  Ids levels;
  for (const AccessLevelPtr& level : group.getAccessLevels()) {
    if (!level->isSet(AccessLevel::_ID)) return LastError::refuse("An Access Level has no id.");
    levels.push_back(level->getValueInt(AccessLevel::_ID));
  }
  Statement clear(connection), insert(connection);
  clear << "DELETE FROM T_ACSGRLVLS WHERE ACSGRUID = " << id;
  insert << "INSERT INTO T_ACSGRLVLS (ACSGRUID, ACSLVLUID) SELECT " << id
         << ", ACSLVLUID FROM T_ACSLVL WHERE DEL = 'N' AND ACSLVLUID IN " << levels;
  return clear.run() && insert.run() &&
         (insert.changed() <= mostLevels ||
          LastError::refuse("An access group has 128 access levels at most."));
}

// Users and user groups stand in one table. `chosen` is a condition on the rows that become members.
bool replaceRows(Connection* connection, std::int64_t id, bool userGroups, const Statement& chosen) {
  Statement clear(connection), insert(connection);
  clear << "DELETE FROM T_ACSGRUSS WHERE ACSGRUID = " << id
        << " AND (SELECT ISUSRGR FROM T_USR U WHERE U.USRUID = T_ACSGRUSS.USRUID) = " << userGroups;
  insert << "INSERT INTO T_ACSGRUSS (ACSGRUID, USRUID, RGDDT) SELECT " << id << ", USRUID, "
         << data::DateTimeUtil::getCurrentTimeString()
         << " FROM T_USR WHERE DEL = 'N' AND ISUSRGR = " << userGroups << " AND " << chosen;
  return clear.run() && insert.run();
}

bool replaceUsers(Connection* connection, std::int64_t id, AccessGroup& group) {
  std::vector<std::string> users;
  for (const data::UserPtr& user : group.getUsers()) {
    if (!user->isSet(User::_USER_ID)) return LastError::refuse("A User has no id.");
    users.push_back(user->getValueString(User::_USER_ID));
  }
  return replaceRows(connection, id, false, Statement(connection) << "USRID IN " << users);
}

bool replaceUserGroups(Connection* connection, std::int64_t id, AccessGroup& group) {
  return replaceRows(connection, id, true,
                     Statement(connection) << "USRUID IN " << idsOf(group.getUserGroups()));
}

bool hasMembers(const AccessGroup& group) {
  return group.isSet(AccessGroup::_USERS) || group.isSet(AccessGroup::_USER_GROUPS);
}

// Terminals keep with each user the groups that reach him. So users who come or go are changed too.
bool replaceMembers(Connection* connection, std::int64_t id, AccessGroup& group) {
  const auto reached = [&] {
    Ids users = usersReachedBy(connection, id);
    std::sort(users.begin(), users.end());
    return users;
  };
  const Ids before = reached();
  if (group.isSet(AccessGroup::_USERS) && !replaceUsers(connection, id, group)) return false;
  if (group.isSet(AccessGroup::_USER_GROUPS) && !replaceUserGroups(connection, id, group)) return false;
  const Ids after = reached();
  Ids changed;
  std::set_symmetric_difference(before.begin(), before.end(), after.begin(), after.end(),
                                std::back_inserter(changed));
  return UserHelper::updateModified(connection, changed);
}

bool writeLists(Connection* connection, std::int64_t id, AccessGroup& group) {
  return (!group.isSet(AccessGroup::_ACCESS_LEVELS) || replaceLevels(connection, id, group)) &&
         (!hasMembers(group) || replaceMembers(connection, id, group));
}

Statement findGroups(Connection* connection, const AccessGroupHelper::Terms& terms) {
  Statement found(connection);
  found << "SELECT ACSGRUID FROM T_ACSGR WHERE DEL = 'N'";
  if (!terms.empty())
    found << " AND (" << matches(connection, terms, {"NM", "DSCR"}, Any)
          << " OR ACSGRUID IN (SELECT GL.ACSGRUID FROM T_ACSGRLVLS GL"
             " JOIN T_ACSLVL L ON L.ACSLVLUID = GL.ACSLVLUID AND L.DEL = 'N'"
             " LEFT JOIN T_ACSLVLITMS LI ON LI.ACSLVLUID = L.ACSLVLUID"
             " LEFT JOIN T_ACSLVLITM I ON I.ACSLVLITMUID = LI.ACSLVLITMUID"
             " LEFT JOIN T_SCH S ON S.SCHUID = I.SCHUID AND S.DEL = 'N'"
             " LEFT JOIN T_DRGR G ON G.DRGRUID = I.DRGRUID"
             " LEFT JOIN T_ACSLVLITMDRS ID ON ID.ACSLVLITMUID = I.ACSLVLITMUID"
             " LEFT JOIN T_DR D ON D.DRUID = ID.DRUID WHERE "
          << matches(connection, terms,
                     {"L.NM", "L.DSCR", "S.NM", "S.DSCR", "G.NM", "G.DSCR", "D.NM", "D.DSCR"}, Any)
          << "))";
  return found;
}

std::vector<AccessGroupPtr> readWithMembers(Connection* connection, const Ids& ids) {
  const std::vector<AccessGroupPtr> groups = AccessGroupHelper::read(connection, ids);
  for (const AccessGroupPtr& group : groups) {
    const std::int64_t id = group->getValueInt(AccessGroup::_ID);
    group->getUsers() = UserHelper::getUsersByAccessGroup(connection, id);
    group->getUserGroups() = UserGroupHelper::getUserGroupsByAccessGroup(connection, id);
  }
  return groups;
}

}  // namespace

bool AccessGroupHelper::createAccessGroup(Connection* connection, AccessGroup& group) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  group.reset(AccessGroup::_ID);
  if (!Columns(group).nextVersion("T_ACSGR").insert(connection, "T_ACSGR")) return false;
  const std::int64_t id = lastInsertId(connection);
  group.setValue(AccessGroup::_ID, id);
  if (!writeLists(connection, id, group)) return false;
  UserHelper::validateNumberOfAccessGroups(connection);
  return transaction.finish();
}

bool AccessGroupHelper::updateAccessGroups(Connection* connection, const Ids& ids, AccessGroup group) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  group.reset(AccessGroup::_ID);
  Statement update(connection);
  update << "UPDATE T_ACSGR SET " << Columns(group).nextVersion("T_ACSGR") << " WHERE ACSGRUID IN " << ids;
  if (!update.run()) return false;
  for (const std::int64_t id : ids)
    if (!writeLists(connection, id, group)) return false;
  if (hasMembers(group)) UserHelper::validateNumberOfAccessGroups(connection);  // which reads the whole site
  return transaction.finish();
}

bool AccessGroupHelper::updateModified(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  Statement update(connection);
  update << "UPDATE T_ACSGR SET " << Columns().nextVersion("T_ACSGR") << " WHERE ACSGRUID IN " << ids;
  return !ids.empty() && update.run();
}

bool AccessGroupHelper::deleteAccessGroup(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  Statement update(connection), members(connection), doors(connection), approvals(connection);
  update << "UPDATE T_ACSGR SET " << Columns().deletion("T_ACSGR") << " WHERE ACSGRUID IN " << ids;
  members << "DELETE FROM T_ACSGRUSS WHERE ACSGRUID IN " << ids;
  // A door is changed when it loses a group that may approve entries.
  doors << "UPDATE T_DR SET " << Columns().nextVersion("T_DR")
        << " WHERE DEL = 'N' AND DRUID IN (SELECT DRUID FROM T_DBLMDACSGRS WHERE ACSGRUID IN " << ids << ")";
  approvals << "DELETE FROM T_DBLMDACSGRS WHERE ACSGRUID IN " << ids;
  return transaction.finish(update.run() && members.run() && doors.run() && approvals.run());
}

bool AccessGroupHelper::deleteAllAccessGroup(Connection* connection) {
  const Ids all = getAccessGroupIds(connection, {});
  return all.empty() || deleteAccessGroup(connection, all);
}

AccessGroupHelper::Members AccessGroupHelper::membersAmong(Connection* connection, const Ids& users) {
  Members members;
  if (Configuration::instance().sendsUsers()) return members;
  Statement pairs(connection);
  pairs << "SELECT DISTINCT ACSGRUID, USRUID FROM " << accessGroupsOf(connection, users) << " ORDER BY 1, 2";
  pairs.each(
      [&](const Row& row) { members.emplace_back(row.get<std::int64_t>(0), row.get<std::int64_t>(1)); });
  return members;
}

bool AccessGroupHelper::membersChanged(Connection* connection, const Ids& users, const Members& before) {
  const Members after = membersAmong(connection, users);
  Members changed;
  std::set_symmetric_difference(before.begin(), before.end(), after.begin(), after.end(),
                                std::back_inserter(changed));
  Ids groups;
  for (const auto& [group, user] : changed)
    if (groups.empty() || groups.back() != group) groups.push_back(group);
  return groups.empty() || updateModified(connection, groups);
}

Pieces<AccessGroupPtr> AccessGroupHelper::getAccessGroups(Connection* connection, const Terms& terms,
                                                          unsigned offset, unsigned limit, int& total,
                                                          const Orders& orders) {
  const LastErrorHelper errors;
  const Statement order = orderBy(connection, orders, AccessGroup::fields(), 0);
  constexpr std::size_t most = 2;  // since everybody may be a member of each
  return inPieces(
      page(findGroups(connection, terms), order, offset, limit, total),
      [connection](const Ids& ids) { return readWithMembers(connection, ids); }, most);
}

AccessGroupPtr AccessGroupHelper::getAccessGroup(Connection* connection, std::int64_t id) {
  const LastErrorHelper errors;
  return stillExist(connection, id) ? readWithMembers(connection, {id}).front() : nullptr;
}

Ids AccessGroupHelper::getAccessGroupIds(Connection* connection, const Terms& terms) {
  return findGroups(connection, terms).list<std::int64_t>();
}

bool AccessGroupHelper::stillExist(Connection* connection, std::int64_t id) {
  return (Statement(connection) << "SELECT 1 FROM T_ACSGR WHERE DEL = 'N' AND ACSGRUID = " << id).exists();
}

bool AccessGroupHelper::isDuplicatedName(Connection* connection, const std::string& name,
                                         std::int64_t except) {
  Statement others(connection);
  others << "SELECT 1 FROM T_ACSGR WHERE DEL = 'N' AND NM = " << name << " AND ACSGRUID <> " << except;
  return others.exists();
}

bool AccessGroupHelper::includedFullAccessDevice(Connection* connection, const Ids& accessLevels) {
  Ids doors;
  for (const AccessLevelPtr& level : AccessLevelHelper::read(connection, accessLevels))
    for (const data::AccessLevelItemPtr& item : level->getAccessLevelItems())
      for (const data::DoorPtr& door : item->getDoors()) doors.push_back(door->getValueInt(data::Door::_ID));
  Statement devices(connection);
  devices << "SELECT 1 FROM T_DR R JOIN T_DEV D ON D.DEVID IN (R.INSDEVUID, R.OUSDEVUID) AND D.DEL = 'N'"
             " AND D.ENBFLLACS = 'Y' WHERE R.DRUID IN "
          << doors;
  return devices.exists();
}

std::vector<AccessGroupPtr> AccessGroupHelper::read(Connection* connection, const Ids& ids) {
  Statement rows(connection), levels(connection);
  rows << "SELECT * FROM T_ACSGR WHERE ACSGRUID IN " << ids;
  const EntitiesById<AccessGroup> groups("ACSGRUID", rows, SetEmpty);
  levels << "SELECT GL.ACSGRUID, L.* FROM T_ACSGRLVLS GL JOIN T_ACSLVL L ON L.ACSLVLUID = GL.ACSLVLUID"
            " AND L.DEL = 'N' WHERE GL.ACSGRUID IN "
         << ids;
  groups.attach(levels, [](AccessGroup& group, const Row& row) {
    group.getAccessLevels().push_back(std::make_shared<AccessLevel>(entityOf<AccessLevel>(row, SetEmpty)));
  });
  return groups.inOrder(ids);
}

}  // namespace quorvex::database
