#include "data/trigger_action.h"

#include "support/entity_cases.h"

namespace quorvex::data {
namespace {

// A terminal with two inputs and one relay.
const DeviceTypePtr terminal = std::make_shared<DeviceType>(
    fromJson<DeviceType>(parseJson(R"({"id":"1","input_port_num":"2","relay_num":"1"})")));
const DeviceTypePtr unknown = std::make_shared<DeviceType>();

struct TriggerCase {
  const char* json;
  bool valid;
  DeviceTypePtr input = terminal;
  DeviceTypePtr output = terminal;
};

}  // namespace

TEST(DoorTriggerAction, LoadAndSave) {
  expectCases<DoorTriggerAction>({
      {R"({"door_id":"1","input_event_id":{"code":"22016","name":"FORCED"},"output_device_id":{"id":"10",)"
       R"("name":"A"},"output_signal_id":{"id":"2","name":"pulse","delay":"0","count":"1","on_duration":"100",)"
       R"("off_duration":"50"},"output_relay":"0","output_function_mask":"1","output_type":"1"})"},
      {R"({"output_device_id":{"id":"10"},"output_signal_id":{"id":"2"},"input_event_id":{"name":"x"}})",
       "{}"},
      {R"({"input_event_id":{"code":"23040"}})", R"({"input_event_id":{"code":"24832"}})"},
  });
}

TEST(DoorTriggerAction, WhatMayBeStored) {
  for (const TriggerCase& c : {
           TriggerCase{R"({"output_type":2})", false},
           {R"({"input_event_id":{"code":24832},"output_type":2})", true},
           {R"({"input_event_id":{"code":23040},"output_type":-1})", true},
           {R"({"input_event_id":{"code":23041},"output_type":2})", false},
           {R"({"input_event_id":{"code":22528},"output_type":3})", false},
           {R"({"input_event_id":{"code":22016},"output_function_mask":3})", false},
           {R"({"input_event_id":{"code":22016},"output_function_mask":16})", true},
           {R"({"input_event_id":{"code":22016},"output_function_mask":32})", false},
           {R"({"input_event_id":{"code":22016},"output_type":1,"output_relay":0})", true},
           {R"({"input_event_id":{"code":22016},"output_type":1,"output_relay":1})", false},
           {R"({"input_event_id":{"code":22016},"output_type":1,"output_relay":-1})", false},
           {R"({"input_event_id":{"code":22016},"output_type":1})", false, terminal, nullptr},
           {R"({"input_event_id":{"code":22016},"output_type":1})", false, terminal, unknown},
       })
    EXPECT_EQ(fromJson<DoorTriggerAction>(parseJson(c.json)).isValidTrigger(c.output), c.valid) << c.json;
}

TEST(DeviceTriggerAction, LoadAndSave) {
  expectCases<DeviceTriggerAction>({
      {R"({"index":"0","input_device_id":{"id":"10","name":"A"},"input_type":"0","input_port":"1",)"
       R"("input_switch":"0","input_duration":"100","input_schedule_id":{"id":"1","name":"Always"},)"
       R"("input_event_id":{"code":"4102","name":"x"},"output_device_id":{"id":"10","name":"A"},)"
       R"("output_signal_id":{"id":"2","delay":"5"},"output_relay":"0","output_function_mask":"0",)"
       R"("output_priority":"3","output_type":"1"})"},
      {R"({"device_id":"10","input_switch":"5","output_signal_id":{"name":"pulse"}})",
       R"({"input_switch":"1"})"},
  });
}

TEST(DeviceTriggerAction, WhatMayBeStored) {
  for (const TriggerCase& c : {
           TriggerCase{R"({"input_port":1,"output_type":2})", true},
           {R"({"input_port":2,"output_type":2})", false},
           {R"({"input_port":-1,"output_type":2})", false},
           {R"({"output_type":2})", false, nullptr},
           {R"({"output_type":2})", false, unknown},
           {R"({"input_type":1,"output_type":2})", false},
           {R"({"input_type":2,"input_event_id":{"code":0},"output_type":2})", false},
           {R"({"input_type":2,"input_event_id":{"code":1},"output_type":2})", true},
           {R"({"input_type":3,"output_type":2})", false},
           {R"({"input_type":-1,"output_type":2})", false},
           {R"({"output_function_mask":8})", true},
           {R"({"output_function_mask":0})", false},
       })
    EXPECT_EQ(fromJson<DeviceTriggerAction>(parseJson(c.json)).isValidTrigger(c.input, c.output), c.valid)
        << c.json;
}

// The database keeps letters, and some old rows small ones.
TEST(DeviceTriggerAction, StoredSwitch) {
  const auto& codes = std::get<Codes>(DeviceTriggerAction::fields().byColumn("INPSWT")->more);
  EXPECT_EQ(codes.numberOf("o"), 0);
  EXPECT_EQ(codes.numberOf("x"), 1);
  EXPECT_EQ(codes.wordOf(0), "O");
}

TEST(DeviceType, SupportedFeaturesAreNumbers) {
  expectCases<DeviceType>({{R"({"id":"1","name":"T","support_master":"1","relay_num":"two","mask":"5"})",
                            R"({"id":"1","name":"T","support_master":"1"})"}});
}

}  // namespace quorvex::data
