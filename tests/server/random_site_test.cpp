// Two operators change everything while terminals refuse, stall, answer late and come back. In the end each
// terminal holds what the site has.

#include <atomic>
#include <random>

#include "device/device_site.h"
#include "device/keeping_terminal.h"
#include "rest/access_group_handler.h"
#include "rest/access_level_handler.h"
#include "rest/card_handler.h"
#include "rest/device_handler.h"
#include "rest/door_group_handler.h"
#include "rest/door_handler.h"
#include "rest/holiday_group_handler.h"
#include "rest/requests.h"
#include "rest/schedule_handler.h"
#include "rest/sync_handler.h"
#include "rest/user_group_handler.h"
#include "rest/user_handler.h"

namespace {

using namespace std::chrono_literals;
using quorvex::ptree;

// Dice that several threads may throw.
class Dice {
 public:
  explicit Dice(unsigned seed) : engine_(seed) {}
  int operator()(int sides) {  // 0 to sides - 1
    const std::lock_guard<std::mutex> lock(mutex_);
    return std::uniform_int_distribution<>(0, sides - 1)(engine_);
  }

 private:
  std::mutex mutex_;
  std::mt19937 engine_;
};

// It listens, so that the server dials again when it has hung up.
TerminalSimulator::Options listening(std::uint32_t id) {
  TerminalSimulator::Options options;
  options.id = id;
  options.port = 0;
  options.listen = true;
  options.keep = false;
  return options;
}

std::string difference(const KeepingTerminal::Records& held, const KeepingTerminal::Records& wanted) {
  std::string text;
  for (const auto& [id, record] : held)
    if (const auto other = wanted.find(id); other == wanted.end() || other->second != record)
      text += "holds " + id + " " + record;
  for (const auto& [id, record] : wanted)
    if (const auto other = held.find(id); other == held.end() || other->second != record)
      text += "lacks " + id + " " + record;
  return text;
}

class RandomSite : public DeviceSite {
 protected:
  RandomSite() {
    dispatcher_.registerHandler(std::make_unique<SyncHandler>());
    dispatcher_.registerHandler(std::make_unique<UserHandler>());
    dispatcher_.registerHandler(std::make_unique<DeviceHandler>());
    dispatcher_.registerHandler(std::make_unique<DoorHandler>());
    dispatcher_.registerHandler(std::make_unique<DoorGroupHandler>());
    dispatcher_.registerHandler(std::make_unique<HolidayGroupHandler>());
    dispatcher_.registerHandler(std::make_unique<ScheduleHandler>());
    dispatcher_.registerHandler(std::make_unique<AccessGroupHandler>());
    dispatcher_.registerHandler(std::make_unique<AccessLevelHandler>());
    dispatcher_.registerHandler(std::make_unique<UserGroupHandler>());
    dispatcher_.registerHandler(std::make_unique<CardHandler>());
  }

  // Sends a request, and waits for its task only in the end.
  int send(const std::string& line, const std::string& body = "") {
    WebRequest request = requestOf(line, body);
    dispatcher_.dispatch(request);
    if (request.task) {
      request.task->setRequester(ServiceBase::Fastcgi);
      const std::lock_guard<std::mutex> lock(mutex_);
      tasks_.push_back(request.task);
    }
    if (request.task) ServiceManager::instance()->postRequest(request.task);
    return request.response.errorCode();
  }
  void changeSomething();
  void changeDoor(const std::string& id);
  void changeReader();
  void changeGroup(const std::string& name);
  void changeUserGroup(const std::string& user);
  void changeCard();
  bool waitUntilAllAreUpToDate();
  std::string whatTheyHave() {
    quorvex::database::Statement rows(connection());
    rows << "SELECT GROUP_CONCAT(D.DEVID || ': status ' || STA || ', settings ' || CFGDUE || ', to empty ' "
            "|| CLNDUE || ', versions '"
            " || IFNULL(USR, '-') || ' ' || IFNULL(ACSGR, '-') || ' ' || IFNULL(ACSLVL, '-') || ' ' || "
            "IFNULL(DR, '-')"
            " || ' ' || IFNULL(SCH, '-') || ' ' || IFNULL(HOLGR, '-') || ' ' || IFNULL(BLKL, '-') || ' '"
            " || IFNULL(RMJB, '-'), '\n') FROM T_DEV D LEFT JOIN T_LSTSYNSTA S ON S.DEVID = D.DEVID WHERE "
            "D.DEVID < 300";
    std::string text = rows.value<std::string>() + "\nlast versions";
    for (const auto kind : quorvex::database::syncKinds)
      text += " " + std::to_string(quorvex::database::SyncHelper::getLastVersion(connection(), kind));
    return text;
  }

