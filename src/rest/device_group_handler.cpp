#include "rest/device_group_handler.h"

#include <set>

#include "data/device.h"
#include "data/device_group.h"
#include "database/device_group_helper.h"
#include "database/device_helper.h"
#include "database/transaction.h"
#include "rest/device_handler.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::DeviceGroup;
using quorvex::database::DeviceHelper;
using Store = quorvex::database::DeviceGroupHelper;

namespace {

std::string createGroup(WebRequest& request) {
  auto group = load<DeviceGroup>(request, "DeviceGroup");
  require(Store::create(connection(), group), 800);
  answer(request, "DeviceGroup", group, inShort);
  return std::to_string(group.getValueInt(DeviceGroup::_ID));
}

void create(WebRequest& request) {
  audit(request, AuditHelper::Created, createGroup(request));
}

void createAtItem(WebRequest& request) {
  audit(request, AuditHelper::Created, "DeviceGroup", createGroup(request));
}

void list(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto groups =
      Store::getDeviceGroups(connection(), query.terms, query.offset, query.limit, query.group, total);
  answerList(request, "DeviceGroup", total, groups);
}

void show(WebRequest& request) {
  const bool recursive = getParameter(request, "recursive") == "true";
  const auto group = Store::getDeviceGroup(connection(), toNumber(getIdFromUri(request)), recursive);
  require(group != nullptr, 201);
  answer(request, "DeviceGroup", *group, [recursive](const DeviceGroup& group, ptree& tree) {
    recursive ? group.saveRecursive(tree) : group.save(tree);
  });
}

// A change of groups may delete devices, which then take leave as if they had been named.
template <class Change>
void change(WebRequest& request, Change change) {
  quorvex::database::Transaction transaction(connection());  // so that nobody else deletes any meanwhile
  const auto before = DeviceHelper::getDeviceIds(connection(), {}, 0);
  std::set<std::uint32_t> gone(before.begin(), before.end());
  require(change(), 800);
  for (const std::uint32_t id : DeviceHelper::getDeviceIds(connection(), {}, 0)) gone.erase(id);
  transaction.finish();
  if (!gone.empty()) DeviceHandler::unregister(request, {gone.begin(), gone.end()});
}

Numbers existing(const WebRequest& request, const Ids& ids, int notFound) {
  const Numbers groups = isAll(ids) ? chosen(request, Store::getDeviceGroupIds) : toNumbers(ids);
  requireAll(groups, Store::stillExist, notFound);
  return groups;
}

void update(WebRequest& request, const Ids& ids, const std::string& named) {
  const auto group = load<DeviceGroup>(request, "DeviceGroup", 702);
  change(request, [&] { return Store::update(connection(), existing(request, ids, 201), group); });
  audit(request, AuditHelper::Updated, named);
}

void updateMany(WebRequest& request) {
  require(!getId(request).empty(), 400);
  update(request, getId(request), getParameter(request, "id"));
}

void remove(WebRequest& request, const Ids& ids, const std::string& named) {
  const Numbers groups = existing(request, ids, 500);
  change(request, [&] { return Store::remove(connection(), groups); });
  audit(request, AuditHelper::Deleted, "DeviceGroup", named);
}

void removeMany(WebRequest& request) {
  if (!meansEverything(request)) return remove(request, getId(request), getParameter(request, "id"));
  change(request, [] { return Store::deleteAllDeviceGroups(connection()); });
  audit(request, AuditHelper::Deleted, "DeviceGroup", "all");
}

void doNothing(WebRequest&) {}

}  // namespace

void DeviceGroupHandler::assignMapper() {
  assign("/api/device_groups", {create, list, updateMany, removeMany});
  assign("/api/device_groups/\\d+", {createAtItem, show, onItem(update), onItem(remove)});
  assign("/api/device_groups/search", {doNothing, doNothing, doNothing, doNothing});  // the list has a search
}
