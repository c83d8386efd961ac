#include "rest/door_group_handler.h"

#include "rules_test.h"

namespace {

using DoorGroups = RulesTest<DoorGroupHandler>;

TEST_F(DoorGroups, AreCreatedAndRead) {
  const char* const vault = R"({"DoorGroup": {"name": "Vault", "parent_id": {"id": 2}}})";
  expect({
      {"POST /api/door_groups", R"({"Door": {}})", "700"},
      {"POST /api/door_groups", R"({"DoorGroup": {}})", "702"},
      {"POST /api/door_groups", R"({"DoorGroup": {"name": "Loose"}})", "800"},
      {"POST /api/door_groups", vault, R"(0 {"DoorGroup":{"id":"3","name":"Vault"}})"},
      {"POST /api/door_groups", vault, "65653"},
      {"POST /api/door_groups/3", vault, "103"},
      {"PATCH /api/door_groups", "", "103"},
      {"GET /api/door_groups?query=a", "", R"(0 {"DoorGroupCollection":{"total":"3","rows":[{"id":"1",)"},
      {"GET /api/door_groups?query=nothing", "", R"(0 {"DoorGroupCollection":{"total":"0"}})"},
      {"GET /api/door_groups/2", "",
       R"(0 {"DoorGroup":{"id":"2","name":"Cellar","parent_id":{"id":"1","name":"All Doors"},"depth":"1",)"
       R"("doors":[{"id":"2","name":"Safe","status":"0"}],"door_groups":[{"id":"3",)"},
      {"GET /api/door_groups/9", "", "607"},
  });
  EXPECT_EQ(trail(), "C DoorGroup ids:{3},columns{name,parent_id}");
}

TEST_F(DoorGroups, AreChanged) {
  const char* const described = R"({"DoorGroup": {"description": "d"}})";
  expect({
      {"PUT /api/door_groups", "", "30"},
      {"PUT /api/door_groups?id=x", "", "700"},
      {"PUT /api/door_groups?id=x", R"({"DoorGroup": {}})", "702"},
      {"PUT /api/door_groups?id=9+x", described, "1000"},
      {"PUT /api/door_groups?id=2+9", described, "607"},
      {"PUT /api/door_groups?id=", described, "800"},
      {"PUT /api/door_groups/1", described, "800"},
      {"PUT /api/door_groups/2", R"({"DoorGroup": {"parent_id": {"id": 2}}})", "65638"},
  });
  EXPECT_EQ(stored("SELECT count(*) FROM T_DRGR WHERE DSCR = 'd'"), "0");
  expect({{"PUT /api/door_groups/2", described, "0"}, {"PUT /api/door_groups?id=*", described, "0"}});
  EXPECT_EQ(trail(), "U DoorGroup ids:{2},columns{description}; U DoorGroup ids:{*},columns{description}");
}

TEST_F(DoorGroups, TakeTheirDoorsAlong) {
  expect({
      {"DELETE /api/door_groups?id=2+x", "", "1000"},
      {"DELETE /api/door_groups?id=2+9", "", "607"},
      {"DELETE /api/door_groups?id=", "", "800"},
      {"DELETE /api/door_groups?id=*&query=nothing", "", "800"},
      {"DELETE /api/door_groups?id=*&query=cellar", "", "0 11c 11d"},
  });
  EXPECT_EQ(stored("SELECT NM FROM T_DR WHERE DEL = 'N'"), "Front");
  expect({{"DELETE /api/door_groups", "", "0 11c 11d"}, {"DELETE /api/door_groups?id=*", "", "0 11c 11d"}});
  EXPECT_EQ(stored("SELECT NM FROM T_DR WHERE DEL = 'N'"), "");
  expect({{"DELETE /api/door_groups/1", "", "0 11c 11d"}});
  EXPECT_EQ(stored("SELECT DRGRUID FROM T_DRGR WHERE DEL = 'N'"), "1");
  EXPECT_EQ(trail(),
            "D DoorGroup ids:{*}; D DoorGroup ids:{all}; D DoorGroup ids:{all}; D DoorGroup ids:{1}");
}

}  // namespace
