// How much memory a connected terminal takes, and how long 50,000 users take to 10 of them, beside the time
// that the same bytes take without anything else.

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <future>
#include <iostream>

#include "common/crypto/encoding.h"
#include "database/connection_manager.h"
#include "database/statement.h"
#include "service/device/device_service.h"
#include "service/protocol/commands.h"
#include "service/service_manager.h"
#include "support/own_network.h"
#include "support/scratch.h"
#include "support/terminal_simulator.h"

using quorvex::database::ConnectionManager;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int TERMINALS = 1000;
constexpr int RECEIVERS = 10;

double secondsSince(Clock::time_point begin) {
  return std::chrono::duration<double>(Clock::now() - begin).count();
}

long residentKilobytes() {
  std::ifstream file("/proc/self/statm");
  long total = 0, resident = 0;
  file >> total >> resident;
  return resident * sysconf(_SC_PAGESIZE) / 1024;
}

// The terminals live in a process of their own, which obeys single letters and answers with a number.
class Terminals {
 public:
  Terminals() {
    if (pipe(orders_) || pipe(answers_)) throw std::runtime_error("pipe");
    if ((child_ = fork()) == 0) {
      close(orders_[1]);
      obey();
      _exit(0);
    }
    close(orders_[0]);
  }
  ~Terminals() {
    close(orders_[1]);
    waitpid(child_, nullptr, 0);
  }

  std::uint64_t order(char what) {
    std::uint64_t answer = 0;
    if (write(orders_[1], &what, 1) != 1 || read(answers_[0], &answer, sizeof(answer)) != sizeof(answer))
      throw std::runtime_error("the terminals are gone");
    return answer;
  }

 private:
  void obey() {
    std::atomic<std::uint64_t> received{0};
    std::vector<std::unique_ptr<TerminalSimulator>> terminals;
    for (char what; read(orders_[0], &what, 1) == 1;) {
      if (what == 'c') {
        TerminalSimulator::Options options;
        options.maxFrame = 1 << 16;
        options.keep = false;
        options.heard = [&received](const packet_ptr& message) { received += message->packetSize(); };
        for (options.id = 1; options.id <= TERMINALS; ++options.id)
          terminals.push_back(std::make_unique<TerminalSimulator>(options));
        for (const auto& terminal : terminals) terminal->waitLinked();
      }
      const std::uint64_t answer = received.exchange(0);
      if (write(answers_[1], &answer, sizeof(answer)) != sizeof(answer)) return;
    }
  }

  int orders_[2], answers_[2];
  pid_t child_;
};

// Hears what the device service answers, to one question at a time.
class Operator : public ServiceBase {
 public:
  int id() const override { return Fastcgi; }
  void request(ServiceTaskPtr) override {}
  void response(ServiceTaskPtr) override { answered_.set_value(); }

  struct Answer {
    double seconds;
    int code;
  };
  static Answer ask(int command, const std::string& parameter) {
    const auto task = ServiceTask::createTask(command);
    task->setRequester(Fastcgi);
    task->setParameter(quorvex::parseJson(parameter));
    const auto begin = Clock::now();
    answered_ = {};
    ServiceManager::instance()->postRequest(task);
    answered_.get_future().wait();
    return {secondsSince(begin), task->responseCode()};
  }

 private:
  static inline std::promise<void> answered_;
};

// Users with a card and two fingers each.
constexpr const char* SITE = R"(BEGIN;
CREATE TEMP TABLE N (I INTEGER PRIMARY KEY);
WITH M (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM M WHERE I < 50000) INSERT INTO N SELECT I FROM M;
INSERT INTO T_DEV (DEVID, NM, DEVTYPUID, CNCTMD, UDTCNT) SELECT I, 'terminal ' || I, 1, 'D', 1 FROM N WHERE I <= 1000;
INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID, LSTMOD) SELECT 1000 + I, 1000 + I, 'user ' || I, 1, I FROM N;
INSERT INTO T_CRD (CRDUID, CRDTYPUID, CRDCSN) SELECT 1000 + I, 2, 100000 + I FROM N;
INSERT INTO T_USRCRD (CRDUID, USRUID, IDX) SELECT 1000 + I, 1000 + I, 0 FROM N;
INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX, TMPL0, TMPL1) SELECT 1000 + I, 0, RANDOMBLOB(384), RANDOMBLOB(384) FROM N;
INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX, TMPL0, TMPL1) SELECT 1000 + I, 1, RANDOMBLOB(384), RANDOMBLOB(384) FROM N;
COMMIT)";

// The receivers, as a task names them.
std::string receivers() {
  std::string rows;
  for (int i = 1; i <= RECEIVERS; ++i) rows += (i > 1 ? "," : "") + ("{\"id\": " + std::to_string(i)) + "}";
  return "\"DeviceCollection\": {\"rows\": [" + rows + "]}";
}

// That many bytes to each receiver over the same links, as a sound that needs no more than to be sent.
double bytesAlone(std::size_t bytes) {
  constexpr std::size_t SOUND = 12 << 20;
  const std::string sound = quorvex::crypto::base64_encode(std::string(SOUND, 'x'));
  const std::string task =
      "{" + receivers() +
      ", \"ResourceDataCollection\": {\"type\": 4, \"total\": 1, \"rows\": [{\"data\": \"" + sound + "\"}]}}";
  double seconds = 0;
  std::size_t sent = 0;
  for (; sent < bytes; sent += SOUND) seconds += Operator::ask(TASK_UPDATE_RESOURCE, task).seconds;
  return seconds * bytes / sent;
}

}  // namespace

int main(int, char** argv) {
  enterOwnNetwork(argv);
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
  Terminals terminals;  // first, since a process with threads does not fork well
  const ScratchFolder folder;
  ConnectionManager::get()->init(ConnectionManager::sqlite, folder / "site.db", "");
  quorvex::database::connection()->execute(SITE);
  ServiceManager::instance()->registerService(std::make_shared<Operator>());
  const auto service = std::make_shared<DeviceService>();
  service->start();

  const long before = residentKilobytes();
  terminals.order('c');
  std::cout << TERMINALS << " terminals: " << (residentKilobytes() - before) / double(TERMINALS)
            << " kB each\n";

  terminals.order('r');
  const auto [seconds, code] = Operator::ask(TASK_SYNC_USER, "{" + receivers() + "}");
  const std::uint64_t bytes = terminals.order('r');
  std::cout << "the server has " << residentKilobytes() / 1000 << " MB\n";
  const double alone = bytesAlone(bytes / RECEIVERS);
  std::cout << "50000 users to " << RECEIVERS << " terminals: code " << code << ", " << bytes / 1000000
            << " MB, " << seconds << " s; the bytes alone " << alone << " s: " << seconds / alone
            << " times\n";
  service->stop();
  ConnectionManager::get()->clear();
}
