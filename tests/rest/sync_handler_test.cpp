#include "rest/sync_handler.h"

#include <gtest/gtest.h>

#include "database/statement.h"
#include "requests.h"
#include "support/site_test.h"

namespace {

using quorvex::database::Statement;

class Synchronisation : public SiteTest {
 protected:
  Synchronisation() {
    dispatcher.registerHandler(std::make_unique<SyncHandler>());
    connection()->execute(
        "DELETE FROM T_SCH; INSERT INTO T_SCH (SCHUID, NM, LSTMOD) VALUES (5, 'Night', 7);"
        "INSERT INTO T_ACSGR (ACSGRUID, LSTMOD) VALUES (1, 3)");
  }

  struct Case {
    const char* line;
    std::string body;
    int code;
    std::string reply = "{}";
    std::string task = "";
  };
  void check(const std::vector<Case>& cases) {
    for (const Case& each : cases) {
      WebRequest request = requestOf(each.line, each.body);
      EXPECT_TRUE(dispatcher.dispatch(request));
      EXPECT_EQ(request.response.errorCode(), each.code) << each.line;
      EXPECT_EQ(quorvex::writeJson(request.response.json(), false), each.reply + "\n") << each.line;
      EXPECT_EQ(textOf(request.task), each.task) << each.line;
    }
  }

  // "DEVICE: GROUPS LEVELS SCHEDULES HOLIDAYS DOORS"
  std::string versions() {
    Statement rows(connection());
    rows << "SELECT group_concat(DEVID || ': ' || IFNULL(ACSGR, '-') || ' ' || IFNULL(ACSLVL, '-') || ' ' ||"
            " IFNULL(SCH, '-') || ' ' || IFNULL(HOLGR, '-') || ' ' || IFNULL(DR, '-'), ', ')"
            " FROM (SELECT * FROM T_LSTSYNSTA ORDER BY DEVID)";
    return rows.value<std::string>();
  }

