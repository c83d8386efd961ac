#include <sys/mount.h>

#include <future>

#include "common/configuration.h"
#include "common/crypto/encoding.h"
#include "database/log_helper.h"
#include "device/device_site.h"
#include "service/protocol/device_packet_builder.h"

// What the service does for terminals of all kinds, seen from both its sides.

namespace {

using namespace std::chrono_literals;

class DeviceServiceTest : public DeviceSite {
 protected:
  bool reaches(int device) {
    return ask(TASK_GET_DEVICE_TIME, R"({"Device": {"id": )" + std::to_string(device) + "}}").substr(0, 2) ==
           "0:";
  }
};

std::string response(const std::string& rows, bool good) {
  return R"("DeviceResponse":{"rows":[)" + rows + R"(],"result":")" + (good ? "true" : "false") + R"("})";
}
std::string row(int id, int code) {
  return R"({"id":")" + std::to_string(id) + R"(","code":")" + std::to_string(code) + R"("})";
}

TEST_F(DeviceServiceTest, KnowsWhenTerminalsComeAndGo) {
  add({200});
  add({201}, 200);
  start();
  {
    TerminalSimulator terminal(DeviceSite::terminal(200));
    EXPECT_TRUE(waitStatus(200, 1));
    EXPECT_TRUE(waitStatus(201, 1));
    EXPECT_TRUE(terminal.next(QX2_CMD_GET_CONFIG));
    EXPECT_TRUE(terminal.next(QX2_CMD_GET_LOG));
    EXPECT_TRUE(terminal.next(QX2_CMD_START_LOG_MON));
    EXPECT_EQ(ask(TASK_GET_DEVICE_TIME, R"({"Device": {"id": 201}})"),
              R"(0: {"DeviceTime":{"datetime":"0"},)" + response(row(201, 0), true) + "}");
  }
  EXPECT_TRUE(waitStatus(200, 0));
  EXPECT_TRUE(waitStatus(201, 0));
  EXPECT_EQ(number("SELECT SUM(STA) FROM T_DEV"), 0);
  EXPECT_EQ(ask(TASK_GET_DEVICE_TIME, R"({"Device": {"id": 200}})"),
            "1001: {" + response(row(200, 1001), false) + "}");
}

TEST_F(DeviceServiceTest, KnowsATerminalThatIsBackAtOnce) {
  add({200});
  add({201}, 200);
  start();
  auto terminal = std::make_unique<TerminalSimulator>(DeviceSite::terminal(200));
  for (int i = 2; i < 7; ++i) {
    ASSERT_TRUE(waitFor("SELECT UDTCNT FROM T_DEV WHERE DEVID = 200", i));
    ASSERT_TRUE(waitFor("SELECT SUM(STA) FROM T_DEV", 2)) << i;
    sql("BEGIN IMMEDIATE");  // so that the news of both links wait, and come in any order
    terminal = nullptr;
    while (reaches(200)) std::this_thread::yield();
    terminal = std::make_unique<TerminalSimulator>(DeviceSite::terminal(200));
    std::this_thread::sleep_for(20ms);
    sql("COMMIT");
  }
}

TEST_F(DeviceServiceTest, LetsATerminalWaitUntilItIsRegistered) {
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  std::string waiting;
  while ((waiting = ask(TASK_GET_WAITING_DEVICES, "{}")).find("200") == std::string::npos)
    std::this_thread::yield();
  EXPECT_EQ(waiting, R"(0: {"DeviceCollection":{"total":"1","rows":[{"id":"200","device_type_id":{"id":"1"},)"
                     R"("connection":{"status":"3"},"lan":{"ip":"127.0.0.1","connection_mode":"1"}}]}})");
  const std::string reboot = R"({"DeviceCollection": {"rows": [{"id": 200}]}})";
  EXPECT_EQ(ask(TASK_RESET_DEVICE, reboot), "1001: {" + response(row(200, 1002), false) + "}");

  add({200});
  EXPECT_EQ(ask(TASK_REGISTER_DEVICE, reboot), "0: {}");
  EXPECT_EQ(ask(TASK_RESET_DEVICE, reboot), "0: {" + response(row(200, 0), true) + "}");

  sql("UPDATE T_DEV SET DEL = 'Y'");
  EXPECT_EQ(ask(TASK_RESTORE_CONNECTION, "{}"), "0: {}");
  EXPECT_EQ(ask(TASK_RESET_DEVICE, reboot), "1001: {" + response(row(200, 1002), false) + "}");
}

TEST_F(DeviceServiceTest, HangsUpOnADeletedTerminalAndReadsItAnewWhenItIsRegisteredAgain) {
  add({200});
  start();
  TerminalSimulator deleted(terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  sql("UPDATE T_DEV SET DEL = 'Y', UDTCNT = 0");
  const std::string rows = R"({"DeviceCollection": {"rows": [{"id": 200}]}})";
  post(TASK_UNREGISTER_DEVICE, rows);
  sql("UPDATE T_DEV SET DEL = 'N'");
  post(TASK_REGISTER_DEVICE, rows);
  ASSERT_TRUE(deleted.waitClosed());
  TerminalSimulator back(terminal(200));
  EXPECT_TRUE(back.next(QX2_CMD_GET_CONFIG));
  EXPECT_TRUE(waitFor("SELECT UDTCNT > 0 FROM T_DEV", 1)) << "it has been sent all data";
}

TEST_F(DeviceServiceTest, ReachesASlaveOverTheLineThatItHangsOnNow) {
  add({200, 300});
  add({201}, 200);
  start();
  TerminalSimulator former(terminal(200)), now(terminal(300));
  ASSERT_TRUE(waitStatus(201, 1) && waitStatus(300, 1));
  sql("UPDATE T_DEV SET PARENTDEVID = 300 WHERE DEVID = 201");
  EXPECT_EQ(ask(TASK_REGISTER_DEVICE, R"({"DeviceCollection": {"rows": [{"id": 201}]}})"),
            "0: {" + response(row(200, 0) + "," + row(300, 0), true) + "}");
  EXPECT_EQ(former.next(QX2_CMD_RS485_SET_SLAVE)->getUInt32(QX2_PARAM1), 0u);
  EXPECT_EQ(now.next(QX2_CMD_RS485_SET_SLAVE)->getUInt32(QX2_PARAM1), 1u);
  EXPECT_TRUE(reaches(201));
  EXPECT_TRUE(now.next(QX2_CMD_GET_TIME));
}

TEST_F(DeviceServiceTest, AnswersEveryTaskOnceWhateverBecomesOfTheTerminals) {
  add({1, 2, 3, 4});
  start(30ms);
  TerminalSimulator good(terminal(1)), refusing(terminal(2)), silent(terminal(3)), leaving(terminal(4));
  for (const int id : {1, 2, 3, 4}) EXPECT_TRUE(waitStatus(id, 1));
  refusing.reply(QX2_CMD_REBOOT_DEVICE, -309);
  silent.silent(QX2_CMD_REBOOT_DEVICE);
  leaving.silent(QX2_CMD_REBOOT_DEVICE);
  const auto task =
      post(TASK_RESET_DEVICE,
           R"({"DeviceCollection": {"rows": [{"id": 1}, {"id": 2}, {"id": 3}, {"id": 4}, {"id": 5}]}})");
  EXPECT_TRUE(leaving.next(QX2_CMD_REBOOT_DEVICE));
  leaving.close();
  ASSERT_TRUE(wait(task));
  EXPECT_GT(task->responseCode(), 1000);  // that of the first terminal that failed
  EXPECT_EQ(quorvex::writeJson(task->result(), false),
            "{" +
                response(row(1, 0) + "," + row(2, 1014) + "," + row(3, 1003) + "," + row(4, 1001) + "," +
                             row(5, 1001),
                         false) +
                "}\n");
}

TEST_F(DeviceServiceTest, GivesUpASilentTerminalThoughAnotherOneAnswersInItsName) {
  add({200, 300});
  start(10ms);
  TerminalSimulator silent(terminal(200)), other(terminal(300));
  ASSERT_TRUE(waitStatus(200, 1) && waitStatus(300, 1));
  silent.silent(QX2_CMD_GET_TIME);
  const auto task = post(TASK_GET_DEVICE_TIME, R"({"Device": {"id": 200}})");
  auto answer = std::async(std::launch::async, [&] { return wait(task); });
  while (answer.wait_for(5ms) != std::future_status::ready)
    other.send(packet::createResponsePacket(packet::createCommandPacket(QX2_CMD_GET_TIME, 200)));
  ASSERT_TRUE(answer.get());
  EXPECT_EQ(task->responseCode(), 1003);
}

// Else whoever poses as a terminal pushes everything else out of the log.
TEST_F(DeviceServiceTest, LogsTheNonsenseOfATerminalOnce) {
  add({200});
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  testing::internal::CaptureStderr();
  for (int i = 0; i < 3; ++i)
    for (const std::uint16_t command : {QX2_CMD_SET_TIME, QX2_CMD_NOTIFY_EVENT})
      terminal.send(packet::createCommandPacket(command, 200));
  terminal.event({1, 1700000000, 200, "7", 0x1000, 0});
  EXPECT_TRUE(waitFor("SELECT LSTLGID FROM T_DEV", 1));
  const std::string log = testing::internal::GetCapturedStderr();
  for (const char* const line : {"unexpected message", "not an event"}) {
    EXPECT_NE(log.find(line), std::string::npos) << line;
    EXPECT_EQ(log.find(line), log.rfind(line)) << log;
  }
}

TEST_F(DeviceServiceTest, OpensADoorWithExactlyTheseBytes) {
  add({200});
  sql("INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID) VALUES (5, 'Lobby', 1, 200)");
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  EXPECT_EQ(ask(TASK_OPEN_DOOR, R"({"DoorCollection": {"rows": [{"id": 5}]}})"),
            "0: {" + response(row(200, 0), true) + "}");
  const auto frame = terminal.next(QX2_CMD_UNLOCK_DOOR);
  ASSERT_TRUE(frame);
  frame->setUInt16(QX2_SEQ, 0x5555);
  EXPECT_EQ(quorvex::crypto::convertByteToChar(std::string(frame->header()) + std::string(frame->payload())),
            "7b7b3c3c00000000c800000000005555000000000400000000001105010000000000000005000000");
}

TEST_F(DeviceServiceTest, FindsTerminalsThatNobodyKnows) {
  add({1});
  start(50ms);
  auto known = terminal(1), unknown = terminal(2), stranger = terminal(3), refusing = terminal(4);
  for (auto* options : {&known, &unknown, &stranger, &refusing}) {
    options->port = 0;
    options->udp = true;
  }
  TerminalSimulator first(known), second(unknown), third(stranger), fourth(refusing);
  third.reply(QX2_CMD_UDP_DISCOVER, 0, "no terminal");
  fourth.reply(QX2_CMD_UDP_DISCOVER, -1);
  const std::string all = ask(TASK_UDP_DISCOVER, R"({"UdpSearchOption": {"timeout": 20}})");
  EXPECT_NE(all.find(R"({"id":"1","device_type_id":)"), std::string::npos) << all;
  EXPECT_NE(all.find(R"({"id":"2","device_type_id":)"), std::string::npos) << all;
  EXPECT_EQ(all.substr(0, 2), "0:");
  EXPECT_EQ(ask(TASK_UDP_DISCOVER, R"({"UdpSearchOption": {"timeout": 20, "hide_known_devices": true}})")
                .find(R"({"id":"1","device_type_id":)"),
            std::string::npos);
  EXPECT_EQ(ask(TASK_UDP_GET_CONFIG, R"({"Device": {"id": 2}})").substr(0, 34),
            R"(0: {"Device":{"id":"2","lan":{"con)");
  EXPECT_EQ(ask(TASK_UDP_SET_CONFIG, R"({"Device": {"id": 2, "lan": {"ip": "10.0.0.2"}}})"),
            "0: {" + response(row(2, 0), true) + "}");
}

TEST_F(DeviceServiceTest, ProbesAnAddress) {
  start();
  auto options = terminal(2);
  options.listen = true;
  TerminalSimulator found(options);
  const auto at = [](int port) {
    return R"({"Device": {"lan": {"ip": "127.0.0.1", "device_port": )" + std::to_string(port) + "}}}";
  };
  EXPECT_EQ(ask(TASK_TCP_DISCOVER, at(found.listenPort())).substr(0, 2), "0:");
  EXPECT_NE(ask(TASK_GET_WAITING_DEVICES, "{}").find(R"("id":"2")"), std::string::npos);
  EXPECT_EQ(ask(TASK_TCP_DISCOVER, at(1)).substr(0, 5), "1005:");
  EXPECT_EQ(ask(TASK_TCP_DISCOVER, "{}").substr(0, 4), "104:");
}

TEST_F(DeviceServiceTest, StoresTheWholeLogOfATerminalOnce) {
  add({200});
  start(10ms);
  std::vector<QX2Event> events;
  for (std::uint32_t i = 1; i <= 2500; ++i) events.push_back({i, 1700000000 + i, 200, "7", 0x1000, 0});
  auto options = terminal(200);
  options.maxFrame = 100;
  options.log = events;
  TerminalSimulator terminal(options);
  for (const std::uint32_t index : {0, 1000, 2000}) {
    const auto frame = terminal.next(QX2_CMD_GET_LOG);
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->getUInt32(QX2_PARAM1), index);
    EXPECT_EQ(frame->getUInt32(QX2_PARAM2), 1000u);
  }
  const auto monitoring = terminal.next(QX2_CMD_START_LOG_MON);
  ASSERT_TRUE(monitoring);
  EXPECT_EQ(monitoring->getUInt32(QX2_PARAM1), 2500u);
  int total = 0;
  quorvex::database::LogHelper::getEvents(connection(), {}, 0, 1, total);
  EXPECT_EQ(total, 2500);

  terminal.reply(QX2_CMD_START_LOG_MON, 2);  // busy
  post(TASK_START_LOG_MONITORING, R"({"Device": {"id": 200}})");
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(terminal.next(QX2_CMD_START_LOG_MON));
}

TEST_F(DeviceServiceTest, ReadsALogThatBeganAnewWhileTheTerminalWasAway) {
  add({200});
  sql("INSERT INTO T_SCH (SCHUID, NM, LSTMOD) VALUES (9, 'Office', 4)");
  start(30ms);
  const auto log = [](std::uint32_t events, std::uint32_t time) {
    std::vector<QX2Event> log;
    for (std::uint32_t i = 1; i <= events; ++i) log.push_back({i, time + i, 200, "7", 0x1000, 0});
    return log;
  };
  const struct {
    std::vector<QX2Event> log;
    int stored;
    bool known;  // that the terminal has what it was sent
  } terminals[] = {
      {log(3, 1700000000), 3, true},
      {log(4, 1700000000), 4, true},
      {log(2, 1700001000), 6, false},  // emptied, or a spare's
      {log(4, 1700002000), 10, false}  // another terminal's
  };
  for (const auto& [log, stored, known] : terminals) {
    sql("INSERT OR REPLACE INTO T_LSTSYNSTA (DEVID, SCH, USR) VALUES (200, 77, 77)");
    auto options = terminal(200);
    options.log = log;
    TerminalSimulator terminal(options);
    const packet_ptr monitoring = terminal.next(QX2_CMD_START_LOG_MON);
    ASSERT_TRUE(monitoring);
    EXPECT_EQ(monitoring->getUInt32(QX2_PARAM1), log.size());
    int total = 0;
    quorvex::database::LogHelper::getEvents(connection(), {}, 0, 1, total);
    EXPECT_EQ(total, stored);
    EXPECT_EQ(number("SELECT IFNULL(MAX(SCH), 0) FROM T_LSTSYNSTA") == 77, known) << stored;
    EXPECT_TRUE(known || terminal.next(QX2_CMD_SET_SCHEDULE)) << "is brought up to date by itself";
    terminal.close();
    while (reaches(200)) std::this_thread::yield();
  }
}

TEST_F(DeviceServiceTest, FetchesWhatHasHappenedWhileATerminalHadNoLink) {
  add({200});
  start();
  auto options = terminal(200);
  options.away = [] {};
  TerminalSimulator terminal(options);
  ASSERT_TRUE(terminal.next(QX2_CMD_START_LOG_MON));
  service->stop();
  ASSERT_TRUE(terminal.waitClosed());
  terminal.event({1, 1700000000, 200, "7", 0x1000, 0});
  start();
  EXPECT_TRUE(waitFor("SELECT LSTLGID FROM T_DEV", 1)) << "it dials again by itself";
}

TEST_F(DeviceServiceTest, AlarmsWaitForNoDatabase) {
  add({200});
  sql("INSERT INTO T_ALMACT (ALMUID, NM) VALUES (8, 'Siren');"
      "INSERT INTO T_ALMSET (ALMSETUID, NM, ALMTYP, ALMACTUID) VALUES (3, 'Fire', 1, 8);"
      "INSERT INTO T_ALMSETOBJ VALUES (3, 200);"
      "INSERT INTO T_ALMSETEVT (EVT, ALMSETUID) VALUES (22016, 3)");
  const auto system = std::make_shared<Neighbour>(ServiceBase::System);
  ServiceManager::instance()->registerService(system);
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(terminal.next(QX2_CMD_START_LOG_MON));
  const auto command = [](int command) {
    return [command](const ServiceTaskPtr& task) { return task->command() == command; };
  };
  const auto event = [&](std::uint32_t index) {
    terminal.event({index, 1700000000 + index, 200, "", 22016, 0});
    const ServiceTaskPtr alarm = system->next(command(TASK_EXECUTE_TRIGGER_ACTION));
    EXPECT_TRUE(alarm && alarm->parameter().get("name", "") == "Siren");
  };

  sql("BEGIN IMMEDIATE");
  event(1);
  sql("COMMIT");
  const ServiceTaskPtr stored = browsers->next(command(TASK_NOTIFY_TRIGGER_ACTION));
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->parameter().get("TriggerAction.event_id.id", 0), 1);

