#include "data/date_time_util.h"
#include "database/holiday_group_helper.h"
#include "database/holiday_helper.h"
#include "database/schedule_helper.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::HolidayGroup;
using data::Schedule;

class ScheduleStoreTest : public StoreTest {
 protected:
  std::int64_t create(const std::string& json) {
    Schedule schedule = data::fromJson<Schedule>(parseJson(json));
    return ScheduleHelper::createSchedule(con, schedule) ? schedule.getValueInt(Schedule::_ID) : -1;
  }
  bool update(const ScheduleHelper::Ids& ids, const std::string& json) {
    return ScheduleHelper::updateSchedules(con, ids, data::fromJson<Schedule>(parseJson(json)));
  }
  std::int64_t createHolidays(const std::string& json) {
    HolidayGroup group = data::fromJson<HolidayGroup>(parseJson(json));
    return HolidayGroupHelper::createHolidayGroup(con, group) ? group.getValueInt(HolidayGroup::_ID) : -1;
  }
  std::string days(std::int64_t schedule) {
    std::string text;
    for (int day : (query() << "SELECT DYIDX FROM T_SCHDL WHERE SCHUID = " << schedule).list<int>())
      text += std::to_string(day) + " ";
    return text;
  }
  template <class T>
  static std::string saved(const T& entity) {
    ptree tree;
    entity->save(tree);
    const std::string json = writeJson(tree, false);
    return json.substr(0, json.find('\n'));
  }
};

TEST_F(ScheduleStoreTest, AScheduleComesBackWhole) {
  ASSERT_EQ(createHolidays(R"({"name":"Feasts","holidays":[{"name":"New Year","repeat_interval":"3",)"
                           R"("start_date":"2001-01-01T00:00:00.00Z"}]})"),
            1);
  ASSERT_EQ(
      create(R"({"id":"77","name":"Office","daily_schedules":[)"
             R"({"day_index":"5","time_segments":[{"start_time":"480","end_time":"720"}]},)"
             R"({"day_index":"1","time_segments":[{"start_time":"480","end_time":"720"},{"start_time":"780",)"
             R"("end_time":"1020"}]}],"holiday_schedules":[{"holiday_group_id":{"id":"1"},)"
             R"("time_segments":[{"start_time":"600","end_time":"700"}]}]})"),
      2)
      << "the database gives the id";
  EXPECT_EQ(
      saved(ScheduleHelper::read(con, {2}).at(0)),
      R"({"id":"2","name":"Office","description":"","use_daily_iteration":"false","days_of_iteration":"0",)"
      R"("daily_schedules":[{"id":"2","day_index":"1","time_segments":[{"start_time":"480","end_time":"720"},)"
      R"({"start_time":"780","end_time":"1020"}]},{"id":"1","day_index":"5","time_segments":)"
      R"([{"start_time":"480","end_time":"720"}]}],"holiday_schedules":[{"holiday_group_id":{"id":"1",)"
      R"("name":"Feasts","description":"","holidays":[{"id":"0","name":"New Year","repeat_interval":"3",)"
      R"("repeat_type":"0","start_date":"2001-01-01T00:00:00.00Z","month":"0","week":"0","day_of_week":"0",)"
      R"("day":"0","duration":"0"}]},"time_segments":[{"id":"4","start_time":"600","end_time":"700"}]}]})");
  EXPECT_TRUE(HolidayGroupHelper::deleteHolidayGroup(con, {1}));
  EXPECT_TRUE(ScheduleHelper::read(con, {2}).at(0)->getHolidayschedules().empty());
}

