#include "data/user_group.h"

#include "data/device.h"
#include "data/device_group.h"
#include "data/permission.h"
#include "data/schedule.h"
#include "data/user.h"
#include "support/entity_cases.h"

namespace quorvex::data {

TEST(UserGroup, FormsAndRules) {
  expectCases<UserGroup>({
      {"{}", R"({"id":"0","user_count":"0"})"},
      {R"({"id":"2","name":"Guards","description":"d","parent_id":{"id":"1","name":"All"},"depth":"1",)"
       R"("inherited":"false","start_datetime":"2015-03-04T05:06:07.00Z",)"
       R"("expiry_datetime":"2015-03-04T05:06:07.00Z","security_level":"3","disable_user":"true",)"
       R"("permission_id":"1","private_operation_mode":[{"operation_method":"1","operation_mode":"2"}],)"
       R"("users":[{"user_id":"7","name":"Kim"}],"user_count":"1","user_groups":[{"id":"3","name":"Night"}],)"
       R"("sync_devices":[{"id":"10","name":"Gate"}],"sync_device_groups":[{"id":"4","name":"Gates"}]})"},
      {R"({"id":"2","parent_id":"1"})", R"({"id":"2","user_count":"0"})"},
      {R"({"expiry_datetime":"2099-12-31T00:00:00.00Z"})",
       R"({"id":"0","expiry_datetime":"2031-01-01T23:59:59.00Z","user_count":"0"})"},
      {R"({"start_datetime":"2015-03-04T05:06:07.00Z","expiry_datetime":"2015-03-04T05:06:06.00Z"})",
       "expirty_time must be greater than start_time"},
      {"{\"name\":\"" + std::string(49, 'a') + "\"}", "invalid length of name"},
      {"{\"description\":\"" + std::string(2049, 'a') + "\"}", "invalid length of description"},
  });
}

// A slip would otherwise delete whoever is missing from the list, or a period.
TEST(UserGroup, NoSlipMeansNone) {
  for (const char* json : {R"({"user_groups":["8"]})", R"({"user_groups":{"id":"8"}})",
                           R"({"user_groups":"x"})", R"({"users":[{"user_id":"7"},"8"]})",
                           R"({"expiry_datetime":"2031-01-01"})", R"({"start_datetime":"tomorrow"})",
                           R"({"expiry_datetime":["2031-01-01T00:00:00Z"]})", R"({"inherited":"FALSE"})"})
    EXPECT_THROW(fromJson<UserGroup>(parseJson(json)), std::runtime_error) << json;
  EXPECT_THROW(fromJson<DeviceGroup>(parseJson(R"({"devices":["8"]})")), std::runtime_error);
  for (const char* channels : {R"("x")", R"([{"slave_devices":"8"}])", R"({"slave_devices":[{"id":"8"}]})"})
    EXPECT_THROW(fromJson<Device>(parseJson(R"({"rs485":{"channels":)" + std::string(channels) + "}}")),
                 std::runtime_error)
        << channels;
  EXPECT_THROW(fromJson<User>(parseJson(R"({"disabled":"TRUE"})")), std::runtime_error);
  EXPECT_THROW(fromJson<TimeSegment>(parseJson(R"({"start_time":"18:00"})")), std::runtime_error);
  EXPECT_THROW(fromJson<Holiday>(parseJson(R"({"start_date":"2026-12-25"})")), std::runtime_error);
  const auto emptied =
      fromJson<UserGroup>(parseJson(R"({"user_groups":[],"users":"","expiry_datetime":null})"));
  for (const int field : {UserGroup::_USER_GROUPS, UserGroup::_USERS, UserGroup::_EXPIRY_TIME})
    EXPECT_TRUE(emptied.isSet(field)) << field;
}

TEST(UserGroup, TreeAndCount) {
  auto group = fromJson<UserGroup>(parseJson(
      R"({"id":"1","name":"All","description":"d","depth":"0","users":[{"user_id":"7","name":"Kim"}],)"
      R"("user_groups":[{"id":"2","name":"Guards","depth":"1","user_groups":[{"id":"3","name":"Night"}]}]})"));
  const std::string children =
      R"("user_groups":[{"id":"2","name":"Guards","depth":"1","user_groups":[{"id":"3","name":"Night"}]}]})"
      "\n";
  ptree tree, recursive, counted;
  group.saveRecursive(tree);
  EXPECT_EQ(writeJson(tree, false),
            R"({"id":"1","name":"All","depth":"0","users":[{"user_id":"7","name":"Kim"}],)" + children);
  group.setValue(UserGroup::_USER_COUNT, 500);  // as a store has counted them
  group.save(counted, true, true);
  EXPECT_EQ(writeJson(counted, false),
            R"({"id":"1","name":"All","description":"d","depth":"0","user_count":"500",)" + children);
}

TEST(Permission, KeepsItsItemsAsTheyAre) {
  expectCases<Permission>({
      {"{}", R"({"id":"0"})"},
      {R"({"id":"4","name":"Guard","description":"d","operators":[{"user_id":"7","name":"Kim"}],)"
       R"("permission_items":{"users":{"read":"true"},"doors":["1","2"]}})"},
      {R"({"id":"4","permission_items":"all"})", R"({"id":"4"})"},
      {"{\"name\":\"" + std::string(49, 'a') + "\"}", "invalid length of name"},
  });
}

}  // namespace quorvex::data
