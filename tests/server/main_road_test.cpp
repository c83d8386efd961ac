// From an operator's browser to a door and back.

#include <gmock/gmock.h>

#include "behind_nginx.h"
#include "protocol/frames.h"
#include "service/protocol/commands.h"
#include "support/mail_server.h"
#include "support/terminal_simulator.h"

namespace {

using quorvex::ptree;
using testing::AllOf;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// An operator has logged in and watches live events. He has registered two terminals: Gate, which the server
// has found and dials, and Side, which calls the server. Gate has a door, Front.
class MainRoad : public BehindNginx {
 protected:
  MainRoad() {
    logIn();
    enrol("Gate", ask("POST", "devices/udp_search", R"({"UdpSearchOption": {"timeout": 1}})"));
    EXPECT_TRUE(side->waitLinked());
    enrol("Side", ask("GET", "devices/waiting"));
    ask("POST", "doors",
        R"({"Door": {"name": "Front", "door_group_id": {"id": 1}, "entry_device_id": {"id": 101},
            "relay_output_id": {"device_id": {"id": 101}, "relay_index": 0}}})");
  }

  void logIn() {
    browser = std::make_unique<RestClient>();
    browser->logIn(name, password);
    socket = std::make_unique<WebSocketClient>();
    EXPECT_EQ(socket->bind(browser->session()), 0);
    ask("POST", "events/start");
  }

  // What the server answers to a request that must succeed.
  ptree ask(const std::string& method, const std::string& path, const std::string& body = "") {
    const RestClient::Reply reply = browser->request(method, "/api/" + path, body);
    EXPECT_EQ(reply.code(), 0) << method << " " << path << " " << quorvex::writeJson(reply.json);
    return reply.json;
  }

  // The next notice to the browser that says all this.
  ptree hear(const std::map<std::string, std::string>& wanted) {
    for (;;) {
      const ptree notice = socket->receive();
      if (std::all_of(wanted.begin(), wanted.end(),
                      [&](const auto& each) { return notice.get(each.first, "") == each.second; }))
        return notice;
    }
  }

  // Registers the terminal that the list shows, and waits until it has all that it needs.
  void enrol(const std::string& name, const ptree& list) {
    ptree body;
    ptree& device = body.put_child("Device", list.get_child("DeviceCollection.rows").front().second);
    device.put("name", name);
    device.put("device_group_id.id", 1);
    ask("POST", "devices", quorvex::writeJson(body));
    hear({{"Device.id", device.get("id", "")}, {"Device.status", "1"}});
  }

  // Since the last start. Where nothing is wrong, nothing may look so.
  void expectNoWarning() const { EXPECT_THAT(server.log(), Not(ContainsRegex("[^\n]* [WE] <[^\n]*"))); }

  void addAnn();
  void setAlarm(int mailPort);

  using Terminal = std::unique_ptr<TerminalSimulator>;
  static Terminal newGate(int port = 0, const std::vector<QX2Event>& log = {}) {
    TerminalSimulator::Options options;
    options.id = 101;
    options.port = 0;
    options.listen = options.udp = true;
    options.listenPort = port;
    options.log = log;
    return std::make_unique<TerminalSimulator>(options);
  }
  static Terminal newSide() {
    TerminalSimulator::Options options;
    options.id = 102;
    return std::make_unique<TerminalSimulator>(options);
  }

  Terminal gate = newGate(), side = newSide();
  std::unique_ptr<RestClient> browser;
  std::unique_ptr<WebSocketClient> socket;
};

// What a terminal is sent next with this command, as it would repeat it.
std::string sent(TerminalSimulator& terminal, std::uint16_t command) {
  const packet_ptr frame = terminal.next(command);
  return frame ? parse(reply(command + 1, std::string(frame->payload()))) : "nothing";
}

// Lets Ann pass Front on Mondays.
void MainRoad::addAnn() {
  ask("POST", "schedules",
      R"({"Schedule": {"name": "Mondays", "use_daily_iteration": false, "daily_schedules": [
          {"day_index": 1, "time_segments": [{"start_time": 480, "end_time": 1080}]}]}})");
  ask("POST", "access_levels",
      R"({"AccessLevel": {"name": "Front on Mondays", "access_level_items": [
          {"doors": [{"id": 1}], "schedule_id": {"id": 2}}]}})");
  ask("POST", "access_groups", R"({"AccessGroup": {"name": "Staff", "access_levels": [{"id": 1}]}})");
  ask("POST", "cards", R"({"Card": {"card_id": "12345", "card_type": {"id": 0}}})");
  ask("POST", "users",
      R"({"User": {"user_id": 7, "name": "Ann", "user_group_id": {"id": 1}, "cards": [{"id": 1}],
          "access_groups": [{"id": 1}]}})");
}

