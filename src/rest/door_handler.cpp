#include "rest/door_handler.h"

#include "data/door.h"
#include "database/door_helper.h"
#include "rest/report.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::Door;
using Store = quorvex::database::DoorHelper;

namespace {

// Access levels may open whole groups of doors, so they change when a door joins a group or leaves it. They
// go first: until a terminal has them, a door that has left its group still opens for that group's people.
void synchroniseWithLevels(WebRequest& request) {
  post(TASK_SYNC_ACCESS_LEVEL);
  attach(request, TASK_SYNC_DOOR);
}

void create(WebRequest& request) {
  createEach(
      request, "Door", loadEach<Door>(request, "Door"), Door::_ID, 150,
      [](Door& door) { return Store::createDoor(connection(), door); }, synchroniseWithLevels);
}

void list(WebRequest& request, const ListQuery& query) {
  int total = 0;
  const auto doors =
      Store::getDoors(connection(), query.terms, query.offset, query.limit, query.group, query.orders, total);
  answerList(request, "Door", total, doors);
}

void show(WebRequest& request) {
  const auto door = Store::getDoor(connection(), toNumber(getIdFromUri(request)));
  require(door != nullptr, 601);
  answer(request, "Door", *door);
}

// "*" means all doors, whatever the words of "query".
Numbers existing(const Ids& ids) {
  const Numbers doors = isAll(ids) ? Store::getDoorIds(connection()) : toNumbers(ids);
  requireAll(doors, Store::stillExist, 601);
  return doors;
}

void update(WebRequest& request, const Ids& ids) {
  const auto door = load<Door>(request, "Door", 702);
  require(Store::updateDoors(connection(), existing(ids), door), 800);
  synchroniseWithLevels(request);
}

void updateOne(WebRequest& request) {
  update(request, {getIdFromUri(request)});
}

void updateMany(WebRequest& request) {
  require(!getId(request).empty(), 103);
  update(request, getId(request));
}

void remove(WebRequest& request, const Ids& ids) {
  const Numbers doors = existing(ids);
  require(!doors.empty(), 601);
  require(Store::deleteDoors(connection(), doors), 800);
  synchroniseWithLevels(request);
}

void removeOne(WebRequest& request) {
  remove(request, {getIdFromUri(request)});
}

void removeMany(WebRequest& request) {
  remove(request, getId(request));
}

}  // namespace

void DoorHandler::assignMapper() {
  assign("/api/doors", {create, listOf(list), updateMany, removeMany});
  assign("/api/doors/\\d+", {103, show, updateOne, removeOne});
  assign("/api/doors/report", {reportOf(list, "report/door_report_view.json")});
  assign("/api/doors/open", postTask(TASK_OPEN_DOOR));
  assign("/api/doors/lock", postTask(TASK_LOCK_DOOR));
  assign("/api/doors/unlock", postTask(TASK_UNLOCK_DOOR));
  assign("/api/doors/clear_alarm", postTask(TASK_CLEAR_DOOR_ALARM));
  assign("/api/doors/clear_apb", postTask(TASK_CLEAR_APB));
  assign("/api/doors/status", postTask(TASK_GET_DOOR_STATUS));
}
