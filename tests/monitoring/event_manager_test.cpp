#include "monitoring/event_manager.h"

#include "support/log_test.h"

using monitoring::EventManager;

namespace {

TEST_F(LogTest, ALiveEventBecomesANoticeAndAnAlert) {
  const std::string payload = record(8, "2015-03-04T05:06:07", 4609, "7") + "\xFF\xD8\xFF#";
  auto notices = EventManager::handleEvent(con, 1001, payload, {});
  EXPECT_TRUE(notices.stored);
  notices.event.put("Event.server_datetime", "now");
  notices.alert.put("Alert.event_id.server_datetime", "now");
  const std::string event =
      R"({"id":"1","server_datetime":"now","datetime":"2015-03-04T05:06:07.00Z","parameter":"0","tna_key":"0",)"
      R"("index":"8","user_id":{"user_id":"7","name":"Ann"},"device_id":{"id":"1001","name":"Gate"},)"
      R"("event_type_id":{"code":"4609","name":"VERIFY_DURESS_ID_PIN","alertable":"true","enable_alert":"true"},)"
      R"("image_id":{"id":"1","image_data":"\/9j\/Iw==","image_type":"JPG"}})";
  EXPECT_EQ(quorvex::writeJson(notices.event, false), "{\"Event\":" + event + "}\n");
  EXPECT_EQ(quorvex::writeJson(notices.alert, false),
            "{\"Alert\":{\"event_id\":" + event + ",\"status\":\"0\"}}\n");
  EXPECT_EQ(table("SELECT IMGDAT = x'FFD8FF23', IMGTYP FROM T_LGIMGDAT201503"), "1 JPG");

  const auto plain =
      EventManager::handleEvent(con, 1003, record(1, "2015-03-04T05:06:07", 60000) + "garbage", {});
  EXPECT_TRUE(plain.alert.empty());
  EXPECT_FALSE(plain.event.get_child_optional("Event.image_id"));
  EXPECT_EQ(plain.event.get<std::string>("Event.event_type_id.code"), "60000");

  con->execute("CREATE TRIGGER FULL BEFORE INSERT ON T_LG201503 BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  const auto unstored = EventManager::handleEvent(con, 1001, "\x09" + payload.substr(1), {});
  EXPECT_FALSE(unstored.stored);
  notices.event.put("Event.index", 9);
  notices.event.get_child("Event").erase("id");
  notices.event.get_child("Event.image_id").erase("id");
  notices.event.put("Event.server_datetime", unstored.event.get<std::string>("Event.server_datetime"));
  EXPECT_EQ(quorvex::writeJson(unstored.event, false), quorvex::writeJson(notices.event, false));
  EXPECT_FALSE(unstored.alert.empty());
}

TEST_F(LogTest, AnAlarmSetThatMatchesGetsItsActionWithAMessage) {
  con->execute(
      "INSERT INTO T_DR (DRUID, NM, INSDEVUID) VALUES (5, 'Yard', 1002);"
      "INSERT INTO T_ALMMSG (NM, MSG) VALUES (NULL, 'Call the guard');"
      "INSERT INTO T_ALMACT (ALMUID, NM, DEVUID, RELIDX, ALMMSGUID) VALUES (8, 'Siren', 1001, 1, 1), (9, "
      "NULL, NULL, NULL, NULL);"
      "INSERT INTO T_ALMSET (ALMSETUID, NM, PRIO, SCHUID, ALMTYP, ALMACTUID)"
      " VALUES (1, 'Break-in', 2, 1, 2, 8), (2, 'Never', 0, 0, 1, 9), (3, 'Log', 0, NULL, 1, 9), (4, "
      "'Other', 0, NULL, 2, 9);"
      "INSERT INTO T_ALMSETOBJ VALUES (1, 5), (2, 1002), (3, 1002), (4, 1002);"
      "INSERT INTO T_ALMSETEVT (EVT, ALMSETUID) VALUES (22016, 1), (22016, 2), (22016, 3), (22016, 4)");
  const std::string payload = record(1, "2015-03-04T05:06:07", 22016, "8");
  const auto alarms = EventManager::findAlarms(con, 1002, payload);
  ASSERT_EQ(alarms.sets, (std::vector<std::int64_t>{1, 3}));
  const auto notices = EventManager::handleEvent(con, 1002, payload, alarms.sets);
  ASSERT_EQ(notices.triggers.size(), 2u);
  quorvex::ptree notice = notices.triggers[0];
  EXPECT_EQ(notice.get_child("TriggerAction.event_id"), notices.event.get_child("Event"));
  notice.get_child("TriggerAction").erase("event_id");
  const std::string event = "2015-03-04 05:06:07 UTC, FORCED_OPEN_ALARM, Lab (1002), 8";
  const std::string siren =
      R"({"id":"8","name":"Siren","device_action_id":{"device_id":{"id":"1001"},"relay_index":"1"},)"
      R"("alarm_display_message":{"id":"1","name":"Break-in","message":"Call the guard\n)" +
      event + "\"}}";
  EXPECT_EQ(quorvex::writeJson(alarms.actions[0], false), siren + "\n");
  EXPECT_EQ(quorvex::writeJson(notice, false),
            R"({"TriggerAction":{"id":"1","name":"Break-in","priority":"2","trigger":{"source_type":"2"},)"
            R"("schedule_id":{"id":"1","name":"Always"},"action":)" +
                siren + "}}\n");
  EXPECT_EQ(quorvex::writeJson(alarms.actions[1], false),
            R"({"id":"9","alarm_display_message":{"id":"0","name":"Log","message":")" + event + "\"}}\n");
}

}  // namespace
