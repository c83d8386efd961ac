#include <gmock/gmock.h>

#include <atomic>
#include <random>

#include "database/device_helper.h"
#include "database/user_helper.h"
#include "device/device_site.h"
#include "service/device/device_packet_handler.h"
#include "service/protocol/device_packet_builder.h"

// Settings that are changed while terminals are away, slow, or of another mind.

namespace {

using quorvex::parseJson;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr std::uint32_t LAN = 0x4, CARD = 0x40, DISPLAY = 0x400;

class SettingsTest : public DeviceSite {
 protected:
  SettingsTest() {
    add({200});
    start();
  }

  // What a terminal says of itself: a volume of 70, and its own network.
  static std::string config(const std::string& more = "") {
    const packet_ptr frame = packet::createCommandPacket(QX2_CMD_SET_CONFIG, 0);
    const auto settings = parseJson(R"({"Device": {"lan": {"ip": "10.0.0.7", "enable_dhcp": true},
        "display": {"volume": 70, "use_voice": true, "menu_timeout": 20}, "card": {"byte_order": 1})" +
                                    more + "}}");
    DevicePacketBuilder().build(frame, settings, Device::getConfigMask(settings.get_child("Device")));
    return std::string(frame->payload());
  }
  static TerminalSimulator::Options terminal(const std::string& config = SettingsTest::config()) {
    TerminalSimulator::Options options = DeviceSite::terminal(200);
    options.config = config;
    return options;
  }

  // As the devices resource does it.
  ServiceTaskPtr edit(std::uint32_t device, const std::string& settings) {
    const auto tree = parseJson(settings);
    EXPECT_TRUE(DeviceHelper::updateDevice(connection(), {device}, quorvex::data::fromJson<Device>(tree)));
    return post(TASK_SET_CONFIG, R"({"DeviceCollection": {"rows": [{"id": )" + std::to_string(device) +
                                     R"(}]}, "mask": )" + std::to_string(Device::getConfigMask(tree)) + "}");
  }
  void editAndWait(std::uint32_t device, const std::string& settings) {
    EXPECT_TRUE(wait(edit(device, settings)));
  }

  // The next settings that the terminal is sent, as JSON.
  std::string next(TerminalSimulator& terminal) {
    const packet_ptr frame = terminal.next(QX2_CMD_SET_CONFIG);
    if (!frame) return "nothing";
    const packet_ptr told = packet::createResponsePacket(
        packet::createCommandPacket(QX2_CMD_GET_CONFIG, frame->getUInt32(QX2_DEVICE)));
    told->write(frame->payload());
    quorvex::ptree found;
    const StoredSite stored;
    DevicePacketParser(stored).parse(told, found);
    return quorvex::writeJson(found, false);
  }
  bool waitDue(std::uint32_t blocks, int device = 200) {
    return waitFor("SELECT CFGDUE FROM T_DEV WHERE DEVID = " + std::to_string(device), blocks);
  }
  void settle() {
    ask(TASK_GET_CONFIG, R"({"Device": {"id": 200}})");                 // by then the first answer is there,
    for (int i = 0; i < 2; ++i) ask(TASK_REFRESH_DEVICE_STATUS, "{}");  // then stored, and then dealt with
    ask(TASK_SET_CONFIG, R"({"DeviceCollection": {"rows": ""}})");      // comes after what that has set off
    ask(TASK_GET_DEVICE_TIME, R"({"Device": {"id": 200}})");            // and the terminal has heard it
  }
  bool waitStored(int status) { return waitFor("SELECT STA FROM T_DEV WHERE DEVID = 200", status); }
  void meet(const std::string& config = SettingsTest::config()) {  // so that the site knows its settings
    TerminalSimulator terminal(SettingsTest::terminal(config));
    ASSERT_TRUE(waitFor("SELECT COUNT(*) FROM T_DEV WHERE CFGSET IS NULL", 1));
    ASSERT_TRUE(waitStored(1));  // no record is on its way
    terminal.close();
    ASSERT_TRUE(waitStored(0));
  }
};

