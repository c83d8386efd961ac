#include "rest/event_handler.h"

#include "handler_test.h"
#include "support/log_test.h"

namespace {

// Terminal 1001 has reported three events in two months.
class Events : public HandlerTest<EventHandler> {
 protected:
  Events() {
    connection()->execute("INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (1001, 1, 'Gate')");
    for (const int month : {3, 4}) addMonth(connection(), 2015, month);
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

// A door is opened by force, a card is refused, and the door is forced once more.
class Alerts : public Events {
 protected:
  Alerts() {
    expect({{"PUT /api/event_types/4354", R"({"EventType": {"enable_alert": true}})", "0"}});
    EXPECT_TRUE(quorvex::database::LogHelper::insertBulkEventLog(
        connection(), 1001,
        record(4, "2015-04-02T00:00:00", forced) + record(5, "2015-04-03T00:00:00", 4354, "1") +
            record(6, "2015-04-04T00:00:00", forced)));
  }

  static std::string row(int id, const std::string& more = "") {
    return R"({"event_id": {"id": )" + std::to_string(id) + R"(, "datetime": "2015-04-04T00:00:00.00Z"})" +
           more + "}";
  }

  static constexpr std::uint16_t forced = 0x5600;
};

TEST_F(Alerts, AreFoundAndAcknowledged) {
  const std::string status = R"(, "status": 2, "ack_message": "Wind")";
  expect({
      {"GET /api/alerts", "", "0"},
      {"DELETE /api/alerts", "", "102"},
      {"GET /api/alerts/3", "", "102"},
      {"PUT /api/alerts", "", "700"},
      {"PUT /api/alerts", R"({"AlertCollection": {"rows": []}})", R"(0 {"AlertCollection":{"total":"0"}})"},
      {"PUT /api/alerts",
       R"({"AlertCollection": {"rows": [)" + row(2, status) + R"(, {"event_id": {"id": 3}}]}})", "65638"},
      {"PUT /api/alerts/3", R"({"Alert": {}})", "702"},
      {"PUT /api/alerts/three", R"({"Alert": )" + row(3) + "}", "1000"},
      {"PUT /api/alerts/search", R"({"Alert": )" + row(3) + "}", "103"},
      {"PUT /api/alerts/4",
       R"({"Alert": )" + row(2, R"(, "status": 1, "ack_user_id": {"user_id": "9"})") + "}", "0"},
      {"POST /api/alerts/search",
       R"({"Query": {"columns": ["status", "ack_message", "ack_user_id.user_id"], "search_text": "gate forced",
           "orders": [{"column": "event_id.datetime", "descending": true}]}})",
       R"(0 {"AlertCollection":{"total":"2","rows":[)"
       R"({"event_id":{"id":"4"},"status":"1","ack_user_id":{"user_id":"1","name":"Administrator"}},)"
       R"({"event_id":{"id":"2"},"ack_message":"Wind","status":"2",)"
       R"("ack_user_id":{"user_id":"1","name":"Administrator"}}]}})"},
      {"POST /api/alerts/search", R"({"Query": {"search_text": "nobody"}})",
       R"(0 {"AlertCollection":{"total":"0"}})"},
  });
}

TEST_F(Events, RaiseAlertsAsTheirTypesSay) {
  const std::string quiet = R"({"EventType": {"enable_alert": false, "alert_name": "Forced", "name": "x"}})";
  expect({
      {"PUT /api/event_types", "", "0"},
      {"DELETE /api/event_types", "", "0"},
      {"PUT /api/event_types?id=22016", R"({"EventType": {}})", "702"},
      {"PUT /api/event_types?id=22016+*", quiet, "1000"},
      {"PUT /api/event_types?id=22016", R"({"EventType": {"name": "x"}})", "196608"},
      {"PUT /api/event_types?id=1", quiet, R"(150 {"EventTypeCollection":{"total":"0"}})"},
      {"PUT /api/event_types/0", quiet, "65638"},
      {"PUT /api/event_types/1", quiet, "0"},
      {"GET /api/event_types/1", "", "102"},
  });
  const auto types = [&] {
    return stored(
        "SELECT EVT || ' ' || NM || ' ' || ALTNM FROM T_EVTTYP WHERE ALTNM <> '' AND PDFDALM = 'N'");
  };
  EXPECT_EQ(types(), "");
  expect({{"PUT /api/event_types?id=22016+1+4102", quiet,
           R"(1 {"EventTypeCollection":{"total":"2","rows":[{"code":"22016"},{"code":"4102"}]}})"},
          {"GET /api/event_types", "", R"(0 {"EventTypeCollection":{"total":")"}});
  EXPECT_EQ(types(), "22016 FORCED_OPEN_ALARM Forced") << "the other one can raise no alerts";
}

}  // namespace
