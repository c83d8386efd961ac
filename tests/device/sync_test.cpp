#include <atomic>
#include <future>
#include <numeric>

#include "common/configuration.h"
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
  // As the system service does every minute.
  bool restoreUntil(std::uint32_t device, int status) {
    const std::string query = "SELECT STA FROM T_DEV WHERE DEVID = " + std::to_string(device);
    for (const auto end = std::chrono::steady_clock::now() + 30s; std::chrono::steady_clock::now() < end;) {
      ask(TASK_RESTORE_CONNECTION, "{}");
      if (number(query) == status) return true;
      std::this_thread::sleep_for(10ms);
    }
    return false;
  }
};

TEST_F(DeviceSyncTest, SendsUsersInPortionsAndGoesOnWhereTheTerminalStopped) {
  add({200});
  addUsers(1000);  // and the operator who is always there
  start(10ms);
  std::atomic<TerminalSimulator*> self{nullptr};
  std::vector<std::uint32_t> portions;
  auto options = terminal(200);
  options.heard = [&](const packet_ptr& frame) {
    if (frame->getUInt16(QX2_CMD) != QX2_CMD_SET_USER) return;
    portions.push_back(frame->getUInt32(QX2_PARAM1));
    while (!self) std::this_thread::yield();
    const bool full = portions.size() > 1 && portions.size() < 4;
    self.load()->reply(QX2_CMD_SET_USER, full ? -309 : 0);
  };
  TerminalSimulator terminal(options);
  self = &terminal;
  EXPECT_TRUE(waitFor("SELECT USR FROM T_LSTSYNSTA WHERE DEVID = 200", 499)) << "two users have version 1";
  EXPECT_TRUE(restoreUntil(200, 1));
  EXPECT_EQ(recorded("USR"), "200:1000");
  ASSERT_GT(portions.size(), 500u);
  EXPECT_EQ(portions[2], 1u);
  portions.erase(portions.begin(), portions.begin() + 3);
  EXPECT_EQ(*std::max_element(portions.begin(), portions.end()), 1u)
      << "each by himself, once it refused many";

  // Only what has changed, and deletions first.
  sql("UPDATE T_USR SET DEL = 'Y', DELUSRID = USRID, USRID = NULL, LSTMOD = 1001 WHERE USRID = '1005';"
      "UPDATE T_USR SET LSTMOD = 1002 WHERE USRID = '1006'");
  terminal.reply(QX2_CMD_DEL_USER, -1);  // never had that one
  EXPECT_EQ(ask(TASK_SYNC_USER, "{}").substr(0, 2), "0:");
  EXPECT_EQ(terminal.next(QX2_CMD_DEL_USER)->payload().substr(8, 5), std::string("1005\0", 5));
  EXPECT_EQ(portions.back(), 1u);
  EXPECT_EQ(recorded("USR"), "200:1002");
}

// Neither do they all stand in memory, nor do later changes wait for them or send them again.
TEST_F(DeviceSyncTest, SendsVeryManyUsersInStepsAndTheNewestAtOnce) {
  add({200});
  start(10ms);
  std::vector<std::uint32_t> portions;
  auto options = terminal(200);
  options.heard = [&](const packet_ptr& frame) {
    if (frame->getUInt16(QX2_CMD) == QX2_CMD_SET_USER) portions.push_back(frame->getUInt32(QX2_PARAM1));
  };
  TerminalSimulator terminal(options);
  ASSERT_TRUE(waitStatus(200, 1));
  addUsers(6000);
  sql("UPDATE T_USR SET LSTMOD = 5999 WHERE LSTMOD BETWEEN 5900 AND 5999");
  portions.clear();
  EXPECT_EQ(ask(TASK_SYNC_USER, "{}").substr(0, 2), "0:");
  EXPECT_TRUE(waitFor("SELECT USR FROM T_LSTSYNSTA WHERE DEVID = 200", 6000));
  ASSERT_EQ(portions.size(), 14u);
  EXPECT_EQ(portions[0], 101u) << "a hundred may have lost a right together";
  EXPECT_EQ(portions[1], 101u) << "also for a terminal that was away";
  EXPECT_EQ(std::accumulate(portions.begin(), portions.end(), 0u), 2 * 101u + 5999) << "it had version 1";

  const std::string all = R"({"SyncOption": {"clean": true}, "DeviceCollection": {"rows": [{"id": 200}]}})";
  EXPECT_EQ(ask(TASK_SYNC_ALL, all).substr(0, 2), "0:");
  EXPECT_EQ(recorded("USR"), "200:6000") << "whoever asks for all is answered when the terminal has all";
}