TEST_F(SettingsTest, AnEditWaitsForATerminalThatIsAway) {
  meet();
  editAndWait(200, R"({"display": {"volume": 30}})");
  TerminalSimulator back(terminal(config(R"(, "authentication": {"matching_timeout": 9})")));
  EXPECT_THAT(next(back), AllOf(HasSubstr(R"("volume":"30","use_voice":"true","menu_timeout":"20")"),
                                Not(HasSubstr(R"("lan":)")), Not(HasSubstr(R"("card":)"))));
  EXPECT_TRUE(waitDue(0));
  EXPECT_EQ(number("SELECT SNDVOL FROM T_DEV"), 30);
  EXPECT_EQ(number("SELECT MCHTMOSS FROM T_DEV"), 9) << "what is not due is as the terminal says";
  EXPECT_TRUE(waitStatus(200, 1));
}

TEST_F(SettingsTest, AnEditStandsAgainstAnAnswerThatIsOnItsWay) {
  meet();
  auto options = terminal();
  options.heard = [this](const packet_ptr& message) {
    if (message->getUInt16(QX2_CMD) == QX2_CMD_GET_CONFIG) edit(200, R"({"display": {"volume": 30}})");
  };
  TerminalSimulator asked(options);
  EXPECT_THAT(next(asked), HasSubstr(R"("volume":"30")"));
  EXPECT_TRUE(waitDue(0));
  EXPECT_EQ(number("SELECT SNDVOL FROM T_DEV"), 30);
}

// It is told before the edit, and stored after it, when another terminal has long taken the edit.
TEST_F(SettingsTest, AnEditStandsAgainstAnAnswerThatWaitsForABusyDisk) {
  add({201});
  meet();
  auto options = DeviceSite::terminal(201);
  options.config = config();
  TerminalSimulator quick(options);
  ASSERT_TRUE(waitFor("SELECT STA FROM T_DEV WHERE DEVID = 201", 1));  // it has been asked for its own
  TerminalSimulator back(terminal(), [](auto& each) { each.silent(QX2_CMD_GET_CONFIG); });
  const packet_ptr question = back.next(QX2_CMD_GET_CONFIG);
  for (TerminalSimulator* const each : {&quick, &back}) each->silent(QX2_CMD_SET_CONFIG);
  const auto settings = quorvex::data::fromJson<Device>(parseJson(R"({"display": {"volume": 30}})"));
  ASSERT_TRUE(DeviceHelper::updateDevice(connection(), {200, 201}, settings));
  const auto edited = post(TASK_SET_CONFIG, R"({"DeviceCollection": {"rows": [{"id": 200}, {"id": 201}]}})");
  const packet_ptr first = quick.next(QX2_CMD_SET_CONFIG), second = back.next(QX2_CMD_SET_CONFIG);
  ASSERT_TRUE(question && first && second);

  sql("BEGIN IMMEDIATE");
  post(TASK_REFRESH_DEVICE_STATUS, "{}");  // waits for the disk, and behind it whatever is to be stored
  const auto answer = [this](TerminalSimulator& terminal, const packet_ptr& frame,
                             const std::string& payload) {
    const packet_ptr told = packet::createResponsePacket(frame);
    told->write(payload);
    terminal.send(told);
    ask(TASK_GET_DEVICE_TIME,  // by then the server has heard it
        R"({"Device": {"id": )" + std::to_string(frame->getUInt32(QX2_DEVICE)) + "}}");
  };
  answer(quick, first, "");
  answer(back, question, config());
  answer(back, second, "");
  sql("COMMIT");
  EXPECT_TRUE(wait(edited));
  ask(TASK_REFRESH_DEVICE_STATUS, "{}");
  EXPECT_EQ(number("SELECT SNDVOL FROM T_DEV WHERE DEVID = 200"), 30);
}

