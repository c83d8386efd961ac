#include "database/schedule_helper.h"

#include <algorithm>
#include <set>

#include "database/entity_row.h"
#include "database/holiday_group_helper.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::DailySchedule;
using data::Holiday;
using data::HolidaySchedule;
using data::Schedule;
using data::SchedulePtr;
using data::TimeSegment;

namespace {

using Ids = ScheduleHelper::Ids;
using Segments = std::vector<TimeSegment>;

constexpr int daysOfWeek = 7;
constexpr std::size_t mostSegments = 5, mostHolidays = 4;  // of a day and of a schedule, at a terminal

// The times of days and of holidays stand in one table, linked by one table for each of them.
struct Links {
  const char* table;
  const char* owner;
};
const Links dayLinks{"T_SCHDLTMPRDS", "SCHDLUID"};
const Links holidayLinks{"T_HOLSCHTMPRDS", "HOLSCHUID"};

bool insertSegments(Connection* connection, const Links& links, std::int64_t owner,
                    const Segments& segments) {
  if (segments.size() > mostSegments) return LastError::refuse("A day has 5 periods at most.");
  std::int64_t index = 0;
  for (const TimeSegment& segment : segments) {
    if (segment.isSet(TimeSegment::_END_TIME) && !segment.isSet(TimeSegment::_START_TIME))
      return LastError::refuse("A time segment has no start.");  // terminals would begin it at midnight
    Columns period, link;
    period.set("STTTM", cellOf(segment, TimeSegment::_START_TIME));
    period.set("ENDTM", cellOf(segment, TimeSegment::_END_TIME));
    if (!period.insert(connection, "T_TMPRD")) return false;
    link.set(links.owner, owner).set("IDX", index++).set("TMPRDUID", lastInsertId(connection));
    if (!link.insert(connection, links.table)) return false;
  }
  return true;
}

// Removes what a schedule has in `table`, with the links to its times.
bool clear(Connection* connection, const char* table, const Links& links, std::int64_t schedule) {
  const Sql owner{links.owner}, owners{table};
  Statement times(connection), rows(connection);
  times << "DELETE FROM " << Sql{links.table} << " WHERE " << owner << " IN (SELECT " << owner << " FROM "
        << owners << " WHERE SCHUID = " << schedule << ")";
  rows << "DELETE FROM " << owners << " WHERE SCHUID = " << schedule;
  return times.run() && rows.run();
}

// Days without indexes come in their order. Where one has an index, all need one, each a different day of the
// round: hours must not end up on other days.
bool numberDays(std::vector<DailySchedule>& days, std::int64_t round) {
  const auto indexed = [](const DailySchedule& day) { return day.isSet(DailySchedule::_DAY_INDEX); };
  if (std::none_of(days.begin(), days.end(), indexed)) {
    for (std::size_t i = 0; i < days.size(); ++i) days[i].setValue(DailySchedule::_DAY_INDEX, i);
    return true;
  }
  std::set<std::int64_t> indexes;
  for (const DailySchedule& day : days) {
    const std::int64_t index = day.getValueInt(DailySchedule::_DAY_INDEX, -1);
    if (index < 0 || index >= round || !indexes.insert(index).second)
      return LastError::refuse("A day's index is missing, double or out of range.");
  }
  return true;
}

bool replaceDays(Connection* connection, std::int64_t id, Schedule& schedule) {
  if (!clear(connection, "T_SCHDL", dayLinks, id)) return false;
  Statement length(connection);
  length << "SELECT CASE USDLITER WHEN 'Y' THEN DYSOFITER ELSE " << daysOfWeek
         << " END FROM T_SCH WHERE SCHUID = " << id;
  std::vector<DailySchedule> days = schedule.getDailySchedules();  // schedules changed together may differ
  if (!numberDays(days, length.value<std::int64_t>())) return false;
  for (DailySchedule& day : days) {
    Columns columns;
    columns.set("SCHUID", id).set("DYIDX", day.getValueInt(DailySchedule::_DAY_INDEX));
    if (!columns.insert(connection, "T_SCHDL") ||
        !insertSegments(connection, dayLinks, lastInsertId(connection), day.getTimeSegments()))
      return false;
  }
  return true;
}

bool replaceHolidays(Connection* connection, std::int64_t id, Schedule& schedule) {
  if (schedule.getHolidayschedules().size() > mostHolidays)
    return LastError::refuse("A schedule has 4 holiday groups at most.");
  if (!clear(connection, "T_HOLSCH", holidayLinks, id)) return false;
  std::int64_t index = 0;
  for (HolidaySchedule& holidays : schedule.getHolidayschedules()) {
    const std::int64_t group = holidays.getValueInt(HolidaySchedule::_HOLIDAY_GROUP_ID);
    if (!HolidayGroupHelper::stillExist(connection, group))
      return LastError::refuse("There is no such holiday group.");
    Columns columns;
    columns.set("SCHUID", id).set("IDX", index++).set("HOLGRUID", group);
    if (!columns.insert(connection, "T_HOLSCH") ||
        !insertSegments(connection, holidayLinks, lastInsertId(connection), holidays.getTimeSegments()))
      return false;
  }
  return true;
}

// The row comes first: it says how many days there are.
bool writeParts(Connection* connection, std::int64_t id, Schedule& schedule) {
  Statement endless(connection);
  endless << "SELECT 1 FROM T_SCH WHERE USDLITER = 'Y' AND STTDT IS NULL AND SCHUID = " << id;
  if (endless.exists()) return LastError::refuse("A round of days needs the date on which it starts.");
  return (!schedule.isSet(Schedule::_DAILY_SCHEDULES) || replaceDays(connection, id, schedule)) &&
         (!schedule.isSet(Schedule::_HOLIDAY_SCHEDULES) || replaceHolidays(connection, id, schedule));
}

bool mayChange(const Ids& ids) {
  return !ids.empty() && std::none_of(ids.begin(), ids.end(), ScheduleHelper::isPredefined);
}

Statement findSchedules(Connection* connection, const ScheduleHelper::Terms& terms) {
  Statement found(connection);
  found << "SELECT SCHUID FROM T_SCH WHERE DEL = 'N' AND " << matches(connection, terms, {"NM", "DSCR"}, Any)
        << " ORDER BY SCHUID";
  return found;
}

void readSegments(Connection* connection, const Links& links,
                  const std::map<std::int64_t, Segments*>& segments) {
  Ids owners;
  for (const auto& [owner, list] : segments) owners.push_back(owner);
  Statement rows(connection);
  rows << "SELECT L." << Sql{links.owner} << " AS OWNER, T.* FROM " << Sql{links.table}
       << " L JOIN T_TMPRD T ON T.TMPRDUID = L.TMPRDUID WHERE L." << Sql{links.owner} << " IN " << owners
       << " ORDER BY L.IDX";
  rows.each([&](const Row& row) {
    segments.at(row.get<std::int64_t>("OWNER"))->push_back(entityOf<TimeSegment>(row));
  });
}

bool fallsOn(const Holiday& holiday, const boost::gregorian::date& date) {
  const ptime start = holiday.getValueDateTime(Holiday::_START_DATE);
  if (start.is_special()) return false;
  const boost::gregorian::date first = start.date();
  switch (holiday.getValueInt(Holiday::_REPEAT_INTEVAL)) {
    case 0:
      return first == date;
    case 3:  // every year
      return first.month() == date.month() && first.day() == date.day();
    default:
      return false;
  }
}

// The day of the round at that time, or -1.
std::int64_t dayAt(const Schedule& schedule, const ptime& time) {
  if (!schedule.getValueBool(Schedule::_USE_DAILY_ITERATION)) return time.date().day_of_week();
  const ptime start = schedule.getValueDateTime(Schedule::_START_DATE);
  const std::int64_t round = schedule.getValueInt(Schedule::_DAYS_OF_ITERATION);
  if (start.is_special() || round < 1 || round > 90) return -1;
  return (time - start).total_seconds() / (24 * 60 * 60) % round;
}

// The times that hold on the day of `time`. A holiday puts its own in the place of the day's.
Segments segmentsAt(Schedule& schedule, const ptime& time) {
  for (HolidaySchedule& holidays : schedule.getHolidayschedules())
    for (const Holiday& holiday : holidays.getHolidayGroupId().getHolidays())
      if (fallsOn(holiday, time.date())) return holidays.getTimeSegments();
  const std::int64_t today = dayAt(schedule, time);
  for (DailySchedule& day : schedule.getDailySchedules())
    if (day.getValueInt(DailySchedule::_DAY_INDEX) == today) return day.getTimeSegments();
  return {};
}

}  // namespace

