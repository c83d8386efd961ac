#include "data/door.h"

#include "data/device.h"
#include "data/schedule.h"
#include "support/entity_cases.h"

namespace quorvex::data {

TEST(Door, EverySectionSurvivesLoadAndSave) {
  expectCases<Door>(
      {{R"({"id":"1","name":"Front","status":"4","description":"d","entry_device_id":{"id":"10","name":"A"},)"
        R"("exit_device_id":{"id":"11"},"unlock_schedule_id":{"id":"2","name":"Day"},"open_duration":"5",)"
        R"("open_once":"true","door_group_id":{"id":"1","name":"All"},)"
        R"("door_status":{"alarm_status":"1","alarm_status_time":"2015-03-04 05:06:07"},)"
        R"("door_anti_passback":{"apb_type":"2","open_when_disconnected":"1","reset_time":"30"},)"
        R"("dual_authentication":{"schedule_id":{"id":"3"},"timeout":"15","device":"3","approval_type":"2",)"
        R"("approval_groups":[{"id":"4","name":"Staff","user_count":"0"}]},)"
        R"("trigger_actions":[{"door_id":"1","input_event_id":{"code":"22016"},"output_function_mask":"1",)"
        R"("output_type":"0"}],"relay_output_id":{"device_id":{"id":"10"},"relay_index":"0"},)"
        R"("sensor_input_id":{"device_id":{"id":"10"},"input_index":"1","type":"0"},)"
        R"("exit_button_input_id":{"device_id":{"id":"11"},"input_index":"0","type":"1"}})"}});
}

TEST(Door, SectionsNeedWhatMakesThem) {
  expectCases<Door>({
      {R"({"door_anti_passback":{"reset_time":"30"},"dual_authentication":{"timeout":"1"}})", "{}"},
      {R"({"relay_output_id":{"device_id":{"name":"x"},"relay_index":"0"},"sensor_input_id":{"type":"0"}})",
       "{}"},
      {R"({"unlock_schedule_id":{"id":"3"}})", "{}"},
      {R"({"door_anti_passback":{"apb_type":"7"}})", R"({"door_anti_passback":{"apb_type":"0"}})"},
      {R"({"dual_authentication":{"schedule_id":{"id":"3"},"device":"-1","approval_type":"3"}})",
       R"({"dual_authentication":{"schedule_id":{"id":"3"},"device":"0","approval_type":"0"}})"},
      {R"({"sensor_input_id":{"device_id":{"id":"1"},"type":"5"}})",
       R"({"sensor_input_id":{"device_id":{"id":"1"},"type":"1"}})"},
      {R"({"open_once":"yes","open_timeout":"5.0"})", "{}"},
      {"{\"name\":\"" + std::string(49, 'a') + "\"}", "invalid length of name"},
      {"{\"name\":\"\\u0000" + std::string(1000, 'a') + "\"}", "invalid length of name"},
      {"{\"description\":\"" + std::string(2049, 'a') + "\"}", "invalid length of description"},
  });
}

TEST(Door, ApprovalGroupsNeedNoSchedule) {
  ptree saved;
  fromJson<Door>(parseJson(R"({"dual_authentication":{"approval_groups":[{"id":4}]}})")).save(saved);
  EXPECT_EQ(saved.get_child("dual_authentication.approval_groups").front().second.get<int>("id"), 4);
}

TEST(Door, ReferencesAreReadAndSetByTheirIds) {
  Door door;
  door.setValue(Door::_ENTRY_DEVICE_ID, 3000000000u);
  ASSERT_TRUE(door.getEntryDeviceId());
  EXPECT_EQ(door.getEntryDeviceId()->getValueInt(Device::_DEVICE_ID), 3000000000);
  EXPECT_EQ(door.getValueInt(Door::_ENTRY_DEVICE_ID), 3000000000);

  // A reference sent as null clears it: the column is due, without an id.
  door = fromJson<Door>(parseJson(R"({"entry_device_id":null})"));
  ASSERT_EQ(door.getArguments().size(), 1u);
  EXPECT_EQ(door.getValue(Door::_ENTRY_DEVICE_ID), Value());
}

}  // namespace quorvex::data
