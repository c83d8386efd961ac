#include "data/schedule.h"

namespace quorvex::data {

const Fields& TimeSegment::fields() {
  static const Fields fields{{_TIME_PERIOD_UID, "TMPRDUID", Int32, "id"},
                             {_START_TIME, "STTTM", Int32, "start_time", Short | Strict},
                             {_END_TIME, "ENDTM", Int32, "end_time", Short | Strict}};
  return fields;
}

const Fields& Holiday::fields() {
  static const Fields fields{{_ID, "IDX", Int32, "id", Short | Always},
                             {_NAME, "NM", Text, "name", Short, characters(48, "invalid length of name")},
                             {_REPEAT_INTEVAL, "RPTITV", Int32, "repeat_interval"},
                             {_REPEAT_TYPE, "RPTTYP", Int32, "repeat_type"},
                             {_START_DATE, "STTDT", Time, "start_date", Strict},
                             {_MONTH, "MON", Int32, "month"},
                             {_WEEK, "WK", Int32, "week"},
                             {_DAY_OF_WEEK, "DYOFWK", Int32, "day_of_week"},
                             {_DAY, "DY", Int32, "day"},
                             {_DURATION, "DRT", Int32, "duration"}};
  return fields;
}

const Fields& HolidayGroup::fields() {
  static const Fields fields{{_ID, "HOLGRUID", Int32, "id", Short | Always},
                             {_NAME, "NM", Text, "name", Short | Always, characters(48, 0x20016)},
                             {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, 0x20015)},
                             {_HOLIDAYS, "", Relation, "holidays", 0, part<&HolidayGroup::holidays_>()}};
  return fields;
}

const Fields& HolidaySchedule::fields() {
  static const Fields fields{
      {_HOLIDAY_SCHEDULE_ID, "HOLSCHUID", Int32, "", NoLoad | NoSave},
      {_HOLIDAY_GROUP_ID, "HOLGRUID", Reference, "holiday_group_id", Short,
       part<&HolidaySchedule::holidayGroup_>(HolidayGroup::_ID)},
      {_TIME_SEGMENTS, "", Relation, "time_segments", Short, part<&HolidaySchedule::timeSegments_>()}};
  return fields;
}

const Fields& DailySchedule::fields() {
  static const Fields fields{{_ID, "SCHDLUID", Int32, "id", Short | Always},
                             {_DAY_INDEX, "DYIDX", Int32, "day_index"},
                             {_TIME_SEGMENTS, "", Relation, "time_segments", 0,
                              part<&DailySchedule::timeSegments_>(anyHeld, Brief)}};
  return fields;
}

const Fields& Schedule::fields() {
  static const Fields fields{
      {_ID, "SCHUID", Int32, "id", Short | Always},
      {_NAME, "NM", Text, "name", Short, characters(48, "invalid length of name")},
      {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, "invalid length of description")},
      {_USE_DAILY_ITERATION, "USDLITER", Flag, "use_daily_iteration"},
      {_START_DATE, "STTDT", Time, "start_date"},
      {_DAYS_OF_ITERATION, "DYSOFITER", Int32, "days_of_iteration"},
      {_DAILY_SCHEDULES, "", Relation, "daily_schedules", 0, part<&Schedule::dailySchedules_>()},
      {_HOLIDAY_SCHEDULES, "", Relation, "holiday_schedules", 0, part<&Schedule::holidaySchedules_>()}};
  return fields;
}

}  // namespace quorvex::data
