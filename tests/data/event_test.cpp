#include "data/event.h"

#include "data/alert.h"
#include "data/dashboard.h"
#include "support/entity_cases.h"

namespace quorvex::data {
namespace {

const std::string event =
    R"({"id":"17","server_datetime":"2015-03-04T05:06:08.00Z","datetime":"2015-03-04T05:06:07.00Z",)"
    R"("parameter":"0","tna_key":"1","index":"1008","user_id":{"user_id":"007","name":"Kim"},)"
    R"("user_group_id":{"id":"3","name":"Guards"},"device_id":{"id":"3000000000","name":"A"},)"
    R"("event_type_id":{"code":"4102","name":"VERIFY"},"image_id":{"id":"17","image_data":"AAAA",)"
    R"("image_type":"JPG"}})";

template <class T>
std::string saved(const T& entity, const std::vector<std::string>& columns) {
  ptree tree;
  entity.save(tree, columns);
  return writeJson(tree, false);
}

}  // namespace

TEST(EventType, CodeZeroIsNone) {
  expectCases<EventType>(
      {{R"({"code":"4102","name":"VERIFY","description":"d","alertable":"true","enable_alert":"false",)"
        R"("alert_name":"a","alert_message":"m"})"},
       {R"({"code":"0","name":"VERIFY","description":"d"})", R"({"description":"d"})"}});
}

TEST(LogEvent, LoadAndSave) {
  expectCases<LogEvent>({
      {event},
      {R"({"id":"17","image_id":{"id":"17"},"door_id":{"id":"1"},"user_id":"7"})", R"({"id":"17"})"},
  });
  const auto whole = fromJson<LogEvent>(parseJson(event));
  EXPECT_EQ(saved(whole, {}), event + "\n");
  EXPECT_EQ(saved(whole, {"datetime", "device_id.name"}),
            R"({"id":"17","datetime":"2015-03-04T05:06:07.00Z","device_id":{"name":"A"}})"
            "\n");
}

TEST(LogEvent, TimesAsTheDatabaseKeepsThem) {
  LogEvent read;
  read.setValue(LogEvent::_DEVICE_DATETIME, 86400);
  read.setValue(LogEvent::_SERVER_DATETIME, "1970-01-02 00:00:01");
  EXPECT_EQ(saved(read, {}),
            R"({"server_datetime":"1970-01-02T00:00:01.00Z","datetime":"1970-01-02T00:00:00.00Z"})"
            "\n");
}

TEST(Alert, LoadAndSave) {
  const std::string alert = "{\"event_id\":" + event +
                            R"(,"ack_datetime":"2015-03-04T06:00:00.00Z","ack_message":"seen","status":"1",)"
                            R"("ack_user_id":{"user_id":"2","name":"Lee"}})";
  expectCases<Alert>(
      {{alert}, {R"({"event_id":{"index":"5"},"status":"x","ack_user_id":{"name":"Lee"}})", "{}"}});
  EXPECT_EQ(
      saved(fromJson<Alert>(parseJson(alert)), {"status", "index", "ack_user_id.user_id"}),
      R"({"event_id":{"id":"17","index":"1008"},"status":"1","ack_user_id":{"user_id":"2","name":"Lee"}})"
      "\n");
}

TEST(Dashboard, LoadAndSave) {
  expectCases<AlertStatisticSummary>(
      {{R"({"id":"201503","count":"9","top3_event":[{"event_type_id":{"code":"4102","name":"x"},"count":"5"}]})"},
       {"{}", R"({"id":"","count":"0"})"}});
  expectCases<QuorvexStatistic>({{R"({"devices":{"count":"2","max_count":"1000"}})"}});

  Notice notice;
  notice.setValue(Notice::_REGDATE, "2015-01-31 23:59:59");
  notice.setValue(Notice::_NM, "Release");
  ptree tree;
  notice.save(tree);
  EXPECT_EQ(writeJson(tree, false), R"({"registered_date":"2015-Jan-31 23:59:59","name":"Release"})"
                                    "\n");
}

}  // namespace quorvex::data
