#include "running_server.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <functional>
#include <iterator>
#include <set>
#include <sstream>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

void waitUntil(const std::string& what, const std::function<bool()>& happened) {
  const auto deadline = std::chrono::steady_clock::now() + 30s;
  while (!happened()) {
    if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("waited in vain for " + what);
    std::this_thread::sleep_for(5ms);
  }
}

// Descriptors of -1 are inherited.
pid_t spawn(const std::string& folder, std::vector<const char*> command, int in = -1, int out = -1) {
  command.push_back(nullptr);
  const pid_t pid = fork();
  if (pid < 0) throw std::runtime_error("cannot fork");
  if (pid > 0) return pid;
  prctl(PR_SET_PDEATHSIG, SIGTERM);  // a test that crashes leaves nothing behind, not even nginx its workers
  if (in >= 0) dup2(in, STDIN_FILENO);
  if (out >= 0) dup2(out, STDOUT_FILENO);
  if (chdir(folder.c_str()) == 0) execvp(command[0], const_cast<char**>(command.data()));
  _exit(127);
}

int waitForEnd(pid_t pid) {
  int status = 0;
  waitUntil("the end of a process", [&] { return waitpid(pid, &status, WNOHANG) == pid; });
  return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

void kill(pid_t pid) {
  if (pid == 0) return;
  ::kill(pid, SIGKILL);
  waitpid(pid, nullptr, 0);
}

}  // namespace

RunningServer::RunningServer() {
  const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC);
  const int status = waitForEnd(
      spawn("/", {"cmake", "--install", BUILD_DIR, "--prefix", site_.path().c_str()}, -1, nowhere));
  close(nowhere);
  if (status != 0) throw std::runtime_error("cannot lay out a site folder");
}

RunningServer::~RunningServer() {
  kill(server_);
  if (nginx_ != 0) ::kill(nginx_, SIGTERM), waitpid(nginx_, nullptr, 0);
  if (input_ >= 0) close(input_);
}

void RunningServer::start(const std::string& folder, const std::string& program) {
  int pipe[2];
  if (pipe2(pipe, O_CLOEXEC) != 0) throw std::runtime_error("cannot make a pipe");
  if (input_ >= 0) close(input_);
  input_ = pipe[1];
  logBefore_ += log().size();
  const int out = open(path("stdout").c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
  server_ = spawn(folder, {program.c_str()}, pipe[0], out);
  close(pipe[0]);
  close(out);
}

int RunningServer::stop(int signal) {
  ::kill(server_, signal);
  const int status = waitForEnd(server_);
  server_ = 0;
  return status;
}

void RunningServer::startNginx() {
  nginx_ = spawn(site_.path(), {"nginx/nginx", "-p", "nginx", "-g", "user root; daemon off;"});
  waitUntil("nginx", [&] { return !read("nginx/logs/nginx.pid").empty(); });
}

void RunningServer::tell(const std::string& line) {
  const std::string text = line + "\n";
  if (write(input_, text.data(), text.size()) != static_cast<ssize_t>(text.size()))
    throw std::runtime_error("the server reads nothing");
}

void RunningServer::waitForLog(const std::string& text) const {
  waitUntil("\"" + text + "\" in the log:\n" + log(), [&] { return log().find(text) != std::string::npos; });
}

std::string RunningServer::read(const std::string& name) const {
  std::ifstream in(path(name), std::ios::binary);
  return std::string(std::istreambuf_iterator<char>(in), {});
}

int RunningServer::megabytes() const {
  std::ifstream file("/proc/" + std::to_string(server_) + "/statm");
  long total = 0, resident = 0;
  file >> total >> resident;
  return static_cast<int>(resident * sysconf(_SC_PAGESIZE) >> 20);
}

std::pair<std::string, std::string> RunningServer::firstLogin() const {
  std::istringstream words(read("first_login"));
  std::pair<std::string, std::string> login;
  words >> login.first >> login.second;
  return login;
}

std::string RunningServer::log() const {
  std::set<std::string> days;
  if (std::filesystem::exists(path("logs")))
    for (const auto& entry : std::filesystem::directory_iterator(path("logs")))
      days.insert(entry.path().filename().string());
  std::string text;
  for (const std::string& day : days) text += read("logs/" + day);
  return text.substr(logBefore_);
}
