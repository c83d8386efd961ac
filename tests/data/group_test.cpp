#include "data/device.h"
#include "data/device_group.h"
#include "data/door.h"
#include "support/entity_cases.h"

namespace quorvex::data {

TEST(DoorGroup, TreeSurvivesLoadAndSave) {
  expectCases<DoorGroup>({
      {R"({"id":"7","name":"East","description":"d","parent_id":{"id":"1","name":"All"},"depth":"2","doors":[)"
       R"({"id":"3","name":"Gate","status":"0"}],"door_groups":[{"id":"8","name":"Hall","parent_id":{"id":"7"},)"
       R"("depth":"3","door_groups":[{"id":"9","name":"Stairs"}]}]})"},
      {R"({"id":"7","doors":[{"id":"3","description":"d"}]})", R"({"id":"7","doors":[{"id":"3"}]})"},
  });
  for (const char* none : {"null", "1", "{}", "{\"name\":\"All\"}"}) {
    const auto group = fromJson<DoorGroup>(parseJson("{\"id\":7,\"parent_id\":" + std::string(none) + "}"));
    EXPECT_FALSE(group.isSet(DoorGroup::_PARENT_ID)) << none;
    EXPECT_EQ(group.getArguments().size(), 1u) << none;
  }
}

TEST(DeviceGroup, NothingNamesAGroupWithoutAnId) {
  expectCases<DeviceGroup>({
      {R"({"id":"7","name":"","description":"d","parent_id":{"id":"3","name":"All"},"depth":"2","devices":[)"
       R"({"id":"10","name":"A"}],"device_groups":[{"id":"8","name":"Hall","depth":"3"}]})"},
      {R"({"id":"0","name":"x","depth":"1","parent_id":{"id":"0"}})", R"({"depth":"1"})"},
  });
}

TEST(DeviceGroup, TreeForm) {
  const auto group = fromJson<DeviceGroup>(parseJson(
      R"({"id":"1","name":"All","description":"d","depth":"0","device_groups":[{"id":"8","name":"Hall",)"
      R"("parent_id":{"id":"1"},"depth":"1","devices":[{"id":"10","name":"A"}]}]})"));
  ptree tree;
  group.saveRecursive(tree);
  EXPECT_EQ(writeJson(tree, false),
            R"({"id":"1","name":"All","depth":"0","device_groups":[{"id":"8","name":"Hall","depth":"1",)"
            R"("devices":[{"id":"10","name":"A"}]}]})"
            "\n");
}

}  // namespace quorvex::data
