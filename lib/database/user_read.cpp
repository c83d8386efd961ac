#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "data/access_group.h"
#include "data/credentials.h"
#include "database/access_reach.h"
#include "database/card_assignment.h"
#include "database/entity_row.h"
#include "database/group_tree.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"

namespace quorvex::database {
namespace {

using data::User;
using data::UserPtr;
using Uids = UserHelper::Uids;
using Users = EntitiesById<User>;

void readCredentials(Connection* connection, const Uids& uids, const Users& users, bool templates) {
  const Sql columns{templates ? "*" : "USRUID"};
  Statement modes(connection), fingers(connection), faces(connection);
  modes << "SELECT * FROM T_USROPRMD WHERE USRUID IN " << uids;
  users.attach(modes, [](User& user, const Row& row) {
    user.getOperationModes().push_back(entityOf<data::OperationMode>(row));
  });
  fingers << "SELECT " << columns << " FROM T_FNGPTMPL WHERE USRUID IN " << uids
          << " ORDER BY USRUID, FNGPIDX";
  users.attach(fingers, [](User& user, const Row& row) {
    user.getFingerprints().push_back(entityOf<data::Fingerprint>(row));
  });
  faces << "SELECT " << columns << " FROM T_FCTMPL WHERE USRUID IN " << uids
        << " ORDER BY USRUID, FCIDX, TMPLIDX";
  users.attach(faces, [](User& user, const Row& row) {
    user.getFaceTemplate().push_back(entityOf<data::FaceTemplate>(row));
  });
}

void readCards(Connection* connection, const Uids& uids, const Users& users) {
  Statement cards(connection);
  cards << selectCards << "WHERE C.CRDUID IN (SELECT CRDUID FROM T_USRCRD WHERE USRUID IN " << uids
        << ") ORDER BY UC.IDX";
  users.attach(cards, [](User& user, const Row& row) { user.getCards().push_back(cardOf(row)); });
}

void readGroups(Connection* connection, const Uids& uids, const Users& users) {
  Statement access(connection), permissions(connection);
  access << "SELECT R.USRUID, R.USRGRUID, A.ACSGRUID, A.NM FROM " << accessGroupsOf(connection, uids)
         << " R JOIN T_ACSGR A ON A.ACSGRUID = R.ACSGRUID";
  users.attach(access, [](User& user, const Row& row) {
    auto& list = row.isNull("USRGRUID") ? user.getAccessGroup() : user.getAccessGroupsInUserGroup();
    list.push_back(entityOf<data::AccessGroup>(row));
  });
  permissions << "SELECT U.USRUID, P.* FROM T_USR U JOIN T_PERM P ON P.PERMUID = U.PERMUID WHERE U.USRUID IN "
              << uids;
  users.attach(permissions, [](User& user, const Row& row) {
    user.setValue(User::_PERMISSION_ID, 1);
    read(row, user.getPermission());
  });
}

void readPhotos(Connection* connection, const Uids& uids, const Users& users) {
  Statement photos(connection);
  photos << "SELECT USRUID, IMG FROM T_USRPHOTO WHERE IMG IS NOT NULL AND USRUID IN " << uids;
  users.attach(photos, [](User& user, const Row& row) {
    user.setValue(User::_PHOTO, data::Value(crypto::base64_encode(row.get<std::string>("IMG"))));
  });
}

std::vector<UserPtr> readMembers(Connection* connection, const Uids& uids) {
  std::vector<UserPtr> users;
  Statement members(connection);
  members << "SELECT USRUID, USRID, NM FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRUID IN " << uids;
  members.each([&](const Row& row) { users.push_back(UserHelper::memberOf(row)); });
  return users;
}

// The users of a list. Everybody is below the root. A search is fastest from one end of the table to the
// other, while the engine would rather jump through it in the order of an index.
Statement findUsers(Connection* connection, const char* column, const UserHelper::Ids& terms,
                    std::int64_t group) {
  const bool everybody = !group || group == UserGroupHelper::getDefaultUserGroupId(connection);
  Statement found(connection);
  found << "SELECT " << Sql{column} << " FROM T_USR" << Sql{everybody && !terms.empty() ? " NOT INDEXED" : ""}
        << " WHERE DEL = 'N' AND ISUSRGR = 'N' AND "
        << matches(connection, terms, {"NM", "USRID", "EML", "TIT"}, Any);
  if (!everybody) found << " AND USRGRUID IN " << below(connection, userGroupTree, {group});
  return found;
}

}  // namespace

std::vector<UserPtr> UserHelper::read(Connection* connection, const Uids& uids, unsigned parts) {
  Statement rows(connection);
  rows << "SELECT U.*, G.NM AS USRGRNM FROM T_USR U LEFT JOIN T_USRGR G ON G.USRGRUID = U.USRGRUID"
          " WHERE U.ISUSRGR = 'N' AND U.DEL = 'N' AND U.USRUID IN "
       << uids;
  const Users users("USRUID", rows, [](const Row& row) {
    User user = entityOf<User>(row, SetZero);
    user.getUserGroup().setValue(data::UserGroup::_NAME, data::Value(row.get<std::string>("USRGRNM")));
    return user;
  });
  if (parts & WithCredentials) readCredentials(connection, uids, users, parts & WithTemplates);
  if (parts & WithCards) readCards(connection, uids, users);
  if (parts & WithGroups) readGroups(connection, uids, users);
  if (parts & WithPhoto) readPhotos(connection, uids, users);
  return users.inOrder(uids);
}

UserPtr UserHelper::getUser(Connection* connection, const std::string& id) {
  const LastErrorHelper errors;
  const std::vector<UserPtr> users = read(connection, uidsOf(connection, {id}));
  return users.empty() ? nullptr : users.front();
}

Pieces<UserPtr> UserHelper::listUsers(Connection* connection, const Ids& terms, unsigned offset,
                                      unsigned limit, std::int64_t group, int& total, const Orders& orders,
                                      unsigned parts) {
  const LastErrorHelper errors;
  const Statement order = orderBy(connection, orders, User::fields());
  const Statement found = findUsers(connection, "USRUID", terms, group);
  return inPieces(page(found, order, offset, limit, total),
                  [=](const Uids& uids) { return read(connection, uids, parts); });
}

UserHelper::Ids UserHelper::getUserIds(Connection* connection, const Ids& terms, std::int64_t group) {
  return (findUsers(connection, "USRID", terms, group) << " ORDER BY USRUID").list<std::string>();
}

UserHelper::Ids UserHelper::getUserIds(Connection* connection, const ptree& task) {
  Ids ids, terms;
  if (const auto named = task.get_child_optional("UserCollection")) {
    for (const auto& [key, user] : *named) ids.push_back(user.get("user_id", ""));
    return ids;
  }
  const auto query = task.get_child_optional("Query");
  if (!query) return ids;
  if (const auto texts = query->get_child_optional("query"))
    for (const auto& [key, text] : *texts) terms.push_back(text.data());
  return getUserIds(connection, terms, query->get<std::int64_t>("group_id", 0));
}

Pieces<UserPtr> UserHelper::searchUsers(Connection* connection, const data::Query& query) {
  if (!query.getConditions().empty()) throw DatabaseException(65640);
  int total = 0;
  return listUsers(connection, {}, std::max(query.getOffset(), 0), std::max(query.getLimit(), 0), 0, total,
                   query.getOrders());
}

UserPtr UserHelper::memberOf(const Row& row) {
  const auto user = std::make_shared<User>(entityOf<User>(row));
  user->setMember(row.get<std::int64_t>("USRUID"), row.get<std::int64_t>("OWNERID"));
  return user;
}

std::vector<UserPtr> UserHelper::getUsersByAccessGroup(Connection* connection, std::int64_t accessGroup) {
  Statement members(connection);
  members << "SELECT USRUID FROM T_ACSGRUSS WHERE ACSGRUID = " << accessGroup;
  return readMembers(connection, members.list<std::int64_t>());
}

std::vector<UserPtr> UserHelper::getAllUsersByAccessGroup(Connection* connection, std::int64_t accessGroup) {
  return readMembers(connection, usersReachedBy(connection, accessGroup));
}

}  // namespace quorvex::database
