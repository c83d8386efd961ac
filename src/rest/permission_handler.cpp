#include "rest/permission_handler.h"

#include <algorithm>

#include "data/permission.h"
#include "database/permission_helper.h"
#include "database/transaction.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::Permission;
using Store = quorvex::database::PermissionHelper;

namespace {

constexpr int predefinedItems = 106;

void create(WebRequest& request) {
  auto permission = load<Permission>(request, "Permission");
  require(Store::createPermission(connection(), permission), 800);
  answer(request, "Permission", permission, inShort);
}

void list(WebRequest& request) {
  const auto permissions = Store::getPermissions(connection());
  answerList(request, "Permission", permissions.size(), permissions);
}

void show(WebRequest& request) {
  const auto permission = Store::getPermission(connection(), toNumber(getIdFromUri(request)));
  require(permission != nullptr, 30);
  answer(request, "Permission", *permission);
}

// The browser knows the predefined ones by their names.
void update(WebRequest& request) {
  const auto permission = load<Permission>(request, "Permission", 702);
  const std::int64_t id = toNumber(getIdFromUri(request));
  const bool renamed = permission.isSet(Permission::_NAME) || permission.isSet(Permission::_DESCRIPTION);
  require(!renamed || !Store::isPredefined(id), predefinedItems);
  quorvex::database::Transaction transaction(connection());  // so that nobody deletes it after the test
  require(Store::stillExist(connection(), id), 30);
  require(transaction.finish(Store::updatePermission(connection(), id, permission)), 800);
}

void remove(const Numbers& ids) {
  requireAll(ids, Store::stillExist, 30);
  require(std::find(ids.begin(), ids.end(), 1) == ids.end(), predefinedItems);
  require(Store::deletePermission(connection(), ids), 800);
}

void removeOne(WebRequest& request) {
  const std::int64_t id = toNumber(getIdFromUri(request));
  require(!Store::isPredefined(id), predefinedItems);
  remove({id});
}

// Here operators and monitors may go too, but not the administrators.
void removeMany(WebRequest& request) {
  const Numbers ids = namedRows(request);
  require(!ids.empty(), 103);
  remove(ids);
}

}  // namespace

void PermissionHandler::assignMapper() {
  assign("/api/permissions", {create, list, 103, removeMany});
  assign("/api/permissions/\\d+", {30, show, update, removeOne});
}