bool ScheduleHelper::stillExist(Connection* connection, std::int64_t id) {
  return (Statement(connection) << "SELECT 1 FROM T_SCH WHERE DEL = 'N' AND SCHUID = " << id).exists();
}

bool ScheduleHelper::isIncludedSchedule(Connection* connection, const ptime& time, std::int64_t id) {
  if (isPredefined(id)) return id == 1;
  if (time.is_special() || !stillExist(connection, id)) return false;
  const Segments segments = segmentsAt(*read(connection, {id}).front(), time);
  const std::int64_t minute = time.time_of_day().total_seconds() / 60;
  return std::any_of(segments.begin(), segments.end(), [&](const TimeSegment& segment) {
    return segment.isSet(TimeSegment::_START_TIME) && segment.isSet(TimeSegment::_END_TIME) &&
           segment.getValueInt(TimeSegment::_START_TIME) <= minute &&
           minute <= segment.getValueInt(TimeSegment::_END_TIME);
  });
}

bool ScheduleHelper::createSchedule(Connection* connection, Schedule& schedule) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  schedule.reset(Schedule::_ID);
  if (!Columns(schedule).nextVersion("T_SCH").insert(connection, "T_SCH")) return false;
  const std::int64_t id = lastInsertId(connection);
  schedule.setValue(Schedule::_ID, id);
  return transaction.finish(writeParts(connection, id, schedule));
}

