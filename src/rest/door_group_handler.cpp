#include "rest/door_group_handler.h"

#include "data/door.h"
#include "database/door_group_helper.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::DoorGroup;
using Store = quorvex::database::DoorGroupHelper;

namespace {

void create(WebRequest& request) {
  auto group = load<DoorGroup>(request, "DoorGroup", 702);
  require(Store::createDoorGroup(connection(), group), 800);
  answer(request, "DoorGroup", group, inShort);
  audit(request, AuditHelper::Created, std::to_string(group.getValueInt(DoorGroup::_ID)));
}

void list(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto groups = Store::getDoorGroups(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "DoorGroup", total, groups);
}

void show(WebRequest& request) {
  const auto group = Store::getDoorGroup(connection(), toNumber(getIdFromUri(request)));
  require(group != nullptr, 607);
  answer(request, "DoorGroup", *group);
}

Numbers existing(const WebRequest& request, const Ids& ids) {
  const Numbers groups = isAll(ids) ? chosen(request, Store::getDoorGroupIds) : toNumbers(ids);
  requireAll(groups, Store::stillExist, 607);
  return groups;
}

// Terminals do not know where a group stands.
void update(WebRequest& request, const Ids& ids, const std::string& named) {
  const auto group = load<DoorGroup>(request, "DoorGroup", 702);
  require(Store::updateDoorGroups(connection(), existing(request, ids), group), 800);
  audit(request, AuditHelper::Updated, named);
}

void updateMany(WebRequest& request) {
  require(hasParameter(request, "id"), 30);
  update(request, getId(request), getParameter(request, "id"));
}

// The doors go with their groups, and out of the access levels.
void finishRemoval(WebRequest& request, const std::string& named) {
  audit(request, AuditHelper::Deleted, "DoorGroup", named);
  post(TASK_SYNC_ACCESS_LEVEL);
  attach(request, TASK_SYNC_DOOR);
}

void remove(WebRequest& request, const Ids& ids, const std::string& named) {
  require(Store::deleteDoorGroups(connection(), existing(request, ids)), 800);
  finishRemoval(request, named);
}

void removeMany(WebRequest& request) {
  if (hasParameter(request, "id") && !(isAll(getId(request)) && meansEverything(request)))
    return remove(request, getId(request), getParameter(request, "id"));
  require(Store::deleteAllDoorGroups(connection()), 800);
  finishRemoval(request, "all");
}

}  // namespace

void DoorGroupHandler::assignMapper() {
  assign("/api/door_groups", {create, list, updateMany, removeMany});
  assign("/api/door_groups/\\d+", {103, show, onItem(update), onItem(remove)});
}
