#include "data/access_group.h"

#include "data/access_level.h"
#include "support/entity_cases.h"

namespace quorvex::data {

TEST(AccessGroup, MembersAndLevels) {
  expectCases<AccessGroup>({
      {"{}", R"({"id":"0","name":"","user_count":"0"})"},
      {R"({"id":"1","name":"Staff","description":"d","users":[{"user_id":"7","name":"Kim"}],"user_count":"1",)"
       R"("user_groups":[{"id":"2","name":"Guards","users":[{"user_id":"8","name":"Lee"}],"user_count":"1"}],)"
       R"("access_levels":[{"id":"3","name":"Day","description":"d","access_level_items":[)"
       R"({"id":"4","doors":[{"id":"5","name":"Front"}],"schedule_id":{"id":"1","name":"Always"}},)"
       R"({"id":"5","door_group_id":{"id":"6","name":"Gates"}}]}]})"},
      {R"({"users":[{"user_id":"0"}]})", "code 131073"},
      {"{\"name\":\"" + std::string(49, 'a') + "\"}", "invalid length of name"},
      {"{\"access_levels\":[{\"description\":\"" + std::string(2049, 'a') + "\"}]}",
       "invalid length of description"},
  });
}

TEST(AccessGroup, InListsMemberGroupsOnlyCountTheirUsers) {
  const auto group = fromJson<AccessGroup>(
      parseJson(R"({"id":"1","name":"Staff","user_groups":[{"id":"2","users":[{"user_id":"8"}]}]})"));
  ptree tree;
  group.save(tree, false);
  EXPECT_EQ(writeJson(tree, false),
            R"({"id":"1","name":"Staff","user_count":"0","user_groups":[{"id":"2","user_count":"1"}]})"
            "\n");
}

TEST(AccessLevel, ItemsNameTheirDoorGroupByAnObject) {
  expectCases<AccessLevelItem>({{R"({"id":"3","door_group_id":"12","doors":[{}]})", R"({"id":"3"})"}});
}

}  // namespace quorvex::data