TEST_F(SettingsTest, OnlyTheAnswerToTheLastEditCounts) {
  meet();
  TerminalSimulator slow(terminal());
  ASSERT_TRUE(slow.next(QX2_CMD_GET_CONFIG));
  settle();
  slow.silent(QX2_CMD_SET_CONFIG);
  edit(200, R"({"display": {"volume": 30}})");
  const packet_ptr first = slow.next(QX2_CMD_SET_CONFIG);
  edit(200, R"({"display": {"volume": 40}, "card": {"byte_order": 0}})");
  const packet_ptr second = slow.next(QX2_CMD_SET_CONFIG);
  ASSERT_TRUE(first && second);

  const auto answers = [&](const packet_ptr& frame) {
    slow.send(packet::createResponsePacket(frame));
    return operators->next([](const ServiceTaskPtr& task) { return task->command() == TASK_SET_CONFIG; });
  };
  EXPECT_TRUE(answers(first));
  EXPECT_EQ(number("SELECT CFGDUE FROM T_DEV"), int(DISPLAY | CARD));
  EXPECT_TRUE(answers(second));
  EXPECT_EQ(number("SELECT CFGDUE FROM T_DEV"), 0);
}

TEST_F(SettingsTest, WhatATerminalRefusesStaysDueAndKeepsOutNothingElse) {
  meet();
  editAndWait(200, R"({"display": {"volume": 30}, "card": {"byte_order": 0}})");
  auto options = terminal();
  std::atomic<TerminalSimulator*> self{nullptr};
  options.heard = [&](const packet_ptr& message) {
    if (message->getUInt16(QX2_CMD) != QX2_CMD_SET_CONFIG) return;
    while (!self) std::this_thread::yield();
    self.load()->reply(QX2_CMD_SET_CONFIG,
                       QX2PayloadHeader::read(message->payload()).mask == CARD ? -309 : 0);
  };
  {
    TerminalSimulator refusing(options);
    self = &refusing;
    EXPECT_TRUE(waitDue(CARD));
    EXPECT_TRUE(waitStatus(200, 2));
  }
  ASSERT_TRUE(waitStored(0));
  TerminalSimulator back(terminal());
  EXPECT_THAT(next(back), AllOf(HasSubstr(R"("byte_order":"0")"), Not(HasSubstr("display"))));
  EXPECT_TRUE(waitDue(0));
  EXPECT_TRUE(waitStatus(200, 1));
}

TEST_F(SettingsTest, ATerminalThatBreaksDownOverItsSettingsIsLeftInServiceEverLonger) {
  meet();
  service->stop();
  start(std::chrono::milliseconds(50));
  const auto isTold = [&](int answer) {
    TerminalSimulator back(terminal(), [answer](auto& each) { each.reply(QX2_CMD_SET_CONFIG, answer); });
    EXPECT_TRUE(back.next(QX2_CMD_GET_CONFIG));
    settle();
    EXPECT_TRUE(waitStored(2));
    back.close();
    EXPECT_TRUE(waitStored(0));
    return !back.heardNothing(QX2_CMD_SET_CONFIG);
  };
  constexpr int busy = 2;
  for (const bool freezes : {false, true}) {
    editAndWait(200, R"({"display": {"volume": 30}})");
    for (int i = 0; i < 7; ++i) EXPECT_TRUE(isTold(busy)) << i;
    for (int i = 0; i < 4; ++i) {
      TerminalSimulator weak(terminal(), [](auto& each) { each.silent(QX2_CMD_SET_CONFIG); });
      ASSERT_TRUE(waitStored(2));
      const auto told = post(TASK_SET_CONFIG, R"({"DeviceCollection": {"rows": [{"id": 200}]}})");
      ASSERT_TRUE(weak.next(QX2_CMD_SET_CONFIG));
      ASSERT_TRUE(!freezes || wait(told));  // it is given up, and then restarted by its watchdog
      weak.close();
      ASSERT_TRUE(waitStored(0));
    }
    EXPECT_FALSE(isTold(0)) << freezes;
    editAndWait(200, R"({"card": {"byte_order": 0}})");
    TerminalSimulator sound(terminal());
    EXPECT_TRUE(waitDue(0)) << "of both edits";
    sound.close();
    ASSERT_TRUE(waitStored(0));
  }
}

