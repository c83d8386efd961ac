// How long an alarm's relay takes from the event at one terminal to the frame at another: on an idle server,
// while another thread holds the database, and while 200 terminals come back and upload old logs.

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <iomanip>
#include <iostream>

#include "common/configuration.h"
#include "database/connection_manager.h"
#include "database/statement.h"
#include "service/device/device_service.h"
#include "service/protocol/commands.h"
#include "service/service_manager.h"
#include "service/system/quorvex_service.h"
#include "support/own_network.h"
#include "support/scratch.h"
#include "support/terminal_simulator.h"

using quorvex::database::ConnectionManager;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

namespace {

constexpr int LOGS = 200, EVENTS = 20000;
constexpr std::uint32_t DETECTOR = 1001, SIREN = 1002;

constexpr const char* SITE = R"(BEGIN;
WITH N (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM N WHERE I < 1002)
  INSERT INTO T_DEV (DEVID, NM, DEVTYPUID, CNCTMD, UDTCNT) SELECT I, 'terminal ' || I, 1, 'D', 1 FROM N;
INSERT INTO T_OUPSIG (OUPSIGUID, NM, CNT, ONDRTMS, OFFDRTMS) VALUES (3, 'pulse', 1, 100, 100);
INSERT INTO T_ALMACT (ALMUID, NM, DEVUID, RELIDX, OUPSIGUID) VALUES (8, 'Siren', 1002, 0, 3);
INSERT INTO T_ALMSET (ALMSETUID, NM, ALMTYP, ALMACTUID) VALUES (3, 'Fire', 1, 8);
INSERT INTO T_ALMSETOBJ VALUES (3, 1001);
INSERT INTO T_ALMSETEVT (EVT, ALMSETUID) VALUES (22016, 3);
COMMIT)";

// Another process keeps the terminals with old logs: it connects them when it is told to.
pid_t terminalsWithLogs(int order) {
  const pid_t child = fork();
  if (child != 0) return child;
  char what;
  if (read(order, &what, 1) != 1) _exit(0);
  std::vector<std::unique_ptr<TerminalSimulator>> terminals;
  TerminalSimulator::Options options;
  options.maxFrame = 1 << 14;
  options.keep = false;
  for (std::uint32_t i = 1; i <= EVENTS; ++i) options.log.push_back({i, 1700000000 + i, 0, "7", 0x1000, 0});
  for (options.id = 1; options.id <= LOGS; ++options.id)
    terminals.push_back(std::make_unique<TerminalSimulator>(options));
  while (read(order, &what, 1) == 1) {
  }
  _exit(0);
}

class Fire {
 public:
  Fire() {
    TerminalSimulator::Options options;
    options.keep = false;
    options.heard = [this](const packet_ptr& message) {
      ready_ += message->getUInt16(QX2_CMD) == QX2_CMD_START_LOG_MON;
      relays_ += message->getUInt16(QX2_CMD) == QX2_CMD_RUN_ACTION;
    };
    options.id = DETECTOR;
    detector_ = std::make_unique<TerminalSimulator>(options);
    options.id = SIREN;
    siren_ = std::make_unique<TerminalSimulator>(options);
    while (ready_ < 2) std::this_thread::sleep_for(1ms);
  }

  void measure(const std::string& what, int rounds) {
    std::vector<double> times;
    for (int i = 0; i < rounds; ++i) {
      const int before = relays_;
      const auto begin = Clock::now();
      ++index_;
      detector_->event({index_, 1700000000 + index_, DETECTOR, "", 22016, 0});
      while (relays_ == before && Clock::now() - begin < 100s) std::this_thread::sleep_for(50us);
      times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - begin).count());
      std::this_thread::sleep_for(20ms);
    }
    std::sort(times.begin(), times.end());
    std::cout << std::setw(28) << std::left << what << std::fixed << std::setprecision(1) << " median "
              << times[times.size() / 2] << " ms, worst " << times.back() << " ms, of " << times.size()
              << std::endl;
  }

 private:
  std::atomic<int> ready_{0}, relays_{0};
  std::uint32_t index_ = 0;
  std::unique_ptr<TerminalSimulator> detector_, siren_;
};

}  // namespace

int main(int, char** argv) {
  enterOwnNetwork(argv);
  int order[2];
  if (pipe(order)) return 1;
  const pid_t logs = terminalsWithLogs(order[0]);

  const ScratchFolder folder;
  std::filesystem::copy_file("data.dat", folder / "data.dat");
  std::filesystem::current_path(folder.path());
  quorvex::Configuration::instance().load();
  ConnectionManager::get()->init(ConnectionManager::sqlite, "site.db", "");
  auto* const connection = quorvex::database::connection();
  connection->execute(SITE);
  const auto system = std::make_shared<QuorvexService>();
  system->start();
  const auto service = std::make_shared<DeviceService>();
  service->start();
  {
    Fire fire;
    fire.measure("idle", 200);
    connection->execute("BEGIN IMMEDIATE");
    std::thread unlock([&] {
      std::this_thread::sleep_for(3s);
      connection->execute("COMMIT");
    });
    fire.measure("database locked for 3 s", 20);
    unlock.join();
    if (write(order[1], "c", 1) != 1) return 1;
    std::this_thread::sleep_for(1s);
    fire.measure("200 terminals come back", 20);
    std::this_thread::sleep_for(5s);
    fire.measure("and upload old logs", 20);
    quorvex::database::Statement left(connection);
    std::cout << (left << "SELECT SUM(LSTLGID) FROM T_DEV WHERE DEVID <= 200").value<int>() << " of "
              << LOGS * EVENTS << " events were uploaded by then" << std::endl;
  }
  close(order[1]);
  kill(logs, SIGKILL);
  waitpid(logs, nullptr, 0);
  service->stop();
  system->stop();
  ConnectionManager::get()->clear();
}
