#include "rest/device_group_handler.h"

#include "rules_test.h"

namespace {

// The terminals A and B, each with a door, are in the groups West and East, and C is in none.
class DeviceGroups : public RulesTest<DeviceGroupHandler> {
 protected:
  DeviceGroups() {
    connection()->execute(
        "INSERT INTO T_DEVGR (DEVGRUID, NM, DEP, PARENTDEVGRUID) VALUES (2, 'West', 1, 1), (3, 'East', 1, 1);"
        "UPDATE T_DEV SET DEVGRUID = DEVID / 10 + 1 WHERE DEVID < 30");
  }
  std::string devices() { return stored("SELECT NM FROM T_DEV WHERE DEL = 'N'"); }
};

TEST_F(DeviceGroups, AreCreatedAndRead) {
  const char* const hall = R"({"DeviceGroup": {"name": "Hall", "parent_id": {"id": 2}}})";
  expect({
      {"POST /api/device_groups", "", "700"},
      {"POST /api/device_groups", R"({"DeviceGroup": {}})", "800"},
      {"POST /api/device_groups", hall, R"(0 {"DeviceGroup":{"id":"4","name":"Hall"}})"},
      {"POST /api/device_groups/9", hall, "65645"},
      {"POST /api/device_groups/9", R"({"DeviceGroup": {"name": "Hall", "parent_id": {"id": 3}}})",
       R"(0 {"DeviceGroup":{"id":"5","name":"Hall"}})"},
      {"PATCH /api/device_groups", "", "103"},
      {"PATCH /api/device_groups/2", "", "103"},
      {"GET /api/device_groups?group_id=1", "",
       R"(0 {"DeviceGroupCollection":{"total":"2","rows":[{"id":"3","name":"East",)"},
      {"GET /api/device_groups?query=nothing", "", R"(0 {"DeviceGroupCollection":{"total":"0"}})"},
      {"GET /api/device_groups/1?recursive=TRUE", "",
       R"(0 {"DeviceGroup":{"id":"1","name":"All Devices","depth":"0","device_groups":[{"id":"3","name":"East",)"
       R"("parent_id":)"},
      {"GET /api/device_groups/1?recursive=true", "",
       R"(0 {"DeviceGroup":{"id":"1","name":"All Devices","depth":"0","device_groups":[{"id":"3","name":"East",)"
       R"("depth":"1","devices":[{"id":"20",)"},
      {"GET /api/device_groups/9", "", "201"},
      {"DELETE /api/device_groups/search", "", "0"},
      {"PATCH /api/device_groups/search", "", "103"},
  });
  EXPECT_EQ(trail(), "C DeviceGroup ids:{4},columns{name,parent_id}; C DeviceGroup ids:{5}");
}

TEST_F(DeviceGroups, AreChanged) {
  const char* const described = R"({"DeviceGroup": {"description": "d"}})";
  expect({
      {"PUT /api/device_groups?id=", "", "400"},
      {"PUT /api/device_groups?id=x", "", "700"},
      {"PUT /api/device_groups?id=x", R"({"DeviceGroup": {}})", "702"},
      {"PUT /api/device_groups?id=9+x", described, "1000"},
      {"PUT /api/device_groups?id=2+9", described, "201"},
      {"PUT /api/device_groups?id=*&query=nothing", described, "800"},
      {"PUT /api/device_groups/2", R"({"DeviceGroup": {"name": "East"}})", "65645"},
      {"PUT /api/device_groups/2", R"({"DeviceGroup": {"parent_id": {"id": 2}}})", "65706"},
      {"PUT /api/device_groups/1", R"({"DeviceGroup": {"parent_id": {"id": 2}}})", "65706"},
      {"PUT /api/device_groups/2", R"({"DeviceGroup": {"device_groups": [{"id": 1}]}})", "65706"},
      {"PUT /api/device_groups/2", R"({"DeviceGroup": {"devices": null}})", "700"},
      {"PUT /api/device_groups/2", R"({"DeviceGroup": {"devices": ["10"]}})", "700"},
      {"PUT /api/device_groups/2", R"({"DeviceGroup": {"devices": [{"id": 10}, {"id": 99}]}})", "800"},
  });
  EXPECT_EQ(stored("SELECT count(*) FROM T_DEVGR WHERE DSCR = 'd'"), "0");
  expect({
      {"PUT /api/device_groups?id=*&query=st", described, "0"},
      {"PUT /api/device_groups/2", R"({"DeviceGroup": {"devices": [{"id": 10}, {"id": 30}]}})", "0"},
  });
  EXPECT_EQ(trail(), "U DeviceGroup ids:{*},columns{description}; U DeviceGroup ids:{2},columns{devices}");
  EXPECT_EQ(devices(), "A; B; C");
}

TEST_F(DeviceGroups, TakeLeaveOfTheDevicesThatTheyLose) {
  const auto leaving = [&](const std::string& line, const std::string& body = "") {
    const WebRequest request = send(line, body);
    EXPECT_EQ(request.response.errorCode(), 0) << line;
    return textOf(request.task);
  };
  const auto farewell = [](const std::string& id) {
    return R"(112 {"DeviceCollection":{"total":"1","rows":[{"id":")" + id + R"("}]}})";
  };
  expect({
      {"DELETE /api/device_groups?id=2+x", "", "1000"},
      {"DELETE /api/device_groups?id=2+9", "", "500"},
      {"DELETE /api/device_groups/9", "", "500"},
      {"DELETE /api/device_groups?id=*&query=nothing", "", "800"},
  });
  EXPECT_EQ(devices(), "A; B; C");
  EXPECT_EQ(leaving("PUT /api/device_groups/2", R"({"DeviceGroup": {"devices": []}})"), farewell("10"));
  EXPECT_EQ(stored("SELECT NM FROM T_DR WHERE INSDEVUID IS NULL"), "Front") << "its door has lost its reader";
  EXPECT_EQ(leaving("DELETE /api/device_groups?id=*&query=east"), farewell("20"));
  EXPECT_EQ(leaving("DELETE /api/device_groups"), farewell("30"));
  expect({{"DELETE /api/device_groups", "", "0"}});
  EXPECT_EQ(devices(), "");
  EXPECT_EQ(stored("SELECT DEVGRUID FROM T_DEVGR WHERE DEL = 'N'"), "1");
  EXPECT_EQ(trail(),
            "U DeviceGroup ids:{2},columns{devices}; D DeviceGroup ids:{*}; D DeviceGroup ids:{all}; "
            "D DeviceGroup ids:{all}");
}

TEST_F(DeviceGroups, HaveTerminalsForgetTheDoors) {
  expect({{"DELETE /api/device_groups/2", "", "0 11c 11d 112&"}});
}

}  // namespace