// It is told by the terminal, and was deleted meanwhile, or is another site's.
TEST_F(SettingsTest, ACardFormatThatTheSiteDoesNotKnowIsLeftToTheTerminal) {
  meet();
  sql("INSERT INTO T_DEVWGD (DEVUID, WGDFMUID) VALUES (200, 77);"
      "UPDATE T_DEV SET CFGDUE = 0x2000");
  TerminalSimulator terminal(SettingsTest::terminal());
  EXPECT_TRUE(waitDue(0));
  EXPECT_TRUE(waitStored(1));
  const std::string form = R"({"DeviceCollection": {"rows": [{"id": 200}]}, "mask": )";
  EXPECT_EQ(ask(TASK_SET_CONFIG, form + std::to_string(Device::WiegandBlock | DISPLAY) + "}").substr(0, 2),
            "0:");
  EXPECT_THAT(next(terminal), AllOf(HasSubstr(R"("volume":"70")"), Not(HasSubstr("wiegand"))));
  EXPECT_TRUE(terminal.heardNothing(QX2_CMD_SET_CONFIG));
}

// The link breaks before the answer, or the server ends before it has noted it.
TEST_F(SettingsTest, ATerminalThatHasTakenItsNewAddressIsLeftInPeace) {
  meet();
  editAndWait(200, R"({"lan": {"ip": "10.0.0.8"}})");
  auto settings = parseJson(R"({"Device": {"lan": {"ip": "10.0.0.8", "enable_dhcp": true}}})");
  const packet_ptr frame = packet::createCommandPacket(QX2_CMD_SET_CONFIG, 0);
  DevicePacketBuilder().build(frame, settings, LAN);
  TerminalSimulator moved(terminal(std::string(frame->payload())));
  EXPECT_TRUE(waitDue(0));
  EXPECT_TRUE(waitStatus(200, 1));
  EXPECT_TRUE(moved.heardNothing(QX2_CMD_SET_CONFIG));
}

TEST_F(SettingsTest, ATerminalsOwnSettingsComeBeforeTheFirstEdits) {
  ASSERT_TRUE(DeviceHelper::createDevice(
      connection(),
      quorvex::data::fromJson<Device>(parseJson(
          R"({"id": 300, "name": "New", "device_type_id": {"id": 1}, "device_group_id": {"id": 1},
                            "lan": {"ip": "192.168.0.1"}, "display": {"use_voice": false}})"))));
  // A browser sends back what it was shown, zeros for all that nobody knows yet.
  editAndWait(300, R"({"display": {"volume": 30, "menu_timeout": 0}, "card": {"byte_order": 0},
                "lan": {"enable_dhcp": false, "mtu_size": 0, "server_port": 0, "gateway": "10.0.0.1"}})");
  auto options = terminal();
  options.id = 300;
  TerminalSimulator fresh(options);
  EXPECT_THAT(next(fresh), HasSubstr(R"("volume":"30","use_voice":"false","menu_timeout":"20")"));
  EXPECT_THAT(next(fresh),
              AllOf(HasSubstr(R"("enable_dhcp":"true","ip":"10.0.0.7")"),
                    HasSubstr(R"("gateway":"10.0.0.1")"), HasSubstr(R"("server_port":"51212")")));
  EXPECT_TRUE(waitDue(0, 300));
  EXPECT_TRUE(fresh.heardNothing(QX2_CMD_SET_CONFIG));
}

TEST_F(SettingsTest, SlavesAreSentTheirSettingsOnceTheyAreReached) {
  meet();
  add({201}, 200);
  editAndWait(201, R"({"card": {"use_wiegand_format": true}})");
  TerminalSimulator master(terminal());
  EXPECT_THAT(next(master), AllOf(HasSubstr(R"("id":"201")"),
                                  HasSubstr(R"("card":{"byte_order":"1","use_wiegand_format":"true"})")));
  EXPECT_TRUE(waitDue(0, 201));
  EXPECT_TRUE(master.heardNothing(QX2_CMD_SET_CONFIG));

  const std::string fresh = R"({"id": 202, "name": "New", "device_type_id": {"id": 1}, "rs485": {"mode": 2},
                                "parent_device_id": {"id": 200}, "display": {"volume": 5}})";
  ASSERT_TRUE(DeviceHelper::createDevice(connection(), quorvex::data::fromJson<Device>(parseJson(fresh))));
  post(TASK_REGISTER_DEVICE, R"({"DeviceCollection": {"rows": [)" + fresh + "]}}");
  EXPECT_THAT(next(master),
              AllOf(HasSubstr(R"("id":"202")"), HasSubstr(R"("volume":"5","use_voice":"true")")));
  EXPECT_TRUE(waitDue(0, 202));
}

