#include "database/holiday_group_helper.h"

#include "database/entity_row.h"
#include "database/holiday_helper.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::Holiday;
using data::HolidayGroup;
using data::HolidayGroupPtr;

namespace {

bool insertHolidays(Connection* connection, HolidayGroup& group) {
  for (Holiday& holiday : group.getHolidays())
    if (!HolidayHelper::createHoliday(connection, group.getValueInt(HolidayGroup::_ID), holiday))
      return false;
  return true;
}

Statement findGroups(Connection* connection, const HolidayGroupHelper::Terms& terms) {
  Statement found(connection);
  found << "SELECT HOLGRUID FROM T_HOLGR WHERE DEL = 'N' AND " << matches(connection, terms, {"NM"}, Any)
        << " ORDER BY HOLGRUID";
  return found;
}

}  // namespace

bool HolidayGroupHelper::createHolidayGroup(Connection* connection, HolidayGroup& group) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  group.reset(HolidayGroup::_ID);
  if (!Columns(group).nextVersion("T_HOLGR").insert(connection, "T_HOLGR")) return false;
  group.setValue(HolidayGroup::_ID, lastInsertId(connection));
  return transaction.finish(insertHolidays(connection, group));
}

bool HolidayGroupHelper::updateHolidayGroup(Connection* connection, HolidayGroup& group) {
  const LastErrorHelper errors;
  if (!group.isSet(HolidayGroup::_ID)) return false;
  const std::int64_t id = group.getValueInt(HolidayGroup::_ID);
  Transaction transaction(connection);
  Statement update(connection);
  update << "UPDATE T_HOLGR SET " << Columns(group).nextVersion("T_HOLGR") << " WHERE HOLGRUID = " << id;
  if (!update.run()) return false;
  if (group.isSet(HolidayGroup::_HOLIDAYS) &&
      !(HolidayHelper::deleteAllHolidays(connection, id) && insertHolidays(connection, group)))
    return false;
  return transaction.finish();
}

bool HolidayGroupHelper::deleteHolidayGroup(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  Statement update(connection);
  update << "UPDATE T_HOLGR SET " << Columns().deletion("T_HOLGR") << " WHERE HOLGRUID IN " << ids;
  return !ids.empty() && update.run();
}

bool HolidayGroupHelper::deleteAllHolidayGroups(Connection* connection) {
  const LastErrorHelper errors;
  return (Statement(connection) << "UPDATE T_HOLGR SET " << Columns().deletion("T_HOLGR")).run();
}

bool HolidayGroupHelper::stillExist(Connection* connection, std::int64_t id) {
  return (Statement(connection) << "SELECT 1 FROM T_HOLGR WHERE DEL = 'N' AND HOLGRUID = " << id).exists();
}

HolidayGroupPtr HolidayGroupHelper::getHolidayGroup(Connection* connection, std::int64_t id) {
  const LastErrorHelper errors;
  return stillExist(connection, id) ? read(connection, {id}).front() : nullptr;
}

std::vector<HolidayGroupPtr> HolidayGroupHelper::getHolidayGroups(Connection* connection, const Terms& terms,
                                                                  unsigned offset, unsigned limit,
                                                                  int& total) {
  const LastErrorHelper errors;
  return read(connection, page(findGroups(connection, terms), Statement(connection), offset, limit, total));
}

HolidayGroupHelper::Ids HolidayGroupHelper::getHolidayGroupIds(Connection* connection, const Terms& terms) {
  return findGroups(connection, terms).list<std::int64_t>();
}

std::vector<HolidayGroupPtr> HolidayGroupHelper::read(Connection* connection, const Ids& ids) {
  Statement rows(connection), holidays(connection);
  rows << "SELECT * FROM T_HOLGR WHERE HOLGRUID IN " << ids;
  const EntitiesById<HolidayGroup> groups("HOLGRUID", rows, SetEmpty);
  holidays << "SELECT * FROM T_HOL WHERE HOLGRUID IN " << ids << " ORDER BY IDX";
  groups.attach(holidays, [](HolidayGroup& group, const Row& row) {
    group.getHolidays().push_back(entityOf<Holiday>(row, SetEmpty));
  });
  return groups.inOrder(ids);
}

}  // namespace quorvex::database