TEST_F(DeviceSyncTest, SendsAStepThatCannotBeNotedOnlyOnceAMinute) {
  add({200});
  addUsers(6000);
  sql("CREATE TRIGGER FULL BEFORE UPDATE OF USR ON T_LSTSYNSTA WHEN NEW.USR IS NOT NULL"
      " BEGIN SELECT RAISE(ABORT, 'the disk is full'); END");
  start(10ms);
  std::atomic<int> portions{0};
  auto options = terminal(200);
  options.heard = [&](const packet_ptr& frame) {
    if (frame->getUInt16(QX2_CMD) == QX2_CMD_SET_USER) ++portions;
  };
  const auto begin = std::chrono::steady_clock::now();
  TerminalSimulator terminal(options);
  while (portions <= 36 && std::chrono::steady_clock::now() < begin + 30s) ask(TASK_RESTORE_CONNECTION, "{}");
  EXPECT_GT(std::chrono::steady_clock::now() - begin, 1200ms) << "the fourth time, or the third";
}

// Else whoever is behind a user whom a terminal never takes would keep his rights there.
TEST_F(DeviceSyncTest, SendsWhatIsBehindARefusedStep) {
  add({200, 300});
  start(10ms);
  std::atomic<TerminalSimulator*> self{nullptr};
  std::atomic<bool> hasLast{false};
  auto options = terminal(300);
  options.heard = [&](const packet_ptr& frame) {
    if (frame->getUInt16(QX2_CMD) != QX2_CMD_SET_USER) return;
    while (!self) std::this_thread::yield();
    const auto has = [&](const char* user) { return frame->payload().find(user) != std::string::npos; };
    if (has("6999")) hasLast = true;
    self.load()->reply(QX2_CMD_SET_USER, has("1777") ? -309 : 0);
  };
  TerminalSimulator good(terminal(200)), refusing(options);
  self = &refusing;
  ASSERT_TRUE(waitStatus(200, 1) && waitStatus(300, 1));
  addUsers(6000);
  const std::string both =
      R"({"SyncOption": {"clean": true}, "DeviceCollection": {"rows": [{"id": 200}, {"id": 300}]}})";
  const std::string answer = ask(TASK_SYNC_ALL, both);
  EXPECT_EQ(answer.substr(0, 2), "1:");
  EXPECT_NE(answer.find(R"("id":"300","code":"1014")"), std::string::npos) << answer;
  EXPECT_EQ(recorded("USR"), "200:6000 300:776") << "the other one has got all";
  const auto end = std::chrono::steady_clock::now() + 30s;
  while (!hasLast && std::chrono::steady_clock::now() < end) ask(TASK_RESTORE_CONNECTION, "{}");
  EXPECT_TRUE(hasLast);
}

TEST_F(DeviceSyncTest, SendsAllImportedUsersWhereItSendsNoOthers) {
  add({200});
  start(10ms);
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  addUsers(6000);
  quorvex::Configuration::instance().setUserSyncMethod(2);
  EXPECT_EQ(ask(TASK_SYNC_USER, "{}").substr(0, 2), "0:");
  EXPECT_TRUE(waitFor("SELECT USR FROM T_LSTSYNSTA WHERE DEVID = 200", 6000));
  EXPECT_TRUE(waitFor("SELECT USRDUE IS NULL FROM T_DEV WHERE DEVID = 200", 1));
  quorvex::Configuration::instance().setUserSyncMethod(1);
}

// One row of each kind.
constexpr const char* RULES = R"(
  INSERT INTO T_ACSGR (ACSGRUID, NM, LSTMOD) VALUES (1, 'Staff', 11);
  INSERT INTO T_ACSLVL (ACSLVLUID, NM, LSTMOD) VALUES (2, 'Day', 12);
  INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID, RELDEVIDX, LSTMOD) VALUES (5, 'Lobby', 1, 200, 200, 13), (6, 'Gate', 1, 300, 300, 14);
  INSERT INTO T_SCH (SCHUID, NM, LSTMOD) VALUES (4, 'Office', 15);
  INSERT INTO T_HOLGR (HOLGRUID, NM, LSTMOD) VALUES (7, 'Feasts', 16);
)";

