// How long a user takes from the request that creates him to his frame at the terminals, and how long an
// event takes from a terminal to the browser's WebSocket; on a new site with one terminal, and on a large one
// with 1,000. Then how long a door, a list, a log-in and an event take on a new site with two terminals:
// idle, while strangers do their worst, while a hundred requests wait for the second terminal, which says
// nothing, and while 50,000 users come in as a file, go out and come in again. Last, how long a door takes
// while a site with 200,000 users and 5 million events is backed up.

#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <ctime>
#include <fstream>
#include <future>
#include <iomanip>
#include <iostream>

#include "database/log_month.h"
#include "database/sync_helper.h"
#include "large_site.h"
#include "service/protocol/commands.h"
#include "support/browser.h"
#include "support/fastcgi_client.h"
#include "support/own_network.h"
#include "support/running_server.h"
#include "support/terminal_simulator.h"

using namespace quorvex::database;
using Clock = std::chrono::steady_clock;
using Times = std::vector<double>;  // in milliseconds

namespace {

constexpr int ROUNDS = 1000;
constexpr std::uint32_t FIRST_TERMINAL = 540000001;

constexpr const char* smallSite = R"(
INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, DEVGRUID) VALUES (540000001, 8, 'Terminal', 1);
INSERT INTO T_DR (NM, DRGRUID, INSDEVUID, RELDEVIDX, RELIDX, LSTMOD) VALUES ('Door', 1, 540000001, 540000001, 0, 1);
)";

void start(RunningServer& server) {
  server.start();
  server.waitForLog("fastcgi service is started");
}

// Registers the terminals, or makes the site a large one that has them. They know all users and rules.
void prepare(const std::string& database, int terminals) {
  Connection connection(database, "");
  if (!connection.open()) throw std::runtime_error("no database");
  connection.execute("BEGIN");
  connection.execute(terminals > 2 ? largeSite : smallSite);
  if (terminals == 2)
    connection.execute(
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, DEVGRUID) VALUES (540000002, 8, 'Silent', 1)");
  connection.execute("UPDATE T_DEV SET CNCTMD = 'D', UDTCNT = 1");
  for (const SyncKind kind : syncKinds) {
    const std::uint32_t version = SyncHelper::getLastVersion(&connection, kind);
    const SyncHelper::Devices behind = SyncHelper::getDevicesToSync(&connection, kind, version);
    if (!behind.empty()) SyncHelper::setLastVersion(&connection, kind, behind, version);
  }
  connection.execute("COMMIT");
}

// Five million events of a month at the doors of a large site.
constexpr const char* manyEvents = R"(
WITH C (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM C WHERE I < 5000000)
INSERT INTO MONTH (EVT, DEVLGIDX, DEVDT, SRVDT, DEVUID, USRID, DRUID)
  SELECT 4102, I, strftime('%s', 'now', 'start of month') + I % 80000, datetime('now'),
         540000001 + I % 1000, 100001 + I * 7919 % 200000, 1 + I % 1000 FROM C)";

void addEvents(const std::string& database) {
  Connection connection(database, "");
  if (!connection.open()) throw std::runtime_error("no database");
  connection.execute("BEGIN");
  std::string sql = manyEvents;
  const auto month = openMonth(&connection, boost::posix_time::second_clock::universal_time());
  sql.replace(sql.find("MONTH"), 5, eventsOf(month).text);
  connection.execute(sql + "; COMMIT");
}

class Road {
 public:
  explicit Road(int terminals, bool withEvents = false) {
    server_.startNginx();
    start(server_);
    server_.stop();
    prepare(server_.path("db/quorvex2.db"), terminals);
    if (withEvents) addEvents(server_.path("db/quorvex2.db"));
    start(server_);
    TerminalSimulator::Options options;
    options.type = 8;
    options.keep = false;
    options.heard = [this](const packet_ptr& message) { hear(message->getUInt16(QX2_CMD)); };
    for (int i = 0; i < terminals; ++i) {
      options.id = FIRST_TERMINAL + i;
      terminals_.push_back(std::make_unique<TerminalSimulator>(options));
    }
    while (watched_ < terminals) std::this_thread::sleep_for(std::chrono::milliseconds(1));

    const auto [name, password] = server_.firstLogin();
    browser_.logIn(name, password);
  }

