// How long a user takes from the request that creates him to his frame at the terminals, and how long an
// event takes from a terminal to the browser's WebSocket; on a new site with one terminal, and on a large one
// with 1,000.

#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <ctime>
#include <iomanip>
#include <iostream>

#include "database/sync_helper.h"
#include "large_site.h"
#include "service/protocol/commands.h"
#include "support/browser.h"
#include "support/own_network.h"
#include "support/running_server.h"
#include "support/terminal_simulator.h"

using namespace quorvex::database;
using Clock = std::chrono::steady_clock;
using Times = std::vector<double>;  // in milliseconds

namespace {

constexpr int ROUNDS = 1000;
constexpr std::uint32_t FIRST_TERMINAL = 540000001;

void start(RunningServer& server) {
  server.start();
  server.waitForLog("fastcgi service is started");
}

// Registers the terminals, or makes the site a large one that has them. They know all users and rules.
void prepare(const std::string& database, bool large) {
  Connection connection(database, "");
  if (!connection.open()) throw std::runtime_error("no database");
  connection.execute("BEGIN");
  connection.execute(
      large ? largeSite
            : "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, DEVGRUID) VALUES (540000001, 8, 'Terminal', 1)");
  connection.execute("UPDATE T_DEV SET CNCTMD = 'D', UDTCNT = 1");
  for (const SyncKind kind : syncKinds) {
    const std::uint32_t version = SyncHelper::getLastVersion(&connection, kind);
    const SyncHelper::Devices behind = SyncHelper::getDevicesToSync(&connection, kind, version);
    if (!behind.empty()) SyncHelper::setLastVersion(&connection, kind, behind, version);
  }
  connection.execute("COMMIT");
}

class Road {
 public:
  explicit Road(int terminals) {
    server_.startNginx();
    start(server_);
    server_.stop();
    prepare(server_.path("db/quorvex2.db"), terminals > 1);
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

  Times events() {
    WebSocketClient socket;
    socket.bind(browser_.session());
    ask("/api/events/start", "");
    Times times;
    for (std::uint32_t i = 1; i <= ROUNDS; ++i) {
      const std::uint32_t terminal = i % terminals_.size();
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
  static double millisecondsBetween(Clock::time_point begin, Clock::time_point end) {
    return std::chrono::duration<double, std::milli>(end - begin).count();
  }

  void hear(std::uint16_t command) {
    if (command == QX2_CMD_START_LOG_MON) ++watched_;
    if (command != QX2_CMD_SET_USER) return;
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
  std::vector<Clock::time_point> heard_;  // the frames of the last user
  std::vector<std::unique_ptr<TerminalSimulator>> terminals_;
  RestClient browser_{RestClient::Http};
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

}  // namespace

int main(int, char** argv) {
  enterOwnNetwork(argv);
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
  measure("idle", 1);
  measure("busy", 1000);
}