bool ScheduleHelper::updateSchedules(Connection* connection, const Ids& ids, Schedule schedule) {
  const LastErrorHelper errors;
  if (!mayChange(ids)) return false;
  Transaction transaction(connection);
  schedule.reset(Schedule::_ID);
  Statement update(connection);
  update << "UPDATE T_SCH SET " << Columns(schedule).nextVersion("T_SCH") << " WHERE SCHUID IN " << ids;
  if (!update.run()) return false;
  for (const std::int64_t id : ids)
    if (!writeParts(connection, id, schedule)) return false;
  return transaction.finish();
}

bool ScheduleHelper::deleteSchedule(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (!mayChange(ids)) return false;
  Statement update(connection);
  update << "UPDATE T_SCH SET " << Columns().deletion("T_SCH") << " WHERE SCHUID IN " << ids;
  return update.run();
}

bool ScheduleHelper::deleteAllSchedules(Connection* connection) {
  const LastErrorHelper errors;
  Statement update(connection);
  update << "UPDATE T_SCH SET " << Columns().deletion("T_SCH") << " WHERE SCHUID NOT IN (0, 1)";
  return update.run();
}

std::vector<SchedulePtr> ScheduleHelper::getSchedules(Connection* connection, const Terms& terms,
                                                      unsigned offset, unsigned limit, int& total) {
  const LastErrorHelper errors;
  return read(connection,
              page(findSchedules(connection, terms), Statement(connection), offset, limit, total));
}

Ids ScheduleHelper::getScheduleIds(Connection* connection, const Terms& terms) {
  return findSchedules(connection, terms).list<std::int64_t>();
}

std::vector<SchedulePtr> ScheduleHelper::read(Connection* connection, const Ids& ids) {
  Statement rows(connection), days(connection), holidays(connection);
  rows << "SELECT * FROM T_SCH WHERE SCHUID IN " << ids;
  const EntitiesById<Schedule> byId("SCHUID", rows, SetEmpty);
  days << "SELECT * FROM T_SCHDL WHERE SCHUID IN " << ids << " ORDER BY DYIDX";
  byId.attach(days, [](Schedule& schedule, const Row& row) {
    schedule.getDailySchedules().push_back(entityOf<DailySchedule>(row));
  });
  holidays << "SELECT H.* FROM T_HOLSCH H JOIN T_HOLGR G ON G.HOLGRUID = H.HOLGRUID AND G.DEL = 'N' WHERE "
              "H.SCHUID IN "
           << ids << " ORDER BY H.IDX";
  byId.attach(holidays, [](Schedule& schedule, const Row& row) {
    schedule.getHolidayschedules().push_back(entityOf<HolidaySchedule>(row));
  });

  const std::vector<SchedulePtr> schedules = byId.inOrder(ids);
  std::map<std::int64_t, Segments*> dayTimes, holidayTimes;
  for (const SchedulePtr& schedule : schedules) {
    for (DailySchedule& day : schedule->getDailySchedules())
      dayTimes[day.getValueInt(DailySchedule::_ID)] = &day.getTimeSegments();
    for (HolidaySchedule& holiday : schedule->getHolidayschedules()) {
      holidayTimes[holiday.getValueInt(HolidaySchedule::_HOLIDAY_SCHEDULE_ID)] = &holiday.getTimeSegments();
      const std::int64_t group = holiday.getValueInt(HolidaySchedule::_HOLIDAY_GROUP_ID);
      holiday.getHolidayGroupId() = *HolidayGroupHelper::read(connection, {group}).front();
    }
  }
  readSegments(connection, dayLinks, dayTimes);
  readSegments(connection, holidayLinks, holidayTimes);
  return schedules;
}

}  // namespace quorvex::database
