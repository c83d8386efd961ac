#include "device/device_site.h"

// Bringing terminals up to date.

namespace {

using namespace std::chrono_literals;

class DeviceSyncTest : public DeviceSite {
 protected:
  void addUsers(int count) {
    sql("WITH N (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM N WHERE I < " + std::to_string(count) +
        ") INSERT INTO T_USR (USRID, NM, USRGRUID, LSTMOD) SELECT 1000 + I, 'user ' || I, 1, I FROM N");
  }
  std::string recorded(const std::string& column) {
    quorvex::database::Statement versions(connection());
    versions << "SELECT GROUP_CONCAT(DEVID || ':' || IFNULL(" << quorvex::database::Sql{column}
             << ", '-'), ' ') FROM (SELECT * FROM T_LSTSYNSTA ORDER BY DEVID)";
    return versions.value<std::string>();
  }
  int code(int command, const std::string& parameter = "{}") {
    const auto task = wait(post(command, parameter));
    return task ? task->responseCode() : -1;
  }
};

TEST_F(DeviceSyncTest, SendsUsersInPortionsAndNotesWhoTookThem) {
  add({200, 300, 400});
  addUsers(1000);  // and the operator who is always there
  start();
  TerminalSimulator first(terminal(200)), refusing(terminal(300));
  ASSERT_TRUE(waitStatus(200, 2) && waitStatus(300, 2));
  refusing.reply(QX2_CMD_SET_USER, -1);

  const auto task = wait(post(TASK_SYNC_USER, "{}"));
  ASSERT_TRUE(task);
  EXPECT_EQ(task->responseCode(), 1002);
  EXPECT_EQ(task->result().get_child("DeviceResponse.rows").size(), 7u)
      << "400 is away and gets only one frame";
  for (const std::uint32_t count : {500, 500, 1}) {
    const auto frame = first.next(QX2_CMD_SET_USER);
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->getUInt32(QX2_PARAM1), count);
  }
  EXPECT_EQ(recorded("USR"), "200:1000");

  // Only what has changed, and deletions first.
  sql("UPDATE T_USR SET DEL = 'Y', DELUSRID = USRID, USRID = NULL, LSTMOD = 1001 WHERE USRID = '1005';"
      "UPDATE T_USR SET LSTMOD = 1002 WHERE USRID = '1006'");
  refusing.reply(QX2_CMD_SET_USER, 0);
  refusing.reply(QX2_CMD_DEL_USER, -1);  // never had that one
  EXPECT_EQ(code(TASK_SYNC_USER, R"({"DeviceCollection": {"rows": [{"id": 200}, {"id": 300}]}})"), 0);
  EXPECT_EQ(first.next(QX2_CMD_DEL_USER)->payload().substr(8, 5), std::string("1005\0", 5));
  EXPECT_EQ(first.next(QX2_CMD_SET_USER)->getUInt32(QX2_PARAM1), 1u);
  EXPECT_EQ(recorded("USR"), "200:1002 300:1002");
}

// One row of each kind.
constexpr const char* RULES = R"(
  INSERT INTO T_ACSGR (ACSGRUID, NM, LSTMOD) VALUES (1, 'Staff', 11);
  INSERT INTO T_ACSLVL (ACSLVLUID, NM, LSTMOD) VALUES (2, 'Day', 12);
  INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID, RELDEVIDX, LSTMOD) VALUES (5, 'Lobby', 1, 200, 200, 13), (6, 'Gate', 1, 300, 300, 14);
  INSERT INTO T_SCH (SCHUID, NM, LSTMOD) VALUES (4, 'Office', 15);
  INSERT INTO T_HOLGR (HOLGRUID, NM, LSTMOD) VALUES (7, 'Feasts', 16);
)";

TEST_F(DeviceSyncTest, SendsEverythingInOrderAndLeavesDueWhatATerminalRefused) {
  add({200, 300});
  sql(RULES);
  start();
  TerminalSimulator first(terminal(200)), refusing(terminal(300));
  ASSERT_TRUE(waitStatus(200, 2) && waitStatus(300, 2));
  refusing.reply(QX2_CMD_SET_SCHEDULE, 256);

  EXPECT_EQ(code(TASK_SYNC_ALL), 1);
  std::string order;
  for (const auto& frame : first.parts()) {
    const std::string what = DevicePacketParser::what(frame->getUInt16(QX2_CMD)).substr(8);
    if (frame->getUInt16(QX2_CMD) >= QX2_CMD_SET_USER && !frame->isContinuous()) order += what + " ";
  }
  EXPECT_EQ(
      order,
      "SET_USER SET_ACCESS_GROUP SET_ACCESS_LEVEL SET_DOOR SET_SCHEDULE SET_HOLIDAY_GROUP DEL_BLACK_LIST ");
  EXPECT_EQ(recorded("ACSGR || ' ' || ACSLVL || ' ' || DR || ' ' || SCH || ' ' || HOLGR || ' ' || BLKL"),
            "200:11 12 14 15 16 1 300:-");
  EXPECT_EQ(recorded("ACSGR || ' ' || ACSLVL || ' ' || DR || ' ' || HOLGR || ' ' || BLKL"),
            "200:11 12 14 16 1 300:11 12 14 16 1");
  EXPECT_TRUE(waitStatus(200, 1));
}

}  // namespace
