#include "rest/event_handler.h"

#include "handler_test.h"
#include "support/log_test.h"

namespace {

// Terminal 1001 has reported three events in two months.
class Events : public HandlerTest<EventHandler> {
 protected:
  Events() {
    connection()->execute("INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (1001, 1, 'Gate')");
    EXPECT_TRUE(quorvex::database::LogHelper::insertBulkEventLog(
        connection(), 1001,
        record(1, "2015-03-04T05:06:07", 4102, "1") + record(2, "2015-03-04T05:06:08", 4354) +
            record(3, "2015-04-01T00:00:00", 4102, "1")));
  }

  // How many there are, and the times of the day of those in the reply.
  std::string found(const std::string& line, const std::string& body = "") {
    const WebRequest request = send(line, body);
    EXPECT_EQ(request.response.errorCode(), 0) << line << body;
    const quorvex::ptree& events = request.response.json().get_child("EventCollection");
    std::string text = events.get("total", "");
    for (const auto& [key, row] : events.get_child("rows"))
      text += " " + row.get("datetime", "").substr(5, 14);
    return text;
  }
};

TEST_F(Events, AreListedFromTheLatest) {
  const std::string first = " 03-04T05:06:07", second = " 03-04T05:06:08", last = " 04-01T00:00:00";
  const std::string all = "3" + last + second + first;
  EXPECT_EQ(found("GET /api/events"), all);
  EXPECT_EQ(found("GET /api/events?offset=2&limit=x"), all);
  EXPECT_EQ(found("GET /api/events?offset=1&limit=1"), "3" + second);
  EXPECT_EQ(found("GET /api/events?query=administrator"), "2" + last + first);
  EXPECT_EQ(found("GET /api/events/search", R"({"Query": {}})"), all);
  EXPECT_EQ(found("POST /api/events/search", R"({"Query": {"total": false, "limit": 1}})"), "0" + last);
}

TEST_F(Events, AreAnsweredAsAsked) {
  expect({
      {"GET /api/events?query=nobody", "", R"(0 {"EventCollection":{"total":"0","rows":""}})"},
      {"POST /api/events/search", R"({"Query": {"columns": ["datetime"], "limit": 1}})",
       R"(0 {"EventCollection":{"total":"3","rows":[{"id":"1","datetime":"2015-04-01T00:00:00.00Z"}]}})"},
      {"POST /api/events/search", "", "103"},
      {"POST /api/events/search", R"({"Query": {"conditions": [{"column": "colour", "values": ["red"]}]}})",
       "1000"},
      {"POST /api/events/search",
       R"({"Query": {"conditions": [{"column": "datetime", "operator": 3, "values": ["2001-01-01T00:00:00.00Z", "2001-01-02T00:00:00.00Z"]}]}})",
       "65649"},
      {"POST /api/events", "", "102"},
      {"GET /api/events/update", "", "102"},
      {"GET /api/events/start", "", "102"},
      {"POST /api/events/update", R"({"DeviceCollection": {"rows": [{"id": 1001}]}})", "0 121"},
  });
}

TEST_F(Events, ComeLiveToTheSessionThatWantsThem) {
  for (const auto& [line, command] : {std::pair("POST /api/events/start", TASK_START_MONITORING),
                                      std::pair("POST /api/events/stop", TASK_STOP_MONITORING)}) {
    const WebRequest request = send(line);
    ASSERT_NE(request.task, nullptr);
    EXPECT_EQ(request.task->command(), command);
    EXPECT_TRUE(request.task->sync());
    EXPECT_EQ(request.task->parameter().get("Session.id", ""), request.session->id());
  }
}

}  // namespace
