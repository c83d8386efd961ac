#include "rest/user_group_handler.h"

#include "common/configuration.h"
#include "data/device.h"
#include "data/user_group.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "database/user_group_helper.h"
#include "rest/device_handler.h"
#include "rest/resource.h"
#include "rest/user_handler.h"

using namespace rest;
using namespace quorvex::database;
using quorvex::data::UserGroup;
using Store = UserGroupHelper;

namespace {

Numbers existing(const Ids& ids) {
  const Numbers groups = toNumbers(ids);
  requireAll(groups, Store::stillExist, 600);
  return groups;
}

struct Versions {
  std::uint32_t users = SyncHelper::getLastVersion(connection(), SyncKind::Users);
  std::uint32_t accessGroups = SyncHelper::getLastVersion(connection(), SyncKind::AccessGroups);
};

// Most changes concern no terminal.
void synchronise(WebRequest& request, const Versions& before) {
  const Versions now;
  const bool users = now.users != before.users && quorvex::Configuration::instance().sendsUsers();
  if (now.accessGroups != before.accessGroups)
    attach(request, users ? TASK_SYNC_USER_ACCESS_GROUP : TASK_SYNC_ACCESS_GROUP);
  else if (users)
    attach(request, TASK_SYNC_USER);
}

void create(WebRequest& request) {
  auto group = load<UserGroup>(request, "UserGroup", 702);
  const Versions before;
  require(Store::createUserGroup(connection(), group, operatorOf(request)), 800);
  answer(request, "UserGroup", group, inShort);
  audit(request, AuditHelper::Created, std::to_string(group.getValueInt(UserGroup::_ID)));
  synchronise(request, before);
}

void list(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto groups = Store::getUserGroups(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "UserGroup", total, groups,
             [](const UserGroup& group, ptree& row) { group.save(row, false, true); });
}

void show(WebRequest& request) {
  const bool recursive = getParameter(request, "recursive") == "true";
  const auto group = Store::getUserGroup(connection(), toNumber(getIdFromUri(request)), recursive);
  require(group != nullptr, 600);
  answer(request, "UserGroup", *group,
         [recursive](const UserGroup& group, ptree& tree) { group.save(tree, recursive, false); });
}

void update(WebRequest& request, const Ids& ids, const std::string& named) {
  const auto group = load<UserGroup>(request, "UserGroup", 702);
  Transaction transaction(connection());  // or another request could delete a group after the test
  const Numbers groups = isAll(ids) ? Store::getAllUserGroupIds(connection()) : existing(ids);
  const Versions before;
  require(transaction.finish(Store::updateUserGroups(connection(), groups, group, operatorOf(request))), 800);
  // Child groups that were left out are gone with their people.
  DeviceHandler::sendDueSettings(quorvex::data::Device::AuthenticationBlock);
  audit(request, AuditHelper::Updated, named);
  synchronise(request, before);
}

void updateMany(WebRequest& request) {
  require(hasParameter(request, "id"), 30);
  update(request, getId(request), getParameter(request, "id"));
}

void remove(WebRequest& request, const Ids& ids, const std::string& named) {
  const Numbers groups = existing(ids);
  require(!groups.empty(), 800);
  UserHandler::deletePeople(request, "UserGroup", named, [&] {
    return Store::deleteUserGroups(connection(), groups, operatorOf(request));
  });
}

// All groups go with everybody in them: for an administrator even himself.
void removeMany(WebRequest& request) {
  const bool choice = hasParameter(request, "id");
  const std::string named = choice ? getParameter(request, "id") : "all";
  if (choice && !isAll(getId(request))) return remove(request, getId(request), named);
  UserHandler::deletePeople(request, "UserGroup", named, [&] {
    return Store::deleteAllUserGroups(connection(), isAdministrator(request) ? "" : operatorOf(request));
  });
}

}  // namespace

void UserGroupHandler::assignMapper() {
  assign("/api/user_groups", {create, list, updateMany, removeMany});
  assign("/api/user_groups/\\d+", {103, show, onItem(update), onItem(remove)});
}