  sql("CREATE TRIGGER FULL BEFORE UPDATE OF LSTLGID ON T_DEV BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  event(2);
  const ServiceTaskPtr told = browsers->next(command(TASK_NOTIFY_TRIGGER_ACTION));
  ASSERT_TRUE(told);
  EXPECT_EQ(told->parameter().get("TriggerAction.event_id.id", 0), 0);
  EXPECT_EQ(told->parameter().get("TriggerAction.event_id.index", 0), 2);
}

TEST_F(DeviceServiceTest, FetchesLaterWhatItCouldNotStore) {
  add({200});
  const std::string full =
      "CREATE TRIGGER FULL BEFORE UPDATE OF LSTLGID ON T_DEV BEGIN SELECT RAISE(ABORT, 'disk full'); END";
  sql(full);
  start();
  auto options = terminal(200);
  options.log = {{1, 1700000000, 200, "7", 0x1000, 0}};
  TerminalSimulator terminal(options);
  // As the system service does every minute.
  const auto restoreUntil = [&](const std::function<bool()>& done) {
    for (const auto end = std::chrono::steady_clock::now() + 30s; std::chrono::steady_clock::now() < end;)
      if (ask(TASK_RESTORE_CONNECTION, "{}"); done()) return true;
    return false;
  };
  const auto askedForItsLog = [&] { return !terminal.heardNothing(QX2_CMD_GET_LOG); };
  EXPECT_TRUE(terminal.next(QX2_CMD_GET_LOG));
  EXPECT_TRUE(terminal.next(QX2_CMD_START_LOG_MON)) << "what happens now is told all the same";
  EXPECT_TRUE(restoreUntil(askedForItsLog));
  sql("DROP TRIGGER FULL");
  EXPECT_TRUE(restoreUntil([&] { return number("SELECT LSTLGID FROM T_DEV") == 1; }));

  sql(full);
  while (askedForItsLog()) terminal.next(QX2_CMD_GET_LOG);
  terminal.event({2, 1700000001, 200, "7", 0x1000, 0});
  EXPECT_TRUE(restoreUntil(askedForItsLog));
}

// A disk of its own in the place of a folder.
class SmallDisk {
 public:
  explicit SmallDisk(const std::string& folder) : folder_(folder) { mount(0, 20); }
  ~SmallDisk() { umount2(folder_.c_str(), MNT_DETACH); }
  SmallDisk(const SmallDisk&) = delete;
  SmallDisk& operator=(const SmallDisk&) = delete;

