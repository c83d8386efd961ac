#include "rest/access_group_handler.h"

#include "rules_test.h"

namespace {

using AccessGroups = RulesTest<AccessGroupHandler>;

TEST_F(AccessGroups, AreCreated) {
  expect({
      {"POST /api/access_groups", "", "700"},
      {"POST /api/access_groups", R"({"AccessGroup": {"access_levels": [{"id": 1}, {"id": 2}]}})", "650"},
      {"POST /api/access_groups", R"({"AccessGroup": {"access_levels": [{"id": 1}]}})", "653"},
      {"POST /api/access_groups",
       R"({"AccessGroup": {"name": "Staff", "access_levels": [{"id": 1}], "users": [{"user_id": 7}]}})",
       R"(0 11b {"AccessGroup":{"id":"1","name":"Staff"}})"},
      {"POST /api/access_groups", R"({"AccessGroup": {"name": "Staff"}})", "652"},
      {"POST /api/access_groups/1", R"({"AccessGroup": {"name": "Guests"}})", "400"},
      {"PATCH /api/access_groups", "", "103"},
      {"PATCH /api/access_groups/1", "", "103"},
  });
}

TEST_F(AccessGroups, AreRead) {
  expect({{"GET /api/access_groups", "", R"(0 {"AccessGroupCollection":{"total":"0"}})"}});
  connection()->execute(
      "INSERT INTO T_ACSGR (ACSGRUID, NM, DEL) VALUES (1, 'Staff', 'N'), (2, 'Guests', 'N'), (3, 'X', 'Y');"
      "INSERT INTO T_ACSGRLVLS VALUES (1, 2)");
  expect({
      {"GET /api/access_groups?query=night+nothing&order_by=name", "",
       R"(0 {"AccessGroupCollection":{"total":"1","rows":[{"id":"1","name":"Staff","description":"","user_count":"0",)"
       R"("access_levels":[{"id":"2","name":"Night","description":""}]}]}})"},
      {"GET /api/access_groups?order_by=name:false&limit=1&offset=0", "",
       R"(0 {"AccessGroupCollection":{"total":"2","rows":[{"id":"2","name":"Guests",)"},
      {"GET /api/access_groups/1", "",
       R"(0 {"AccessGroup":{"id":"1","name":"Staff","description":"","user_count":"0",)"
       R"("access_levels":[{"id":"2","name":"Night","description":""}]}})"},
      {"GET /api/access_groups/3", "", "30"},
      {"GET /api/access_groups/99999999999", "", "30"},
  });
}

TEST_F(AccessGroups, AreChanged) {
  connection()->execute("INSERT INTO T_ACSGR (ACSGRUID, NM) VALUES (1, 'Staff'), (2, 'Guests')");
  const char* const named = R"({"AccessGroup": {"name": "Guests"}})";
  const char* const described = R"({"AccessGroup": {"description": "d"}})";
  expect({
      {"PUT /api/access_groups", "", "103"},
      {"PUT /api/access_groups?id=+", named, "103"},
      {"PUT /api/access_groups?id=9", "", "700"},
      {"PUT /api/access_groups?id=9", R"({"AccessGroup": {}})", "702"},
      {"PUT /api/access_groups?id=1+9", R"({"AccessGroup": {"access_levels": [{"id": 2}]}})", "30"},
      {"PUT /api/access_groups?id=1+x", described, "30"},
      {"PUT /api/access_groups?id=1+2", R"({"AccessGroup": {"name": "New", "access_levels": [{"id": 2}]}})",
       "650"},
      {"PUT /api/access_groups?id=1+2", R"({"AccessGroup": {"name": "New"}})", "652"},
      {"PUT /api/access_groups/1", named, "652"},
      {"PUT /api/access_groups/2", named, "0 11b"},
      {"PUT /api/access_groups?id=*&query=nobody", named, "800"},
  });
  EXPECT_EQ(stored("SELECT group_concat(NM || ifnull(DSCR, '')) FROM T_ACSGR"), "Staff,Guests");
  expect({{"PUT /api/access_groups?id=*&query=guest", R"({"AccessGroup": {"name": "Visitors"}})", "0 11b"},
          {"PUT /api/access_groups?id=1+2", described, "0 11b"}});
  EXPECT_EQ(stored("SELECT group_concat(NM || ifnull(DSCR, '')) FROM T_ACSGR"), "Staffd,Visitorsd");

  quorvex::Configuration::instance().setUserSyncMethod(2);
  expect({{"PUT /api/access_groups/1", described, "0 11a"}});
}

TEST_F(AccessGroups, AreDeleted) {
  connection()->execute("INSERT INTO T_ACSGR (ACSGRUID, NM) VALUES (1, 'A'), (2, 'B'), (3, 'C'), (4, 'D')");
  expect({
      {"DELETE /api/access_groups?id=1+9", "", "30"},
      {"DELETE /api/access_groups?id=*&query=nobody", "", "800"},
      {"DELETE /api/access_groups/1", "", "0 11d 11b"},
      {"DELETE /api/access_groups/1", "", "30"},
      {"DELETE /api/access_groups?id=*&query=b", "", "0 11d 11b"},
  });
  EXPECT_EQ(stored("SELECT group_concat(NM) FROM T_ACSGR WHERE DEL = 'N'"), "C,D");
  expect({{"DELETE /api/access_groups", "", "0 11d 11b"}, {"DELETE /api/access_groups?id=*", "", "800"}});
  EXPECT_EQ(stored("SELECT count(*) FROM T_ACSGR WHERE DEL = 'N'"), "0");
}

}  // namespace
