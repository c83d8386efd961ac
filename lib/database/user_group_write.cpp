#include <algorithm>
#include <map>
#include <set>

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
#include "database/validity_period.h"

namespace quorvex::database {
namespace {

using data::UserGroup;
using Id = std::int64_t;
using Ids = UserGroupHelper::Ids;

enum Refusal : int {
  ExpiryBeforeStart = 700,
  SeveralInOnePlace = 65643,
  NameTaken = 65646,
  UnknownParent = 65647,
  NoParent = 65648,
  OtherPeriodThanParent = 65667,
  NotCreated = 65676,
  ParentBelow = 65677,
  ChildAbove = 65678
};

// Users and groups are numbered on from the highest id, in 31 bits.
constexpr Id highestNamedId = 1000000000;

// A group is a row in T_USRGR and one among the users. These are the columns of one of them that are set.
Columns columnsOf(const UserGroup& group, const std::vector<int>& fields) {
  Columns columns;
  for (const int field : fields)
    if (group.isSet(field)) columns.set(UserGroup::fields().at(field)->column, cellOf(group, field));
  return columns;
}

bool updateNodes(Connection* connection, const Ids& ids, const UserGroup& group) {
  const Columns columns = columnsOf(group, {UserGroup::_NAME, UserGroup::_DESCRIPTION});
  Statement nodes(connection);
  nodes << "UPDATE T_USRGR SET " << columns << " WHERE USRGRUID IN " << ids;
  return columns.empty() || nodes.run();
}

PeriodChange comingTo(Id group) {
  PeriodChange change;
  change.group = group;
  return change;
}

// As it is shown when it is asked for recursively: with the people of all groups below it among its own.
bool isWholeTree(UserGroup& group) {
  const std::vector<data::UserGroupPtr>& children = group.getUserGroups();
  return std::any_of(children.begin(), children.end(),
                     [](const data::UserGroupPtr& child) { return child->isSet(UserGroup::_DEPTH); });
}

UserHelper::Ids outsideOfChildren(Connection* connection, const Ids& groups, const UserHelper::Ids& users) {
  Statement outside(connection);
  outside << "SELECT USRID FROM T_USR WHERE USRID IN " << users << " AND (USRGRUID IN " << groups
          << " OR USRGRUID NOT IN " << below(connection, userGroupTree, groups) << ")";
  return outside.list<std::string>();
}

// Users whom the operator doesn't reach stay in their groups.
bool replaceUsers(Connection* connection, const Ids& ids, UserGroup& group, const std::string& operatorId) {
  const auto move = [&](const UserHelper::Ids& users, Id to) {
    Statement coming(connection);
    coming << "SELECT USRUID FROM T_USR WHERE USRGRUID IS NOT " << to << " AND USRUID IN "
           << UserHelper::editableUids(connection, users, operatorId);
    const Ids moved = coming.list<Id>();
    changePeriods(connection, moved, comingTo(to));
    return UserHelper::updateModified(connection, moved);
  };
  UserHelper::Ids users;
  for (const data::UserPtr& user : group.getUsers())
    users.push_back(user->getValueString(data::User::_USER_ID));
  // Else all others would leave for somebody who doesn't come.
  if (UserHelper::uidsOf(connection, users).size() < std::set<std::string>(users.begin(), users.end()).size())
    return LastError::refuse("There is no such user.");
  if (isWholeTree(group)) users = outsideOfChildren(connection, ids, users);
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
  changePeriods(connection, {group}, comingTo(parent));
  Statement node(connection), users(connection);
  node << "UPDATE T_USRGR SET PARENTUSRGRUID = " << parent << " WHERE USRGRUID = " << group
       << " AND PARENTUSRGRUID IS NOT " << parent;
  if (!node.run()) return false;
  if (node.changed() == 0) return true;

  Ids accessGroups = UserGroupHelper::getRelatedAccessGroup(connection, {group});
  users << "SELECT USRUID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRGRUID IN "
        << below(connection, userGroupTree, {group});
  if (accessGroups != before && !UserHelper::updateModified(connection, users.list<Id>())) return false;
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
    if (!UserGroupHelper::stillExist(connection, child))
      return LastError::refuse("There is no such child group.");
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

// Where the request itself names the group above, or says that its period counts, it cannot have another one.
void changeOwnPeriods(Connection* connection, const Ids& ids, const UserGroup& group) {
  const PeriodChange change = periodIn(group, UserGroup::_START_TIME, UserGroup::_EXPIRY_TIME,
                                       UserGroup::_INHERITED, UserGroup::_PARENT_ID);
  const Ids own = changePeriods(connection, ids, change);
  Statement other(connection);
  other << "SELECT 1 FROM T_USR U JOIN T_USR P ON P.USRUID = U.USRGRUID"
           " WHERE IFNULL(P.STTDT, P.EXPDT) IS NOT NULL AND U.USRUID IN "
        << own;
  if ((change.inherited || change.group) && other.exists())
    throw DatabaseException(OtherPeriodThanParent, "Inherited properties have to be equal to parent's.");
  endInheritance(connection, own);
  if (change.start || change.expiry) requireOrder(connection, ids, ExpiryBeforeStart);
}

using Periods = std::map<Id, std::pair<std::string, std::string>>;

Periods periodsOf(Connection* connection, const Ids& groups) {
  Periods periods;
  Statement rows(connection);
  rows << "SELECT USRUID, STTDT, EXPDT FROM T_USR WHERE DEL = 'N' AND USRUID IN " << groups;
  for (const Row& row : rows.rows())
    periods[row.get<Id>(0)] = {row.get<std::string>(1), row.get<std::string>(2)};
  return periods;
}

// Gives the period of these groups to all who inherit it. Returns what the groups among them had before.
Periods passOn(Connection* connection, const Ids& groups, void (*give)(Connection*, const Ids&),
               const std::string& operatorId) {
  if (groups.empty()) return {};
  Statement children(connection), people(connection);
  children << "SELECT USRUID FROM T_USR WHERE ISUSRGR = 'Y' AND DEL = 'N' AND IHR = 'Y' AND USRGRUID IN "
           << groups;
  people << "SELECT USRID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND IHR = 'Y' AND USRGRUID IN "
         << groups;
  const Ids heirs = children.list<Id>(),
            users = UserHelper::editableUids(connection, people.list<std::string>(), operatorId);
  const Periods before = periodsOf(connection, heirs);
  give(connection, heirs);
  give(connection, users);
  requireStored(UserHelper::updateModified(connection, users));
  return before;
}

// Level by level, and only below groups that had another period before. Dates that heirs have of their own,
// since there was none, give way only to narrower ones.
bool passOnChanges(Connection* connection, Periods before, const std::string& operatorId) {
  while (!before.empty()) {
    Ids groups, changed, begun;
    for (const auto& [id, period] : before) groups.push_back(id);
    for (const auto& [id, period] : periodsOf(connection, groups))
      if (const auto& former = before.at(id); former != period)
        (former == Periods::mapped_type() ? begun : changed).push_back(id);
    before = passOn(connection, changed, takePeriods, operatorId);
    before.merge(passOn(connection, begun, narrowPeriods, operatorId));
  }
  Statement nodes(connection);
  nodes << "UPDATE T_USRGR SET IHR = (SELECT U.IHR FROM T_USR U WHERE U.USRUID = T_USRGR.USRGRUID)";
  return nodes.run();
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
  if (moves && anyOf({parent}, below(connection, userGroupTree, ids)))
    throw DatabaseException(ParentBelow, "The parent is below the group.");
  if (adopts && anyOf(idsOf(group.getUserGroups()), above(connection, userGroupTree, line)))
    throw DatabaseException(ChildAbove, "A child group is above the group.");
  if (moves && !UserGroupHelper::stillExist(connection, parent)) throw DatabaseException(UnknownParent);
}

void checkNames(Connection* connection, const Ids& ids) {
  if (const auto name = duplicatedName(connection, userGroupTree, ids))
    throw DatabaseException(NameTaken, "User Group (" + *name + ") has name duplicated with the others.");
}

bool insertRows(Connection* connection, const UserGroup& group) {
  const Id id = group.getValueInt(UserGroup::_ID);
  const std::string userId = "_user_group_" + std::to_string(id);
  Columns row = columnsOf(group, {UserGroup::_NAME});
  row.set("USRUID", id).set("USRID", userId).set("LGNID", userId).set("ISUSRGR", std::string("Y"));
  row.set("USRGRUID", group.getValueInt(UserGroup::_PARENT_ID));
  const Columns node =
      columnsOf(group, {UserGroup::_ID, UserGroup::_NAME, UserGroup::_DESCRIPTION, UserGroup::_PARENT_ID});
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
  const Id named = group.getValueInt(UserGroup::_ID, 1);
  if (group.getValueString(UserGroup::_NAME).empty() || named < 1 || named > highestNamedId)
    throw DatabaseException(NotCreated, "Its name is missing, or its id is out of range.");

  if (!group.isSet(UserGroup::_ID)) {
    Statement next(connection);
    next << "SELECT MAX(USRUID) + 1 FROM T_USR WHERE USRUID < " << 2 * highestNamedId;
    group.setValue(UserGroup::_ID, next.value<Id>());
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

  Ids groups = idsOf(group.getUserGroups());
  groups.insert(groups.end(), ids.begin(), ids.end());
  const Periods before = periodsOf(connection, groups);
  // Whether a group inherits is known from its node, and meanwhile from its row among the users, too.
  Statement rows(connection);
  rows << "UPDATE T_USR SET IHR = (SELECT G.IHR FROM T_USRGR G WHERE G.USRGRUID = T_USR.USRUID)"
          " WHERE USRUID IN (SELECT USRGRUID FROM T_USRGR)";
  if (!rows.run()) return false;
  changeOwnPeriods(connection, ids, group);
  if (!updateNodes(connection, ids, group) || !writeLists(connection, ids, group, operatorId) ||
      !passOnChanges(connection, before, operatorId))
    return false;

  const auto carries = [&](int field) { return group.isSet(field); };
  if (carries(UserGroup::_USERS) || carries(UserGroup::_PARENT_ID) || carries(UserGroup::_USER_GROUPS))
    UserHelper::validateNumberOfAccessGroups(connection);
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