void expectAnnIn(TerminalSimulator& terminal) {
  EXPECT_THAT(sent(terminal, QX2_CMD_SET_SCHEDULE),
              HasSubstr(R"({"day_index":"1","time_segments":[{"start_time":"480","end_time":"1080"}]})"));
  EXPECT_THAT(sent(terminal, QX2_CMD_SET_ACCESS_LEVEL),
              HasSubstr(R"("access_level_items":[{"doors":[{"id":"1"}],"schedule_id":{"id":"2"}}])"));
  EXPECT_THAT(sent(terminal, QX2_CMD_SET_ACCESS_GROUP),
              HasSubstr(R"("id":"1","access_levels":[{"id":"1"}])"));
  EXPECT_THAT(sent(terminal, QX2_CMD_SET_USER), HasSubstr(R"("name":"Administrator")"));
  EXPECT_THAT(sent(terminal, QX2_CMD_SET_USER),
              AllOf(HasSubstr(R"("user_id":"7")"), HasSubstr(R"("card_id":"12345")"),
                    HasSubstr(R"("name":"Ann","access_groups":[{"id":"1"}])")));
}

void expectAnnForgotten(TerminalSimulator& terminal) {
  const packet_ptr frame = terminal.next(QX2_CMD_DEL_USER);
  ASSERT_TRUE(frame);
  EXPECT_EQ(readText(frame->payload(), QX2PayloadHeader::SIZE, 32), "7");
}

// The commands by which a terminal has been told of users and rules.
std::vector<int> told(const TerminalSimulator& terminal) {
  std::vector<int> commands;
  for (const packet_ptr& part : terminal.parts()) {
    const int command = part->getUInt16(QX2_CMD);
    if (command >= QX2_CMD_SET_USER && command <= QX2_CMD_DEL_APB_ZONE) commands.push_back(command);
  }
  return commands;
}

// A change of what access rules and settings refer to changes what terminals hold.
TEST_F(MainRoad, TellsTerminalsOfGroups) {
  ask("POST", "holiday_groups", R"({"HolidayGroup": {"name": "Feasts"}})");
  EXPECT_THAT(sent(*side, QX2_CMD_SET_HOLIDAY_GROUP), HasSubstr(R"("id":"1")"));
  ask("POST", "holiday_groups/1/holidays",
      R"({"Holiday": {"name": "May Day", "repeat_interval": 3, "start_date": "2027-05-01T00:00:00.00Z"}})");
  EXPECT_THAT(sent(*side, QX2_CMD_SET_HOLIDAY_GROUP), HasSubstr("2027-05-01"));

  ask("POST", "door_groups", R"({"DoorGroup": {"name": "Cellar", "parent_id": {"id": 1}}})");
  ask("POST", "access_levels",
      R"({"AccessLevel": {"name": "Cellar", "access_level_items": [
          {"door_group_id": {"id": 2}, "schedule_id": {"id": 1}}]}})");
  EXPECT_THAT(sent(*side, QX2_CMD_SET_ACCESS_LEVEL),
              AllOf(HasSubstr("access_level_items"), Not(HasSubstr("doors"))));
  ask("PUT", "doors/1", R"({"Door": {"door_group_id": {"id": 2}}})");
  EXPECT_THAT(sent(*side, QX2_CMD_SET_ACCESS_LEVEL), HasSubstr(R"("doors":[{"id":"1"}])"));

  // A number in the settings that the terminal is sent next.
  const auto setting = [&](std::uint32_t block, std::size_t at) {
    for (;;) {
      const packet_ptr settings = gate->next(QX2_CMD_SET_CONFIG);
      if (!settings) return -1;
      if (QX2PayloadHeader::read(settings->payload()).mask == block)
        return static_cast<int>(
            readNumber<std::uint16_t>(settings->payload(), 2 * QX2PayloadHeader::SIZE + at));
    }
  };
  constexpr std::uint32_t triggerBlock = 0x200, wiegandBlock = 0x2000;
  constexpr std::size_t doorsSignal = 208, devicesSignal = 36, length = 12;
  const auto hasDoorWith = [&](int count) {
    while (const packet_ptr door = gate->next(QX2_CMD_SET_DOOR))
      if (readNumber<std::uint16_t>(door->payload(), doorsSignal) == count) return true;
    return false;
  };
  ask("POST", "setting/output_signals", R"({"OutputSignal": {"name": "Siren", "count": 3}})");
  const std::string siren =
      R"("trigger_actions": [{"input_type": 1, "input_event_id": {"code": 22016}, "output_type": 1,
          "output_device_id": {"id": 101}, "output_relay": 0, "output_signal_id": {"id": 1}}])";
  ask("PUT", "doors/1", R"({"Door": {)" + siren + "}}");
  ask("PUT", "devices/101", R"({"Device": {)" + siren + "}}");
  EXPECT_TRUE(hasDoorWith(3));
  EXPECT_EQ(setting(triggerBlock, devicesSignal), 3);
  ask("PUT", "setting/output_signals/1", R"({"OutputSignal": {"count": 9}})");
  EXPECT_TRUE(hasDoorWith(9));
  EXPECT_EQ(setting(triggerBlock, devicesSignal), 9);

  ask("POST", "setting/wiegand_formats", R"({"WiegandFormat": {"name": "Own", "length": 40}})");
  ask("PUT", "devices/101", R"({"Device": {"wiegand": {"format_id": {"id": 4}}}})");
  EXPECT_EQ(setting(wiegandBlock, length), 40);
  ask("PUT", "setting/wiegand_formats/4", R"({"WiegandFormat": {"length": 41}})");
  EXPECT_EQ(setting(wiegandBlock, length), 41);

  ask("DELETE", "door_groups/2");
  EXPECT_TRUE(gate->next(QX2_CMD_DEL_DOOR));
  ask("DELETE", "device_groups");
  EXPECT_TRUE(gate->waitClosed() && side->waitClosed());
}

