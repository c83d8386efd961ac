#pragma once

#include "data/permission.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of permissions: what operators may do. A user has one or none, and with none he is no operator.
// Permission 1 is the administrators'. User "1" always has it, so that somebody can give permissions.
class PermissionHelper {
 public:
  using Ids = std::vector<std::int64_t>;

  static bool isPredefined(std::int64_t id) { return id >= 1 && id <= 3; }
  static bool stillExist(Connection* connection, std::int64_t id);
  // Whether the user has one of these permissions. An id of 0 is none.
  static bool havePermissionId(Connection* connection, const std::string& userId, const Ids& ids);

  // Permissions come with their operators, each with user id and name.
  static std::vector<data::PermissionPtr> getPermissions(Connection* connection);
  static data::PermissionPtr getPermission(Connection* connection, std::int64_t id);  // or null

  // The operators, when they are set, are those who have the permission from then on. Throws 201 when one of
  // them does not exist, and 206 when that would change user "1".
  // Writes the new id into the permission.
  [[nodiscard]] static bool createPermission(Connection* connection, data::Permission& permission);
  [[nodiscard]] static bool updatePermission(Connection* connection, std::int64_t id,
                                             data::Permission permission);

  // Takes the permissions from all who have them. False when one is the administrators'.
  [[nodiscard]] static bool deletePermission(Connection* connection, const Ids& ids);
};

}  // namespace quorvex::database