TEST_F(DeviceSyncTest, BringsATerminalThatIsBackUpToDateAndAsksAgainWhatItRefused) {
  add({200, 300});
  addUsers(1);
  sql(RULES);
  start(10ms);
  TerminalSimulator first(terminal(200));
  TerminalSimulator refusing(terminal(300), [](auto& each) { each.reply(QX2_CMD_SET_SCHEDULE, 256); });
  EXPECT_TRUE(waitStatus(200, 1));
  std::string order;
  for (const auto& frame : first.parts()) {
    const std::string what = DevicePacketParser::what(frame->getUInt16(QX2_CMD)).substr(8);
    if (frame->getUInt16(QX2_CMD) >= QX2_CMD_SET_USER && !frame->isContinuous()) order += what + " ";
  }
  EXPECT_EQ(
      order,
      "SET_USER SET_ACCESS_GROUP SET_ACCESS_LEVEL SET_DOOR SET_SCHEDULE SET_HOLIDAY_GROUP DEL_BLACK_LIST ");
  EXPECT_TRUE(waitFor("SELECT BLKL FROM T_LSTSYNSTA WHERE DEVID = 300", 1));
  EXPECT_EQ(recorded("ACSGR || ' ' || ACSLVL || ' ' || DR || ' ' || HOLGR || ' ' || BLKL"),
            "200:11 12 14 16 1 300:11 12 14 16 1");
  EXPECT_EQ(recorded("SCH"), "200:15 300:14");
  EXPECT_EQ(number("SELECT STA FROM T_DEV WHERE DEVID = 300"), 2);

  refusing.reply(QX2_CMD_SET_SCHEDULE, 0);
  EXPECT_TRUE(restoreUntil(300, 1));
  EXPECT_EQ(recorded("SCH"), "200:15 300:15");

  // Emptied by an operator, it is given everything back.
  EXPECT_EQ(
      ask(TASK_DELETE_ALL, R"({"SyncHelper": {"device": {"id": 200}, "access_control": {"schedule": true}}})")
          .substr(0, 2),
      "0:");
  first.next(QX2_CMD_SET_SCHEDULE);
  EXPECT_TRUE(first.next(QX2_CMD_SET_SCHEDULE));

  // So is one of whose people only some have been deleted.
  first.next(QX2_CMD_SET_USER);
  EXPECT_EQ(
      ask(TASK_DELETE_DEVICE_USERS, R"({"Device": {"id": 200}, "UserCollection": [{"user_id": "1001"}]})")
          .substr(0, 2),
      "0:");
  EXPECT_TRUE(first.next(QX2_CMD_DEL_USER));
  EXPECT_TRUE(first.next(QX2_CMD_SET_USER));
  EXPECT_TRUE(waitFor("SELECT USR FROM T_LSTSYNSTA WHERE DEVID = 200", 1));
}

// Else the site would think that it has them still, and never send them again.
TEST_F(DeviceSyncTest, TakesNoRecordsFromATerminalWithoutStoringIt) {
  add({200});
  sql(RULES);
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  EXPECT_TRUE(restoreUntil(200, 1));
  for (const char* change : {"UPDATE", "DELETE"})
    sql(std::string("CREATE TRIGGER FULL_") + change + " BEFORE " + change +
        " ON T_LSTSYNSTA BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  const std::pair<int, const char*> tasks[] = {
      {TASK_SYNC_ALL, R"({"SyncOption": {"clean": true}})"},
      {TASK_SYNC_SCHEDULE, R"({"SyncOption": {"clean": true}, "DeviceCollection": {"rows": [{"id": 200}]}})"},
      {TASK_DELETE_SCHEDULE, R"({"SyncHelper": {"DeviceCollection": {"rows": [{"id": 200}]}}})"}};
  for (const auto& [task, parameter] : tasks) {
    EXPECT_EQ(ask(task, parameter).substr(0, 4), "800:") << task;
    EXPECT_TRUE(terminal.heardNothing(QX2_CMD_DEL_SCHEDULE)) << task;
  }
}

