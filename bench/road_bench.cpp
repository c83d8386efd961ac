// How long a door, an event, an alarm and a new user take through the whole server, on a site with 1,000
// terminals, 200,000 users and two million events; and what becomes of doors amid all kinds of trouble.
//
// road_bench PROGRAM EVENTS has PROGRAM start the server, in its site folder. So it is tried at the speed of
// a small board, with one core at a fifth of its time and 512 MB, and the page cache counts:
//
//   #!/bin/sh
//   cd /sys/fs/cgroup
//   mkdir -p cpu/board cpuset/board memory/board
//   echo 20000 >cpu/board/cpu.cfs_quota_us
//   echo 0 >cpuset/board/cpuset.mems
//   echo 1 >cpuset/board/cpuset.cpus
//   echo 512M >memory/board/memory.limit_in_bytes
//   for group in cpu cpuset memory; do echo $$ >$group/board/tasks; done
//   cd "$OLDPWD"
//   exec ./quorvex

#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <ctime>
#include <fstream>
#include <functional>
#include <future>
#include <mutex>
#include <thread>

#include "database/log_month.h"
#include "database/sync_helper.h"
#include "large_site.h"
#include "service/protocol/commands.h"
#include "support/browser.h"
#include "support/fastcgi_client.h"
#include "support/own_network.h"
#include "support/running_server.h"
#include "support/terminal_simulator.h"
#include "table.h"

using namespace quorvex::database;

namespace {

constexpr int TERMINALS = 1000, ROUNDS = 200;
constexpr std::uint32_t FIRST_TERMINAL = 540000001;

// An alarm at any terminal switches a relay of the first one.
constexpr const char* siren = R"(
INSERT INTO T_OUPSIG (OUPSIGUID, NM, CNT, ONDRTMS, OFFDRTMS) VALUES (3, 'pulse', 1, 100, 100);
INSERT INTO T_ALMACT (ALMUID, NM, DEVUID, RELIDX, OUPSIGUID) VALUES (8, 'Siren', 540000001, 0, 3);
INSERT INTO T_ALMSET (ALMSETUID, NM, ALMTYP, ALMACTUID) VALUES (3, 'Fire', 1, 8);
INSERT INTO T_ALMSETOBJ SELECT 3, DEVID FROM T_DEV;
INSERT INTO T_ALMSETEVT (EVT, ALMSETUID) VALUES (22016, 3);
)";

constexpr const char* manyEvents = R"(
WITH C (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM C WHERE I < NUMBER)
INSERT INTO MONTH (EVT, DEVLGIDX, DEVDT, SRVDT, DEVUID, USRID, DRUID)
  SELECT 4102, I, strftime('%s', 'now', 'start of month') + I % 80000, datetime('now'),
         540000001 + I % 1000, 100001 + I * 7919 % 200000, 1 + I % 1000 FROM C)";

// Terminals know all users and rules.
void enlarge(const std::string& database, const std::string& events) {
  Connection connection(database, "");
  if (!connection.open()) throw std::runtime_error("no database");
  connection.execute("BEGIN");
  connection.execute(largeSite);
  connection.execute(siren);
  connection.execute("UPDATE T_DEV SET CNCTMD = 'D', UDTCNT = 1");
  for (const SyncKind kind : syncKinds) {
    const std::uint32_t version = SyncHelper::getLastVersion(&connection, kind);
    const SyncHelper::Devices behind = SyncHelper::getDevicesToSync(&connection, kind, version);
    if (!behind.empty() && !SyncHelper::setLastVersion(&connection, kind, behind, version))
      throw std::runtime_error("terminals know nothing");
  }
  std::string sql = manyEvents;
  const auto month = openMonth(&connection, boost::posix_time::second_clock::universal_time());
  sql.replace(sql.find("MONTH"), 5, eventsOf(month).text);
  sql.replace(sql.find("NUMBER"), 6, events);
  connection.execute(sql + "; COMMIT");
}

class Road {
 public:
  Road(const std::string& program, const std::string& events) {
    server_.startNginx();
    start("./quorvex");
    server_.stop();
    enlarge(server_.path("db/quorvex2.db"), events);
    start(program);
    link();
    const auto [name, password] = server_.firstLogin();
    browser_.logIn(name, password);
  }

  RestClient browser() const { return browser_; }
  const RunningServer& server() const { return server_; }

