// Two operators change everything while terminals refuse, stall, answer late, are silent and come back. Those
// that take what they are sent have it in time, and in the end all of them hold what the site has.

#include <atomic>
#include <random>

#include "common/configuration.h"
#include "database/card_helper.h"
#include "database/transaction.h"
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
#include "service/device/record_kinds.h"
#include "service/protocol/device_packet_builder.h"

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

bool isUser(const std::string& key) {
  return key.rfind("48 ", 0) == 0;
}

// It listens, so that the server dials again when it has hung up.
TerminalSimulator::Options listening(std::uint32_t id) {
  TerminalSimulator::Options options;
  options.id = id;
  options.port = 0;
  options.listen = true;
  options.keep = false;
  return options;
}

// What the site has for a terminal.
HeldRecords recordsFor(std::uint32_t device) {
  using namespace quorvex::database;
  Connection* connection = quorvex::database::connection();
  HeldRecords records;
  Transaction transaction(connection);  // or it changes meanwhile
  for (const RecordCommands& commands : recordCommands) {
    const SyncKind kind = commands.kind;
    ptree tree;
    if (kind == SyncKind::Users) {
      ptree& rows = tree.put_child("UserCollection", ptree());
      SyncHelper::Texts ids;
      for (const auto& row : SyncHelper::getUpdatedRows(connection, kind, {device})) ids.push_back(row.id);
      for (const auto& user : SyncHelper::getUsers(connection, ids))
        SyncHelper::saveUser(*user, rows.push_back({"", ptree()})->second);
    } else if (kind == SyncKind::Blacklist) {
      ptree& rows = tree.put_child("BlackListCollection", ptree());
      int total = 0;
      for (const auto& entry : inOnePiece(CardHelper::getBlacklists(connection, {}, 0, 0, total)))
        entry.save(rows.push_back({"", ptree()})->second);
    } else if (commands.set != 0) {
      ptree& rows = tree.put_child(traitsOf(kind).name + std::string("Collection.rows"), ptree());
      for (const auto& entity : SyncHelper::getUpdatedByDevice(connection, kind, {device}))
        entity->save(rows.push_back({"", ptree()})->second);
    }
    const packet_ptr frame = packet::createCommandPacket(commands.set, 0);
    if (commands.set != 0 &&
        DevicePacketBuilder().build(frame, tree, kind == SyncKind::Users ? 0 : 0xFFFFFFFF))
      records.take(frame);
  }
  return records;
}

// A terminal, and the record that it refuses for good.
struct Member {
  explicit Member(std::uint32_t id) : id(id), terminal(listening(id)) {}

  void refuse(const std::string& key) {
    refused = key;
    terminal.set([key](const packet_ptr& frame) {
      const std::uint16_t command = frame->getUInt16(QX2_CMD);
      const bool sets = command % 0x10 == 0 && command != QX2_CMD_SET_ACCESS_GROUP_MEMBERS;
      constexpr int full = -309;
      const bool has = sets && HeldRecords::rowsOf(frame).count(key) > 0;
      return has ? KeepingTerminal::Reaction{full, false} : KeepingTerminal::Reaction();
    });
  }

  // What the refused record would let pass is left out. So are blocked cards where it is a user: until a
  // terminal has taken all of them, it keeps cards blocked that are not any more.
  HeldRecords::Texts compared(HeldRecords records, bool users) const {
    records.drop(refused);
    if (isUser(refused)) records.dropAll("69 ");
    return records.texts(users);
  }

  // What the terminal does not get in that time, though the site has it now and goes on having it.
  std::string lacks(std::chrono::seconds time, bool users) const {
    using Clock = std::chrono::steady_clock;
    HeldRecords::Texts open = compared(recordsFor(id), users), held = compared(terminal.records(), users);
    for (const auto& [key, text] : held) open.emplace(key, "");  // or has to delete
    for (const auto end = Clock::now() + time; !open.empty() && Clock::now() < end;) {
      HeldRecords::Texts wanted = compared(recordsFor(id), users);
      held = compared(terminal.records(), users);
      for (auto each = open.begin(); each != open.end();) {
        const auto& [key, text] = *each;
        // Where users are not sent, a terminal is only told the groups of those that it has.
        const bool stranger = !users && isUser(key) && held.count(key) == 0;
        const bool settled = stranger || held[key] == text || wanted[key] != text;
        each = settled ? open.erase(each) : std::next(each);
      }
      std::this_thread::sleep_for(20ms);
    }
    std::string text;
    for (const auto& [key, wanted] : open) text += key + " is " + held[key] + "\n  and not " + wanted + "\n";
    return text;
  }

  const std::uint32_t id;
  KeepingTerminal terminal;
  std::string refused;
};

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
  void compare(bool users);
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
  std::vector<std::unique_ptr<Member>> members_;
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

