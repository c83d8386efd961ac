#include "monitoring/event_manager.h"

#include "support/log_test.h"

using monitoring::EventManager;

namespace {

TEST_F(LogTest, ALiveEventBecomesANoticeAndAnAlert) {
  auto notices =
      EventManager::handleEvent(con, 1001, record(8, "2015-03-04T05:06:07", 4609, "7") + "\xFF\xD8\xFF#");
  ASSERT_TRUE(notices);
  notices->event.put("Event.server_datetime", "now");
  notices->alert.put("Alert.event_id.server_datetime", "now");
  const std::string event =
      R"({"id":"1","server_datetime":"now","datetime":"2015-03-04T05:06:07.00Z","parameter":"0","tna_key":"0",)"
      R"("index":"8","user_id":{"user_id":"7","name":"Ann"},"device_id":{"id":"1001","name":"Gate"},)"
      R"("event_type_id":{"code":"4609","name":"VERIFY_DURESS_ID_PIN","alertable":"true","enable_alert":"true"},)"
      R"("image_id":{"id":"1","image_data":"\/9j\/Iw==","image_type":"JPG"}})";
  EXPECT_EQ(quorvex::writeJson(notices->event, false), "{\"Event\":" + event + "}\n");
  EXPECT_EQ(quorvex::writeJson(notices->alert, false),
            "{\"Alert\":{\"event_id\":" + event + ",\"status\":\"0\"}}\n");
  EXPECT_EQ(table("SELECT IMGDAT = x'FFD8FF23', IMGTYP FROM T_LGIMGDAT201503"), "1 JPG");

  const auto plain =
      EventManager::handleEvent(con, 1003, record(1, "2015-03-04T05:06:07", 60000) + "garbage");
  ASSERT_TRUE(plain);
  EXPECT_TRUE(plain->alert.empty());
  EXPECT_FALSE(plain->event.get_child_optional("Event.image_id"));
  EXPECT_EQ(plain->event.get<std::string>("Event.event_type_id.code"), "60000");
  EXPECT_FALSE(EventManager::handleEvent(con, 1001, "half a record"));
}

}  // namespace
