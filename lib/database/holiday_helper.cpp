#include "database/holiday_helper.h"

#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::Holiday;

namespace {
constexpr int mostHolidays = 128;  // of a group, at a terminal
}

std::vector<Holiday> HolidayHelper::getHolidays(Connection* connection, std::int64_t group) {
  std::vector<Holiday> holidays;
  Statement rows(connection);
  rows << "SELECT H.* FROM T_HOL H JOIN T_HOLGR G ON G.HOLGRUID = H.HOLGRUID AND G.DEL = 'N' WHERE "
          "H.HOLGRUID = "
       << group << " ORDER BY H.IDX";
  rows.each([&](const Row& row) { holidays.push_back(entityOf<Holiday>(row, SetEmpty)); });
  return holidays;
}

std::optional<Holiday> HolidayHelper::getHoliday(Connection* connection, std::int64_t group,
                                                 std::int64_t id) {
  for (const Holiday& holiday : getHolidays(connection, group))
    if (holiday.getValueInt(Holiday::_ID) == id) return holiday;
  return std::nullopt;
}

bool HolidayHelper::createHoliday(Connection* connection, std::int64_t group, Holiday& holiday) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  Statement stored(connection);
  stored << "SELECT COUNT(*), IFNULL(MAX(IDX) + 1, 0) FROM T_HOL WHERE HOLGRUID = " << group;
  const Row row = *stored.first();
  if (row.get<int>(0) >= mostHolidays) return LastError::refuse("A holiday group has 128 holidays at most.");
  holiday.setValue(Holiday::_ID, row.get<std::int64_t>(1));
  return transaction.finish(Columns(holiday).set("HOLGRUID", group).insert(connection, "T_HOL"));
}

bool HolidayHelper::deleteHoliday(Connection* connection, std::int64_t group, const Ids& ids) {
  const LastErrorHelper errors;
  Statement holidays(connection);
  holidays << "DELETE FROM T_HOL WHERE HOLGRUID = " << group << " AND IDX IN " << ids;
  return holidays.run();
}

bool HolidayHelper::deleteAllHolidays(Connection* connection, std::int64_t group) {
  const LastErrorHelper errors;
  return (Statement(connection) << "DELETE FROM T_HOL WHERE HOLGRUID = " << group).run();
}

}  // namespace quorvex::database