QX2Event eventAtGate(std::uint32_t index, const std::string& user, std::uint16_t code) {
  return {index, static_cast<std::uint32_t>(std::time(nullptr)), 101, user, code, 0};
}

TEST_F(MainRoad, LetsAUserPassUntilHeIsDeleted) {
  addAnn();
  EXPECT_THAT(sent(*gate, QX2_CMD_SET_DOOR), HasSubstr(R"("id":"1","entry_device_id":{"id":"101"})"));
  expectAnnIn(*gate);
  expectAnnIn(*side);

  constexpr std::uint16_t passed = 0x1006;
  const QX2Event event = eventAtGate(1, "7", passed);
  gate->event(event);
  hear({{"Event.user_id.name", "Ann"}, {"Event.event_type_id.name", "VERIFY_SUCCESS_CARD"}});
  const ptree events = ask("GET", "events?query=front").get_child("EventCollection.rows");
  EXPECT_EQ(events.front().second.get("user_id.name", ""), "Ann");

  ask("DELETE", "users/7");
  expectAnnForgotten(*gate);
  expectAnnForgotten(*side);

  // The power fails everywhere. When it is back, Gate has an event that the server knows and a new one.
  EXPECT_EQ(server.stop(), 0);
  expectNoWarning();
  const int port = gate->listenPort();
  gate.reset();
  gate = newGate(port, {event, eventAtGate(2, "8", passed)});
  start();
  side = newSide();
  logIn();
  for (const Terminal& terminal : {std::ref(gate), std::ref(side)})
    ASSERT_TRUE(terminal->next(QX2_CMD_START_LOG_MON));  // which ends the upload of its log
  EXPECT_EQ(ask("GET", "events").get("EventCollection.total", 0), 2);
  ask("POST", "users", R"({"User": {"user_id": 8, "name": "Bob", "user_group_id": {"id": 1}}})");
  for (const Terminal& terminal : {std::ref(gate), std::ref(side)}) {
    EXPECT_THAT(sent(*terminal, QX2_CMD_SET_USER), HasSubstr(R"("name":"Bob")"));
    EXPECT_THAT(told(*terminal), ElementsAre(QX2_CMD_SET_USER));
  }
  expectNoWarning();
}