  void grow() { mount(MS_REMOUNT, 100); }

 private:
  void mount(unsigned long flags, int megabytes) {
    const std::string size = "size=" + std::to_string(megabytes) + "m";
    EXPECT_EQ(::mount("tmpfs", folder_.c_str(), "tmpfs", flags, size.c_str()), 0) << std::strerror(errno);
  }

  const std::string folder_;
};

TEST_F(DeviceServiceTest, LeavesTheRestOfAFullDiskToWhatHappensNow) {
  SmallDisk disk(folder_.path());
  auto* const databases = quorvex::database::ConnectionManager::get();
  databases->clear();
  databases->init(databases->sqlite, folder_ / "site.db", "");
  add({200});
  sql("INSERT INTO T_DR (NM, INSDEVUID) VALUES ('Yard', 200)");
  start();
  auto options = terminal(200);
  options.log = {{1, 1700000000, 200, "7", 0x1000, 0}};
  TerminalSimulator terminal(options);
  const packet_ptr monitoring = terminal.next(QX2_CMD_START_LOG_MON);
  ASSERT_TRUE(monitoring);
  EXPECT_EQ(monitoring->getUInt32(QX2_PARAM2), 1000u) << "the answer brings what the log has";
  terminal.event({2, 1700000001, 200, "", 0x5600, 0});
  EXPECT_TRUE(waitFor("SELECT STA FROM T_DR", 1)) << "the door was forced open";
  EXPECT_EQ(number("SELECT COUNT(*) FROM T_LGTBIDX"), 0);

  disk.grow();
  ask(TASK_RESTORE_CONNECTION, "{}");
  EXPECT_TRUE(waitFor("SELECT LSTLGID FROM T_DEV", 2));
}

TEST_F(DeviceServiceTest, StoresLaterThatATerminalHasLeftOrWasReset) {
  add({200});
  add({201}, 200);
  const std::string full =
      "CREATE TRIGGER FULL BEFORE UPDATE ON T_DEV BEGIN SELECT RAISE(ABORT, 'disk full'); END";
  start(10ms);
  {
    TerminalSimulator terminal(DeviceSite::terminal(200));
    EXPECT_TRUE(waitFor("SELECT COUNT(*) FROM T_DEV WHERE STA <> 0", 2));
    sql(full);
    terminal.event({1, 1700000000, 200, "", 0x4500, 0});
    EXPECT_TRUE(
        browsers->next([](const ServiceTaskPtr& task) { return task->command() == TASK_NOTIFY_EVENT; }));
  }
  EXPECT_TRUE(waitStatus(200, 0));
  ask(TASK_SYNC_SCHEDULE, "{}");  // comes after what the reset has set in motion
  EXPECT_EQ(number("SELECT COUNT(*) FROM T_DEV WHERE STA <> 0 AND DEL = 'N'"), 2);

  sql("DROP TRIGGER FULL");
  EXPECT_TRUE(waitFor("SELECT COUNT(*) FROM T_DEV WHERE DEL = 'N' AND CNCTMD = 'S'", 1));
  ask(TASK_RESTORE_CONNECTION, "{}");  // as the system service does every minute
  EXPECT_TRUE(waitFor("SELECT COUNT(*) FROM T_DEV WHERE STA <> 0 AND DEL = 'N'", 0));
}

TEST_F(DeviceServiceTest, AsksABusyTerminalOnceAtATimeHoweverOftenItComesBack) {
  add({200});
  start(20ms);
  std::unique_ptr<TerminalSimulator> terminal;
  for (int i = 0; i < 5; ++i) {
    terminal = nullptr;
    while (reaches(200)) std::this_thread::yield();
    terminal = std::make_unique<TerminalSimulator>(DeviceSite::terminal(200),
                                                   [](auto& each) { each.reply(QX2_CMD_START_LOG_MON, 2); });
    ASSERT_TRUE(terminal->next(QX2_CMD_START_LOG_MON));
  }
  const auto begin = std::chrono::steady_clock::now();
  for (int i = 0; i < 10; ++i) ASSERT_TRUE(terminal->next(QX2_CMD_START_LOG_MON));
  EXPECT_GT(std::chrono::steady_clock::now() - begin, 700ms) << "ten times five seconds";
}

// A terminal's users, as it sends them.
std::string usersOf(const std::string& json) {
  const auto frame = packet::createCommandPacket(QX2_CMD_SET_USER, 0);
  DevicePacketBuilder().build(frame, quorvex::parseJson("{\"UserCollection\": " + json + "}"), 0);
  return std::string(frame->payload());
}

TEST_F(DeviceServiceTest, ListsAndTakesOverTheUsersOfATerminal) {
  add({200});
  // Of Ann's two cards the second is blocked, and would open again as another issue.
  sql("INSERT INTO T_CRD (CRDUID, CRDTYPUID, CRDCSN) VALUES (1, 0, '04711'), (2, 3, '9');"
      "INSERT INTO T_BLKL (CRDUID) VALUES (2)");
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  const std::string users = usersOf(
      R"([{"user_id": "7", "name": "Ann", "cards": [{"card_id": "4711"}, {"card_id": "9"}]}, {"user_id": "1", "name": "Bob", "cards": [{"card_id": "12"}]}])");
  terminal.reply(QX2_CMD_GET_USER, 0, users);
  const std::string task = R"({"Device": {"id": 200}, "Query": {"page": 1, "limit": 1, "flag": 1}})";
  EXPECT_EQ(ask(TASK_GET_DEVICE_USERS, task).substr(0, 44),
            R"(0: {"UserCollection":{"rows":"","total":"1"})");  // 7 is new, 1 differs

  terminal.reply(QX2_CMD_GET_USER, 0, usersOf(R"([{"user_id": "7", "pin": "YWJj", "photo": "YWJj"}])"));
  const std::string server =
      R"({"ACInfoInServer": [{"Device": {"id": 200}, "UserCollection": [{"user_id": 7}]}]})";
  const std::string all = ask(TASK_GET_ALL, server);
  EXPECT_NE(all.find(R"("ACInfoInDevice":{"UserCollection":{"UserCollection":{"total":)"), std::string::npos)
      << all;
  EXPECT_NE(all.find(R"("user_id":"7")"), std::string::npos) << all;
  EXPECT_EQ(all.find("YWJj"), std::string::npos) << all;
  std::string many;
  const auto fill = [&](std::size_t count) {
    const std::string user = usersOf(R"([{"user_id": "7"}])");
    while (many.size() < count * user.size()) many += user;
    terminal.reply(QX2_CMD_GET_USER, 0, many);
    return ask(TASK_GET_ALL, server);
  };
  const std::string held = fill(1500), list = R"("UserCollection":{"UserCollection")";
  EXPECT_EQ(held.find(list), held.rfind(list)) << "in one piece";
  EXPECT_EQ(fill(2001).find("UserCollection"), std::string::npos) << "on neither side";

  std::string doors = R"({"id": 1})", levels;
  for (int i = 1; i < 50; ++i) doors += R"(, {"id": 1})";
  const auto level = packet::createCommandPacket(QX2_CMD_SET_ACCESS_LEVEL, 0);
  const std::string json =
      R"({"AccessLevelCollection": {"rows": [{"id": 1, "access_level_items": [{"doors": [)";
  ASSERT_TRUE(DevicePacketBuilder().build(level, quorvex::parseJson(json + doors + "]}]}]}}"), 0));
  for (int i = 0; i < 200; ++i) levels += level->payload();
  terminal.reply(QX2_CMD_GET_ACCESS_LEVEL, 0, levels);
  const std::string compared = ask(TASK_GET_ALL, server);
  int shown = 0;
  for (std::size_t at = 0; (at = compared.find("access_level_items", at)) != std::string::npos; ++at) ++shown;
  EXPECT_EQ(shown, 182) << "each counts as eleven rows";
  terminal.reply(QX2_CMD_GET_USER, 0, users);

  EXPECT_EQ(ask(TASK_IMPORT_USERS_FROM_DEVICE, R"({"Device": {"id": 200}, "version": 1})"),
            R"(0: {"UserCollection":[{"user_id":"7","name":"Ann"},{"user_id":"1","name":"Bob"}],)" +
                response(row(200, 0), true) + "}");
  EXPECT_EQ(number("SELECT SUM(CRDUID) FROM T_USR U JOIN T_USRCRD UC ON UC.USRUID = U.USRUID"
                   " WHERE USRID = '7' AND U.NM = 'Ann'"),
            1);
  EXPECT_EQ(number("SELECT COUNT(*) FROM T_USR WHERE USRID = '1' AND NM = 'Bob'"), 1);

  terminal.reply(QX2_CMD_GET_USER, 0, usersOf(R"([{"user_id": "8"}, {"user_id": "nobody"}])"));
  EXPECT_NE(ask(TASK_IMPORT_USERS_FROM_DEVICE, R"({"Device": {"id": 200}})").substr(0, 2), "0:");
  EXPECT_EQ(number("SELECT COUNT(*) FROM T_USR WHERE USRID = '8'"), 0) << "all or none";
}

// Else no door opens while a thousand terminals are compared.
TEST_F(DeviceServiceTest, GoesOnHearingATerminalWhileAllThatItHasIsRead) {
  add({200});
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  const std::tuple<int, const char*, std::uint16_t, int> questions[] = {
      {TASK_GET_ACCESS_LEVEL, R"({"DeviceCollection": {"rows": [{"id": 200}]}})", QX2_CMD_GET_ACCESS_LEVEL,
       1000},
      {TASK_GET_ALL, R"({"ACInfoInServer": [{"Device": {"id": 200}}]})", QX2_CMD_GET_BLACK_LIST, 400},
  };
  for (const auto& [command, parameter, last, levels] : questions) {  // of a hundred doors each
    terminal.reply(QX2_CMD_GET_ACCESS_LEVEL, 0, std::string(1176 * levels, 'd'));
    const auto task = post(command, parameter);
    auto answer = std::async(std::launch::async, [&, task = task] { return wait(task); });
    ASSERT_TRUE(terminal.next(last));
    terminal.send(packet::createCommandPacket(QX2_CMD_KEEP_ALIVE, 200));
    ASSERT_TRUE(terminal.next(QX2_CMD_KEEP_ALIVE));
    EXPECT_EQ(answer.wait_for(20ms), std::future_status::timeout);
    EXPECT_TRUE(answer.get());
  }
}

// Whoever poses as one would fill the memory.
TEST_F(DeviceServiceTest, RefusesAnAnswerWithMoreThanATerminalCanHave) {
  add({200});
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  for (const auto& [levels, code] : {std::pair(1500, "1012: "), std::pair(15, "0: ")}) {
    terminal.reply(QX2_CMD_GET_ACCESS_LEVEL, 0, std::string(1176 * levels, 'd'));
    const std::string answer = ask(TASK_GET_ACCESS_LEVEL, R"({"DeviceCollection": {"rows": [{"id": 200}]}})");
    EXPECT_EQ(answer.find(code), 0u) << levels << " levels: " << answer.substr(0, 100);
  }
}

TEST_F(DeviceServiceTest, ShowsNobodysPinAndLetsNobodyTakeOverAnAdministrator) {
  add({200});
  sql("INSERT INTO T_USR (USRID, NM, USRGRUID, PERMUID, LSTMOD) VALUES ('7', 'Ann', 1, 2, 2), "
      "('8', 'Kim', 1, NULL, 3);"
      "INSERT INTO T_ACSGR (ACSGRUID, LSTMOD) VALUES (5, 1); INSERT INTO T_ACSGRUSS (ACSGRUID, USRUID) "
      "VALUES (5, 1)");
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  const std::string mine = R"("name": "Mine", "pin": "abc", "access_groups": [{"id": 5}]})";
  terminal.reply(QX2_CMD_GET_USER, 0,
                 usersOf(R"([{"user_id": "1", )" + mine + R"(, {"user_id": "8", )" + mine +
                         R"(, {"user_id": "9", )" + mine + "]"));
  const std::string listed = ask(TASK_GET_DEVICE_USERS, R"({"Device": {"id": 200}})");
  EXPECT_NE(listed.find("Mine"), std::string::npos) << listed;
  EXPECT_EQ(listed.find("\"pin\""), std::string::npos) << listed;

  EXPECT_EQ(ask(TASK_IMPORT_USERS_FROM_DEVICE, R"({"Device": {"id": 200}, "operator_id": "7", "version": 3})")
                .substr(0, 85),
            R"(1: {"UserCollection":[{"user_id":"8","name":"Mine"},{"user_id":"9","name":"Mine"}],"D)");
  EXPECT_EQ(number("SELECT COUNT(*) FROM T_USR WHERE NM = 'Mine' AND PIN IS NOT NULL"), 2);
  EXPECT_EQ(number("SELECT COUNT(*) FROM T_USR U JOIN T_ACSGRUSS M ON M.USRUID = U.USRUID WHERE USRID = '8'"),
            0)
      << "she has the access group only as long as her user group has it";
}

// Else whoever was deleted, or lost a card, would have his doors back everywhere.
TEST_F(DeviceServiceTest, TakesNobodyOverFromATerminalThatDoesNotKnowWhatBecameOfHim) {
  add({200});
  sql("INSERT INTO T_USR (USRID, DELUSRID, DEL, NM, USRGRUID, LSTMOD) VALUES (NULL, '7', 'Y', 'Ann', 1, 5),"
      " ('8', NULL, 'N', 'Bob', 1, 6), ('9', NULL, 'N', 'Kim', 1, 4)");
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(200, 1));
  const auto takeOver = [&](const char* user, int version) {
    terminal.reply(QX2_CMD_GET_USER, 0, usersOf(std::string(R"([{"user_id": ")") + user + R"("}])"));
    return ask(TASK_IMPORT_USERS_FROM_DEVICE,
               R"({"Device": {"id": 200}, "version": )" + std::to_string(version) + "}")
               .substr(0, 2) == "0:";
  };
  EXPECT_FALSE(takeOver("7", 4));
  EXPECT_FALSE(takeOver("8", 4));
  EXPECT_TRUE(takeOver("9", 4));
  quorvex::Configuration::instance().setUserSyncMethod(0);  // then no terminal is told of changes
  EXPECT_FALSE(takeOver("7", 4));
  EXPECT_TRUE(takeOver("8", 4));
  quorvex::Configuration::instance().setUserSyncMethod(1);
  EXPECT_EQ(number("SELECT COUNT(*) FROM T_USR WHERE USRID = '7'"), 0);
  EXPECT_TRUE(takeOver("7", 5)) << "he is new there";
}

TEST_F(DeviceServiceTest, PassesOnWhatHappensAtTerminals) {
  add({200});
  add({201}, 200);
  start();
  TerminalSimulator terminal(DeviceSite::terminal(200));
  ASSERT_TRUE(waitStatus(201, 1));
  terminal.event({1, 1700000000, 201, "", 0x3E00, 0});
  EXPECT_TRUE(waitStatus(201, 0));
  terminal.event({2, 1700000001, 200, "7", 0x1201, 0});
  const auto event = browsers->next([](const ServiceTaskPtr& task) {
    return task->command() == TASK_NOTIFY_EVENT && task->parameter().get("Event.index", 0) == 2;
  });
  ASSERT_TRUE(event);
  EXPECT_EQ(event->parameter().get("Event.device_id.id", 0), 200);
  EXPECT_TRUE(
      browsers->next([](const ServiceTaskPtr& task) { return task->command() == TASK_NOTIFY_ALERT; }));

  terminal.event({3, 1700000002, 200, "", 0x4500, 0});  // its settings were reset, and with them its slaves
  EXPECT_TRUE(waitFor("SELECT COUNT(*) FROM T_DEV WHERE DEL = 'N'", 1));
}

TEST_F(DeviceServiceTest, KnowsANewTerminalByWhatItSaysAndSendsItEverything) {
  add({200});
  sql("UPDATE T_DEV SET UDTCNT = 0, IP = NULL; INSERT INTO T_SCH (SCHUID, NM, LSTMOD) VALUES (4, 'Office', "
      "15)");
  start();
  const auto settings = packet::createCommandPacket(QX2_CMD_SET_CONFIG, 0);
  // The site knows neither this time-out nor a trigger that sets off nothing.
  const std::string strange =
      R"({"Device": {"lan": {"ip": "127.0.0.1"}, "authentication": {"auth_timeout": 99},
                                  "trigger_actions": [{"input_type": 1, "input_event_id": {"code": 4609}}]}})";
  DevicePacketBuilder().build(settings, quorvex::parseJson(strange), 0x224);
  auto options = terminal(200);
  options.config = settings->payload();
  TerminalSimulator terminal(options);
  EXPECT_TRUE(waitStatus(200, 2));
  EXPECT_TRUE(terminal.next(QX2_CMD_SET_SCHEDULE));
  EXPECT_TRUE(waitStatus(200, 1));
  EXPECT_TRUE(waitFor("SELECT UDTCNT > 0 FROM T_DEV WHERE IP = '127.0.0.1'", 1));
}

}  // namespace
