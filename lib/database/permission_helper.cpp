#include "database/permission_helper.h"

#include <algorithm>

#include "common/web_response_code.h"
#include "data/user.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/transaction.h"

namespace quorvex::database {
namespace {

using data::Permission;
using data::PermissionPtr;
using data::User;

constexpr int predefinedItems = 106;

std::vector<PermissionPtr> read(Connection* connection, const std::vector<std::int64_t>& ids) {
  Statement rows(connection), operators(connection);
  rows << "SELECT * FROM T_PERM WHERE PERMUID IN " << ids;
  const EntitiesById<Permission> permissions("PERMUID", rows);
  operators << "SELECT PERMUID, USRID, NM FROM T_USR WHERE DEL = 'N' AND ISUSRGR = 'N' AND PERMUID IN "
            << ids;
  permissions.attach(operators, [](Permission& permission, const Row& row) {
    permission.getOperators().push_back(std::make_shared<User>(entityOf<User>(row)));
  });
  return permissions.inOrder(ids);
}

bool withdraw(Connection* connection, const PermissionHelper::Ids& ids) {
  return (Statement(connection) << "UPDATE T_USR SET PERMUID = NULL WHERE PERMUID IN " << ids).run();
}

bool give(Connection* connection, Permission& permission) {
  std::vector<std::string> users;
  for (const data::UserPtr& user : permission.getOperators())
    users.push_back(user->getValueString(User::_USER_ID));
  Statement update(connection);
  update << "UPDATE T_USR SET PERMUID = " << permission.getValueInt(Permission::_ID)
         << " WHERE ISUSRGR = 'N' AND USRID IN " << users;
  return update.run();
}

}  // namespace

bool PermissionHelper::stillexist(Connection* connection, const std::string& id) {
  return (Statement(connection) << "SELECT 1 FROM T_PERM WHERE PERMUID = " << id).exists();
}

bool PermissionHelper::havePermissionId(Connection* connection, const std::string& userId, const Ids& ids) {
  Statement user(connection);
  user << "SELECT 1 FROM T_USR WHERE USRID = " << userId << " AND PERMUID <> 0 AND PERMUID IN " << ids;
  return user.exists();
}

std::vector<PermissionPtr> PermissionHelper::getPermission(Connection* connection) {
  const LastErrorHelper errors;
  Statement ids(connection);
  return read(connection, (ids << "SELECT PERMUID FROM T_PERM ORDER BY PERMUID").list<std::int64_t>());
}

PermissionPtr PermissionHelper::getPermission(Connection* connection, int id) {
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

bool PermissionHelper::updatePermission(Connection* connection, int id, Permission permission) {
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
  if (std::any_of(ids.begin(), ids.end(), isPredefined))
    return LastError::refuse(webservice::WebResponseCode::message(predefinedItems));
  Transaction transaction(connection);
  Statement permissions(connection);
  permissions << "DELETE FROM T_PERM WHERE PERMUID IN " << ids;
  return transaction.finish(withdraw(connection, ids) && permissions.run());
}

}  // namespace quorvex::database