TEST_F(MainRoad, FollowsPeopleFromGroupToGroupAndFromTerminalToTerminal) {
  addAnn();
  expectAnnIn(*gate);
  const std::string group =
      ask("POST", "user_groups", R"({"UserGroup": {"name": "Guards", "parent_id": {"id": 1}}})")
          .get("UserGroup.id", "");
  ask("PUT", "access_groups/1", R"({"AccessGroup": {"users": [], "user_groups": [{"id": )" + group + "}]}}");
  EXPECT_THAT(sent(*gate, QX2_CMD_SET_USER), Not(HasSubstr(R"("access_groups":[{)")));
  ask("PUT", "user_groups/" + group, R"({"UserGroup": {"users": [{"user_id": 7}]}})");
  EXPECT_THAT(sent(*gate, QX2_CMD_SET_USER), HasSubstr(R"("name":"Ann","access_groups":[{"id":"1"}])"));

  ask("DELETE", "user_groups/" + group);
  expectAnnForgotten(*gate);
  expectAnnForgotten(*side);

  // Bob has been enrolled at Side.
  const packet_ptr bob = build(QX2_CMD_SET_USER, R"({"UserCollection": [{"user_id": 8, "name": "Bob"}]})");
  side->reply(QX2_CMD_GET_USER, 0, std::string(bob->payload()));
  const ptree found = ask("GET", "devices/102/users").get_child("UserCollection.rows");
  EXPECT_EQ(found.front().second.get("name", ""), "Bob");
  ask("POST", "devices/102/users/export?id=8");
  EXPECT_EQ(ask("GET", "users/8").get("User.name", ""), "Bob");
  ask("DELETE", "devices/102/users?id=8");
  EXPECT_TRUE(side->next(QX2_CMD_DEL_USER));
}

TEST_F(MainRoad, TellsWhoWasAwayOfTheDeletedThoughUsersAreNoLongerSent) {
  addAnn();
  expectAnnIn(*side);
  const auto deleteWhileSideIsAway = [this] {
    side.reset();
    hear({{"Device.id", "102"}, {"Device.status", "0"}});
    ask("DELETE", "users/7");
  };
  deleteWhileSideIsAway();
  ask("PUT", "setting/quorvex", R"({"Quorvex": {"user_sync_method": 0}})");
  side = newSide();
  expectAnnForgotten(*side);

  ask("PUT", "setting/quorvex", R"({"Quorvex": {"user_sync_method": 1}})");
  ask("POST", "users", R"({"User": {"user_id": 7, "name": "Ann", "user_group_id": {"id": 1}}})");
  ASSERT_TRUE(side->next(QX2_CMD_SET_USER));
  deleteWhileSideIsAway();
  EXPECT_EQ(server.stop(), 0);
  const std::string file = server.path("system.conf");
  ptree settings = quorvex::readJsonFile(file);
  settings.put("Quorvex.user_sync_method", 0);  // as somebody does it by hand
  quorvex::writeJsonFile(file, settings);
  start();
  side = newSide();
  expectAnnForgotten(*side);
}

TEST_F(MainRoad, KeepsALostCardOutUntilItIsFound) {
  const std::string lost = R"("card_id":"12345")", other = R"("card_id":"678")";
  addAnn();
  ask("POST", "cards", R"({"Card": {"card_id": "678", "card_type": {"id": 0}}})");
  ask("POST", "setting/blacklist", R"({"Blacklist": {"card_id": {"id": 2}}})");
  ask("POST", "setting/blacklist", R"({"Blacklist": {"card_id": {"id": 1}}})");
  ask("DELETE", "setting/blacklist?id=1");
  for (const Terminal& terminal : {std::ref(gate), std::ref(side)}) {
    EXPECT_THAT(sent(*terminal, QX2_CMD_SET_BLACK_LIST), HasSubstr(other));
    EXPECT_THAT(sent(*terminal, QX2_CMD_SET_BLACK_LIST), AllOf(HasSubstr(other), HasSubstr(lost)));
    EXPECT_THAT(sent(*terminal, QX2_CMD_SET_BLACK_LIST), AllOf(HasSubstr(other), Not(HasSubstr(lost))));
    ASSERT_TRUE(terminal->next(QX2_CMD_DEL_BLACK_LIST));  // as it was registered
    const packet_ptr forgotten = terminal->next(QX2_CMD_DEL_BLACK_LIST);
    ASSERT_TRUE(forgotten);
    EXPECT_EQ(forgotten->payload(), bytes("00*30 3039 0000"));  // 12345
  }
}