TEST_F(SettingsTest, AMasterThatWasAwayIsToldItsSlaves) {
  const std::string line = config(
      R"(, "rs485": {"mode": 1, "channels": [{"baudrate": 9600, "slave_devices": [{"id": 201}, {"id": 202}]}]})");
  add({300});
  add({201, 202}, 200);
  meet(line);
  const auto move = [](std::uint32_t device) {
    const auto values = quorvex::data::fromJson<Device>(parseJson(R"({"parent_device_id": {"id": 300}})"));
    return DeviceHelper::updateDevice(connection(), {device}, values);
  };
  ASSERT_TRUE(move(201));
  {
    TerminalSimulator back(terminal(line));
    EXPECT_THAT(next(back), HasSubstr(R"("baudrate":"9600","slave_devices":[{"id":"202")"));
    EXPECT_TRUE(waitDue(0));
  }
  ASSERT_TRUE(waitStored(0));
  ASSERT_TRUE(DeviceHelper::removeDevices(connection(), {202}));
  TerminalSimulator back(terminal(line));
  EXPECT_THAT(next(back), HasSubstr(R"("baudrate":"9600","slave_devices":"")"));
  EXPECT_TRUE(waitDue(0));
}

// Else a master would not know its readers, and their doors would stay shut.
TEST_F(SettingsTest, WhoWasBusyAtFirstIsAskedAgainEachMinute) {
  add({201}, 200);
  sql("UPDATE T_DEV SET CFGDUE = 0x40");  // set before they were there
  const std::string line = config(R"(, "rs485": {"mode": 1, "channels": [{"baudrate": 9600}]})");
  std::set<std::uint32_t> asked;
  TerminalSimulator* self = nullptr;
  auto options = terminal();
  options.heard = [&](const packet_ptr& message) {
    if (message->getUInt16(QX2_CMD) != QX2_CMD_GET_CONFIG) return;
    const bool busy = asked.insert(message->getUInt32(QX2_DEVICE)).second;
    self->reply(QX2_CMD_GET_CONFIG, busy ? 2 : 0, busy ? "" : line);
  };
  const auto prepare = [&](TerminalSimulator& master) { self = &master; };
  {
    TerminalSimulator master(options, prepare);
    ASSERT_TRUE(master.next(QX2_CMD_GET_CONFIG));
    for (int i = 0; i < 5; ++i) ask(TASK_RESTORE_CONNECTION, "{}");  // as new cards do
    ask(TASK_GET_DEVICE_TIME, R"({"Device": {"id": 200}})");
    EXPECT_EQ(master.parts(QX2_CMD_GET_CONFIG).size(), 1u);
  }
  service->stop();
  start(std::chrono::milliseconds(10));
  // At first the site knows none of its settings. Then a spare hangs in its place.
  for (const char* const before : {"", "UPDATE T_DEV SET TLDSLV = ''"}) {
    ASSERT_TRUE(waitStored(0));
    sql(before);
    asked.clear();
    TerminalSimulator master(options, prepare);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (master.heardNothing(QX2_CMD_SET_CONFIG) && std::chrono::steady_clock::now() < end)
      ask(TASK_RESTORE_CONNECTION, "{}");  // as the system service does every minute
    EXPECT_THAT(next(master), HasSubstr(R"("slave_devices":[{"id":"201")")) << before;
    while (number("SELECT MAX(CFGDUE) FROM T_DEV") != 0 && std::chrono::steady_clock::now() < end)
      ask(TASK_RESTORE_CONNECTION, "{}");
    EXPECT_EQ(number("SELECT MAX(CFGDUE) FROM T_DEV"), 0) << "its reader was busy, too";
  }
}

