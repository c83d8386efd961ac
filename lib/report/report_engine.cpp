#include "report/report_engine.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstring>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "common/configuration.h"
#include "common/logger.h"

using quorvex::Configuration;
using namespace std::chrono_literals;

namespace {

// The program, with its standard output on a pipe. It gets nothing else of the server's: neither the lines of
// the launcher, nor connections and files. It leads a group of its own, so that whatever it starts ends with
// it.
class Engine {
 public:
  explicit Engine(const std::vector<std::string>& command) {
    int pipe[2];
    if (pipe2(pipe, O_CLOEXEC) != 0) throw std::runtime_error(std::strerror(errno));
    output_ = pipe[0];

    std::vector<char*> arguments;
    for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, pipe[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    posix_spawnattr_t how;
    posix_spawnattr_init(&how);
    posix_spawnattr_setflags(&how, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF);
    sigset_t ignored;
    sigemptyset(&ignored);
    sigaddset(&ignored, SIGPIPE);
    posix_spawnattr_setsigdefault(&how, &ignored);
    const int error = posix_spawn(&process_, arguments[0], &files, &how, arguments.data(), environ);
    posix_spawnattr_destroy(&how);
    posix_spawn_file_actions_destroy(&files);
    close(pipe[1]);
    if (error == 0) return;
    close(output_);
    throw std::runtime_error(std::strerror(error));
  }
  ~Engine() { close(output_); }
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;

  // What it says before the line that ends its output, and some of what follows. Then it has to end soon.
  std::string read() {
    constexpr std::size_t most = 1 << 20;  // far more than the names of all pages
    const std::string end = "\n##OUTPUT-END##";
    std::string text = "\n";
    char part[4096];
    while (!isOver() && text.size() < most) {
      pollfd ready{output_, POLLIN, 0};
      if (poll(&ready, 1, 100) <= 0) continue;
      const ssize_t size = ::read(output_, part, sizeof part);
      if (size <= 0) break;
      const std::size_t searched = text.size() - std::min(text.size(), end.size());
      text.append(part, size);
      if (text.find(end, searched) == std::string::npos) continue;
      end_ = std::min(end_, std::chrono::steady_clock::now() + 1s);
      break;
    }
    return text.substr(1);
  }

  // Its exit status, as a shell has it.
  int wait() {
    for (int status = 0;; std::this_thread::sleep_for(10ms)) {
      if (isOver()) kill(-process_, SIGKILL);
      if (waitpid(process_, &status, WNOHANG) != 0)
        return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    }
  }

 private:
  bool isOver() const { return std::chrono::steady_clock::now() > end_ || Configuration::stopServer(); }

  // A tenth less than a browser waits for the answer.
  std::chrono::steady_clock::time_point end_ =
      std::chrono::steady_clock::now() + std::max(Configuration::instance().webRequestTimeout(), 1) * 900ms;
  pid_t process_ = 0;
  int output_ = -1;
};

}  // namespace

std::vector<std::string> run_ncreport(const std::vector<std::string>& command) try {
  Engine engine(command);
  std::istringstream lines(engine.read());
  const int status = engine.wait();

  std::vector<std::string> names;
  for (std::string line; std::getline(lines, line);) {
    if (line.compare(0, 14, "##OUTPUT-END##") == 0) return names;
    log(Debug, "SYS") << line;
    line.erase(std::remove_if(line.begin(), line.end(), [](char c) { return c == '\r' || c == '\t'; }),
               line.end());
    names.push_back(line);
  }
  if (status == 0) return names;
  log(Error, "SYS") << "the report engine " << command[0] << " broke off or took too long: status " << status;
  return {};
} catch (const std::runtime_error& e) {
  log(Error, "SYS") << "cannot start the report engine " << command[0] << ": " << e.what();
  return {};
}