// Everything that browsers can choose: a mail, a message, a sound, and the second relay of Side.
void MainRoad::setAlarm(int mailPort) {
  ask("POST", "setting/alarm_smtps",
      R"({"AlarmSmtp": {"smtp_server_addr": "localhost", "smtp_sender": "door@site", "smtp_server_port": )" +
          std::to_string(mailPort) + "}}");
  ask("POST", "setting/alarm_messages", R"({"AlarmMessage": {"name": "Break-in!", "message": "Call 112"}})");
  ask("POST", "setting/alarm_sounds", R"({"AlarmSound": {"name": "Bell", "data": "AQID"}})");
  ask("POST", "setting/output_signals", R"({"OutputSignal": {"name": "Siren", "count": 3}})");
  const ptree created =
      ask("POST", "trigger_actions", R"({"TriggerAction": {"name": "Break-in", "schedule_id": {"id": 1},
          "trigger": {"source_type": 2, "doors": [{"id": 1}], "event_types": [{"code": 22016}]},
          "action": {"device_action_id": {"device_id": {"id": 102}, "relay_index": 1, "relay_signal_id": {"id": 1}},
                     "smtp_id": {"id": 1}, "alarm_sound": {"id": 1}, "alarm_display_message": {"id": 1}}}})");
  ask("POST", "setting/alarm_emails",
      R"({"AlarmEmail": {"receipient": "guard@site", "alarm_id": )" +
          created.get("TriggerAction.action.id", "") + "}}");
  ask("PUT", "event_types/22016", R"({"EventType": {"enable_alert": true, "alert_name": "Forced!"}})");
}

TEST_F(MainRoad, SaysWhatBecomesOfAFireAlarm) {
  const auto alarm = [&](int device) {
    const std::string path = "/api/devices/" + std::to_string(device) + "/set_fire_alarm?activate=true";
    return browser->request("POST", path, "").code();
  };
  EXPECT_EQ(alarm(101), 0);
  EXPECT_NE(gate->next(QX2_CMD_SET_FIRE_ALARM), nullptr);
  constexpr int busy = 2;
  gate->reply(QX2_CMD_SET_FIRE_ALARM, busy);
  EXPECT_EQ(alarm(101), 1017);
  gate->silent(QX2_CMD_SET_FIRE_ALARM);
  EXPECT_EQ(alarm(101), 4);
  side.reset();
  hear({{"Device.id", "102"}, {"Device.status", "0"}});
  EXPECT_EQ(alarm(102), 1001);
  EXPECT_EQ(alarm(999), 1001);
}

TEST_F(MainRoad, BringsTheAlarmOfAForcedDoor) {
  constexpr std::uint16_t forcedOpen = 0x5600;
  MailServer mail(MailServer::Security::Plain);
  setAlarm(mail.port());

  gate->event(eventAtGate(1, "", forcedOpen));
  hear({{"Event.event_type_id.name", "FORCED_OPEN_ALARM"}});
  const ptree alert = hear({{"Alert.event_id.event_type_id.alert_name", "Forced!"}});
  hear({{"TriggerAction.name", "Break-in"}, {"TriggerAction.action.alarm_sound.data", "AQID"}});
  EXPECT_EQ(ask("GET", "doors/1").get("Door.status", ""), "1");
  const packet_ptr action = side->next(QX2_CMD_RUN_ACTION);
  ASSERT_TRUE(action);
  EXPECT_EQ(action->payload(), bytes("66000000 06000000 01000000 01000000 03 00*15"));  // relay 1, signal 1
  EXPECT_THAT(mail.heard(),
              AllOf(HasSubstr("RCPT TO:<guard@site>\nDATA\n"), HasSubstr("?QnJlYWstaW4h?=")));  // Break-in!

  const ptree days = ask("GET", "dashboard/alert_statistic").get_child("AlertStatisticCollection.rows");
  EXPECT_EQ(days.front().second.get("count", ""), "1");
  ask("PUT", "alerts/" + alert.get("Alert.event_id.id", ""),
      R"({"Alert": {"status": 1, "event_id": {"datetime": ")" + alert.get("Alert.event_id.datetime", "") +
          "\"}}}");
  const ptree alerts = ask("POST", "alerts/search", R"({"Query": {"search_text": "front"}})")
                           .get_child("AlertCollection.rows");
  EXPECT_EQ(alerts.front().second.get("status", ""), "1");
  EXPECT_EQ(alerts.front().second.get("ack_user_id.name", ""), "Administrator");
}

}  // namespace