// It was registered with them before it was there, has lost its settings, or is another one.
TEST_F(SettingsTest, AMasterThatTellsOtherSlavesIsToldTheSitesOnce) {
  const std::string line = config(R"(, "rs485": {"mode": 1, "channels": [{"baudrate": 9600}]})");
  add({201}, 200);
  constexpr std::uint16_t opened = 0x1000, settingsReset = 0x4500;
  auto options = terminal(line);
  for (const std::uint16_t event : {opened, opened, settingsReset}) {
    const std::uint32_t index = options.log.size() + 1;
    options.log.push_back({index, 1700000000, 200, "", event, 0});
    TerminalSimulator master(options);
    ASSERT_TRUE(master.next(QX2_CMD_START_LOG_MON));
    if (index != 2) {
      EXPECT_THAT(next(master), HasSubstr(R"("baudrate":"9600","slave_devices":[{"id":"201")")) << index;
    }
    settle();
    EXPECT_TRUE(waitDue(0));
    EXPECT_TRUE(index != 2 || master.heardNothing(QX2_CMD_SET_CONFIG)) << "some tell only those that answer";
    EXPECT_THAT(ask(TASK_GET_CONFIG, R"({"Device": {"id": 200}})"),
                HasSubstr(R"("slave_devices":[{"id":"201"}])"))
        << "who is missing from the form that comes back is deleted";
    master.close();
    ASSERT_TRUE(waitFor("SELECT MAX(STA) FROM T_DEV", 0));
  }
}

// Else somebody who gets that id later could open the menus.
TEST_F(SettingsTest, ATerminalIsToldOnceToForgetOperatorsWhomTheSiteDoesNotKnow) {
  const auto options = terminal(config(
      R"(, "authentication": {"matching_timeout": 9, "operators": [{"user_id": {"user_id": "x7"}, "level": 1},
                                     {"user_id": {"user_id": "1"}, "level": 1}]})"));
  for (const bool again : {false, true}) {
    TerminalSimulator terminal(options);
    ASSERT_TRUE(terminal.next(QX2_CMD_GET_CONFIG));
    if (!again) {
      EXPECT_THAT(next(terminal), AllOf(HasSubstr(R"("matching_timeout":"9")"),
                                        HasSubstr(R"("operators":[{"user_id":{"user_id":"1"})")));
    }
    settle();
    EXPECT_TRUE(waitDue(0));
    EXPECT_TRUE(terminal.heardNothing(QX2_CMD_SET_CONFIG));
    terminal.close();
    ASSERT_TRUE(waitFor("SELECT STA FROM T_DEV", 0));
  }
}

TEST_F(SettingsTest, ADeletedUserLosesTheMenusOfTerminals) {
  using quorvex::database::UserHelper;
  meet();
  const std::string user = "INSERT INTO T_USR (USRID, NM, ISUSRGR, USRGRUID) VALUES ('7', 'Ann', 'N', 1)";
  const std::string rights =
      R"("authentication": {"operators": [{"user_id": {"user_id": "7"}, "level": 1}]})";
  sql(user);
  editAndWait(200, "{" + rights + "}");
  sql("UPDATE T_DEV SET CFGDUE = 0");  // the terminal has taken it
  ASSERT_TRUE(UserHelper::removeUsers(connection(), {"7"}, "1"));
  sql(user);  // somebody else
  TerminalSimulator back(terminal(config(", " + rights)));
  EXPECT_THAT(next(back), HasSubstr(R"("operators":"")"));
  EXPECT_TRUE(waitDue(0));
  EXPECT_EQ(number("SELECT COUNT(*) FROM T_DEVOPRT"), 0);
}

// A terminal that keeps what it is told, over all its links, and now and then refuses or says nothing.
class Keeper {
 public:
  explicit Keeper(const std::string& config) : config_(config) {}

