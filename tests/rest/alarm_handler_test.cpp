#include "rest/alarm_handler.h"

#include "handler_test.h"

namespace {

using Alarms = HandlerTest<AlarmHandler>;

TEST_F(Alarms, ChooseFromSettings) {
  const struct {
    std::string path, root, field, shown, changed = "0";
  } kinds[] = {
      {"output_signals", "OutputSignal", R"("count":"3")", R"("id":"1")", "0 11d"},
      {"alarm_messages", "AlarmMessage", R"("message":"Run")", R"("id":"1","name":"")"},
      {"alarm_sounds", "AlarmSound", R"("data":"AQID")", R"("id":"1")"},
      {"alarm_smtps", "AlarmSmtp", R"("smtp_server_port":"25")", R"("id":"1")"},
      {"alarm_emails", "AlarmEmail", R"("receipient":"a@b")", R"("id":"1")"},
  };
  for (const auto& [path, root, field, shown, changed] : kinds) {
    const std::string all = " /api/setting/" + path, one = all + "/1", key = "{\"" + root + "\":";
    const std::string none = R"(0 {")" + root + R"(Collection":{"total":"0","rows":""}})";
    const std::string body = key + "{" + field + "}}";
    expect({
        {"GET" + all, "", none},
        {"POST" + all, key + "{}}", "702"},
        {"POST" + all, R"({"Other": {"id": 1}})", "700"},
        {"POST" + all, key + R"({"id": "9"}})", "0 " + key + "{" + shown + "}}"},
        {"PUT" + one, key + "{}}", "702"},
        {"PUT" + one, key + R"({"id":"9",)" + field + "}}", changed},
        {"GET" + one, "", "0 " + key + "{" + shown + "," + field},
        {"GET" + all, "", R"(0 {")" + root + R"(Collection":{"total":"1","rows":[{)" + shown + "," + field},
        {"PUT" + all, body, "103"},
        {"POST" + one, body, "103"},
        {"DELETE" + all, "", "0"},
        {"DELETE" + one + "?id=2+3", "", "0"},
        {"GET" + one, "", "0 " + key + "{" + shown},
        {"DELETE" + all + "?id=1+2", "", "0"},
        {"GET" + all, "", none},
    });
  }
  expect({{"GET /api/setting/alarm_sounds/1", "", R"(0 {"AlarmSound":""})"},
          {"GET /api/setting/alarm_sounds/99999999999", "", "1000"}});
}

TEST_F(Alarms, HaveTriggers) {
  connection()->execute("INSERT INTO T_ALMSNDSET (NM, DAT) VALUES ('Bell', x'01')");
  const std::string set = R"({"id":"1","name":"Night","schedule_id":{"id":"1")",
                    sound = R"("alarm_sound":{"id":"1","name":"Bell")";
  expect({
      {"POST /api/trigger_actions", "", "700"},
      {"POST /api/trigger_actions", R"({"TriggerAction": {}})", "702"},
      {"POST /api/trigger_actions",
       R"({"TriggerAction": {"name": "Night", "schedule_id": {"id": 1}, "action": {"alarm_sound": {"id": 1}}}})",
       R"(0 {"TriggerAction":)" + set},
      {"GET /api/trigger_actions?query=nig+alw", "",
       R"(0 {"TriggerActionCollection":{"total":"1","rows":[)" + set +
           R"(,"name":"Always"},"action":{"id":"1",)" + sound + "}}}]}}"},
      {"GET /api/trigger_actions?query=day", "", R"(0 {"TriggerActionCollection":{"total":"0","rows":""}})"},
      {"GET /api/trigger_actions/1", "",
       R"(0 {"TriggerAction":)" + set + R"(,"name":"Always"},"action":{"id":"1",)" + sound +
           R"(,"data":"AQ==")"},
      {"GET /api/trigger_actions/2", "", "0"},
      {"PUT /api/trigger_actions/1", R"({"TriggerAction": {"id": 2, "name": "Day"}})", "0"},
      {"GET /api/trigger_actions?query=day", "", R"(0 {"TriggerActionCollection":{"total":"1")"},
      {"PUT /api/trigger_actions", "", "103"},
      {"POST /api/trigger_actions/1", "", "103"},
  });
  connection()->execute(
      "CREATE TRIGGER full BEFORE DELETE ON T_ALMSET BEGIN SELECT RAISE(ABORT, 'broken'); END");
  expect({{"DELETE /api/trigger_actions/1", "", "800"}});
  connection()->execute("DROP TRIGGER full");
  expect({{"DELETE /api/trigger_actions/1", "", "0"},
          {"GET /api/trigger_actions", "", R"(0 {"TriggerActionCollection":{"total":"0","rows":""}})"}});
}

}  // namespace
