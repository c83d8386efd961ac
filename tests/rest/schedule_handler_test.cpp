#include "rest/schedule_handler.h"

#include "rules_test.h"

namespace {

using Schedules = RulesTest<ScheduleHandler>;

TEST_F(Schedules, AreCreatedAndRead) {
  expect({
      {"POST /api/schedules", R"({"Door": {}})", "700"},
      {"POST /api/schedules",
       R"({"Schedule": {"name": "Office", "daily_schedules": [{"time_segments": [{"start_time": 540}]}]}})",
       R"(0 11e {"Schedule":{"id":"2","name":"Office"}})"},
      {"POST /api/schedules/2", "", "400"},
      {"PATCH /api/schedules", "", "103"},
      {"PATCH /api/schedules/2", "", "103"},
      {"GET /api/schedules?query=office", "",
       R"(0 {"ScheduleCollection":{"total":"1","rows":[{"id":"2","name":"Office","description":"",)"},
      {"GET /api/schedules/2", "", R"(0 {"Schedule":{"id":"2","name":"Office","description":"",)"},
      {"GET /api/schedules?query=nothing", "", R"(0 {"ScheduleCollection":{"total":"0"}})"},
      {"GET /api/schedules/9", "", "604"},
      {"GET /api/schedules/99999999999", "", "604"},
  });
}

class OwnSchedules : public Schedules {
 protected:
  OwnSchedules() {
    connection()->execute("INSERT INTO T_SCH (SCHUID, NM) VALUES (2, 'Office'), (3, 'Shift'), (4, 'Night')");
  }
};

TEST_F(OwnSchedules, AreChanged) {
  const char* const described = R"({"Schedule": {"description": "d"}})";
  expect({
      {"PUT /api/schedules/01", "", "106"},
      {"PUT /api/schedules/0", "", "106"},
      {"PUT /api/schedules/99999999999", "", "1000"},
      {"PUT /api/schedules", described, "103"},
      {"PUT /api/schedules?id=1", "", "700"},
      {"PUT /api/schedules?id=1", R"({"Schedule": {}})", "702"},
      {"PUT /api/schedules?id=9+01", described, "106"},
      {"PUT /api/schedules?id=+1.0", described, "604"},
      {"PUT /api/schedules?id=2+9", described, "604"},
      {"PUT /api/schedules?id=*&query=always", described, "800"},
  });
  EXPECT_EQ(stored("SELECT count(*) FROM T_SCH WHERE DSCR = 'd'"), "0");
  expect({
      {"PUT /api/schedules/4", R"({"Schedule": {"id": 7, "name": "Late"}})",
       R"(0 11e {"Schedule":{"id":"7","name":"Late"}})"},
      {"PUT /api/schedules?id=*", described, R"(0 11e {"Schedule":{"id":"0"}})"},
  });
  EXPECT_EQ(stored("SELECT group_concat(SCHUID || NM) FROM T_SCH WHERE DSCR = 'd'"), "2Office,3Shift,4Late");
}

TEST_F(OwnSchedules, AreDeleted) {
  expect({
      {"DELETE /api/schedules/1", "", "106"},
      {"DELETE /api/schedules?id=3+1", "", "106"},
      {"DELETE /api/schedules?id=3+9", "", "604"},
      {"DELETE /api/schedules?id=*&query=always", "", "800"},
      {"DELETE /api/schedules/2", "", "0 11e"},
      {"DELETE /api/schedules?id=*&query=shift", "", "0 11e"},
  });
  EXPECT_EQ(stored("SELECT group_concat(SCHUID) FROM T_SCH WHERE DEL = 'N'"), "1,4");
  expect({{"DELETE /api/schedules?id=*", "", "0 11e"}, {"DELETE /api/schedules", "", "0 11e"}});
  EXPECT_EQ(stored("SELECT group_concat(SCHUID) FROM T_SCH WHERE DEL = 'N'"), "1");
}

}  // namespace