  // The power has been away from all terminals but that of the door.
  void linkAgain() {
    terminals_.resize(1);
    watched_ = 1;
    link();
  }
  // Takes everything from the last so many terminals, and waits until they have all users again.
  void renew(int terminals) {
    std::string rows;
    for (int i = TERMINALS - terminals; i < TERMINALS; ++i)
      rows += (rows.empty() ? "" : ", ") + ("{\"id\": " + std::to_string(FIRST_TERMINAL + i) + "}");
    portions_ = 0;
    browser().request("POST", "/api/devices/sync?clean=true",
                      R"({"DeviceCollection": {"rows": [)" + rows + "]}}");
    while (portions_ < terminals * 400) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  double list(const std::string& uri) {
    const auto begin = Clock::now();
    browser_.request("GET", uri);
    return timeSince(begin);
  }

  // Until the terminal hears that it shall open its door.
  double door() {
    return heard(QX2_CMD_UNLOCK_DOOR, 1,
                 [this] { ask("/api/doors/open", R"({"DoorCollection": {"rows": [{"id": 1}]}})"); });
  }
  // Until the last terminal hears of him.
  double user() {
    return heard(QX2_CMD_SET_USER, TERMINALS, [this] {
      ask("/api/users", R"({"User": {"name": "Ann", "user_group_id": {"id": 1}, "user_id": )" +
                            std::to_string(++user_) + "}}");
    });
  }
  // Until the last terminal hears of a new level with all doors: each is sent its own.
  double level() {
    std::string doors;
    for (int door = 1; door <= TERMINALS; ++door)
      doors += (doors.empty() ? "" : ", ") + ("{\"id\": " + std::to_string(door) + "}");
    return heard(QX2_CMD_SET_ACCESS_LEVEL, TERMINALS, [&] {
      ask("/api/access_levels", R"({"AccessLevel": {"name": "level )" + std::to_string(++level_) +
                                    R"(", "access_level_items": [{"schedule_id": {"id": 1}, "doors": [)" +
                                    doors + "]}]}}");
    });
  }
  // Until the answer to a request that brings so many.
  double cards(int number) {
    std::string rows;
    for (int i = 0; i < number; ++i)
      rows += (rows.empty() ? "" : ", ") + ("{\"card_id\": " + std::to_string(++card_) + "}");
    const auto begin = Clock::now();
    ask("/api/cards", R"({"CardCollection": {"rows": [)" + rows + "]}}");
    return timeSince(begin);
  }
  // Until the siren's terminal hears that it shall switch its relay.
  double alarm() {
    return heard(QX2_CMD_RUN_ACTION, 1, [this] { happen(22016); });
  }
  // Until the browser hears of it.
  double event() {
    if (!socket_) {
      socket_ = std::make_unique<WebSocketClient>();
      socket_->bind(browser_.session());
      ask("/api/events/start", "");
    }
    const auto begin = Clock::now();
    happen(0x1006);
    while (socket_->receive().get("Event.index", 0u) != event_) {
    }
    return timeSince(begin);
  }

  // Lets so many operators ask for a card at the last terminal, which never answers. Its end ends their wait.
  void scanCards(int operators) {
    terminals_.back()->silent(QX2_CMD_SCAN_CARD);
    const std::string uri = "/api/devices/" + std::to_string(FIRST_TERMINAL + TERMINALS - 1) + "/scan_card";
    for (int i = 0; i < operators; ++i)
      waiting_.push_back(std::async(std::launch::async,
                                    [browser = browser_, uri]() mutable { browser.request("POST", uri); }));
    server_.waitForLog("scan_card");
    std::this_thread::sleep_for(std::chrono::seconds(1));
    for (auto& each : waiting_)
      if (each.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
        throw std::runtime_error("nobody waits for the card");
  }

 private:
  void start(const std::string& program) {
    server_.start(server_.path(""), program);
    server_.waitForLog("fastcgi service is started");
  }
  void link() {
    TerminalSimulator::Options options;
    options.type = 8;
    options.keep = false;
    options.heard = [this](const packet_ptr& message) { hear(message->getUInt16(QX2_CMD)); };
    while (terminals_.size() < TERMINALS) {
      options.id = FIRST_TERMINAL + terminals_.size();
      terminals_.push_back(std::make_unique<TerminalSimulator>(options));
    }
    while (watched_ < TERMINALS) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  // The time until the terminals have heard that command so many times.
  double heard(std::uint16_t command, int times, const std::function<void()>& work) {
    std::unique_lock<std::mutex> lock(mutex_);
    awaited_ = command;
    missing_ = times;
    lock.unlock();
    const auto begin = Clock::now();
    work();
    lock.lock();
    if (!changed_.wait_for(lock, std::chrono::seconds(60), [this] { return missing_ == 0; }))
      throw std::runtime_error("terminals have not heard " + std::to_string(command));
    return std::chrono::duration<double, std::milli>(last_ - begin).count();
  }
  void hear(std::uint16_t command) {
    if (command == QX2_CMD_START_LOG_MON) ++watched_;
    if (command == QX2_CMD_SET_USER) ++portions_;
    const std::lock_guard<std::mutex> lock(mutex_);
    if (command != awaited_ || missing_ == 0 || --missing_ != 0) return;
    last_ = Clock::now();
    changed_.notify_one();
  }

  void happen(std::uint16_t code) {
    const std::uint32_t terminal = ++event_ % TERMINALS;
    terminals_[terminal]->event(
        {event_, static_cast<std::uint32_t>(std::time(nullptr)), FIRST_TERMINAL + terminal, "1", code, 0});
  }
  void ask(const std::string& uri, const std::string& body) {
    const RestClient::Reply reply = browser_.request("POST", uri, body);
    if (reply.code() != 0) throw std::runtime_error(uri + ": " + quorvex::writeJson(reply.json));
  }

  RunningServer server_;
  std::atomic<int> watched_{0};   // terminals that send their events
  std::atomic<int> portions_{0};  // of users, that they have been sent
  std::mutex mutex_;              // guards what follows
  std::condition_variable changed_;
  std::uint16_t awaited_ = 0;
  int missing_ = 0;
  Clock::time_point last_;

  std::vector<std::future<void>> waiting_;
  std::vector<std::unique_ptr<TerminalSimulator>> terminals_;
  std::uint32_t event_ = 0, user_ = 500000, card_ = 1000000, level_ = 0;  // the last ones
  RestClient browser_{RestClient::Http};
  std::unique_ptr<WebSocketClient> socket_;
};

// Each of them connects to the web front's own port again and again with what would end the server there, and
// asks for pongs on the WebSocket that it never reads.
class Strangers {
 public:
  explicit Strangers(int number) {
    for (int i = 0; i < number; ++i) {
      threads_.emplace_back([this] { repeat(disturbFastcgi); });
      threads_.emplace_back([this] { repeat(disturbWebSocket); });
    }
  }
  ~Strangers() {
    stopped_ = true;
    for (std::thread& thread : threads_) thread.join();
  }

 private:
  static void disturbFastcgi(const std::atomic<bool>&) {
    const int socket = fastcgi::connect("127.0.0.2");
    const std::string nonsense(32, '\1');
    char byte;
    if (send(socket, nonsense.data(), nonsense.size(), MSG_NOSIGNAL) > 0) recv(socket, &byte, 1, 0);
    close(socket);
  }
  static void disturbWebSocket(const std::atomic<bool>& stopped) {
    WebSocketClient socket;
    while (!stopped) socket.ping(1000);
  }

  void repeat(void (*disturb)(const std::atomic<bool>&)) {
    while (!stopped_) {
      try {
        disturb(stopped_);
      } catch (const std::exception&) {  // thrown out
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }

  std::atomic<bool> stopped_{false};
  std::vector<std::thread> threads_;
};

void print(const std::string& what, const Times& times) {
  printTimes(what, median(times), *std::max_element(times.begin(), times.end()));
  std::puts("");
}

template <class Round>
void measure(const std::string& what, Round round) {
  Times times;
  for (int i = 0; i < ROUNDS; ++i) times.push_back(round());
  print(what, times);
}

// Opens doors until the work is done.
template <class Work>
void measureAmid(const std::string& what, Road& road, Work work) {
  auto end = std::async(std::launch::async, work);
  Times times;
  do times.push_back(road.door());
  while (end.wait_for(std::chrono::seconds(0)) != std::future_status::ready);
  end.get();
  print(what, times);
}

void measureAmid(const std::string& what, Road& road, const std::string& uri, const std::string& body) {
  measureAmid(what, road, [browser = road.browser(), uri, body]() mutable {
    if (browser.request("POST", uri, body).code() != 0) throw std::runtime_error(uri + " fails");
  });
}

}  // namespace

int main(int argc, char** argv) {
  enterOwnNetwork(argv);
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);

  Road road(argc > 1 ? argv[1] : "./quorvex", argc > 2 ? argv[2] : "2000000");
  measure("Open a door", [&] { return road.door(); });
  measure("An event, to a browser", [&] { return road.event(); });
  measure("An alarm, to the relay of another terminal", [&] { return road.alarm(); });
  measure("A new user, to the last of the terminals", [&] { return road.user(); });
  measure("A level with 1,000 doors, to the last terminal", [&] { return road.level(); });
  measure("A page of users by name", [&] { return road.list("/api/users?limit=50&order_by=name:true"); });
  measure("A page of events", [&] { return road.list("/api/events?limit=50"); });
  measure("1,000 cards that come in one request", [&] { return road.cards(1000); });
  measureAmid("Open a door while all other terminals come back", road, [&] { road.linkAgain(); });
  measureAmid("Open a door while 100 terminals are sent all users", road, [&] { road.renew(100); });
  {
    const Strangers strangers(5);
    measure("Open a door while strangers disturb every port", [&] { return road.door(); });
  }
  road.scanCards(100);
  measure("Open a door while 100 requests wait for a terminal", [&] { return road.door(); });
  measureAmid("Open a door during a backup", road, "/api/setting/quorvex/db_backup",
              R"({"file_name": "copy.bk"})");
  std::ofstream file(road.server().path("nginx/html/download/users.csv"));
  file << "user_id,name,phone,email,start_datetime,expiry_datetime,security_level\n";
  for (int i = 1; i <= 1000; ++i)
    file << 600000 + i << ",Ann " << i
         << ",555-1234,ann@example.org,2001-01-01 00:00:00,2030-12-31 23:59:00,3\n";
  file.close();
  measureAmid("Open a door while 1,000 users come in as a file", road, "/api/users/csv_import",
              R"({"CsvOption": {"filename": "users.csv"}})");
  std::printf("\nThe server takes %d MB of memory then.\n", road.server().megabytes());
}
