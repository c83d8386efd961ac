#include "data/device_setting.h"

#include "support/entity_cases.h"

namespace quorvex::data {

TEST(DeviceOutputSignal, StepsStayInOrder) {
  const std::string none = R"("buzzer":{"count":"0"}})";
  expectCases<DeviceOutputSignal>({
      {R"({"status":"1","led":{"count":"2","signals":[{"color":"1","duration":"100","delay":"0"},{"color":"2"}]},)"
       R"("buzzer":{"count":"1","signals":[{"tone":"3","fadeout":"true","duration":"50","delay":"5"}]}})"},
      {"{}", R"({"led":{"count":"0"},)" + none},
      {R"({"led":{"count":"1","signals":[{"color":"1"},{},{"color":"3"}]}})",
       R"({"led":{"count":"1","signals":[{"color":"1"}]},)" + none},
      {R"({"led":{"signals":[{"delay":"1"},{"delay":"2"},{"delay":"3"},{"delay":"4"}]}})",
       R"({"led":{"count":"0","signals":[{"delay":"1"},{"delay":"2"},{"delay":"3"}]},)" + none},
      {R"({"buzzer":{"signals":[{"tone":"1"},{"fadeout":"true"},{"tone":"2"}]}})",
       R"({"led":{"count":"0"},"buzzer":{"count":"0","signals":[{"tone":"1","fadeout":"false"}]}})"},
      {R"({"status":"-1","led":{"count":"2","signals":[]}})", "code 131092"},
  });
}

TEST(DeviceOperator, LevelIsTwoFlags) {
  for (int level = -1; level <= 4; ++level) {
    bool settings, users;
    DeviceOperator::toDB(level, settings, users);
    EXPECT_EQ(DeviceOperator::toValue(settings, users), level >= 1 && level <= 3 ? level : 0);
    EXPECT_EQ(settings, level == 1 || level == 2);
  }
  expectCases<DeviceOperator>({{R"({"user_id":{"user_id":"7","name":"Kim"},"level":"2"})",
                                R"({"user_id":{"user_id":"7","name":"Kim","pin_exists":"false",)"
                                R"("password_exists":"false","fingerprint_template_count":"0",)"
                                R"("face_template_count":"0","card_count":"0"},"level":"2"})"},
                               {R"({"user_id":{"user_id":"007"}})", "code 131073"},
                               {R"({"level":"2"})"}});
}

TEST(DeviceSettings, LoadAndSave) {
  expectCases<DeviceOperationMode>(
      {{R"({"device_id":"10","mode":"3","schedule_id":{"id":"1","name":"Always"}})"},
       {R"({"mode":"3","schedule_id":null})", R"({"device_id":"0","mode":"3"})"}});
  expectCases<TnaKey>({{R"({"enabled":"true","label":"In","icon":"1","schedule_id":{"id":"2"}})"},
                       {R"({"enabled":"yes","label":""})", R"({"label":""})"}});
  expectCases<WiegandConfig>(
      {{R"({"fail_code":"5"})",
        R"({"wiegand_in_out":"0","out_pulse_width":"0","out_pulse_interval":"0","enable_bypass_mode":"false",)"
        R"("format_id":{"id":"0"},"enable_fail_code":"false","fail_code":"5"})"}});
}

}  // namespace quorvex::data
