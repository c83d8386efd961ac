#include "rest/schedule_handler.h"

#include <algorithm>

#include "data/schedule.h"
#include "database/schedule_helper.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::Schedule;
using Store = quorvex::database::ScheduleHelper;

namespace {

void create(WebRequest& request) {
  Schedule schedule = load<Schedule>(request, "Schedule");
  require(Store::createSchedule(connection(), schedule), 800);
  answer(request, "Schedule", schedule, inShort);
  attach(request, TASK_SYNC_SCHEDULE);
}

void list(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto schedules = Store::getSchedules(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "Schedule", total, schedules);
}

void show(WebRequest& request) {
  const std::int64_t id = toRow(getIdFromUri(request));
  require(Store::stillExist(connection(), id), 604);
  answer(request, "Schedule", *Store::read(connection(), {id}).front());
}

void requireOwn(const Numbers& ids) {
  require(std::none_of(ids.begin(), ids.end(), Store::isPredefined), 106);
}

Numbers idOf(const WebRequest& request) {
  const Numbers ids = {toNumber(getIdFromUri(request))};
  requireOwn(ids);
  return ids;
}

// "*" passes over the predefined schedules. To name one is a mistake.
Numbers chosenSchedules(const WebRequest& request) {
  Numbers ids = chosen(request, Store::getScheduleIds);
  if (isAll(getId(request)))
    ids.erase(std::remove_if(ids.begin(), ids.end(), Store::isPredefined), ids.end());
  return ids;
}

void update(WebRequest& request, const Numbers& ids) {
  const auto schedule = load<Schedule>(request, "Schedule", 702);
  requireOwn(ids);
  requireAll(ids, Store::stillExist, 604);
  require(Store::updateSchedules(connection(), ids, schedule), 800);
  answer(request, "Schedule", schedule, inShort);
  attach(request, TASK_SYNC_SCHEDULE);
}

void updateOne(WebRequest& request) {
  update(request, idOf(request));
}

void updateMany(WebRequest& request) {
  require(!getId(request).empty(), 103);
  update(request, chosenSchedules(request));
}

void remove(WebRequest& request, const Numbers& ids) {
  requireOwn(ids);
  requireAll(ids, Store::stillExist, 604);
  require(Store::deleteSchedule(connection(), ids), 800);
  attach(request, TASK_SYNC_SCHEDULE);
}

void removeOne(WebRequest& request) {
  remove(request, idOf(request));
}

void removeMany(WebRequest& request) {
  if (!meansEverything(request)) return remove(request, chosenSchedules(request));
  require(Store::deleteAllSchedules(connection()), 800);
  attach(request, TASK_SYNC_SCHEDULE);
}

}  // namespace

void ScheduleHandler::assignMapper() {
  assign("/api/schedules", {create, list, updateMany, removeMany});
  assign("/api/schedules/\\d+", {400, show, updateOne, removeOne});
}
