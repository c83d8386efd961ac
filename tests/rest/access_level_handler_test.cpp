#include "rest/access_level_handler.h"

#include "rules_test.h"

namespace {

using AccessLevels = RulesTest<AccessLevelHandler>;

TEST_F(AccessLevels, AreCreatedAndRead) {
  expect({
      {"POST /api/access_levels", "", "700"},
      {"POST /api/access_levels", R"({"AccessLevel": {"name": "Day"}})", "652"},
      {"POST /api/access_levels",
       R"({"AccessLevel": {"name": "Gate", "access_level_items":)"
       R"( [{"doors": [{"id": 1}], "schedule_id": {"id": 1}}]}})",
       R"(0 11c {"AccessLevel":{"id":"3","name":"Gate"}})"},
      {"POST /api/access_levels", R"({"AccessLevel": {}})", R"(0 11c {"AccessLevel":{"id":"4"}})"},
      {"POST /api/access_levels/1", "", "400"},
      {"PATCH /api/access_levels", "", "103"},
      {"PATCH /api/access_levels/1", "", "103"},
      {"GET /api/access_levels?query=gate", "",
       R"(0 {"AccessLevelCollection":{"total":"1","rows":[{"id":"3","name":"Gate","description":"","access_level_items":[{"id":"3",)"
       R"("doors":[{"id":"1","name":"Front"}],"schedule_id":{"id":"1","name":"Always"}}]}]}})"},
      {"GET /api/access_levels/3", "",
       R"(0 {"AccessLevel":{"id":"3","name":"Gate","description":"","access_level_items":[{"id":"3",)"
       R"("doors":[{"id":"1","name":"Front"}],"schedule_id":{"id":"1","name":"Always"}}]}})"},
      {"GET /api/access_levels?query=nothing", "", R"(0 {"AccessLevelCollection":{"total":"0"}})"},
      {"GET /api/access_levels/9", "", "30"},
  });
}

TEST_F(AccessLevels, AreChangedOneAtATime) {
  const char* const day = R"({"AccessLevel": {"name": "Day"}})";
  const char* const described = R"({"AccessLevel": {"description": "d"}})";
  expect({
      {"PUT /api/access_levels?id=", day, "103"},
      {"PUT /api/access_levels?id=1+2", "", "700"},
      {"PUT /api/access_levels?id=1+2", R"({"AccessLevel": {}})", "702"},
      {"PUT /api/access_levels?id=1+x", described, "652"},
      {"PUT /api/access_levels?id=*", described, "652"},
      {"PUT /api/access_levels?id=x", day, "652"},
      {"PUT /api/access_levels/2", day, "652"},
      {"PUT /api/access_levels/9", described, "30"},
      {"PUT /api/access_levels?id=*&query=nothing", described, "800"},
  });
  EXPECT_EQ(stored("SELECT group_concat(NM || ifnull(DSCR, '')) FROM T_ACSLVL"), "Day,Night");
  expect({
      {"PUT /api/access_levels/1", day, "0 11c"},
      {"PUT /api/access_levels?id=*&query=night", described, "0 11c"},
  });
  EXPECT_EQ(stored("SELECT group_concat(NM || ifnull(DSCR, '')) FROM T_ACSLVL"), "Day,Nightd");
}

TEST_F(AccessLevels, AreDeleted) {
  expect({
      {"DELETE /api/access_levels?id=1+9", "", "30"},
      {"DELETE /api/access_levels?id=*&query=nothing", "", "800"},
      {"DELETE /api/access_levels?id=*&query=day", "", "0 11c"},
      {"DELETE /api/access_levels/1", "", "30"},
  });
  EXPECT_EQ(stored("SELECT group_concat(NM) FROM T_ACSLVL WHERE DEL = 'N'"), "Night");
  expect({{"DELETE /api/access_levels?id=*", "", "0 11c"}, {"DELETE /api/access_levels", "", "0 11c"}});
  EXPECT_EQ(stored("SELECT count(*) FROM T_ACSLVL WHERE DEL = 'N'"), "0");
}

}  // namespace
