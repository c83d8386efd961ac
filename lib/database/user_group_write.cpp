#include "data/date_time_util.h"
#include "data/device.h"
#include "data/device_group.h"
#include "database/access_group_helper.h"
#include "database/entity_row.h"
#include "database/group_tree.h"
#include "database/last_error.h"
#include "database/transaction.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"

namespace quorvex::database {
namespace {

using data::UserGroup;
using Id = std::int64_t;
using Ids = UserGroupHelper::Ids;

enum Refusal : int {
  SeveralInOnePlace = 65643,
  NameTaken = 65646,
  UnknownParent = 65647,
  NoParent = 65648,
  OtherPeriodThanParent = 65667,
  NotCreated = 65676,
  ParentBelow = 65677,
  ChildAbove = 65678
};

// A group is a row in T_USRGR and one among the users. These are the columns of one of them that are set.
Columns columnsOf(const UserGroup& group, const std::vector<int>& fields) {
  Columns columns;
  for (const int field : fields)
    if (group.isSet(field)) columns.set(UserGroup::fields().at(field)->column, cellOf(group, field));
  return columns;
}

bool updateRows(Connection* connection, const Ids& ids, const UserGroup& group) {
  const Columns node = columnsOf(group, {UserGroup::_NAME, UserGroup::_DESCRIPTION, UserGroup::_INHERITED});
  const Columns period = columnsOf(group, {UserGroup::_START_TIME, UserGroup::_EXPIRY_TIME});
  Statement nodes(connection), periods(connection);
  nodes << "UPDATE T_USRGR SET " << node << " WHERE USRGRUID IN " << ids;
  periods << "UPDATE T_USR SET " << period << " WHERE ISUSRGR = 'Y' AND USRUID IN " << ids;
  return (node.empty() || nodes.run()) && (period.empty() || periods.run());
}

// Changes the users that the condition finds. Terminals are sent them again.
bool updateUsers(Connection* connection, Columns columns, const Statement& condition) {
  Statement users(connection), count(connection), update(connection);
  users << "ISUSRGR = 'N' AND DEL = 'N' AND " << condition;
  count << "SELECT COUNT(*) FROM T_USR WHERE " << users;
  UserHelper::markChanged(columns, count.value<std::size_t>());
  update << "UPDATE T_USR SET " << columns << " WHERE " << users;
  return update.run();
}

// Users whom the operator doesn't reach stay in their groups.
bool replaceUsers(Connection* connection, const Ids& ids, UserGroup& group, const std::string& operatorId) {
  const auto move = [&](const UserHelper::Ids& users, Id to) {
    const Ids moved = UserHelper::editableUids(connection, users, operatorId);
    Statement those(connection);
    those << "USRGRUID IS NOT " << to << " AND USRUID IN " << moved;
    return updateUsers(connection, Columns().set("USRGRUID", to), those) &&
           UserHelper::sharePeriod(connection, moved);
  };
  UserHelper::Ids users;
  for (const data::UserPtr& user : group.getUsers())
    users.push_back(user->getValueString(data::User::_USER_ID));
  const Id root = UserGroupHelper::getDefaultUserGroupId(connection);
  Statement left(connection);
  left << "SELECT USRID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRGRUID <> " << root
       << " AND USRGRUID IN " << ids << " AND USRID NOT IN " << users;
  const UserHelper::Ids leaving = left.list<std::string>();
  UserHelper::Ids all = users;
  all.insert(all.end(), leaving.begin(), leaving.end());
  const Ids uids = UserHelper::uidsOf(connection, all);
  const AccessGroupHelper::Members before = AccessGroupHelper::membersAmong(connection, uids);
  return move(leaving, root) && move(users, ids.front()) &&
         AccessGroupHelper::membersChanged(connection, uids, before);
}

// A move can change the access groups that reach the users below. Terminals keep them with each user, or the
// users with each access group.
bool moveGroup(Connection* connection, Id group, Id parent) {
  const Ids before = UserGroupHelper::getRelatedAccessGroup(connection, {group});
  Statement node(connection), row(connection), users(connection);
  node << "UPDATE T_USRGR SET PARENTUSRGRUID = " << parent << " WHERE USRGRUID = " << group
       << " AND PARENTUSRGRUID IS NOT " << parent;
  row << "UPDATE T_USR SET USRGRUID = " << parent << " WHERE ISUSRGR = 'Y' AND USRUID = " << group;
  if (!node.run() || !row.run()) return false;
  if (node.changed() == 0) return true;

  Ids accessGroups = UserGroupHelper::getRelatedAccessGroup(connection, {group});
  users << "USRGRUID IN " << below(connection, userGroupTree, {group});
  if (accessGroups != before && !updateUsers(connection, Columns(), users)) return false;
  accessGroups.insert(accessGroups.end(), before.begin(), before.end());
  return accessGroups.empty() || AccessGroupHelper::updateModified(connection, accessGroups);
}

bool deleteGroups(Connection* connection, const Ids& ids) {
  for (const char* table : {"T_ATMSYNDEVS", "T_ATMSYNDEVGRS", "T_ACSGRUSS"}) {
    Statement links(connection);
    links << "DELETE FROM " << Sql{table} << " WHERE USRUID IN " << ids;
    if (!links.run()) return false;
  }
  Statement rows(connection);
  rows << "UPDATE T_USR SET DEL = 'Y', DELUSRID = USRID, USRID = NULL, LGNID = NULL, DELDT = "
       << data::DateTimeUtil::getCurrentTimeString() << " WHERE ISUSRGR = 'Y' AND USRUID IN " << ids;
  return rows.run();
}

// Users first. Groups that then have none left go too.
bool deleteTrees(Connection* connection, const Ids& ids, const std::string& operatorId) {
  const Statement tree = below(connection, userGroupTree, ids);
  const auto usersAmong = [&](const Statement& condition) {
    Statement users(connection);
    users << "SELECT USRID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRGRUID IN " << tree << " AND "
          << condition << " ORDER BY USRUID";  // so that a portion changes rows that stand together
    return users.list<std::string>();
  };
  // Between two portions a user may have moved elsewhere.
  const auto removeThose = [&](const UserHelper::Ids& portion) {
    const UserHelper::Ids users = usersAmong(Statement(connection) << "USRID IN " << portion);
    return users.empty() || UserHelper::removeUsers(connection, users, operatorId);
  };
  if (!inPortions(connection, usersAmong(Statement(connection) << "1"), removeThose)) return false;

  Transaction transaction(connection);
  Statement used(connection), unused(connection);
  used << "SELECT DISTINCT USRGRUID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRGRUID IN " << tree;
  unused << "SELECT USRGRUID FROM T_USRGR WHERE PARENTUSRGRUID IS NOT NULL AND USRGRUID IN " << tree
         << " AND USRGRUID NOT IN " << above(connection, userGroupTree, used.list<Id>());
  return transaction.finish(deleteGroups(connection, unused.list<Id>()));
}

// The listed groups come first, as one of them may be below a group that is left out.
bool replaceChildren(Connection* connection, Id group, const Ids& children, const std::string& operatorId) {
  for (const Id child : children)
    if (!moveGroup(connection, child, group)) return false;
  Statement others(connection);
  others << "SELECT USRGRUID FROM T_USRGR WHERE PARENTUSRGRUID = " << group << " AND USRGRUID NOT IN "
         << children;
  return deleteTrees(connection, others.list<Id>(), operatorId);
}

bool replaceLinks(Connection* connection, const char* table, const char* column, const Ids& ids,
                  const Ids& targets) {
  Statement clear(connection), insert(connection);
  clear << "DELETE FROM " << Sql{table} << " WHERE USRUID IN " << ids;
  insert << "INSERT INTO " << Sql{table} << " (" << Sql{column} << ", USRUID) SELECT T.value, G.value FROM "
         << targets << " T, " << ids << " G";
  return clear.run() && insert.run();
}

bool writeLists(Connection* connection, const Ids& ids, UserGroup& group, const std::string& operatorId) {
  return (!group.isSet(UserGroup::_USERS) || replaceUsers(connection, ids, group, operatorId)) &&
         (!group.isSet(UserGroup::_PARENT_ID) ||
          moveGroup(connection, ids.front(), group.getValueInt(UserGroup::_PARENT_ID))) &&
         (!group.isSet(UserGroup::_USER_GROUPS) ||
          replaceChildren(connection, ids.front(), idsOf(group.getUserGroups()), operatorId)) &&
         (!group.isSet(UserGroup::_SYNC_DEVICES) ||
          replaceLinks(connection, "T_ATMSYNDEVS", "DEVUID", ids, idsOf(group.getSyncDevices()))) &&
         (!group.isSet(UserGroup::_SYNC_DEVICE_GROUPS) ||
          replaceLinks(connection, "T_ATMSYNDEVGRS", "DEVGRUID", ids, idsOf(group.getSyncDeviceGroups())));
}

// A period of their own ends the inheritance of these groups. One that is told to inherit may have it only
// where its parent has none.
bool separatePeriod(Connection* connection, const Ids& ids, const UserGroup& group) {
  if (!group.isSet(UserGroup::_START_TIME) && !group.isSet(UserGroup::_EXPIRY_TIME)) return true;
  Statement separated(connection), other(connection);
  separated << "UPDATE T_USRGR SET IHR = 'N' WHERE IHR = 'Y' AND USRGRUID IN " << ids;
  if (group.isSet(UserGroup::_INHERITED) || group.isSet(UserGroup::_PARENT_ID))
    separated << " AND EXISTS (SELECT 1 FROM T_USR P WHERE P.USRUID = PARENTUSRGRUID"
                 " AND P.STTDT IS NULL AND P.EXPDT IS NULL)";
  if (!separated.run()) return false;
  other << "SELECT 1 FROM T_USRGR G JOIN T_USR U ON U.USRUID = G.USRGRUID"
           " JOIN T_USR P ON P.USRUID = G.PARENTUSRGRUID WHERE G.IHR = 'Y' AND G.USRGRUID IN "
        << ids << " AND (U.STTDT <> P.STTDT OR U.EXPDT <> P.EXPDT)";
  if (other.exists())
    throw DatabaseException(OtherPeriodThanParent, "Inherited properties have to be equal to parent's.");
  return true;
}

// Gives the group its parent's period when it inherits, and its own period to all that inherit from it.
bool passOnPeriod(Connection* connection, Id id, const std::string& operatorId) {
  Statement source(connection), heirs(connection);
  source << "SELECT U.STTDT, U.EXPDT FROM T_USRGR G JOIN T_USR U ON U.USRUID ="
            " CASE WHEN G.IHR = 'Y' THEN IFNULL(G.PARENTUSRGRUID, G.USRGRUID) ELSE G.USRGRUID END"
            " WHERE G.USRGRUID = "
         << id;
  const std::optional<Row> period = source.first();
  if (!period) return true;
  heirs << "WITH RECURSIVE HEIRS (ID) AS (SELECT " << id
        << " UNION SELECT USRGRUID FROM T_USRGR JOIN HEIRS ON PARENTUSRGRUID = ID WHERE IHR = 'Y' AND "
        << Sql{userGroupTree.live} << ") SELECT ID FROM HEIRS";
  const Ids groups = heirs.list<Id>();

  Columns columns;
  columns.set("STTDT", period->cell("STTDT")).set("EXPDT", period->cell("EXPDT"));
  Statement rows(connection), users(connection);
  rows << "UPDATE T_USR SET " << columns << " WHERE ISUSRGR = 'Y' AND USRUID IN " << groups;
  users << "SELECT USRID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND IHR = 'Y' AND USRGRUID IN "
        << groups << " AND (STTDT IS NOT " << period->cell("STTDT") << " OR EXPDT IS NOT "
        << period->cell("EXPDT") << ")";
  return rows.run() &&
         UserHelper::sharePeriod(connection,
                                 UserHelper::editableUids(connection, users.list<std::string>(), operatorId));
}

bool anyOf(const Ids& ids, const Statement& groups) {
  Statement found(groups.connection());
  found << "SELECT 1 FROM T_USRGR WHERE USRGRUID IN " << ids << " AND USRGRUID IN " << groups;
  return found.exists();
}

// No group may come to be above itself.
void checkMoves(Connection* connection, const Ids& ids, UserGroup& group) {
  const bool moves = group.isSet(UserGroup::_PARENT_ID), adopts = group.isSet(UserGroup::_USER_GROUPS);
  if ((moves || adopts) && ids.size() > 1) throw DatabaseException(SeveralInOnePlace);
  const Id parent = group.getValueInt(UserGroup::_PARENT_ID);
  Ids line = ids;
  if (moves) line.push_back(parent);
  if (moves && anyOf({parent}, below(connection, userGroupTree, ids))) throw DatabaseException(ParentBelow);
  if (adopts && anyOf(idsOf(group.getUserGroups()), above(connection, userGroupTree, line)))
    throw DatabaseException(ChildAbove);
  if (moves && !UserGroupHelper::stillExist(connection, parent)) throw DatabaseException(UnknownParent);
}

void checkNames(Connection* connection, const Ids& ids) {
  if (const auto name = duplicatedName(connection, userGroupTree, ids))
    throw DatabaseException(NameTaken, "User Group (" + *name + ") has name duplicated with the others.");
}

bool insertRows(Connection* connection, const UserGroup& group) {
  const Id id = group.getValueInt(UserGroup::_ID);
  const std::string userId = "_user_group_" + std::to_string(id);
  Columns row = columnsOf(
      group, {UserGroup::_NAME, UserGroup::_INHERITED, UserGroup::_START_TIME, UserGroup::_EXPIRY_TIME});
  row.set("USRUID", id).set("USRID", userId).set("LGNID", userId).set("ISUSRGR", std::string("Y"));
  row.set("USRGRUID", group.getValueInt(UserGroup::_PARENT_ID));
  const Columns node = columnsOf(group, {UserGroup::_ID, UserGroup::_NAME, UserGroup::_DESCRIPTION,
                                         UserGroup::_INHERITED, UserGroup::_PARENT_ID});
  return row.insert(connection, "T_USR") && node.insert(connection, "T_USRGR");
}

}  // namespace

bool UserGroupHelper::createUserGroup(Connection* connection, UserGroup& group,
                                      const std::string& operatorId) {
  const LastErrorHelper errors;
  if (!group.isSet(UserGroup::_PARENT_ID))
    throw DatabaseException(NoParent, "User Group must be belong to parent User Group.");
  Transaction transaction(connection);
  if (!stillExist(connection, group.getValueInt(UserGroup::_PARENT_ID)))
    throw DatabaseException(UnknownParent);
  if (group.getValueString(UserGroup::_NAME).empty()) throw DatabaseException(NotCreated);

  if (!group.isSet(UserGroup::_ID)) {
    Statement next(connection);
    group.setValue(UserGroup::_ID, (next << "SELECT MAX(USRUID) + 1 FROM T_USR").value<Id>());
  }
  if (!group.isSet(UserGroup::_INHERITED)) group.setValue(UserGroup::_INHERITED, true);
  if (!insertRows(connection, group)) throw DatabaseException(NotCreated);
  return transaction.finish(
      updateUserGroups(connection, {group.getValueInt(UserGroup::_ID)}, group, operatorId));
}

bool UserGroupHelper::updateUserGroups(Connection* connection, const Ids& ids, UserGroup group,
                                       const std::string& operatorId) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  checkMoves(connection, ids, group);

