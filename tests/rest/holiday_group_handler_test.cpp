#include "rest/holiday_group_handler.h"

#include "handler_test.h"

namespace {

// Feasts has two holidays, Fairs none.
class HolidayGroups : public HandlerTest<HolidayGroupHandler> {
 protected:
  HolidayGroups() {
    connection()->execute(
        "INSERT INTO T_HOLGR (HOLGRUID, NM, LSTMOD) VALUES (1, 'Feasts', 1), (2, 'Fairs', 2);"
        "INSERT INTO T_HOL (HOLGRUID, IDX, NM) VALUES (1, 0, 'New Year'), (1, 1, 'May Day')");
  }
  std::string versions() { return stored("SELECT LSTMOD FROM T_HOLGR ORDER BY HOLGRUID"); }
};

TEST_F(HolidayGroups, AreCreatedAndRead) {
  expect({
      {"POST /api/holiday_groups", R"({"Holiday": {}})", "700"},
      {"POST /api/holiday_groups", R"({"HolidayGroup": {"name": "Own", "holidays": [{"name": "a"}, {}]}})",
       R"(0 11f {"HolidayGroup":{"id":"3","name":"Own","holidays":[{"id":"0","name":"a"},{"id":"1"}]}})"},
      {"POST /api/holiday_groups/3", "", "400"},
      {"PATCH /api/holiday_groups", "", "103"},
      {"PATCH /api/holiday_groups/3", "", "103"},
      {"GET /api/holiday_groups?query=f&limit=1", "",
       R"(0 {"HolidayGroupCollection":{"total":"2","rows":[{"id":"1","name":"Feasts",)"},
      {"GET /api/holiday_groups?query=nothing", "", R"(0 {"HolidayGroupCollection":{"total":"0"}})"},
      {"GET /api/holiday_groups/2", "", R"(0 {"HolidayGroup":{"id":"2","name":"Fairs",)"},
      {"GET /api/holiday_groups/9", "", "30"},
      {"GET /api/holiday_groups/holidays", "", "30"},
  });
}

TEST_F(HolidayGroups, AreChanged) {
  const char* const named = R"({"HolidayGroup": {"id": 2, "name": "New"}})";
  expect({
      {"PUT /api/holiday_groups", named, "103"},
      {"PUT /api/holiday_groups?id=9", "", "700"},
      {"PUT /api/holiday_groups?id=9", R"({"HolidayGroup": {}})", "702"},
      {"PUT /api/holiday_groups?id=1+9", named, "30"},
      {"PUT /api/holiday_groups?id=*&query=nothing", R"({"HolidayGroup": {"name": "New"}})", "30"},
  });
  EXPECT_EQ(versions(), "1; 2");
  expect({
      {"PUT /api/holiday_groups/1", named, R"(0 11f {"HolidayGroup":{"id":"1","name":"New"}})"},
      {"PUT /api/holiday_groups?id=*&query=nothing", named,
       R"(0 11f {"HolidayGroup":{"id":"2","name":"New"}})"},
      {"PUT /api/holiday_groups?id=*", R"({"HolidayGroup": {"holidays": [{"name": "a"}]}})",
       R"(0 11f {"HolidayGroupCollection":{"total":"2","rows":[{"id":"1","name":""},{"id":"2","name":""}]}})"},
  });
  EXPECT_EQ(stored("SELECT HOLGRUID || ' ' || IDX || NM FROM T_HOL"), "1 0a; 2 0a");

  connection()->execute(
      "CREATE TRIGGER broken BEFORE UPDATE ON T_HOLGR WHEN OLD.HOLGRUID = 2 BEGIN SELECT RAISE(ABORT, 'x'); "
      "END");
  expect({
      {"PUT /api/holiday_groups/2", named, "800"},
      {"PUT /api/holiday_groups?id=2+1", named,
       R"(1 11f {"HolidayGroupCollection":{"total":"1","rows":[{"id":"1","name":"New"}]}})"},
  });
}

TEST_F(HolidayGroups, AreDeleted) {
  expect({
      {"DELETE /api/holiday_groups?id=1+9", "", "30"},
      {"DELETE /api/holiday_groups?id=*&query=nothing", "", "800"},
      {"DELETE /api/holiday_groups/2", "", "0 11f"},
      {"DELETE /api/holiday_groups/2", "", "30"},
  });
  EXPECT_EQ(stored("SELECT HOLGRUID FROM T_HOLGR WHERE DEL = 'N'"), "1");
  expect({{"DELETE /api/holiday_groups?id=*", "", "0 11f"}, {"DELETE /api/holiday_groups", "", "0 11f"}});
  EXPECT_EQ(stored("SELECT HOLGRUID FROM T_HOLGR WHERE DEL = 'N'"), "");
}

TEST_F(HolidayGroups, HaveHolidays) {
  const char* const holiday = R"({"Holiday": {"name": "b", "start_date": "2027-05-01T00:00:00.00Z"}})";
  expect({
      {"GET /api/holiday_groups/1/holidays", "", R"(0 {"HolidayCollection":{"total":"2","rows":[{"id":"0",)"},
      {"GET /api/holiday_groups/2/holidays", "", R"(0 {"HolidayCollection":{"total":"0"}})"},
      {"GET /api/holiday_groups/9/holidays", "", "30"},
      {"GET /api/holiday_groups/x1/holidays", "", "30"},
      {"GET /api/holiday_groups/1/holidays/1", "", R"(0 {"Holiday":{"id":"1","name":"May Day",)"},
      {"GET /api/holiday_groups/1/holidays/2", "", "30"},
      {"GET /api/holiday_groups/x/holidays/1", "", "30"},
      {"PUT /api/holiday_groups/1/holidays", holiday, "103"},
      {"DELETE /api/holiday_groups/1/holidays/1", "", "103"},

      {"POST /api/holiday_groups/x/holidays", "", "700"},
      {"POST /api/holiday_groups/x/holidays", holiday, "1000"},
      {"POST /api/holiday_groups/9/holidays", holiday, "30"},
      {"DELETE /api/holiday_groups/x/holidays", "", "1000"},
      {"DELETE /api/holiday_groups/1/holidays?id=0+2", "", "30"},
      {"DELETE /api/holiday_groups/1/holidays?id=*", "", "30"},
  });
  EXPECT_EQ(stored("SELECT COUNT(*) FROM T_HOL"), "2");
  EXPECT_EQ(versions(), "1; 2");

  // Each change is one of the group, or terminals would never hear of it.
  expect({{"POST /api/holiday_groups/2/holidays", holiday, R"(0 11f {"Holiday":{"id":"0","name":"b"}})"}});
  EXPECT_EQ(versions(), "1; 3");
  expect({{"DELETE /api/holiday_groups/1/holidays?id=0", "", "0 11f"}});
  EXPECT_EQ(versions(), "4; 3");
  expect({{"DELETE /api/holiday_groups/1/holidays", "", "0 11f"},
          {"DELETE /api/holiday_groups/9/holidays", "", "0 11f"}});
  EXPECT_EQ(versions(), "5; 3");
  EXPECT_EQ(stored("SELECT HOLGRUID || NM FROM T_HOL"), "2b");
  EXPECT_EQ(stored("SELECT group_concat(NM) FROM T_HOLGR"), "Feasts,Fairs");

  connection()->execute("CREATE TRIGGER broken BEFORE UPDATE ON T_HOLGR BEGIN SELECT RAISE(ABORT, 'x'); END");
  expect({{"POST /api/holiday_groups/2/holidays", holiday, "800"}});
  EXPECT_EQ(stored("SELECT HOLGRUID || NM FROM T_HOL"), "2b");
}

}  // namespace
