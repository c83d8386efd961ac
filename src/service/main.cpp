#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <thread>

#include "common/configuration.h"
#include "common/logger.h"
#include "service/server.h"

using quorvex::Configuration;
using namespace std::chrono_literals;

namespace {

// Settings, database and logs lie beside the program; all their paths are relative.
void enterOwnFolder(const char* program) {
  namespace fs = std::filesystem;
  const bool named = program && std::strchr(program, '/');
  fs::current_path(
      fs::absolute(named ? fs::path(program) : fs::read_symlink("/proc/self/exe")).parent_path());
}

// Only one process works in a folder. One that its launcher has left behind may still be putting another file
// in the place of the database, and what a second stored meanwhile would be lost.
void waitForEarlierServer() {
  const int folder = open(".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);  // stays open, and so locked
  const auto isTaken = [folder] { return flock(folder, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK; };
  if (!isTaken()) return;
  log(Warning, "SYS") << "waits for the end of another server in this folder";
  while (!Configuration::stopServer() && isTaken()) std::this_thread::sleep_for(100ms);
}

void handleSignals() {
  for (const int signal : {SIGINT, SIGTERM, SIGQUIT})
    std::signal(signal, [](int) { Configuration::stopServer(true); });
  std::signal(SIGPIPE, SIG_IGN);  // the launcher may close its end first
}

// Each terminal and browser takes one.
void allowOpenFiles() {
  rlimit limit{};
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  if (setrlimit(RLIMIT_NOFILE, &limit) != 0) log(Warning, "SYS") << "cannot raise the limit of open files";
}

}  // namespace

int main(int, char* argv[]) {
  handleSignals();
  try {
    enterOwnFolder(argv[0]);
    quorvex::Logger::initLog();
    waitForEarlierServer();
    if (Configuration::stopServer()) return 0;
    allowOpenFiles();
    Configuration::instance().load();

    server system;
    system.start();
    while (!Configuration::stopServer()) std::this_thread::sleep_for(100ms);
    std::this_thread::sleep_for(1s);  // answers already on their way still arrive
    system.stop();
  } catch (const std::exception& e) {
    log(Error, "SYS") << "exception: " << e.what();
  }
  return 0;  // always: the launcher goes by the lines it gets
}
