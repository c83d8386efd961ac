#include <numeric>

#include "common/configuration.h"
#include "database/transaction.h"
#include "device/device_site.h"
#include "device/keeping_terminal.h"
#include "service/device/late_terminals.h"
#include "service/device/record_kinds.h"
#include "service/device/sender.h"
#include "service/protocol/device_packet_builder.h"

// Terminals that refuse, are silent or slow, and what others notice of it. Where the time of terminals runs
// as it is or slower, nobody can have waited for one that is silent: that takes a minute.

namespace {

using namespace std::chrono_literals;
using Reaction = KeepingTerminal::Reaction;

constexpr int REFUSED = -309, OWN_CODE = -777, BUSY = 2;
constexpr auto MINUTE = 600ms;    // of a site that starts with seconds of 10 ms
constexpr auto PATIENCE = 2min;   // a busy machine under the thread sanitizer needs it
constexpr auto SLOW_SECOND = 5s;  // of a site whose minute is longer than this patience

class CatchingUpTest : public DeviceSite {
 protected:
  CatchingUpTest() {
    add({200});
    sql("INSERT INTO T_ACSGR (ACSGRUID, NM, LSTMOD) VALUES (1, 'Staff', 1)");
  }
  // From 1001 on. Each has the access group.
  void addUsers(int count) {
    const std::string numbers =
        "WITH N (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM N WHERE I < " + std::to_string(count) + ") ";
    sql(numbers +
        "INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID, LSTMOD) SELECT 1000 + I, 1000 + I, 'user ' || I, 1, "
        "I "
        "FROM N;" +
        numbers + "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) SELECT 1000 + I, 1 FROM N");
  }
  void change(const std::string& what, int user) {
    sql("UPDATE T_USR SET LSTMOD = (SELECT MAX(LSTMOD) + 1 FROM T_USR), " + what +
        " WHERE USRUID = " + std::to_string(user));
  }
  void remove(int user) { change("DEL = 'Y', DELUSRID = USRID, USRID = NULL", user); }
  template <class Condition>
  static bool within(std::chrono::seconds time, Condition condition) {
    for (const auto end = std::chrono::steady_clock::now() + time; std::chrono::steady_clock::now() < end;) {
      if (condition()) return true;
      std::this_thread::sleep_for(5ms);
    }
    return false;
  }
  // With the round that the system service asks for every minute. No more of them: each may have the terminal
  // sent something, which would still be under way when the test goes on.
  template <class Condition>
  bool inTime(Condition condition) {
    auto round = std::chrono::steady_clock::now() + MINUTE;
    return within(PATIENCE, [&] {
      if (std::chrono::steady_clock::now() >= round) {
        ask(TASK_RESTORE_CONNECTION, "{}");
        round = std::chrono::steady_clock::now() + MINUTE;
      }
      return condition();
    });
  }
  int status(int device) { return number("SELECT STA FROM T_DEV WHERE DEVID = " + std::to_string(device)); }
  static std::string clean(int device) {
    return R"({"SyncOption": {"clean": true}, "DeviceCollection": {"rows": [{"id": )" +
           std::to_string(device) + "}]}}";
  }