  // To the first terminal, to the last one, and until the browser has its reply.
  std::array<Times, 3> users() {
    Times toFirst, toLast, toReply;
    for (int i = 1; i <= ROUNDS; ++i) {
      heard_.clear();
      const auto begin = Clock::now();
      ask("/api/users", R"({"User": {"name": "Ann", "user_group_id": {"id": 1}, "user_id": )" +
                            std::to_string(i + 10) + "}}");
      toReply.push_back(millisecondsBetween(begin, Clock::now()));
      toFirst.push_back(millisecondsBetween(begin, heard_.front()));
      toLast.push_back(millisecondsBetween(begin, heard_.back()));
    }
    return {toFirst, toLast, toReply};
  }

  // Until the terminal hears that it shall open its door.
  Times doors() {
    return measure([this] {
      heard_.clear();
      ask("/api/doors/open", R"({"DoorCollection": {"rows": [{"id": 1}]}})");
      return heard_.front();
    });
  }
  Times lists() {
    return measure([this] {
      browser_.request("GET", "/api/users");
      return Clock::now();
    });
  }
  Times logIns() {
    const auto [name, password] = server_.firstLogin();
    return measure([name = name, password = password] {
      RestClient(RestClient::Http).logIn(name, password);
      return Clock::now();
    });
  }
  int megabytes() const { return server_.megabytes(); }