  std::string any(int count) { return std::to_string(1 + dice_(count)); }
  std::string terminal() { return std::to_string(200 + dice_(TERMINALS)); }
  std::string reader() { return std::to_string(300 + dice_(TERMINALS)); }  // on the line of any terminal
  std::string ref(const std::string& id) { return R"({"id": )" + id + "}"; }

  KeepingTerminal::Reaction moody() {
    constexpr int busy = 2;
    switch (dice_(60)) {
      case 0:
        return {busy, false};
      case 1:
        return {0, false, false};
      case 2:
        return {0, true, false};
      case 3:
        return {0, true, true, true};
      case 4:
        std::this_thread::sleep_for(30ms);
    }
    return {};
  }

  static constexpr int TERMINALS = 4;
  const unsigned seed_ = std::random_device()();
  Dice dice_{seed_};
  UriDispatcher dispatcher_;
  std::mutex mutex_;  // guards tasks_
  std::vector<ServiceTaskPtr> tasks_;
};

void RandomSite::changeDoor(const std::string& id) {
  const std::string device = ref(dice_(2) ? terminal() : reader());
  const std::string door = R"({"Door": {"name": "door )" + std::to_string(dice_(1000000)) +
                           R"(", "door_group_id": )" + ref(any(3)) + R"(, "entry_device_id": )" + device +
                           R"(, "relay_output_id": {"device_id": )" + device + R"(, "relay_index": 0}}})";
  id.empty() ? send("POST /api/doors", door) : send("PUT /api/doors/" + id, door);
}

void RandomSite::changeReader() {
  const std::string id = reader(), master = R"("parent_device_id": )" + ref(terminal());
  if (dice_(3) == 0) send("DELETE /api/devices/" + id);
  send("PUT /api/devices/" + id, R"({"Device": {)" + master + "}}");
  send("POST /api/devices", R"({"Device": {"id": )" + id + R"(, "name": "reader )" + id +
                                R"(", "device_type_id": {"id": 1}, "rs485": {"mode": 2}, )" + master + "}}");
}

// Of doors or of holidays.
void RandomSite::changeGroup(const std::string& name) {
  const std::string holidays = "/api/holiday_groups/" + any(5);
  switch (dice_(6)) {
    case 0:
      send("POST /api/door_groups", R"({"DoorGroup": {"parent_id": {"id": 1}, )" + name + "}}");
      break;
    case 1:
      send("DELETE /api/door_groups/" + std::to_string(2 + dice_(3)));
      break;
    case 2:
      send("POST /api/holiday_groups", R"({"HolidayGroup": {"holidays": [{}], )" + name + "}}");
      break;
    case 3:
      send("POST " + holidays + "/holidays", R"({"Holiday": {"repeat_interval": 3, )" + name + "}}");
      break;
    case 4:
      send("DELETE " + holidays + "/holidays?id=0");
      break;
    default:
      send("DELETE " + holidays);
  }
}

