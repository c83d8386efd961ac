#pragma once

#include "data/entity.h"

namespace quorvex::data {

// A part of a day in minutes from midnight, both ends included.
class TimeSegment : public EntityOf<TimeSegment> {
 public:
  enum : int { _TIME_PERIOD_UID, _START_TIME, _END_TIME };
  static const Fields& fields();
};

class Holiday : public EntityOf<Holiday> {
 public:
  enum : int {
    _ID,
    _NAME,
    _REPEAT_INTEVAL,  // 0 only on that date, 3 every year
    _REPEAT_TYPE,     // this and what follows the date is for browsers alone
    _START_DATE,
    _MONTH,
    _WEEK,
    _DAY_OF_WEEK,
    _DAY,
    _DURATION
  };
  static const Fields& fields();
};

class HolidayGroup : public EntityOf<HolidayGroup> {
 public:
  enum : int { _ID, _NAME, _DESCRIPTION, _HOLIDAYS };
  static const Fields& fields();

  std::vector<Holiday>& getHolidays() { return holidays_; }

 private:
  std::vector<Holiday> holidays_;
};
using HolidayGroupPtr = std::shared_ptr<HolidayGroup>;

// What a schedule has in place of its day on the holidays of a group.
class HolidaySchedule : public EntityOf<HolidaySchedule> {
 public:
  enum : int { _HOLIDAY_GROUP_ID, _HOLIDAY_SCHEDULE_ID, _TIME_SEGMENTS };
  static const Fields& fields();

  HolidayGroup& getHolidayGroupId() { return holidayGroup_; }
  std::vector<TimeSegment>& getTimeSegments() { return timeSegments_; }

 private:
  HolidayGroup holidayGroup_;
  std::vector<TimeSegment> timeSegments_;
};

class DailySchedule : public EntityOf<DailySchedule> {
 public:
  enum : int { _ID, _DAY_INDEX, _TIME_SEGMENTS };
  static const Fields& fields();

  std::vector<TimeSegment>& getTimeSegments() { return timeSegments_; }

 private:
  std::vector<TimeSegment> timeSegments_;
};

// The days of a week from Sunday, or a round of days that begins at the start date.
class Schedule : public EntityOf<Schedule> {
 public:
  enum : int {
    _ID,
    _NAME,
    _DESCRIPTION,
    _USE_DAILY_ITERATION,  // set for a round
    _START_DATE,
    _DAYS_OF_ITERATION,
    _DAILY_SCHEDULES,
    _HOLIDAY_SCHEDULES
  };
  static const Fields& fields();

  std::vector<DailySchedule>& getDailySchedules() { return dailySchedules_; }
  std::vector<HolidaySchedule>& getHolidayschedules() { return holidaySchedules_; }

 private:
  std::vector<DailySchedule> dailySchedules_;
  std::vector<HolidaySchedule> holidaySchedules_;
};
using SchedulePtr = std::shared_ptr<Schedule>;

}  // namespace quorvex::data