TEST_F(ScheduleStoreTest, HoursStayOnTheirDays) {
  const auto stored = [&](const std::string& round, const std::string& list) {
    const std::int64_t id = create("{" + round + R"("daily_schedules":[)" + list + "]}");
    return id == -1 ? "refused" : days(id);
  };
  const auto round = [](const std::string& days) {
    return R"("use_daily_iteration":"true","start_date":"2024-01-01T00:00:00.00Z","days_of_iteration":")" +
           days + "\",";
  };
  EXPECT_EQ(stored("", R"({"day_index":"3"},{"day_index":"1"})"), "3 1 ");
  EXPECT_EQ(stored("", "{},{}"), "0 1 ");
  EXPECT_EQ(stored("", R"({"day_index":"3"},{})"), "refused");
  EXPECT_EQ(stored("", R"({"day_index":"3"},{"day_index":"3"})"), "refused");
  EXPECT_EQ(stored("", R"({"day_index":"3"},{"day_index":"7"})"), "refused");
  EXPECT_EQ(stored(round("8"), R"({"day_index":"7"})"), "7 ");
  EXPECT_EQ(stored(round("2"), R"({"day_index":"2"})"), "refused");
  EXPECT_EQ(stored(R"("use_daily_iteration":"true","days_of_iteration":"2",)", "{}"), "refused")
      << "a round without a start";

  const std::int64_t month = create("{" + round("30") + R"("name":"Month"})");
  ASSERT_TRUE(update({month}, R"({"daily_schedules":[{"day_index":"29"}]})"));
  EXPECT_EQ(days(month), "29 ") << "the stored length counts when the change has none";
  EXPECT_FALSE(update({month}, R"({"daily_schedules":[{"day_index":"30"}]})"));
  EXPECT_FALSE(update({month}, R"({"start_date":""})"));
  EXPECT_EQ(days(month), "29 ");
}

TEST_F(ScheduleStoreTest, ChangesReplaceWhatTheyCarryAndRaiseTheVersion) {
  createHolidays("{}");
  const char* const json =
      R"({"name":"A","description":"d","daily_schedules":[{"time_segments":[{"start_time":"1"}]}],)"
      R"("holiday_schedules":[{"holiday_group_id":{"id":"1"},"time_segments":[{"start_time":"2"}]}]})";
  ASSERT_EQ(create(json), 2);
  ASSERT_EQ(create(json), 3);
  ASSERT_TRUE(update({2}, R"({"id":"9","name":"B"})"));
  EXPECT_EQ(table("SELECT SCHUID, NM, DSCR, LSTMOD FROM T_SCH"), "1 Always - 0\n2 B d 3\n3 A d 2");
  EXPECT_EQ(days(2), "0 ");
  EXPECT_FALSE(update({2, 3}, R"({"name":"C","daily_schedules":[],"holiday_schedules":[{}]})"))
      << "holidays without a group";
  EXPECT_EQ(days(2), "0 ");
  ASSERT_TRUE(update({2, 3}, R"({"daily_schedules":[],"holiday_schedules":[]})"));
  EXPECT_EQ(table("SELECT (SELECT COUNT(*) FROM T_SCHDL), (SELECT COUNT(*) FROM T_SCHDLTMPRDS), "
                  "(SELECT COUNT(*) FROM T_HOLSCH), (SELECT COUNT(*) FROM T_HOLSCHTMPRDS), MIN(LSTMOD), NM "
                  "FROM T_SCH WHERE SCHUID > 1"),
            "0 0 0 0 4 B");
  EXPECT_EQ(create(R"({"name":"D","holiday_schedules":[{}]})"), -1);
  EXPECT_EQ(create(R"({"name":"D","holiday_schedules":[{"holiday_group_id":{"id":"9"}}]})"), -1);

  EXPECT_FALSE(update({}, "{}") || update({2, 1}, "{}") || ScheduleHelper::deleteSchedule(con, {2, 0}));
  ASSERT_TRUE(ScheduleHelper::deleteSchedule(con, {2}));
  EXPECT_EQ(table("SELECT SCHUID, DEL, DELDT IS NOT NULL, LSTMOD FROM T_SCH"), "1 N 0 0\n2 Y 1 5\n3 N 0 4");
  ASSERT_TRUE(ScheduleHelper::deleteAllSchedules(con));
  EXPECT_TRUE(ScheduleHelper::stillExist(con, 1) && !ScheduleHelper::stillExist(con, 3));
}