TEST_F(DeviceSyncTest, GivesBackToATerminalWhatItLostWhileItWasAway) {
  add({200});
  sql(RULES);
  start(10ms);
  auto options = terminal(200);
  constexpr std::uint16_t opened = 0x1000, settingsReset = 0x4500;
  for (const std::uint16_t event : {opened, settingsReset, opened}) {
    options.log.push_back(
        {static_cast<std::uint32_t>(options.log.size()) + 1, 1700000000, 200, "", event, 0});
    TerminalSimulator terminal(options);
    EXPECT_TRUE(terminal.next(QX2_CMD_START_LOG_MON));
    EXPECT_TRUE(options.log.size() == 3 || terminal.next(QX2_CMD_SET_SCHEDULE)) << options.log.size();
    EXPECT_TRUE(restoreUntil(200, 1));
    EXPECT_TRUE(terminal.heardNothing(QX2_CMD_SET_SCHEDULE));
    terminal.close();
    EXPECT_TRUE(waitFor("SELECT STA FROM T_DEV WHERE DEVID = 200", 0));
  }
}

TEST_F(DeviceSyncTest, TellsATerminalThatIsBackOfTheFirstOperatorToo) {
  add({200});
  start(10ms);
  for (const char* change : {"", "UPDATE T_USR SET LSTMOD = 50 WHERE USRID = '1'"}) {
    sql(change);
    TerminalSimulator terminal(DeviceSite::terminal(200));
    EXPECT_TRUE(terminal.next(QX2_CMD_SET_USER)) << "he may have lost a card";
    EXPECT_TRUE(restoreUntil(200, 1));
    terminal.close();
    EXPECT_TRUE(waitFor("SELECT STA FROM T_DEV WHERE DEVID = 200", 0));
  }
}

TEST_F(DeviceSyncTest, TellsATerminalAtOnceWhatItMissedWhateverItRefuses) {
  add({200});
  sql(RULES);
  addUsers(1);
  start();
  for (const bool again : {false, true}) {
    TerminalSimulator terminal(DeviceSite::terminal(200),
                               [](auto& each) { each.reply(QX2_CMD_SET_SCHEDULE, 256); });
    if (again) {
      EXPECT_TRUE(terminal.next(QX2_CMD_DEL_USER)) << "within a minute";
      break;
    }
    EXPECT_TRUE(waitFor("SELECT USR FROM T_LSTSYNSTA WHERE DEVID = 200", 1));
    terminal.close();
    EXPECT_TRUE(waitFor("SELECT STA FROM T_DEV WHERE DEVID = 200", 0));
    sql("UPDATE T_USR SET DEL = 'Y', DELUSRID = USRID, USRID = NULL, LSTMOD = 2 WHERE USRID = '1001'");
    ask(TASK_SYNC_USER, "{}");
  }
}

TEST_F(DeviceSyncTest, ShowsThatATerminalHasNotTakenAChangeWhileItIsSilent) {
  add({200});
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  EXPECT_TRUE(restoreUntil(200, 1));
  terminal.silent(QX2_CMD_SET_USER);
  addUsers(2);
  post(TASK_SYNC_USER, "{}");  // which ends in a minute
  EXPECT_TRUE(waitFor("SELECT STA FROM T_DEV WHERE DEVID = 200", 2));
}

TEST_F(DeviceSyncTest, TakesAwayTheGroupsThatAUserHasLeft) {
  add({200});
  addUsers(1);
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  const auto frame = terminal.next(QX2_CMD_SET_USER);
  ASSERT_TRUE(frame);
  const std::string users(frame->payload());
  EXPECT_EQ(users.substr(users.size() - 8), std::string("\0\1\0\0\0\0\0\0", 8)) << "an empty part";
}