  // Takes everything but messages with one of these users.
  static KeepingTerminal::React refusing(const std::string& user, int result = REFUSED) {
    return [user, result](const packet_ptr& frame) {
      const bool his =
          frame->getUInt16(QX2_CMD) == QX2_CMD_SET_USER && frame->payload().find(user) != std::string::npos;
      return his ? Reaction{result, false} : Reaction();
    };
  }
  static Reaction silentForUsers(const packet_ptr& frame) {
    return {0, true, frame->getUInt16(QX2_CMD) != QX2_CMD_SET_USER};
  }
};

TEST_F(CatchingUpTest, NobodyWaitsForASilentTerminal) {
  add({300});
  addUsers(12000);
  start(SLOW_SECOND);
  KeepingTerminal silent(terminal(300), silentForUsers);
  ASSERT_TRUE(silent->next(QX2_CMD_SET_USER));
  post(TASK_SYNC_USER, "{}");
  KeepingTerminal healthy(terminal(200));
  for (int i = 0; i < 5; ++i) {
    change("NM = 'renamed'", 1001 + i);
    post(TASK_SYNC_USER, "{}");
    std::this_thread::sleep_for(50ms);
  }
  EXPECT_TRUE(within(PATIENCE, [&] { return healthy.users() == 12001; })) << healthy.users();
  EXPECT_TRUE(waitStatus(200, 1));

  // Not even when it is emptied, and was behind in something before.
  healthy.set(refusing("1042"));
  change("NM = 'nobody'", 1042);
  post(TASK_SYNC_USER, "{}");
  EXPECT_TRUE(waitStatus(200, 2));
  healthy.set(nullptr);
  ask(TASK_DELETE_ALL, R"({"SyncHelper": {"device": {"id": 200}, "access_control": {"user": true}}})");
  EXPECT_TRUE(within(PATIENCE, [&] { return healthy.users() == 12001; })) << healthy.users();
}

TEST_F(CatchingUpTest, WhoIsBehindARefusedRecordIsReached) {
  addUsers(60);
  start();
  KeepingTerminal terminal(DeviceSite::terminal(200), refusing("1042"));
  EXPECT_TRUE(within(30s, [&] { return terminal.users() == 60; }))
      << "all but that one: " << terminal.users();
  EXPECT_EQ(status(200), 2);

  sql("DELETE FROM T_ACSGRUSS WHERE USRUID = 1043");
  change("NM = 'shut out'", 1043);
  ask(TASK_SYNC_USER, "{}");
  change("DSBDUSR = 'Y'", 1044);
  ask(TASK_SYNC_USER, "{}");
  EXPECT_NE(terminal.user("1043").find("shut out"), std::string::npos) << terminal.user("1043");
  EXPECT_EQ(terminal.user("1043").find("access_groups"), std::string::npos) << terminal.user("1043");
  EXPECT_NE(terminal.user("1044").find(R"("disabled":"true")"), std::string::npos) << terminal.user("1044");

  EXPECT_EQ(ask(TASK_SYNC_ALL, clean(200)).substr(0, 2), "1:");
  EXPECT_EQ(terminal.users(), 60u);

  // A new user with the id of another one does not leave that one his card.
  terminal.set(refusing("1050"));
  remove(1050);
  sql("INSERT INTO T_USR (USRID, NM, USRGRUID, LSTMOD) SELECT '1050', 'new', 1, MAX(LSTMOD) + 1 FROM T_USR");
  ask(TASK_SYNC_USER, "{}");
  EXPECT_TRUE(within(30s, [&] { return terminal.user("1050").empty(); })) << terminal.user("1050");
}

TEST_F(CatchingUpTest, WhoIsBehindARecordThatBreaksTheLinkIsReached) {
  addUsers(60);
  start(10ms);
  auto options = DeviceSite::terminal(200);
  options.away = [] {};  // it dials again
  KeepingTerminal terminal(options, [](const packet_ptr& frame) {
    const bool his =
        frame->getUInt16(QX2_CMD) == QX2_CMD_SET_USER && frame->payload().find("1042") != std::string::npos;
    return his ? Reaction{0, false, true, true} : Reaction();
  });
  EXPECT_TRUE(inTime([&] { return terminal.users() == 60; })) << terminal.users();
}

// What one record is owed an answer for must not come together with what is new.
TEST_F(CatchingUpTest, ChangesPassARecordThatIsNeverAnswered) {
  addUsers(60);
  start();
  KeepingTerminal terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  terminal.set([](const packet_ptr& frame) {
    return Reaction{0, true, frame->payload().find("1042") == std::string::npos};
  });
  for (const int user : {1042, 1043, 1044}) {
    change("NM = 'shut out'", user);
    post(TASK_SYNC_USER, "{}");
    const std::string id = std::to_string(user);
    EXPECT_TRUE(within(20s, [&] { return terminal.user(id).find("shut out") != std::string::npos; })) << id;
    EXPECT_EQ(terminal->next(QX2_CMD_SET_USER) != nullptr, true);
  }
}

TEST_F(CatchingUpTest, WhoseFormerOneIsDeletedArrivesThoughTheLinkEndsInBetween) {
  addUsers(3);
  start(10ms);
  KeepingTerminal terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(inTime([&] { return status(200) == 1; }));
  terminal.set([&](const packet_ptr& frame) {
    if (frame->getUInt16(QX2_CMD) != QX2_CMD_SET_USER) return Reaction();
    if (frame->getUInt32(QX2_PARAM1) > 1) return Reaction{REFUSED, false};
    if (frame->payload().find("1002") == std::string::npos) return Reaction();
    // An earlier request has ended, which had brought him.
    sql("UPDATE T_LSTSYNSTA SET USR = (SELECT MAX(LSTMOD) FROM T_USR)");
    return Reaction{0, false, false, true};
  });
  {  // at once, else a synchronisation that is under way brings the deletion by itself
    quorvex::database::Transaction transaction(connection());
    remove(1002);
    sql("INSERT INTO T_USR (USRID, NM, USRGRUID, LSTMOD) SELECT '1002', 'new', 1, MAX(LSTMOD) + 1 FROM "
        "T_USR");
    change("NM = 'renamed'", 1003);
    ASSERT_TRUE(transaction.finish());
  }
  ask(TASK_SYNC_USER, "{}");
  ASSERT_TRUE(waitFor("SELECT STA FROM T_DEV WHERE DEVID = 200", 0));
  KeepingTerminal back(DeviceSite::terminal(200));
  EXPECT_TRUE(inTime([&] { return !back.user("1002").empty(); }));
}

TEST_F(CatchingUpTest, WhoIsRefusedIsTriedAgain) {
  addUsers(60);
  start(10ms);
  KeepingTerminal terminal(DeviceSite::terminal(200), refusing("1042"));
  ASSERT_TRUE(within(30s, [&] { return terminal.users() == 60; }));
  terminal.set(nullptr);
  EXPECT_TRUE(inTime([&] { return status(200) == 1; }));
  EXPECT_EQ(terminal.users(), 61u);
}

TEST_F(CatchingUpTest, ChangesDoNotPutOffTheRest) {
  LateTerminals late(1min);
  const DeviceRequest::Leaver leaver{200, {}, {}, false};
  for (int i = 0; i < 10; ++i) late.left(leaver, {true, true});
  EXPECT_TRUE(late.anyDue());
  for (int i = 0; i < 10; ++i) late.left(leaver, {true, true, true});
  EXPECT_FALSE(late.anyDue()) << "it has been sent everything, and nothing is sent for ever";
}

// Those who were deleted meanwhile would go on passing there, for hours.
TEST_F(CatchingUpTest, WhoeverWasSilentForLongGetsAllOfItOnceHeSpeaks) {
  LateTerminals late(1h);
  const quorvex::database::Taken taken{200};
  const auto answer = [&](const std::vector<std::string>& users, int code) {
    DeviceRequest::Leaver leaver{200, {}, {{SyncKind::Users, taken, 1}}, false};
    for (const std::string& user : users)
      leaver.frames.push_back({200, QX2_CMD_DEL_USER, code,
                               std::make_shared<Cargo>(Cargo{SyncKind::Users, Cargo::Deletions, {user}})});
    late.left(leaver, {true, true, true, false});
  };
  std::vector<std::string> users(1200);
  for (std::size_t i = 0; i < users.size(); ++i) users[i] = std::to_string(i);
  answer(users, TimedOut);
  EXPECT_TRUE(late.takeDue({}).empty());
  late.returned(200);
  std::size_t deleted = 0;
  while (!late.takeDue({}).empty()) {
    const auto retried = late.planFor(SyncKind::Users, taken, false).retried;
    deleted += retried.size();
    answer(retried, 0);
  }
  EXPECT_EQ(deleted, users.size());
}

TEST_F(CatchingUpTest, ASlowTerminalGetsTheEnd) {
  addUsers(600);
  start(40ms);
  auto options = DeviceSite::terminal(200);
  options.away = [] {};  // on a loaded machine the server may take it for dead
  KeepingTerminal terminal(options, [](const packet_ptr& frame) {
    if (frame->getUInt16(QX2_CMD) == QX2_CMD_SET_USER)
      std::this_thread::sleep_for(frame->getUInt32(QX2_PARAM1) * 5600us);  // 70 s for a message of 500
    return Reaction();
  });
  EXPECT_TRUE(inTime([&] { return status(200) == 1; }));
  EXPECT_EQ(terminal.users(), 601u);
}

TEST_F(CatchingUpTest, ADeletionThatIsRefusedIsNone) {
  addUsers(3);
  start(10ms);
  KeepingTerminal terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(inTime([&] { return status(200) == 1; }));
  const packet_ptr held = packet::createCommandPacket(QX2_CMD_SET_USER, 0);
  ASSERT_TRUE(DevicePacketBuilder().build(
      held, quorvex::parseJson(R"({"UserCollection": [{"user_id": "1002"}]})"), 0));
  terminal.set([](const packet_ptr& frame) {
    return frame->getUInt16(QX2_CMD) == QX2_CMD_DEL_USER ? Reaction{OWN_CODE, false} : Reaction();
  });
  remove(1001);  // whom it says not to have
  EXPECT_EQ(ask(TASK_SYNC_USER, "{}").substr(0, 2), "0:");
  EXPECT_TRUE(within(30s, [&] { return status(200) == 1; }));

  terminal->reply(QX2_CMD_GET_USER, 0, std::string(held->payload()));
  remove(1002);
  EXPECT_EQ(ask(TASK_SYNC_USER, "{}").substr(0, 5), "1002:");
  EXPECT_EQ(status(200), 2);
  terminal.set(nullptr);
  EXPECT_TRUE(inTime([&] { return status(200) == 1; }));
  EXPECT_EQ(terminal.user("1002"), "");
}

// Each by itself they would fill the memory. But nobody who has lost a right waits for another request.
TEST_F(CatchingUpTest, OnlyTheFirstOfVeryManyDeletionsThatWereNotTakenGoAlone) {
  addUsers(3000);
  start(10ms);
  std::atomic<int> messages{0}, alone{0};
  auto options = DeviceSite::terminal(200);
  options.away = [] {};  // on a loaded machine the server may take it for dead
  KeepingTerminal terminal(options);
  ASSERT_TRUE(inTime([&] { return status(200) == 1; }));
  const packet_ptr held = packet::createCommandPacket(QX2_CMD_SET_USER, 0);
  ASSERT_TRUE(DevicePacketBuilder().build(
      held, quorvex::parseJson(R"({"UserCollection": [{"user_id": "3777"}]})"), 0));
  terminal->reply(QX2_CMD_GET_USER, 0, std::string(held->payload()));
  terminal.set([&](const packet_ptr& frame) {
    if (frame->getUInt16(QX2_CMD) != QX2_CMD_DEL_USER) return Reaction();
    if (++messages <= 6) return Reaction{0, false, false};
    if (frame->getUInt32(QX2_PARAM1) == 1) ++alone;
    return frame->payload().find("3777") == std::string::npos ? Reaction() : Reaction{REFUSED, false};
  });
  sql("UPDATE T_USR SET DEL = 'Y', DELUSRID = USRID, USRID = NULL, LSTMOD = 3001 + USRUID / 300 WHERE USRUID "
      "> 1000");
  post(TASK_SYNC_USER, "{}");
  EXPECT_TRUE(inTime([&] { return terminal.users() == 2; })) << terminal.users();
  EXPECT_EQ(status(200), 2);
  EXPECT_LT(alone, 1500);
}

// After an outage nearly every terminal lacks others, and what they are sent adds up.
TEST_F(CatchingUpTest, VeryManyDeletionsTakeFewMessagesWhereManyTerminalsLackThem) {
  Sender::DueRows rows;
  for (std::uint32_t i = 1; i <= 10000; ++i) rows.push_back({std::to_string(i), i});
  for (const auto& [receivers, messages] : {std::pair(1, 500 + 19), std::pair(1000, 20 + 20)}) {
    DeviceRequest request(ServiceTask::createTask(TASK_SYNC_USER));
    Sender(SyncKind::Users, {200}, request).remove(rows, 10001, receivers);
    EXPECT_EQ(request.packetCodes().size(), messages) << receivers;
  }
}

TEST_F(CatchingUpTest, ATerminalThatWasBusyIsAskedAgainSoon) {
  addUsers(3);
  start();
  KeepingTerminal terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  for (const std::uint16_t busyWith : {QX2_CMD_SET_USER, QX2_CMD_DEL_USER}) {
    terminal.set([busyWith, times = std::make_shared<int>(0)](const packet_ptr& frame) {
      const bool busy = frame->getUInt16(QX2_CMD) == busyWith && (*times)++ == 0;
      return busy ? Reaction{BUSY, false} : Reaction();
    });
    EXPECT_EQ(ask(TASK_SYNC_ALL, clean(200)).substr(0, 2), "0:") << busyWith;
    EXPECT_EQ(terminal.users(), 4u);
  }
}

TEST_F(CatchingUpTest, UsersAreOwedWhereTheServerSendsNoneByItself) {
  auto& settings = quorvex::Configuration::instance();
  settings.setUserSyncMethod(2);
  addUsers(3);
  start(10ms);
  ask(TASK_SYNC_USER, "{}");  // they came in as a file, while the terminal was away
  {
    KeepingTerminal terminal(DeviceSite::terminal(200), [](const packet_ptr& frame) {
      return Reaction{0, true, true, frame->getUInt16(QX2_CMD) == QX2_CMD_DEL_USER};
    });
    EXPECT_TRUE(inTime([&] { return terminal.users() == 4; }));
    ask(TASK_FINGERPRINT_FORMAT_CHANGED, "{}");  // which breaks its link
    EXPECT_TRUE(within(30s, [&] { return terminal.users() == 0; }));
  }
  settings.setUserSyncMethod(0);
  ASSERT_TRUE(waitFor("SELECT STA FROM T_DEV WHERE DEVID = 200", 0));
  KeepingTerminal terminal(DeviceSite::terminal(200));
  EXPECT_TRUE(inTime([&] { return terminal.users() == 4; }));
  EXPECT_TRUE(inTime([&] { return status(200) == 1; }));
  change("NM = 'his own affair'", 1001);
  EXPECT_TRUE(inTime([&] { return status(200) == 1; }));
  settings.setUserSyncMethod(1);
}

TEST_F(CatchingUpTest, AGroupIsRefusedThoughItsMembersAreTaken) {
  auto& settings = quorvex::Configuration::instance();
  settings.setUserSyncMethod(0);
  start(10ms);
  KeepingTerminal terminal(DeviceSite::terminal(200), [](const packet_ptr& frame) {
    return frame->getUInt16(QX2_CMD) == QX2_CMD_SET_ACCESS_GROUP ? Reaction{REFUSED, false} : Reaction();
  });
  ASSERT_TRUE(waitStatus(200, 2));
  const char* const one = R"({"DeviceCollection": {"rows": [{"id": 200}]}})";
  EXPECT_EQ(ask(TASK_SYNC_ALL, one).substr(0, 2), "1:");
  settings.setUserSyncMethod(1);
}

TEST_F(CatchingUpTest, WhoIsNotAcceptedYetRefusesNothing) {
  start(10ms);
  sql("ALTER TABLE T_DEV RENAME TO ELSEWHERE");
  KeepingTerminal terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(
      within(30s, [&] { return ask(TASK_GET_WAITING_DEVICES, "{}").find("200") != std::string::npos; }));
  std::this_thread::sleep_for(100ms);
  sql("ALTER TABLE ELSEWHERE RENAME TO T_DEV");
  EXPECT_EQ(ask(TASK_SYNC_ALL, clean(200)).substr(0, 2), "1:");
  EXPECT_TRUE(inTime([&] { return status(200) == 1; }));
}

TEST_F(CatchingUpTest, ChangesSendATerminalThatIsBeingFilledNothingTwice) {
  addUsers(20000);
  start();
  std::atomic<int> sent{0};
  KeepingTerminal terminal(DeviceSite::terminal(200), [&](const packet_ptr& frame) {
    if (frame->getUInt16(QX2_CMD) == QX2_CMD_SET_USER) sent += frame->getUInt32(QX2_PARAM1);
    return Reaction();
  });
  ASSERT_TRUE(within(30s, [&] { return sent > 0; }));
  for (int i = 0; i < 3; ++i) {
    sql("UPDATE T_ACSGR SET NM = 'renamed', LSTMOD = LSTMOD + 1");
    EXPECT_EQ(ask(TASK_SYNC_USER_ACCESS_GROUP, "{}").substr(0, 2), "0:");
  }
  EXPECT_TRUE(within(PATIENCE, [&] { return terminal.users() == 20001; }));
  EXPECT_TRUE(waitStatus(200, 1));
  EXPECT_LT(sent, 20001 + 1000);
}

TEST_F(CatchingUpTest, ALinkThatEndsWhileNothingCanBeReadEnds) {
  addUsers(3);
  start(SLOW_SECOND);
  {
    KeepingTerminal terminal(DeviceSite::terminal(200), silentForUsers);
    ASSERT_TRUE(terminal->next(QX2_CMD_DEL_BLACK_LIST));  // the last that it is sent
    sql("ALTER TABLE T_DEV RENAME TO ELSEWHERE");
  }
  std::this_thread::sleep_for(100ms);
  sql("ALTER TABLE ELSEWHERE RENAME TO T_DEV");
  KeepingTerminal terminal(DeviceSite::terminal(200));
  EXPECT_TRUE(inTime([&] { return terminal.users() == 4; }));
}

TEST_F(CatchingUpTest, WhoeverAsksIsAnsweredThoughTheDatabaseFailsAsTerminalsAnswer) {
  addUsers(3);
  start(10ms);
  KeepingTerminal terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(inTime([&] { return status(200) == 1; }));
  for (const auto& [failure, end, code] : {
           std::tuple("ALTER TABLE T_DEV RENAME TO ELSEWHERE", "ALTER TABLE ELSEWHERE RENAME TO T_DEV", true),
           std::tuple(
               "CREATE TRIGGER FULL BEFORE UPDATE OF STA ON T_DEV BEGIN SELECT RAISE(ABORT, 'full'); END",
               "DROP TRIGGER FULL", false),
       }) {
    terminal.set([&, failed = std::make_shared<bool>()](const packet_ptr& frame) {
      if (frame->getUInt16(QX2_CMD) != QX2_CMD_SET_USER || std::exchange(*failed, true)) return Reaction();
      sql("UPDATE T_DEV SET STA = 2");  // as it is once an answer takes long
      sql(failure);
      return Reaction();
    });
    const std::string answer = ask(TASK_SYNC_ALL, clean(200));
    EXPECT_EQ(answer.substr(0, 2) != "0:", code) << answer;
    EXPECT_NE(answer, "no answer");
    sql(end);
    EXPECT_TRUE(inTime([&] { return status(200) == 1; })) << failure;
  }
}

}  // namespace