TEST_F(ScheduleStoreTest, WhatNoTerminalCanHoldIsRefused) {
  const auto list = [](const std::string& element, int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += (i ? "," : "") + element;
    return "[" + text + "]";
  };
  EXPECT_EQ(createHolidays(R"({"holidays":)" + list("{}", 129) + "}"), -1);
  ASSERT_EQ(createHolidays(R"({"holidays":)" + list("{}", 128) + "}"), 1);
  data::Holiday one;
  EXPECT_FALSE(HolidayHelper::createHoliday(con, 1, one));

  const auto schedule = [&](int segments, int groups) {
    const std::string times = R"("time_segments":)" + list("{}", segments) + "}";
    return create(R"({"daily_schedules":[{)" + times + R"(],"holiday_schedules":)" +
                  list(R"({"holiday_group_id":{"id":"1"},)" + times, groups) + "}");
  };
  EXPECT_EQ(schedule(6, 0), -1);
  EXPECT_EQ(schedule(5, 5), -1);
  EXPECT_EQ(schedule(5, 4), 2);
  EXPECT_EQ(create(R"({"daily_schedules":[{"time_segments":[{"start_time":"","end_time":"1440"}]}]})"), -1)
      << "terminals would begin at midnight";

  // A longer list that is there already stays.
  con->execute("INSERT INTO T_HOLSCH (SCHUID, HOLGRUID) VALUES (2, 1)");
  EXPECT_TRUE(update({2}, R"({"name":"Office"})"));
}

TEST_F(ScheduleStoreTest, ListsSearchAndPage) {
  for (const char* name : {"Day", "Night", "50% day"})
    create(std::string(R"({"name":")") + name + R"(","description":"x_y"})");
  int total = 0;
  const auto list = ScheduleHelper::getSchedules(con, {"%day%"}, 1, 1, total);
  EXPECT_EQ(total, 2);
  ASSERT_EQ(list.size(), 1u);
  EXPECT_EQ(list[0]->getValueString(Schedule::_NAME), "50% day");
  EXPECT_EQ(ScheduleHelper::getScheduleIds(con, {"%/%%", "Always"}), (ScheduleHelper::Ids{1, 4}));
  EXPECT_EQ(ScheduleHelper::getScheduleIds(con, {"%x/_y%"}), (ScheduleHelper::Ids{2, 3, 4}));
  EXPECT_EQ(ScheduleHelper::getSchedules(con, {}, 0, 0, total).size(), 4u);
}

TEST_F(ScheduleStoreTest, TellsWhetherAScheduleHolds) {
  createHolidays(R"({"holidays":[{"repeat_interval":"3","start_date":"2001-12-25T00:00:00.00Z"},)"
                 R"({"repeat_interval":"0","start_date":"2024-05-01T00:00:00.00Z"},{"repeat_interval":"1",)"
                 R"("start_date":"2024-01-08T00:00:00.00Z"},{"repeat_interval":"3"}]})");
  const std::int64_t week = create(
      R"({"daily_schedules":[{"day_index":"0","time_segments":[{"start_time":"0","end_time":"59"}]},)"
      R"({"day_index":"1","time_segments":[{"start_time":"1300","end_time":"0"},{"start_time":"5"},)"
      R"({"start_time":"480","end_time":"1020"}]},{"day_index":"3","time_segments":[{"start_time":"0",)"
      R"("end_time":"1439"}]}],"holiday_schedules":[{"holiday_group_id":{"id":"1"}}]})");
  const auto round = [&](const std::string& days, const std::string& start) {
    return create(R"({"use_daily_iteration":"true","days_of_iteration":")" + days + "\"," + start +
                  R"("daily_schedules":[{"time_segments":[{"start_time":"0","end_time":"1439"}]},{}]})");
  };
  const char* const start = R"("start_date":"2024-01-01T00:00:00.00Z",)";
  const std::int64_t seven = round("7", start), ninety = round("90", start);

  const struct {
    std::int64_t schedule;
    const char* time;
    bool holds;
  } cases[] = {
      {0, "2024-01-08 12:00:00", false},
      {1, "2024-01-08 12:00:00", true},
      {99, "2024-01-08 12:00:00", false},
      {week, "2024-01-08 08:00:00", true},
      {week, "2024-01-08 17:00:59", true},
      {week, "2024-01-08 07:59:59", false},
      {week, "2024-01-08 17:01:00", false},
      {week, "2024-01-07 00:30:00", true},
      {week, "2024-01-09 12:00:00", false},
      {week, "2024-01-10 12:00:00", true},
      {week, "2024-12-25 12:00:00", false},  // a Wednesday, but a holiday without times
      {week, "2024-05-01 12:00:00", false},
      {week, "2030-05-01 12:00:00", true},
      {seven, "2024-01-08 08:00:00", true},
      {seven, "2024-01-09 08:00:00", false},
      {seven, "2023-12-31 20:00:00", true},
      {seven, "2023-12-30 20:00:00", false},
      {ninety, "2024-03-31 08:00:00", true},
      {round("91", start), "2024-01-01 08:00:00", false},
      {round("7", ""), "2024-01-01 08:00:00", false},
  };
  for (const auto& c : cases)
    EXPECT_EQ(
        ScheduleHelper::isIncludedSchedule(con, data::DateTimeUtil::fromSimpleString(c.time), c.schedule),
        c.holds)
        << c.schedule << " at " << c.time;
  EXPECT_FALSE(ScheduleHelper::isIncludedSchedule(con, ptime(), week));
  EXPECT_TRUE(ScheduleHelper::deleteSchedule(con, {week}));
  EXPECT_FALSE(ScheduleHelper::isIncludedSchedule(
      con, data::DateTimeUtil::fromSimpleString("2024-01-08 08:00:00"), week));
}