// With status 1, but for those that refuse something.
bool RandomSite::waitUntilAllAreUpToDate() {
  for (const ServiceTaskPtr& task : std::exchange(tasks_, {})) EXPECT_TRUE(wait(task)) << task->str();
  ask(TASK_REFRESH_DEVICE_STATUS, "{}");
  for (const auto end = std::chrono::steady_clock::now() + 60s; std::chrono::steady_clock::now() < end;) {
    ask(TASK_RESTORE_CONNECTION, "{}");
    for (const auto& member : members_) {  // whoever has not answered a clean start needs another one
      const std::string id = std::to_string(member->id);
      if (number("SELECT 1 FROM T_DEV WHERE STA = 2 AND CLNDUE <> 0 AND DEVID = " + id) == 1)
        ask(TASK_SYNC_ALL,
            R"({"SyncOption": {"clean": true}, "DeviceCollection": {"rows": [)" + ref(id) + "]}}");
    }
    if (std::all_of(members_.begin(), members_.end(), [this](const auto& member) {
          return !member->refused.empty() ||
                 number("SELECT STA FROM T_DEV WHERE DEVID = " + std::to_string(member->id)) == 1;
        }))
      return true;
    std::this_thread::sleep_for(50ms);
  }
  return false;
}

void RandomSite::compare(bool users) {
  EXPECT_TRUE(waitUntilAllAreUpToDate()) << whatTheyHave();
  for (const auto& member : members_)
    EXPECT_EQ(member->lacks(60s, users), "") << member->id << "\n" << whatTheyHave();
}

TEST_F(RandomSite, IsWhatEachTerminalHolds) {
  const char* const wanted = std::getenv("ROUNDS");
  const int rounds = wanted ? std::atoi(wanted) : 3;
  auto& settings = quorvex::Configuration::instance();
  // A silent terminal is given up after 0.3 s, or so late that nobody can have waited for that.
  const std::chrono::milliseconds second = dice_(2) ? 5ms : 300ms;
  start(second);
  for (std::uint32_t id = 200; id < 200 + TERMINALS; ++id) {
    members_.push_back(std::make_unique<Member>(id));
    add({static_cast<int>(id)});
    sql("UPDATE T_DEV SET CNCTMD = 'S', IP = '127.0.0.1', DEVPT = " +
        std::to_string(members_.back()->terminal->listenPort()) + " WHERE DEVID = " + std::to_string(id));
  }
  for (int round = 0; round < rounds && !HasFailure(); ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    settings.setUserSyncMethod(dice_(2) ? 1 : dice_(3));
    const bool users = settings.sendsUsers();
    std::shuffle(members_.begin(), members_.end(), std::mt19937(dice_(1000000)));
    Member &good = *members_[0], &refusing = *members_[1], &silent = *members_[2], &moody = *members_[3];
    const std::string kinds[] = {"64 ", "66 ", "67 ", "68 ", "80 "};
    refusing.refuse(dice_(2) ? "48 " + std::to_string(100 + dice_(40)) : kinds[dice_(5)] + any(9));
    silent.terminal.set([this](const packet_ptr&) {
      return KeepingTerminal::Reaction{0, dice_(2) == 0, false};
    });
    moody.terminal.set([this](const packet_ptr&) { return this->moody(); });

    std::atomic<bool> over{false};
    const auto operate = [&] {
      for (int i = 0; !over; ++i) {
        changeSomething();
        if (i > 40) std::this_thread::sleep_for(std::chrono::milliseconds(dice_(200)));
      }
    };
    std::thread one(operate), other(operate);
    std::thread system([&] {  // its service does this every minute
      for (int i = 1; !over; ++i) {
        if (i % 60 == 0) ask(TASK_RESTORE_CONNECTION, "{}");
        std::this_thread::sleep_for(second);
      }
    });
    for (int i = 0; i < 5 && !HasFailure(); ++i) {
      if (dice_(2)) moody.terminal->close();
      ask(TASK_RESTORE_CONNECTION, "{}");
      std::this_thread::sleep_for(100ms);
      for (const Member* member : {&good, &refusing})
        EXPECT_EQ(member->lacks(12s, users), "") << member->id << " while others are silent\n"
                                                 << whatTheyHave();
    }
    over = true;
    one.join();
    other.join();
    system.join();

    for (Member* member : {&silent, &moody}) {
      member->terminal.set(nullptr);
      member->terminal->close();
    }
    compare(users);
    refusing.terminal.set(nullptr);
    refusing.refused = "";
    send("POST /api/devices/sync",
         R"({"DeviceCollection": {"rows": [)" + ref(std::to_string(refusing.id)) + "]}}");
    if (!users) post(TASK_SYNC_USER, "{}");  // as after an import
    compare(true);
  }
  settings.setUserSyncMethod(1);
}

}  // namespace
