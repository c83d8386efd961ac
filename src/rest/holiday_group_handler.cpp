#include "rest/holiday_group_handler.h"

#include "data/schedule.h"
#include "database/holiday_group_helper.h"
#include "database/holiday_helper.h"
#include "database/transaction.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::Holiday;
using quorvex::data::HolidayGroup;
using quorvex::database::HolidayHelper;
using quorvex::database::Transaction;
using Store = quorvex::database::HolidayGroupHelper;

namespace {

void create(WebRequest& request) {
  auto group = load<HolidayGroup>(request, "HolidayGroup");
  require(Store::createHolidayGroup(connection(), group), 800);
  answer(request, "HolidayGroup", group);
  attach(request, TASK_SYNC_HOLIDAY_GROUP);
}

void list(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto groups = Store::getHolidayGroups(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "HolidayGroup", total, groups);
}

void show(WebRequest& request) {
  const auto group = Store::getHolidayGroup(connection(), toRow(getIdFromUri(request)));
  require(group != nullptr, 30);
  answer(request, "HolidayGroup", *group);
}

// Each group is changed on its own, so some may succeed when others fail.
void update(WebRequest& request, const HolidayGroup& values, const Numbers& ids) {
  requireAll(ids, Store::stillExist, 30);
  std::vector<HolidayGroup> updated;
  for (const std::int64_t id : ids) {
    HolidayGroup group = values;
    group.setValue(HolidayGroup::_ID, id);
    if (Store::updateHolidayGroup(connection(), group)) updated.push_back(group);
  }
  require(!updated.empty(), 800);
  if (ids.size() == 1)
    answer(request, "HolidayGroup", updated.front(), inShort);
  else
    answerList(request, "HolidayGroup", updated.size(), updated, inShort);
  if (updated.size() < ids.size()) request.response.setErrorCode(1);
  attach(request, TASK_SYNC_HOLIDAY_GROUP);
}

void updateOne(WebRequest& request) {
  const auto group = load<HolidayGroup>(request, "HolidayGroup", 702);
  update(request, group, {toRow(getIdFromUri(request))});
}

// "*" that finds none leaves the group that the body names.
void updateMany(WebRequest& request) {
  require(!getId(request).empty(), 103);
  const auto group = load<HolidayGroup>(request, "HolidayGroup", 702);
  Numbers ids = chosen(request, Store::getHolidayGroupIds);
  if (ids.empty()) ids = {group.getValueInt(HolidayGroup::_ID)};
  update(request, group, ids);
}

void remove(WebRequest& request, const Numbers& ids) {
  requireAll(ids, Store::stillExist, 30);
  require(Store::deleteHolidayGroup(connection(), ids), 800);
  attach(request, TASK_SYNC_HOLIDAY_GROUP);
}

void removeOne(WebRequest& request) {
  remove(request, {toRow(getIdFromUri(request))});
}

void removeMany(WebRequest& request) {
  if (!meansEverything(request)) return remove(request, chosen(request, Store::getHolidayGroupIds));
  require(Store::deleteAllHolidayGroups(connection()), 800);
  attach(request, TASK_SYNC_HOLIDAY_GROUP);
}

// --- The holidays of one group, which the path names first

std::string groupOf(const WebRequest& request) {
  const std::string before = "/holiday_groups/";
  const std::string path = request.uri().substr(request.uri().find(before) + before.size());
  return path.substr(0, path.find_first_not_of("0123456789"));
}

// Terminals are sent whole groups, so a change of a holiday is one of its group.
template <class Change>
void changeHolidays(WebRequest& request, std::int64_t id, Change change) {
  HolidayGroup group;
  group.setValue(HolidayGroup::_ID, id);
  Transaction transaction(connection());
  require(transaction.finish(change() && Store::updateHolidayGroup(connection(), group)), 800);
  attach(request, TASK_SYNC_HOLIDAY_GROUP);
}

void addHoliday(WebRequest& request) {
  auto holiday = load<Holiday>(request, "Holiday");
  const std::int64_t group = toNumber(groupOf(request));
  changeHolidays(request, group, [&] {
    require(Store::stillExist(connection(), group), 30);
    return HolidayHelper::createHoliday(connection(), group, holiday);
  });
  answer(request, "Holiday", holiday, inShort);
}

void listHolidays(WebRequest& request) {
  const std::int64_t group = toRow(groupOf(request));
  require(Store::stillExist(connection(), group), 30);
  const auto holidays = HolidayHelper::getHolidays(connection(), group);
  answerList(request, "Holiday", holidays.size(), holidays);
}

void showHoliday(WebRequest& request) {
  const auto holiday =
      HolidayHelper::getHoliday(connection(), toRow(groupOf(request)), toRow(getIdFromUri(request)));
  require(holiday.has_value(), 30);
  answer(request, "Holiday", *holiday);
}

void removeHolidays(WebRequest& request) {
  const std::int64_t group = toNumber(groupOf(request));
  const Numbers ids = namedRows(request);
  for (const std::int64_t id : ids) require(HolidayHelper::stillExist(connection(), group, id), 30);
  changeHolidays(request, group, [&] {
    return ids.empty() ? HolidayHelper::deleteAllHolidays(connection(), group)
                       : HolidayHelper::deleteHoliday(connection(), group, ids);
  });
}

}  // namespace

void HolidayGroupHandler::assignMapper() {
  assign("/api/holiday_groups", {create, list, updateMany, removeMany});
  assign("/api/holiday_groups/\\w+/holidays", {addHoliday, listHolidays, 103, removeHolidays});
  assign("/api/holiday_groups/\\w+/holidays/\\w+", {103, showHoliday});
  assign("/api/holiday_groups/\\w+", {400, show, updateOne, removeOne});
}