void RandomSite::changeUserGroup(const std::string& user) {
  const auto any = [this] { return std::to_string(900 + dice_(20)); };
  const std::string id = any(), uri = "/api/user_groups/" + id;
  const std::string parent = R"("parent_id": )" + ref(dice_(2) ? "1" : any());
  const auto put = [&](const std::string& change) {
    send("PUT " + uri, R"({"UserGroup": {)" + change + "}}");
  };
  send("POST /api/user_groups",
       R"({"UserGroup": {"id": )" + id + R"(, "name": "group )" + id + R"(", )" + parent + "}}");
  switch (dice_(6)) {
    case 0:
      return put(parent);
    case 1:
      return put(R"("users": [{"user_id": )" + user + "}]");
    case 2:
      return put(R"("user_groups": [)" + ref(any()) + "]");
    case 3:
      return put(R"("expiry_datetime": "202)" + std::to_string(dice_(9)) + R"(-01-01T00:00:00.00Z")");
    case 4:
      send("PUT /api/access_groups/" + this->any(9),
           R"({"AccessGroup": {"user_groups": [)" + ref(id) + "]}}");
      return;
    default:
      if (dice_(3) == 0) send("DELETE " + uri);
  }
}

// Every second one is blocked by its number, the others by the user whom they were issued to.
void RandomSite::changeCard() {
  const std::string id = any(9), user = std::to_string(100 + dice_(40));
  send("POST /api/cards", R"({"Card": {"card_id": ")" + any(9) + R"(", "card_type": )" +
                              ref(dice_(2) ? "0" : "3") + R"(, "user_id": {"user_id": )" + user + "}}}");
  send("POST /api/setting/blacklist", R"({"Blacklist": {"card_id": )" + ref(id) + "}}");
  if (dice_(2)) send("DELETE /api/setting/blacklist?id=" + any(9));
  if (dice_(4) == 0) send("DELETE /api/cards?id=" + any(9));
}

void RandomSite::changeSomething() {
  const std::string name = R"("name": "name )" + std::to_string(dice_(1000000)) + R"(")";
  const std::string user = std::to_string(100 + dice_(40));
  const auto body = [&](const std::string& type, const std::string& more) {
    return "{\"" + type + "\": {" + name + ", " + more + "}}";
  };
  const std::string groups = R"("access_groups": [)" + ref(any(9)) + "]";
  const std::string newcomer =
      R"("user_group_id": {"id": 1}, "inherited": true, "user_id": )" + user + ", " + groups;
  const std::string levels = R"("access_levels": [)" + ref(any(9)) + "]";
  const std::string doors =
      dice_(2) ? R"("doors": [)" + ref(any(9)) + "]" : R"("door_group_id": )" + ref(any(4));
  const std::string items =
      R"("access_level_items": [{)" + doors + R"(, "schedule_id": )" + ref(any(9)) + "}]";
  const std::string hours =
      R"("use_daily_iteration": false, "daily_schedules": [{"day_index": )" + any(6) +
      R"(, "time_segments": [{"start_time": 480, "end_time": 1080}]}])" +
      (dice_(2) ? R"(, "holiday_schedules": [{"holiday_group_id": )" + ref(any(5)) + "}]" : "");
  const std::string one = R"({"DeviceCollection": {"rows": [)" + ref(terminal()) + "]}}";
  const struct {
    int weight;
    std::function<void()> make;
  } changes[] = {
      {3, [&] { send("POST /api/users", body("User", newcomer)); }},
      {2, [&] { send("PUT /api/users/" + user, body("User", groups)); }},
      {2, [&] { send("DELETE /api/users/" + user); }},
      {1, [&] { send("POST /api/access_groups", body("AccessGroup", levels)); }},
      {1, [&] { send("PUT /api/access_groups/" + any(9), body("AccessGroup", levels)); }},
      {1, [&] { send("DELETE /api/access_groups/" + any(9)); }},
      {1, [&] { send("POST /api/access_levels", body("AccessLevel", items)); }},
      {1, [&] { send("PUT /api/access_levels/" + any(9), body("AccessLevel", items)); }},
      {1, [&] { send("DELETE /api/access_levels/" + any(9)); }},
      {1, [&] { send("POST /api/schedules", body("Schedule", hours)); }},
      {1, [&] { send("PUT /api/schedules/" + any(9), body("Schedule", hours)); }},
      {1, [&] { send("DELETE /api/schedules/" + any(9)); }},
      {1, [&] { changeDoor(""); }},
      {2, [&] { changeDoor(any(9)); }},
      {1, [&] { send("DELETE /api/doors/" + any(9)); }},
      {2, [&] { send("POST /api/devices/sync?clean=true", one); }},
      {1, [&] { send("GET /api/sync/reset?device_id=" + terminal()); }},
      {1, [&] { send("DELETE /api/devices/" + terminal() + "/reset_ac?mask=" + any(63)); }},
      {2, [&] { changeReader(); }},
      {4, [&] { changeGroup(name); }},
      {6, [&] { changeUserGroup(user); }},
      {3, [&] { changeCard(); }},
  };
  int sum = 0;
  for (const auto& change : changes) sum += change.weight;
  int chosen = dice_(sum);
  for (const auto& change : changes)
    if ((chosen -= change.weight) < 0) return change.make();
}