  UriDispatcher dispatcher;
};

TEST_F(Synchronisation, KnowsTheVersionsOfTerminals) {
  connection()->execute("INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (5, 1, 'A'), (6, 1, 'B')");
  check({
      {"GET /api/sync/getlastversion", "", 0,
       R"({"accessgroup":{"last_version":"3"},"accesslevel":{"last_version":"0"},"schedule":{"last_version":"7"},)"
       R"("holidays":{"last_version":"0"},"door":{"last_version":"0"}})"},
      {"GET /api/sync/getlastversion?item=Schedule", "", 0},
      {"POST /api/sync/getlastversion", "", 103},
      {"POST /api/sync/setversion?device_id=5&item=door", "", 0},
      {"POST /api/sync/setversion?version=5&item=door", "", 0},
      {"POST /api/sync/setversion?device_id=5+x&version=5&item=door", "", 1000},
      {"POST /api/sync/setversion?device_id=+&version=5&item=door", "", 65638},
      {"POST /api/sync/setversion?device_id=5+6&version=4&item=door", "", 0,
       R"({"door":{"succeeded":"true","versions":"4"}})"},
  });
  EXPECT_EQ(versions(), "5: - - - - 4, 6: - - - - 4");

  connection()->execute(
      "CREATE TRIGGER broken BEFORE UPDATE OF SCH ON T_LSTSYNSTA"
      " BEGIN SELECT RAISE(ABORT, 'schedule'); END;"
      "CREATE TRIGGER kept BEFORE DELETE ON T_LSTSYNSTA BEGIN SELECT RAISE(ABORT, 'all'); END");
  check(
      {{"POST /api/sync/setversion?device_id=5&version=2", "", 800,
        R"({"accessgroup":{"succeeded":"true","versions":"2"},"accesslevel":{"succeeded":"true","versions":"2"},)"
        R"("schedule":{"succeeded":"false","versions":"2"}})"},
       {"GET /api/sync/reset?device_id=5", "", 0, R"({"result":"false"})"}});
  EXPECT_EQ(versions(), "5: 2 2 - - 4, 6: - - - - 4");
  connection()->execute("DROP TRIGGER broken; DROP TRIGGER kept");

  check({{"GET /api/sync/reset_table?device_id=6", "", 0, R"({"result":"true"})"}});
  EXPECT_EQ(versions(), "5: 2 2 - - 4");
  check({{"PUT /api/sync/reset_ac", "", 0, R"({"result":"true"})"},
         {"GET /api/sync/getlastversion?item=schedule", "", 0, R"({"schedule":{"last_version":"0"}})"}});
  EXPECT_NE(versions(), "");
  check({{"DELETE /api/sync/reset", "", 0, R"({"result":"true"})"}});
  EXPECT_EQ(versions(), "");
}

TEST_F(Synchronisation, SendsReadsAndDeletesOneKind) {
  const auto schedules = [](const std::string& version) {
    return R"({"device_id":"5","last_version":")" + version + R"("}})";
  };
  const std::string device = R"({"SyncHelper":{"DeviceCollection":{"rows":[{"id":"5"}]})";
  const std::string all =
      R"({"SyncHelper":{"device":{"id":"5"},"access_control":{"user":"true","accessgroup":"true",)"
      R"("accesslevel":"true","schedule":"true","holidays":"true","door":"true","blacklist":"true"}}})";
  const std::string some =
      R"({"SyncHelper":{"device":{"id":"5"},"access_control":{"user":"true","accessgroup":"false",)"
      R"("accesslevel":"true","schedule":"false","holidays":"false","door":"false","blacklist":"false"}}})";
  check({
      {"POST /api/sync?device_id=5&item=schedule&version=0", R"({"SyncOption":{"clean":"true"}})", 0,
       R"({"SyncForSchedule":{"parameter":)" + schedules("7") + "}",
       R"(11e+ {"SyncOption":{"clean":"true"},"SyncHelper":)" + schedules("7")},
      {"POST /api/sync?device_id=5&item=schedule&version=6", "", 0,
       R"({"SyncForSchedule":{"parameter":)" + schedules("6") + "}",
       R"(11e+ {"SyncHelper":)" + schedules("6")},
      {"GET /api/sync?device_id=5&item=accessgroup", "", 0, "{}", "12c+ " + device + "}}"},
      {"DELETE /api/sync?device_id=5&item=holidays", "", 0, "{}", "136+ " + device + "}}"},
      {"DELETE /api/sync?device_id=5&item=door&id=3+4", "", 0, "{}",
       "138+ " + device + R"(,"DoorCollection":{"rows":[{"id":"3"},{"id":"4"}]}}})"},
      {"PUT /api/sync?device_id=5&item=door", "", 103},
      {"GET /api/sync?item=door", "", 1000},
      {"GET /api/sync?device_id=5", "", 30},
      {"POST /api/sync?device_id=5&item=user", "", 30},
      {"POST /api/sync?device_id=5&item=door&version=x", "", 1000},
      {"DELETE /api/devices/5/reset_ac", "", 0, "{}", "139+ " + all},
      {"DELETE /api/devices/5/reset_ac?mask=5", "", 0, "{}", "139+ " + some},
      {"DELETE /api/devices/5/reset_ac?mask=5x", "", 1000},
      {"GET /api/devices/5/reset_ac", "", 103},
  });
}

TEST_F(Synchronisation, ShowsWhatTerminalsLack) {
  connection()->execute(
      "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (5, 1, 'A'), (6, 1, 'B');"
      "INSERT INTO T_SCH (SCHUID, NM, LSTMOD, DEL) VALUES (6, 'Old', 8, 'Y');"
      "INSERT INTO T_LSTSYNSTA (DEVID, SCH, ACSGR) VALUES (5, 7, 2)");
  const std::string none = R"({"total":"0"})";
  check({
      {"GET /api/sync/getdevices", "", 0},
      {"GET /api/sync/getdevices?version=x", "", 1000},
      {"GET /api/sync/getdevices?version=-1&item=schedule", "", 0,
       R"({"DeviceCollectionForSchedule":{"total":"1","devices":[{"device_id":"6"}]}})"},
      {"POST /api/sync/getdevices?version=1", "", 103},
      {"GET /api/sync/getdevices?version=7&item=schedule", "", 0,
       R"({"DeviceCollectionForSchedule":{"total":"1","devices":[{"device_id":"6"}]}})"},
      {"GET /api/sync/getupdated?item=schedule", "", 30},
      {"GET /api/sync/getupdated?item=schedule&device_id=5+x", "", 1000},
      {"GET /api/sync/getupdated?item=schedule&device_id=5+6", "", 0,
       R"({"ScheduleCollection":)" + none + "}"},
      {"GET /api/sync/getupdated?item=nothing&device_id=5", "", 0},
      {"GET /api/sync/getdeleted?device_id=5", "", 0,
       R"({"AccessGroupCollection":)" + none + R"(,"AccessLevelCollection":)" + none +
           R"(,"ScheduleCollection":{"total":"1","rows":[{"id":"6","name":"Old","description":"",)" +
           R"("use_daily_iteration":"false","days_of_iteration":"0"}]})" + R"(,"HolidayGroupCollection":)" +
           none + R"(,"DoorCollection":)" + none + "}"},
  });
}

TEST_F(Synchronisation, ComparesWhatTerminalsShouldHaveWithWhatTheyHave) {
  check({{"GET /api/sync/diagnosis", "", 0}});
  connection()->execute(
      "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (5, 1, 'A'), (6, 1, 'B');"
      "INSERT INTO T_LSTSYNSTA (DEVID, SCH, ACSGR) VALUES (5, 7, 3);"
      "WITH RECURSIVE N(I) AS (SELECT 101 UNION ALL SELECT I + 1 FROM N WHERE I < 1098)"
      " INSERT INTO T_USR (USRUID, USRID, NM, PIN, USRGRUID, LSTMOD) SELECT I, I, 'x', 'secret', 1, 1 FROM "
      "N");
  const auto rows = [&](const std::string& device) {  // users and everything else
    WebRequest request = requestOf("GET /api/sync/diagnosis" + device);
    dispatcher.dispatch(request);
    EXPECT_EQ(request.task->parameter(), request.response.json());
    EXPECT_EQ(quorvex::writeJson(request.response.json()).find("\"pin\""), std::string::npos);
    std::string counts;
    for (const auto& [key, answer] : request.response.json().get_child("ACInfoInServer")) {
      std::size_t users = 0, others = 0;
      for (const auto& [name, list] : answer)
        if (name != "Device") (name == "UserCollection" ? users : others) += list.size();
      counts +=
          answer.get("Device.id", "") + ": " + std::to_string(users) + " " + std::to_string(others) + ", ";
    }
    return counts;
  };
  EXPECT_EQ(rows(""), "5: 999 0, 6: 999 2, ") << "2,000 rows";
  connection()->execute("INSERT INTO T_USR (USRUID, USRID, USRGRUID, LSTMOD) VALUES (1100, 1100, 1, 1)");
  EXPECT_EQ(rows(""), "5: 0 0, 6: 0 2, ");
  EXPECT_EQ(rows("?device_id=6"), "6: 1000 2, ");

  connection()->execute(
      "INSERT INTO T_ACSLVLITM (ACSLVLITMUID, SCHUID) VALUES (1, 5);"
      "WITH N(I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N WHERE I < 99)"
      " INSERT INTO T_DR (DRUID, NM, LSTMOD) SELECT I, I, 1 FROM N;"
      "INSERT INTO T_ACSLVLITMDRS SELECT 1, DRUID FROM T_DR;"
      "WITH N(I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N WHERE I < 200)"
      " INSERT INTO T_ACSLVL (ACSLVLUID, NM, LSTMOD) SELECT I, I, 1 FROM N;"
      "INSERT INTO T_ACSLVLITMS SELECT ACSLVLUID, 1 FROM T_ACSLVL");
  EXPECT_EQ(rows("?device_id=6"), "6: 0 183, ") << "a level with a hundred entries counts as eleven rows";
}

}  // namespace
