#include "database/search.h"
#include "support/log_test.h"

using namespace quorvex;
using data::Alert;
using data::AlertStatistic;
using data::AlertStatisticSummary;
using data::LogEvent;
using data::Query;
using database::DatabaseException;
using database::inOnePiece;
using database::LogHelper;

namespace {

// Events 1 to 6 in March, April and now; 3 and 6 raised alerts.
class LogSearchTest : public LogTest {
 protected:
  LogSearchTest() {
    con->execute("INSERT INTO T_DR (DRUID, NM, INSDEVUID) VALUES (5, 'Yard', 1002), (6, 'Hall', 1001)");
    EXPECT_TRUE(upload(record(1, "2015-03-04T05:06:07", 4102, "7") + record(2, "2015-03-04T05:06:08", 4354) +
                       record(3, "2015-03-05T00:00:00", 4609, "7", 1002) +
                       record(4, "2015-04-01T00:00:00", 4102, "8", 1002) +
                       record(5, "2015-04-02T00:00:00", 4103, "7") + record(6, now, 0x5600, "", 1002)));
  }

  // The indexes of what is found, in its order, and the total.
  template <class Find>
  std::string found(Find&& find) {
    int total = -1;
    std::string text;
    for (const auto& row : inOnePiece(find(total))) text += std::to_string(indexOf(*row)) + ' ';
    return text + "of " + std::to_string(total);
  }
  std::string events(const std::string& query) {
    return found([&](int& total) {
      return LogHelper::getEvents(con, data::fromJson<Query>(parseJson(query)), total);
    });
  }
  std::string named(const LogHelper::Terms& terms) {
    return found([&](int& total) { return LogHelper::getEvents(con, terms, 0, 0, total); });
  }
  std::string alerts(const std::string& query) {
    return found([&](int& total) {
      return LogHelper::getAlerts(con, data::fromJson<Query>(parseJson(query)), total);
    });
  }
  static int indexOf(LogEvent& event) {
    return static_cast<int>(event.getValueInt(LogEvent::_DEVICE_LOG_IDX));
  }
  static int indexOf(Alert& alert) { return indexOf(alert.getLogEvent()); }