bool RandomSite::waitUntilAllAreUpToDate() {
  for (const ServiceTaskPtr& task : std::exchange(tasks_, {})) EXPECT_TRUE(wait(task)) << task->str();
  ask(TASK_REFRESH_DEVICE_STATUS, "{}");
  for (const auto end = std::chrono::steady_clock::now() + 60s; std::chrono::steady_clock::now() < end;) {
    ask(TASK_RESTORE_CONNECTION, "{}");
    if (number("SELECT COUNT(*) FROM T_DEV WHERE DEVID < 300 AND STA = 1") == TERMINALS) return true;
    std::this_thread::sleep_for(50ms);
  }
  return false;
}

TEST_F(RandomSite, IsWhatEachTerminalHolds) {
  const char* const wanted = std::getenv("ROUNDS");
  const int rounds = wanted ? std::atoi(wanted) : 3;
  start(5ms);
  std::vector<std::unique_ptr<KeepingTerminal>> terminals;
  for (int i = 0; i < TERMINALS; ++i) {
    terminals.push_back(std::make_unique<KeepingTerminal>(listening(200 + i)));
    add({200 + i});
    sql("UPDATE T_DEV SET CNCTMD = 'S', IP = '127.0.0.1', DEVPT = " +
        std::to_string((*terminals.back())->listenPort()) + " WHERE DEVID = " + std::to_string(200 + i));
  }
  for (int round = 0; round < rounds && !HasFailure(); ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    for (const auto& each : terminals) each->set([this](const packet_ptr&) { return moody(); });
    const auto operate = [this] {
      for (int i = 0; i < 40; ++i) changeSomething();
    };
    std::thread first(operate), second(operate);
    for (int i = 0; i < 20; ++i) {
      if (dice_(4) == 0) (*terminals[dice_(TERMINALS)])->close();
      ask(TASK_RESTORE_CONNECTION, "{}");  // as the system service does every minute
      std::this_thread::sleep_for(10ms);
    }
    first.join();
    second.join();

    for (const auto& each : terminals) each->set(nullptr);
    ASSERT_TRUE(waitUntilAllAreUpToDate()) << whatTheyHave();
    std::vector<KeepingTerminal::Records> held;
    for (const auto& each : terminals) held.push_back(each->records());
    // Sent everything anew, they hold the same.
    ask(TASK_SYNC_ALL, R"({"SyncOption": {"clean": true}})");
    ASSERT_TRUE(waitUntilAllAreUpToDate()) << whatTheyHave();
    for (int i = 0; i < TERMINALS; ++i)
      EXPECT_EQ(difference(held[i], terminals[i]->records()), "") << 200 + i;
  }
}

}  // namespace