  void connect(bool willing) {
    willing_ = willing;
    TerminalSimulator::Options options;
    options.config = config_;
    options.heard = [this](const packet_ptr& message) { hear(message); };
    options.away = [] {};  // dials again when the server still has its last link
    terminal_ = std::make_unique<TerminalSimulator>(options);
    self_ = terminal_.get();
  }
  void leave() {
    terminal_ = nullptr;
    self_ = nullptr;
  }
  // A block as the terminal has it.
  std::string body(std::uint32_t block) const {
    for (std::string_view rest = std::string_view(config_).substr(8); !rest.empty();) {
      const auto header = QX2PayloadHeader::read(rest);
      if (header.mask == block) return std::string(rest.substr(8, header.size));
      rest.remove_prefix(8 + header.size);
    }
    return "";
  }

 private:
  void hear(const packet_ptr& message) {
    if (message->getUInt16(QX2_CMD) != QX2_CMD_SET_CONFIG) return;
    while (!self_) std::this_thread::yield();
    const int mood = willing_ ? 0 : random_() % 4;
    self_.load()->silent(QX2_CMD_SET_CONFIG, mood == 1);
    self_.load()->reply(QX2_CMD_SET_CONFIG, mood == 2 ? -309 : 0);
    if (mood == 2 || (mood == 1 && random_() % 2)) return;
    for (std::string_view rest = message->payload().substr(8); !rest.empty();) {
      const auto header = QX2PayloadHeader::read(rest);
      const std::size_t at = config_.find(std::string(rest.substr(0, 8)), 8);
      config_.replace(at, 8 + header.size, std::string(rest.substr(0, 8 + header.size)));
      rest.remove_prefix(8 + header.size);
    }
    self_.load()->reply(QX2_CMD_GET_CONFIG, 0, config_);
  }

  std::string config_;  // changed by the terminal's thread alone while it is linked
  std::atomic<bool> willing_{true};
  std::atomic<TerminalSimulator*> self_{nullptr};
  std::minstd_rand random_{7};
  std::unique_ptr<TerminalSimulator> terminal_;
};

TEST_F(SettingsTest, NoEditIsLostWhateverTerminalsDo) {
  meet();
  service->stop();
  start(std::chrono::milliseconds(5));
  Keeper terminal(config());
  std::minstd_rand random(std::random_device{}());
  int volume = 70, timeout = 20, order = 1;
  const auto check = [&] {
    terminal.leave();
    ASSERT_TRUE(waitFor("SELECT STA FROM T_DEV", 0));
    EXPECT_EQ(number("SELECT SNDVOL FROM T_DEV"), volume);
    EXPECT_EQ(number("SELECT MNUTMOSS FROM T_DEV"), timeout);
    EXPECT_EQ(number("SELECT CRDBTORD = 'L' FROM T_DEV"), order);
    if (number("SELECT CFGDUE FROM T_DEV") != 0) return;
    const std::string display = terminal.body(DISPLAY);
    EXPECT_EQ(readNumber<std::uint8_t>(display, 5), volume);
    EXPECT_EQ(readNumber<std::uint16_t>(display, 8), timeout);
    EXPECT_EQ(readNumber<std::uint8_t>(terminal.body(CARD), 0), order);
  };
  for (int round = 0; round < 30 && !HasFailure(); ++round) {
    terminal.connect(false);
    for (int edits = random() % 6; edits > 0; --edits) {
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 8000));
      switch (random() % 3) {
        case 0:
          edit(200, R"({"display": {"volume": )" + std::to_string(volume = random() % 100) + "}}");
          break;
        case 1:
          edit(200, R"({"display": {"menu_timeout": )" + std::to_string(timeout = random() % 100 + 1) + "}}");
          break;
        case 2:
          edit(200, R"({"card": {"byte_order": )" + std::to_string(order = random() % 2) + "}}");
      }
    }
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 20000));
    if (random() % 4 == 0) {
      service->stop();
      start(std::chrono::milliseconds(5));
    }
    check();
  }
  terminal.connect(true);
  EXPECT_TRUE(waitFor("SELECT STA > 0 FROM T_DEV", 1));
  for (int i = 0; i == 0 || (i < 100 && number("SELECT CFGDUE FROM T_DEV") != 0); ++i)
    editAndWait(200, R"({"card": {"byte_order": )" + std::to_string(order = 0) + "}}");
  EXPECT_TRUE(waitDue(0));
  check();
}

}  // namespace