  const std::string now = data::DateTimeUtil::toRfc3339String(
                              data::DateTimeUtil::fromSimpleString(data::DateTimeUtil::getCurrentUTCString()))
                              .substr(0, 19);
};

TEST_F(LogSearchTest, FindsEventsOfAllMonthsInTheArchiveToo) {
  const struct {
    std::string query, found;
  } cases[] = {
      {"{}", "6 5 4 3 2 1 of 6"},
      {R"({"limit": 2, "offset": 1})", "5 4 of 6"},
      {R"({"offset": 3, "total": false})", "6 5 4 3 2 1 of 0"},
      {R"({"conditions": [{"column": "user_id.user_id", "operator": 0, "values": ["7"]}], "limit": 2})",
       "5 3 of 3"},
      {R"({"conditions": [{"column": "device_id", "operator": 0, "values": ["1002"]},)"
       R"({"column": "event_type_id.code", "operator": 2, "values": ["4102", "4609"]}]})",
       "4 3 of 2"},
      {R"({"conditions": [{"column": "door_id.id", "operator": 0, "values": ["5"]}]})", "6 4 3 of 3"},
      {R"({"conditions": [{"column": "datetime", "operator": 3,)"
       R"("values": ["2015-03-04T05:06:08.00Z", "2015-04-01T00:00:00.00Z"]}]})",
       "4 3 2 of 3"},
      {R"({"conditions": [{"column": "datetime", "operator": 3,)"
       R"("values": ["2015-03-04T05:06:08", "2015-04-01T00:00:00.00Z"]}]})",
       "4 3 2 1 of 4"},
      {R"({"conditions": [{"column": "datetime", "operator": 1, "values": ["2015-04-01T00:00:00.00Z", ""]}]})",
       "6 5 3 2 1 of 5"},
      {R"({"orders": [{"column": "event_type_id.code"}, {"column": "datetime", "descending": true},)"
       R"({"column": "no such key"}], "limit": 4})",
       "4 1 5 2 of 6"},
  };
  for (const bool archived : {false, true}) {
    if (archived) LogHelper::backupLogTables(con, 2);
    for (const auto& [query, found] : cases) EXPECT_EQ(events(query), found) << query << archived;
  }
  EXPECT_EQ(table("SELECT LGTABLENM FROM T_LGTBIDX ORDER BY STTDT LIMIT 2"),
            "backup.T_LG201503\nbackup.T_LG201504");
}

// Events of one second keep their order on a page that reaches into the month before.
TEST_F(LogSearchTest, ShowsEachEventOnOnePage) {
  const std::string second = "2015-04-01T00:00:00";
  ASSERT_TRUE(upload(record(7, second, 4102) + record(8, second, 4102)));
  EXPECT_EQ(events(R"({"limit": 2, "offset": 2})"), "8 7 of 8");
  EXPECT_EQ(events(R"({"limit": 2, "offset": 4})"), "4 3 of 8");
}

// Clocks that go wrong fill many months. Here they all have the events of one.
TEST_F(LogSearchTest, FindsEventsInAnyNumberOfMonths) {
  con->execute(
      "WITH N (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM N WHERE I < 1001)"
      "INSERT INTO T_LGTBIDX (LGTABLENM, LGIMGDATTABLENM, ALMEVTTABLENM, STTDT, ENDDT) SELECT 'T_LG201503',"
      " 'T_LGIMGDAT201503', 'T_ALMEVT201503', 2100 + I, 2100 + I FROM N");
  EXPECT_EQ(events(R"({"orders": [{"column": "index"}], "limit": 3})"), "1 1 1 of 3009");
  EXPECT_EQ(
      alerts(R"({"orders": [{"column": "event_id.event_type_id.code", "descending": true}], "limit": 2})"),
      "6 3 of 1003");
}

TEST_F(LogSearchTest, FindsEventsOfAnyNumberOfDevices) {
  std::string devices;
  for (int id = 1002; id < 3002; ++id) devices += (devices.empty() ? "\"" : ",\"") + std::to_string(id) + '"';
  EXPECT_EQ(
      events(R"({"conditions": [{"column": "device_id", "operator": 2, "values": [)" + devices + "]}]}"),
      "6 4 3 of 3");
}

TEST_F(LogSearchTest, FindsEventsByNamesAndGivesNamesWithThem) {
  EXPECT_EQ(named({"%Ann%"}), "5 3 1 of 3");
  EXPECT_EQ(named({"%Ann%", "%Lab%"}), "3 of 1");
  EXPECT_EQ(named({"%yard%"}), "6 4 3 of 3");
  EXPECT_EQ(named({"%ALL USERS%"}), "5 3 1 of 3");
  EXPECT_EQ(named({"%verify/_fail/_card%"}), "2 of 1");
  EXPECT_EQ(named({"%' OR '1' = '1%"}), "of 0");

  LogEvent pictured;
  pictured.getImageData() =
      data::fromJson<data::ImageData>(parseJson(R"({"image_data": "cGljdHVyZQ==", "image_type": "JPG"})"));
  ASSERT_TRUE(live(record(7, "2015-03-05T00:00:01", 4102, "7"), 1001, pictured));
  int total = 0;
  const auto event = LogHelper::getEvents(con, {"%Gate%"}, 1, 1, total)().front();
  ptree tree;
  event->reset(LogEvent::_SERVER_DATETIME);
  event->save(tree);
  EXPECT_EQ(
      writeJson(tree, false),
      R"({"id":"4","datetime":"2015-03-05T00:00:01.00Z","tna_key":"0","index":"7","user_id":{"user_id":"7","name":"Ann"},"user_group_id":{"id":"1","name":"All Users"},"device_id":{"id":"1001","name":"Gate"},"event_type_id":{"code":"4102","name":"VERIFY_SUCCESS_CARD"},"image_id":{"id":"4","image_data":"cGljdHVyZQ==","image_type":"JPG"}})"
      "\n");
}

TEST_F(LogSearchTest, RefusesWhatItCannotSearch) {
  const auto refusal = [&](const std::string& query) {
    try {
      events(query);
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
    return 0;
  };
  EXPECT_EQ(refusal(R"({"orders": [{"column": "device_id.name"}]})"), 196608);
  EXPECT_EQ(refusal(R"({"conditions": [{"column": "datetime", "operator": 3,)"
                    R"("values": ["2014-03-04T05:06:08.00Z", "2014-04-01T00:00:00.00Z"]}]})"),
            65649);
  EXPECT_THROW(events(R"({"conditions": [{"column": "1 OR 1", "values": ["1"]}]})"), std::runtime_error);
}

TEST_F(LogSearchTest, FindsAlertsAndAcknowledgesThem) {
  EXPECT_EQ(alerts("{}"), "6 3 of 2");
  EXPECT_EQ(alerts(R"({"search_text": "ann  lab"})"), "3 of 1");
  EXPECT_EQ(alerts(R"({"search_text": "a_n"})"), "of 0");
  EXPECT_EQ(alerts(R"({"orders": [{"column": "event_id.user_id.name", "descending": true}], "limit": 1})"),
            "3 of 2");
  EXPECT_EQ(alerts(R"({"conditions": [{"column": "status", "operator": 0, "values": ["0"]},)"
                   R"({"column": "event_id.datetime", "operator": 3,)"
                   R"("values": ["2015-03-05T00:00:00.00Z", "2015-03-05T00:00:01.00Z"]}]})"),
            "3 of 1");

  const auto acknowledge = [&](const std::string& event) {
    Alert alert = data::fromJson<Alert>(parseJson(
        R"({"status": "2", "ack_message": "it's me", "ack_user_id": {"user_id": "7"}, "event_id":)" + event +
        "}"));
    return LogHelper::updateAlert(con, alert);
  };
  LogHelper::backupLogTables(con, 2);
  EXPECT_TRUE(acknowledge(R"({"id": "3", "datetime": "2015-03-05T00:00:00.00Z"})"));
  EXPECT_THROW(acknowledge(R"({"id": "3"})"), DatabaseException);
  EXPECT_THROW(acknowledge(R"({"id": "3", "datetime": "2014-03-05T00:00:00.00Z"})"), DatabaseException);
  EXPECT_EQ(alerts(R"({"conditions": [{"column": "ack_user_id.name", "operator": 0, "values": ["Ann"]}]})"),
            "3 of 1");
  EXPECT_EQ(table("SELECT ACKACT, ACKMSG, ACKDT > '2015' FROM backup.T_ALMEVT201503"), "2 it's me 1");
}

// Ann, who was number 7, left between these events. Eve has the number now.
TEST_F(LogSearchTest, TakesNobodyForWhoeverHadTheNumberBefore) {
  con->execute(
      "UPDATE T_USR SET DEL = 'Y', DELUSRID = USRID, USRID = NULL,"
      " DELDT = datetime('2015-03-10 00:00:00', 'localtime') WHERE USRID = '7';"
      "INSERT INTO T_USR (USRID, NM, USRGRUID) VALUES ('7', 'Eve', 1);"
      "UPDATE T_ALMEVT201503 SET ACKUSRID = '7', ACKDT = '2015-03-06 00:00:00'");
  EXPECT_EQ(named({"%Eve%"}), "5 of 1");
  EXPECT_EQ(alerts(R"({"search_text": "eve"})"), "of 0");
  int total = 0;
  std::string names;
  for (const auto& event : inOnePiece(LogHelper::getEvents(con, {}, 0, 0, total)))
    if (event->getValueString(LogEvent::_USER_ID) == "7")
      names += event->getValueString(LogEvent::_USER_NAME) +
               event->getValueString(LogEvent::_USER_GROUP_NAME) + ".";
  EXPECT_EQ(names, "EveAll Users...");
  const auto acknowledged = [&] {
    const auto alert = inOnePiece(LogHelper::getAlerts(con, Query(), total)).back();
    return alert->getLogEvent().getValueString(LogEvent::_USER_NAME) +
           alert->getValueString(Alert::_ACK_USER) + alert->getValueString(Alert::_ACK_USER_NAME);
  };
  EXPECT_EQ(acknowledged(), "7");
  con->execute("UPDATE T_ALMEVT201503 SET ACKDT = '2015-03-11 00:00:00'");
  EXPECT_EQ(acknowledged(), "7Eve");
}

TEST_F(LogSearchTest, CountsAlertsByDayWeekAndMonth) {
  std::string records;
  std::uint32_t index = 10;
  for (const std::uint16_t code : {4609, 4610, 4610, 4611, 4611, 4612}) records += record(index++, now, code);
  ASSERT_TRUE(upload(records));
  const std::string day = now.substr(0, 4) + now.substr(5, 2) + now.substr(8, 2);
  const std::string week = (query() << "SELECT strftime('%Y%W', " << now << ")").value<std::string>();
  for (const auto& [period, group] :
       {std::pair<std::string, std::string>{"", day}, {"1", week}, {"2", day.substr(0, 6)}}) {
    std::string text;
    for (const auto& summary : LogHelper::getAlertStatistic(con, period)) {
      text += summary->getValueString(AlertStatisticSummary::_ID) + ": " +
              std::to_string(summary->getValueInt(AlertStatisticSummary::_COUNT));
      for (const AlertStatistic& type : summary->getRows())
        text += ", " + type.getValueString(AlertStatistic::_EVTNM) + " " +
                std::to_string(type.getValueInt(AlertStatistic::_COUNT));
    }
    EXPECT_EQ(text, group +
                        ": 7, VERIFY_DURESS_ID_FINGERPRINT 2, VERIFY_DURESS_ID_FINGERPRINT_PIN 2, "
                        "VERIFY_DURESS_ID_PIN 1");
  }
}

TEST_F(LogSearchTest, OnlyTypesThatCanRaiseAlertsAreChanged) {
  const auto change = [&](const std::string& type) {
    return LogHelper::UpdateEventType(con, data::fromJson<data::EventType>(parseJson(type)));
  };
  EXPECT_TRUE(
      change(R"({"code": "4354", "enable_alert": "true", "alert_name": "Card", "name": "not this"})"));
  EXPECT_TRUE(change(R"({"code": "4102", "enable_alert": "true"})"));
  EXPECT_THROW(change(R"({"code": "4354"})"), DatabaseException);
  EXPECT_THROW(change(R"({"enable_alert": "true"})"), DatabaseException);
  EXPECT_EQ(table("SELECT NM, PDFDALM, ALTNM, ALTMSG FROM T_EVTTYP WHERE EVT IN (4102, 4354)"),
            "VERIFY_SUCCESS_CARD N - -\nVERIFY_FAIL_CARD Y Card -");
  ASSERT_TRUE(upload(record(20, now, 4354) + record(21, now, 4102)));
  EXPECT_EQ(alerts("{}"), "6 20 3 of 3");
}

}  // namespace