TEST_F(DeviceSyncTest, SendsOfLargeLevelsTheDoorsOfTheTerminal) {
  add({200, 300, 400});
  sql("WITH N (I) AS (VALUES (1001) UNION ALL SELECT I + 1 FROM N WHERE I < 1128)"
      " INSERT INTO T_DEV (DEVID, NM, DEVTYPUID, PARENTDEVID, RS4MD) SELECT I, I, 1, 400, 'S' FROM N;"
      "INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID)"
      " SELECT DEVID, DEVID, 1, DEVID FROM T_DEV WHERE DEVID NOT IN (300, 400);"
      "INSERT INTO T_ACSLVL (ACSLVLUID, NM, LSTMOD) VALUES (2, 'All', 12);"
      "INSERT INTO T_ACSLVLITM (ACSLVLITMUID, DRGRUID, SCHUID) VALUES (1, 1, 1);"
      "INSERT INTO T_ACSLVLITMS (ACSLVLUID, ACSLVLITMUID) VALUES (2, 1)");
  start();
  TerminalSimulator one(terminal(200)), none(terminal(300));
  const auto doors = [](TerminalSimulator& terminal) {
    const auto frame = terminal.next(QX2_CMD_SET_ACCESS_LEVEL);
    return frame ? std::string(frame->payload().substr(148, 12)) : "no level";
  };
  EXPECT_EQ(doors(one), std::string("\1\0\0\0\310\0\0\0\1\0\0\0", 12));
  EXPECT_EQ(doors(none), std::string(12, '\0')) << "left out, the terminal would keep what it has";
}

// A door of terminal 200, and 5,000 users with two fingers each.
class DoorDuringSyncTest : public DeviceSyncTest {
 protected:
  DoorDuringSyncTest() {
    add({200});
    addUsers(4900);
    sql("INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID) VALUES (5, 'Lobby', 1, 200);"
        "INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX, TMPL0, TMPL1)"
        " SELECT USRUID, I, RANDOMBLOB(384), RANDOMBLOB(384) FROM T_USR, (SELECT 0 AS I UNION SELECT 1)");
  }

  int open() {
    const auto task = wait(post(TASK_OPEN_DOOR, R"({"DoorCollection": {"rows": [{"id": 5}]}})"));
    return task ? task->responseCode() : -1;
  }

  // Calls with each portion of users, and reads no further until that returns.
  TerminalSimulator::Options slow(std::function<void(int portion)> heard) {
    auto options = terminal(200);
    options.receiveBuffer = 1 << 14;
    options.maxFrame = 1 << 14;
    options.heard = [heard, portions = 0](const packet_ptr& message) mutable {
      if (message->getUInt16(QX2_CMD) == QX2_CMD_SET_USER) heard(++portions);
    };
    return options;
  }
};

TEST_F(DoorDuringSyncTest, OpensAfterThePortionThatIsOnItsWay) {
  start();
  std::promise<void> begun;
  std::atomic<int> heard{0};
  TerminalSimulator terminal(slow([&](int portion) {
    heard = portion;
    if (portion == 3) begun.set_value();
    std::this_thread::sleep_for(20ms);
  }));
  ASSERT_TRUE(waitStatus(200, 2));
  const auto users = post(TASK_SYNC_USER, "{}");
  begun.get_future().wait();
  for (int i = 0; i < 3; ++i) {
    const int before = heard;
    EXPECT_EQ(open(), 0);
    EXPECT_LE(heard - before, 5) << "two, but for a busy machine";
  }
  ASSERT_TRUE(wait(users));
  EXPECT_EQ(users->responseCode(), 0);
  EXPECT_TRUE(waitStatus(200, 1));
  EXPECT_GT(heard, 30);
}

TEST_F(DoorDuringSyncTest, StaysShutOnceTheOperatorHasBeenToldSo) {
  start(100ms);
  std::promise<void> busy, done;
  TerminalSimulator terminal(slow([&](int portion) {
    if (portion != 1) return;
    busy.set_value();
    done.get_future().wait();
  }));
  ASSERT_TRUE(waitStatus(200, 2));
  const auto users = post(TASK_SYNC_USER, "{}");
  busy.get_future().wait();
  ASSERT_TRUE(terminal.waitUnread()) << "the next portion, which is too long to be on its way as a whole";
  const auto alarm = ServiceTask::createTask(TASK_RUN_ACTION);
  alarm->setParameter(quorvex::parseJson(
      R"({"ActionCollection": {"rows": [{"output_device_id": {"id": 200}, "output_type": 0, "output_function_mask": 4098}]}})"));
  ServiceManager::instance()->postRequest(alarm);
  EXPECT_EQ(open(), 1003);
  done.set_value();
  ASSERT_TRUE(wait(users));
  EXPECT_EQ(users->responseCode(), 0);
  EXPECT_TRUE(terminal.next(QX2_CMD_RUN_ACTION));
  EXPECT_TRUE(terminal.heardNothing(QX2_CMD_UNLOCK_DOOR));
  EXPECT_EQ(open(), 0);
}

}  // namespace
