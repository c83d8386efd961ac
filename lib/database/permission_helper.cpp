#include "database/permission_helper.h"

#include <algorithm>
#include <set>

#include "common/web_response_code.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/transaction.h"
#include "database/user_helper.h"

namespace quorvex::database {
namespace {

using data::Permission;
using data::PermissionPtr;
using data::User;

constexpr int predefinedItems = 106;
constexpr int unknownUser = 201, firstAdministrator = 206;
constexpr std::int64_t administrators = 1;

std::vector<PermissionPtr> read(Connection* connection, const std::vector<std::int64_t>& ids) {
  Statement rows(connection), operators(connection);
  rows << "SELECT * FROM T_PERM WHERE PERMUID IN " << ids;
  const EntitiesById<Permission> permissions("PERMUID", rows);
  operators << "SELECT PERMUID, PERMUID AS OWNERID, USRID, NM FROM T_USR"
               " WHERE DEL = 'N' AND ISUSRGR = 'N' AND PERMUID IN "
            << ids;
  permissions.attach(operators, [](Permission& permission, const Row& row) {
    permission.getOperators().push_back(UserHelper::memberOf(row));
  });
  return permissions.inOrder(ids);
}

bool withdraw(Connection* connection, const PermissionHelper::Ids& ids) {
  return (Statement(connection) << "UPDATE T_USR SET PERMUID = NULL WHERE PERMUID IN " << ids).run();
}

bool give(Connection* connection, Permission& permission) {
  std::set<std::string> users;
  for (const data::UserPtr& user : permission.getOperators())
    users.insert(user->getValueString(User::_USER_ID));
  const std::int64_t id = permission.getValueInt(Permission::_ID);
  if (id == administrators)
    users.insert("1");
  else if (users.count("1") != 0)
    throw DatabaseException(firstAdministrator);
  const UserHelper::Uids uids = UserHelper::uidsOf(connection, {users.begin(), users.end()});
  if (uids.size() < users.size()) throw DatabaseException(unknownUser);
  return (Statement(connection) << "UPDATE T_USR SET PERMUID = " << id << " WHERE USRUID IN " << uids).run();
}

}  // namespace

bool PermissionHelper::stillExist(Connection* connection, std::int64_t id) {
  return (Statement(connection) << "SELECT 1 FROM T_PERM WHERE PERMUID = " << id).exists();
}

bool PermissionHelper::havePermissionId(Connection* connection, const std::string& userId, const Ids& ids) {
  Statement user(connection);
  user << "SELECT 1 FROM T_USR WHERE USRID = " << userId << " AND PERMUID <> 0 AND PERMUID IN " << ids;
  return user.exists();
}

std::vector<PermissionPtr> PermissionHelper::getPermissions(Connection* connection) {
  const LastErrorHelper errors;
  Statement ids(connection);
  return read(connection, (ids << "SELECT PERMUID FROM T_PERM ORDER BY PERMUID").list<std::int64_t>());
}

PermissionPtr PermissionHelper::getPermission(Connection* connection, std::int64_t id) {
  const LastErrorHelper errors;
  const auto permissions = read(connection, {id});
  return permissions.empty() ? nullptr : permissions.front();
}

bool PermissionHelper::createPermission(Connection* connection, Permission& permission) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  permission.reset(Permission::_ID);
  if (!Columns(permission).set("PERMUID", Cell()).insert(connection, "T_PERM")) return false;
  permission.setValue(Permission::_ID, lastInsertId(connection));
  return transaction.finish(give(connection, permission));
}

bool PermissionHelper::updatePermission(Connection* connection, std::int64_t id, Permission permission) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  permission.setValue(Permission::_ID, id);  // so that there is always a column to set
  Statement update(connection);
  update << "UPDATE T_PERM SET " << Columns(permission) << " WHERE PERMUID = " << id;
  return transaction.finish(update.run() && (!permission.isSet(Permission::_OPERATORS) ||
                                             (withdraw(connection, {id}) && give(connection, permission))));
}

bool PermissionHelper::deletePermission(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (std::find(ids.begin(), ids.end(), administrators) != ids.end())
    return LastError::refuse(webservice::WebResponseCode::message(predefinedItems));
  Transaction transaction(connection);
  Statement permissions(connection);
  permissions << "DELETE FROM T_PERM WHERE PERMUID IN " << ids;
  return transaction.finish(withdraw(connection, ids) && permissions.run());
}

}  // namespace quorvex::database
