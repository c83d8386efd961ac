#include "rest/door_handler.h"

#include "rules_test.h"

namespace {

using Doors = RulesTest<DoorHandler>;

std::string door(const std::string& name, int device) {
  const std::string id = R"({"id": )" + std::to_string(device) + "}";
  return R"({"name": ")" + name + R"(", "door_group_id": {"id": 1}, "entry_device_id": )" + id +
         R"(, "relay_output_id": {"device_id": )" + id + "}}";
}

TEST_F(Doors, AreCreatedAndRead) {
  const std::string gate = door("Gate", 30), one = R"({"Door": )" + gate + "}";
  const std::string broken = one.substr(0, one.size() - 2) + R"(, "trigger_actions": [{}]}})";
  expect({
      {"POST /api/doors", "", "700"},
      {"POST /api/doors", R"({"Door": {}})", "131096"},
      {"POST /api/doors", broken.c_str(), R"(150 {"DoorCollection":{"total":"0"}})"},
      {"POST /api/doors", R"({"DoorCollection": {"rows": []}})",
       R"(0 11c 11d {"DoorCollection":{"total":"0"}})"},
      {"POST /api/doors", one.c_str(),
       R"(0 11c 11d {"DoorCollection":{"total":"1","rows":[{"id":"3","name":"Gate"}]}})"},
      {"POST /api/doors/3", one.c_str(), "103"},
      {"PATCH /api/doors", "", "103"},
      {"GET /api/doors?group_id=2", "",
       R"(0 {"DoorCollection":{"total":"1","rows":[{"id":"2","name":"Safe",)"},
      {"GET /api/doors/3", "", R"(0 {"Door":{"id":"3","name":"Gate",)"},
      {"GET /api/doors/9", "", "601"},
      {"GET /api/doors?order_by=size", "", "65638"},
  });
  EXPECT_EQ(stored("SELECT group_concat(MODFLG || ' ' || TARGET || ' ' || DSCR) FROM T_ADT"),
            "C Door ids:{3},columns{name,door_group_id,entry_device_id,relay_output_id}");
}

TEST_F(Doors, AreChanged) {
  const char* const described = R"({"Door": {"description": "d"}})";
  expect({
      {"PUT /api/doors", described, "103"},
      {"PUT /api/doors?id=x", "", "700"},
      {"PUT /api/doors/9", R"({"Door": {}})", "702"},
      {"PUT /api/doors?id=9+x", described, "1000"},
      {"PUT /api/doors?id=1+9", described, "601"},
  });
  EXPECT_EQ(stored("SELECT count(*) FROM T_DR WHERE DSCR = 'd'"), "0");
  expect({{"PUT /api/doors?id=*&query=safe", described, "0 11c 11d"}});
  EXPECT_EQ(stored("SELECT count(*) FROM T_DR WHERE DSCR = 'd'"), "2");

  // The level Night opened the group that the door has left.
  expect({{"PUT /api/doors/2", R"({"Door": {"door_group_id": {"id": 1}}})", "0 11c 11d"}});
  EXPECT_EQ(stored("SELECT group_concat(LSTMOD) FROM T_ACSLVL"), "1,3");
}

TEST_F(Doors, AreDeleted) {
  expect({
      {"DELETE /api/doors", "", "601"},
      {"DELETE /api/doors?id=1+9", "", "601"},
      {"DELETE /api/doors?id=9+x", "", "1000"},
      {"DELETE /api/doors/1", "", "0 11c 11d"},
      {"DELETE /api/doors?id=*&query=nothing", "", "0 11c 11d"},
      {"DELETE /api/doors?id=*", "", "601"},
  });
  EXPECT_EQ(stored("SELECT count(*) FROM T_DR WHERE DEL = 'N'"), "0");
}

TEST_F(Doors, DoWhatOperatorsSay) {
  const char* const doors = R"({"DoorCollection": {"rows": [{"id": 1}]}})";
  expect({
      {"POST /api/doors/open", doors, "0 13d"},
      {"POST /api/doors/lock", doors, "0 13e"},
      {"POST /api/doors/unlock", doors, "0 13f"},
      {"POST /api/doors/clear_alarm", doors, "0 140"},
      {"POST /api/doors/clear_apb", doors, "0 141"},
      {"POST /api/doors/status", "", "0 13a"},
      {"GET /api/doors/open", doors, "102"},
  });
}

}  // namespace