  if (!updateRows(connection, ids, group) || !writeLists(connection, ids, group, operatorId) ||
      !separatePeriod(connection, ids, group))
    return false;
  // What follows looks at all people of the groups, or of the site.
  const auto carries = [&](int field) { return group.isSet(field); };
  const bool moves =
      carries(UserGroup::_USERS) || carries(UserGroup::_PARENT_ID) || carries(UserGroup::_USER_GROUPS);
  if (moves || carries(UserGroup::_INHERITED) || carries(UserGroup::_START_TIME) ||
      carries(UserGroup::_EXPIRY_TIME))
    for (const Id id : ids)
      if (!passOnPeriod(connection, id, operatorId)) return false;
  if (moves) UserHelper::validateNumberOfAccessGroups(connection);
  if (group.isSet(UserGroup::_NAME) || group.isSet(UserGroup::_PARENT_ID)) checkNames(connection, ids);
  checkNames(connection, idsOf(group.getUserGroups()));
  return transaction.finish(recomputeDepths(connection, userGroupTree));
}

bool UserGroupHelper::deleteUserGroups(Connection* connection, const Ids& ids,
                                       const std::string& operatorId) {
  const LastErrorHelper errors;
  return !ids.empty() && deleteTrees(connection, ids, operatorId);
}

bool UserGroupHelper::deleteAllUserGroups(Connection* connection, const std::string& operatorId) {
  const LastErrorHelper errors;
  Statement top(connection);
  top << "SELECT USRGRUID FROM T_USRGR WHERE PARENTUSRGRUID = " << getDefaultUserGroupId(connection);
  return deleteTrees(connection, top.list<Id>(), operatorId);
}

}  // namespace quorvex::database
