#include "data/alarm.h"

#include "data/device.h"
#include "data/door.h"
#include "support/entity_cases.h"

namespace quorvex::data {

TEST(AlarmSet, EverythingSurvivesLoadAndSave) {
  expectCases<AlarmSet>(
      {{R"({"id":"2","name":"Night","priority":"1","trigger":{"source_type":"1","devices":[{"id":"10","name":"A"}],)"
        R"("doors":[{"id":"3","name":"Gate"}],"event_types":[{"code":"4102","name":"x"}]},)"
        R"("schedule_id":{"id":"1","name":"Always"},"action":{"id":"5","name":"a","description":"d",)"
        R"("device_action_id":{"device_id":{"id":"10"},"relay_index":"0","relay_signal_id":{"id":"1",)"
        R"("name":"pulse","count":"1"}},"email_action_id":{"receipients":["x@y","z@y"]},"smtp_id":{"id":"1",)"
        R"("name":"m","smtp_server_addr":"10.0.0.5","smtp_server_port":"25","smtp_username":"u",)"
        R"("smtp_security":"2","smtp_sender":"a@b"},"alarm_sound":{"id":"1","name":"bell",)"
        R"("mime_type":"audio\/wav","data":"AAAA","size":"3","checksum":"6"},)"
        R"("alarm_display_message":{"id":"1","name":"t","message":"m"}}})"}});
}

TEST(AlarmSet, ShortFormHasScheduleAndAction) {
  const auto set = fromJson<AlarmSet>(parseJson(
      R"({"id":"2","schedule_id":{"id":"1"},"action":{"id":"5","description":"d"},"trigger":{"devices":[]}})"));
  EXPECT_TRUE(set.isSet(AlarmSet::_TRIGGER_DEVICE)) << "sent to empty the list";
  ptree tree;
  set.saveMandatory(tree);
  EXPECT_EQ(writeJson(tree, false),
            R"({"id":"2","schedule_id":{"id":"1"},"action":{"id":"5","description":"d"}})"
            "\n");
}

TEST(AlarmAction, PartsNeedWhatMakesThem) {
  expectCases<AlarmAction>({
      {R"({"id":"5","device_action_id":{"device_id":{"id":"0"},"relay_index":"2","relay_signal_id":{"id":"1"}}})",
       R"({"id":"5"})"},
      {R"({"email_action_id":{"receipients":["a@b","",{},"c@d"]},"smtp_id":{"name":"m"},"alarm_sound":"1"})",
       R"({"email_action_id":{"receipients":["a@b","c@d"]}})"},
      {R"({"alarm_display_message":{"name":"t"}})", "{}"},
  });

  // The text of an event alone is a message too: it becomes the mail.
  AlarmAction action;
  action.getAlarmDisplayMessage().setValue(AlarmMessage::_MSG, "Forced open");
  ptree tree;
  action.save(tree);
  EXPECT_EQ(tree.get<std::string>("alarm_display_message.message"), "Forced open");
}

TEST(AlarmSmtp, PasswordIsTakenButNeverGiven) {
  const auto smtp = fromJson<AlarmSmtp>(parseJson(R"({"id":1,"smtp_password":"secret"})"));
  EXPECT_EQ(smtp.getValueString(AlarmSmtp::_SMTPPW), "secret");
  ptree tree;
  smtp.save(tree);
  EXPECT_EQ(writeJson(tree, false), "{\"id\":\"1\"}\n");
  expectCases<AlarmSmtp>({{R"({"smtp_security":"3"})", R"({"smtp_security":"0"})"},
                          {R"({"smtp_security":"ssl","smtp_server_port":"smtp"})", "{}"}});
}

}  // namespace quorvex::data