  // Lets so many operators ask for a card at the last terminal, which never answers. Its end ends their wait.
  void scanCards(int operators) {
    terminals_.back()->silent(QX2_CMD_SCAN_CARD);
    const std::string uri = "/api/devices/" + std::to_string(FIRST_TERMINAL + terminals_.size() - 1);
    for (int i = 0; i < operators; ++i)
      waiting_.push_back(std::async(std::launch::async, [browser = browser_, uri]() mutable {
        browser.request("POST", uri + "/scan_card");
      }));
    server_.waitForLog("scan_card");
    std::this_thread::sleep_for(std::chrono::seconds(1));
    for (auto& each : waiting_)
      if (each.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
        throw std::runtime_error("nobody waits for the card");
  }

  // Users from a file and to one, on a browser of their own. The result says how many seconds it took.
  std::future<double> importUsers(const std::string& text) {
    std::ofstream(server_.path("nginx/html/download/users.csv")) << text;
    return moveUsers("csv_import");
  }
  std::future<double> exportUsers() { return moveUsers("csv_export?id=*"); }
  std::string exported() const { return server_.read("nginx/html/download/users.csv"); }

  // Seconds of a backup, and how long doors took meanwhile.
  std::pair<double, Times> doorsAmidBackup() {
    const auto begin = Clock::now();
    auto backup = std::async(std::launch::async, [browser = browser_]() mutable {
      return browser.request("POST", "/api/setting/quorvex/db_backup", R"({"file_name": "copy.bk"})").code();
    });
    Times times;
    while (backup.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
      heard_.clear();
      const auto asked = Clock::now();
      ask("/api/doors/open", R"({"DoorCollection": {"rows": [{"id": 1}]}})");
      times.push_back(millisecondsBetween(asked, heard_.front()));
    }
    if (backup.get() != 0) throw std::runtime_error("no backup");
    return {millisecondsBetween(begin, Clock::now()) / 1000, times};
  }

  Times events() {
    WebSocketClient socket;
    socket.bind(browser_.session());
    ask("/api/events/start", "");
    Times times;
    for (const std::uint32_t last = event_ + ROUNDS; event_ < last;) {
      const std::uint32_t i = ++event_, terminal = i % terminals_.size();
      const auto begin = Clock::now();
      terminals_[terminal]->event(
          {i, static_cast<std::uint32_t>(std::time(nullptr)), FIRST_TERMINAL + terminal, "1", 0x1006, 0});
      while (socket.receive().get("Event.index", 0u) != i) {
      }
      times.push_back(millisecondsBetween(begin, Clock::now()));
    }
    return times;
  }

 private:
  // From the begin of the work to the moment that it returns.
  template <class Work>
  static Times measure(Work work) {
    Times times;
    for (int i = 0; i < ROUNDS; ++i) {
      const auto begin = Clock::now();
      times.push_back(millisecondsBetween(begin, work()));
    }
    return times;
  }

  static double millisecondsBetween(Clock::time_point begin, Clock::time_point end) {
    return std::chrono::duration<double, std::milli>(end - begin).count();
  }

  std::future<double> moveUsers(const std::string& way) {
    return std::async(std::launch::async, [browser = browser_, way]() mutable {
      const auto begin = Clock::now();
      const RestClient::Reply reply =
          browser.request("POST", "/api/users/" + way, R"({"CsvOption": {"filename": "users.csv"}})");
      if (reply.code() != 0) throw std::runtime_error(way + ": " + quorvex::writeJson(reply.json));
      return millisecondsBetween(begin, Clock::now()) / 1000;
    });
  }

  void hear(std::uint16_t command) {
    if (command == QX2_CMD_START_LOG_MON) ++watched_;
    if (command != QX2_CMD_SET_USER && command != QX2_CMD_UNLOCK_DOOR) return;
    const std::lock_guard<std::mutex> lock(mutex_);
    heard_.push_back(Clock::now());
  }

  void ask(const std::string& uri, const std::string& body) {
    const RestClient::Reply reply = browser_.request("POST", uri, body);
    if (reply.code() != 0) throw std::runtime_error(uri + ": " + quorvex::writeJson(reply.json));
  }

  RunningServer server_;
  std::atomic<int> watched_{0};           // terminals that send their events
  std::mutex mutex_;                      // guards what follows
  std::vector<Clock::time_point> heard_;  // the frames of the last user or door
  std::vector<std::future<void>> waiting_;
  std::vector<std::unique_ptr<TerminalSimulator>> terminals_;
  std::uint32_t event_ = 0;  // the last one
  RestClient browser_{RestClient::Http};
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

void print(const std::string& what, Times times) {
  std::sort(times.begin(), times.end());
  std::cout << std::setw(28) << std::left << what << std::fixed << std::setprecision(1) << " median "
            << times[times.size() / 2] << " ms, worst " << times.back() << " ms" << std::endl;
}

void measure(const std::string& site, int terminals) {
  Road road(terminals);
  const auto [toFirst, toLast, toReply] = road.users();
  print(site + ": user to terminal", toFirst);
  if (terminals > 1) print(site + ": user to the last one", toLast);
  print(site + ": user to reply", toReply);
  print(site + ": event to browser", road.events());
}

void measureAmid(const std::string& trouble, Road& road) {
  print(trouble + ": door", road.doors());
  print(trouble + ": list", road.lists());
  print(trouble + ": log-in", road.logIns());
  print(trouble + ": event to browser", road.events());
  std::cout << trouble << ": " << road.megabytes() << " MB" << std::endl;
}

// Doors and events go on meanwhile, over and over.
void measureAmidFile(const std::string& what, Road& road, std::future<double> file) {
  Times doors, events;
  int megabytes = 0;
  do {
    for (const double time : road.doors()) doors.push_back(time);
    for (const double time : road.events()) events.push_back(time);
    megabytes = std::max(megabytes, road.megabytes());
  } while (file.wait_for(std::chrono::seconds(0)) != std::future_status::ready);
  print(what + ": door", doors);
  print(what + ": event to browser", events);
  std::cout << what << ": " << megabytes << " MB, " << file.get() << " s" << std::endl;
}

void measureFiles() {
  Road road(2);
  std::string users = "user_id,name,phone,email,start_datetime,expiry_datetime,security_level\n";
  for (int i = 1; i <= 50000; ++i)
    users += std::to_string(100000 + i) + ",Ann " + std::to_string(i) +
             ",555-1234,ann@example.org,2001-01-01 00:00:00,2030-12-31 23:59:00,3\n";
  measureAmidFile("new users come in", road, road.importUsers(users));
  measureAmidFile("users go out", road, road.exportUsers());
  std::string changed = road.exported();
  if (std::count(changed.begin(), changed.end(), '\n') != 50001)
    throw std::runtime_error("users are missing");
  for (std::size_t at = 0; (at = changed.find("Ann", at)) != std::string::npos;)
    changed.replace(at, 3, "Bob");
  measureAmidFile("known users come in", road, road.importUsers(changed));
}

void measureAmidTroubles() {
  Road road(2);
  measureAmid("idle", road);
  {
    const Strangers strangers(5);
    measureAmid("strangers", road);
  }
  road.scanCards(100);
  measureAmid("100 wait", road);
}

void measureAmidBackup() {
  Road road(3, true);
  print("200,000 users: door", road.doors());
  const auto [seconds, doors] = road.doorsAmidBackup();
  print("backup: door", doors);
  std::cout << "backup: " << seconds << " s" << std::endl;
}

}  // namespace

int main(int, char** argv) {
  enterOwnNetwork(argv);
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
  measure("idle", 1);
  measure("busy", 1000);
  measureAmidTroubles();
  measureFiles();
  measureAmidBackup();
}