TEST_F(ScheduleStoreTest, HolidayGroupsKeepTheirHolidaysNumbered) {
  ASSERT_EQ(createHolidays(R"({"name":"A","holidays":[{"name":"a"},{"name":"b"},{"name":"c"}]})"), 1);
  ASSERT_EQ(createHolidays(R"({"name":"B"})"), 2);
  ASSERT_TRUE(HolidayHelper::deleteHoliday(con, 1, {1}));
  data::Holiday holiday;
  holiday.setValue(data::Holiday::_NAME, "d");
  ASSERT_TRUE(HolidayHelper::createHoliday(con, 1, holiday));
  EXPECT_EQ(table("SELECT HOLGRUID, IDX, NM FROM T_HOL"), "1 0 a\n1 2 c\n1 3 d");
  EXPECT_EQ(HolidayHelper::getHolidays(con, 1).size(), 3u);
  EXPECT_TRUE(HolidayHelper::stillExist(con, 1, 3) && !HolidayHelper::stillExist(con, 1, 1));

  const auto change = [&](const std::string& json) {
    HolidayGroup group = data::fromJson<HolidayGroup>(parseJson(json));
    return HolidayGroupHelper::updateHolidayGroup(con, group);
  };
  ASSERT_TRUE(change(R"({"id":"1"})"));
  EXPECT_EQ(table("SELECT NM, LSTMOD FROM T_HOLGR"), "A 3\nB 2");
  ASSERT_TRUE(change(R"({"id":"1","name":"C","holidays":[{"name":"e"}]})"));
  EXPECT_EQ(table("SELECT IDX, NM FROM T_HOL"), "0 e");
  EXPECT_FALSE(change(R"({"name":"C"})"));

  int total = 0;
  EXPECT_EQ(HolidayGroupHelper::getHolidayGroups(con, {"%B%", "%C%"}, 1, 5, total).size(), 1u);
  EXPECT_EQ(total, 2);
  EXPECT_FALSE(HolidayGroupHelper::deleteHolidayGroup(con, {}));
  ASSERT_TRUE(HolidayGroupHelper::deleteHolidayGroup(con, {1}));
  EXPECT_FALSE(HolidayGroupHelper::getHolidayGroup(con, 1));
  EXPECT_TRUE(HolidayHelper::getHolidays(con, 1).empty());
  EXPECT_EQ(HolidayGroupHelper::getHolidayGroupIds(con, {}), HolidayGroupHelper::Ids{2});
  ASSERT_TRUE(HolidayGroupHelper::deleteAllHolidayGroups(con));
  EXPECT_EQ(table("SELECT DEL, LSTMOD FROM T_HOLGR"), "Y 6\nY 6");
}

}  // namespace quorvex::database
