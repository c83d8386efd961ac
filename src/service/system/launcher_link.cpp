#include "service/system/launcher_link.h"

#include <poll.h>

#include <cerrno>

#include "common/configuration.h"
#include "common/file.h"
#include "common/logger.h"
#include "database/connection_manager.h"
#include "database/dashboard_helper.h"
#include "rest/web_session.h"
#include "service/launcher.h"
#include "service/service_manager.h"

using namespace std::chrono_literals;
using quorvex::Configuration;
using quorvex::database::DashboardHelper;

namespace {

constexpr auto patience = 3s;
constexpr auto betweenLooks = 5s;

bool contains(const std::string& line, const char* text) {
  return line.find(text) != std::string::npos;
}

std::string afterLast(char mark, const std::string& line) {
  return line.substr(line.rfind(mark) + 1);
}

// "req_update_quorvex_1.2.3" or "req_update_quorvex_1.2.3,notice.txt"
void announce(const std::string& line) {
  const std::size_t comma = line.rfind(',');
  const std::string title = "Quorvex Ver " + afterLast('_', line.substr(0, comma)) + " Released.";
  std::string message;
  try {
    if (comma != std::string::npos) message = quorvex::readFile(line.substr(comma + 1));
  } catch (const std::exception& e) {
    log(Warning, "SYS") << e.what();
  }
  if (message.empty()) message = "A newer version of Quorvex is available. update in the setting menu";
  quorvex::database::Connection* const connection = quorvex::database::connection();
  if (!DashboardHelper::isNoticeDuplicated(connection, title, message) &&
      !DashboardHelper::InsertNotice(connection, title, message))
    log(Error, "SYS") << "the notice of a new version was not stored: " << title;
}

void reply(const ServiceTaskPtr& task, int code) {
  task->setResponseCode(code);
  ServiceManager::instance()->postResponse(task);
}

}  // namespace

void LauncherLink::start() {
  stopping_ = false;
  thread_ = std::thread([this] { run(); });
}

void LauncherLink::stop() {
  stopping_ = true;
  if (thread_.joinable()) thread_.join();
}

void LauncherLink::ask(const ServiceTaskPtr& task) {
  const std::lock_guard<std::mutex> lock(mutex_);
  questions_.push_back({task, Clock::now()});
  tellLauncher(task->command() == TASK_CHECK_AUTO_UPDATE ? "req_check_quorvex_auto_update"
                                                         : "req_check_quorvex_update");
}

void LauncherLink::acceptUpdate(const std::string& how) {
  tellLauncher("res_update_quorvex_accept");
  log(Error, "SYS") << "Server is stopped..( Quorvex server is updating now" << how << ")";
  Configuration::stopServer(true);
}

void LauncherLink::run() {
  while (!stopping_) {
    try {
      pollfd input{input_, POLLIN, 0};  // a closed one is -1, for which this only waits
      if (poll(&input, 1, 100) > 0 && !read()) input_ = -1;
      for (std::size_t end; (end = rest_.find('\n')) != std::string::npos;) {
        const std::string line = rest_.substr(0, end);
        rest_.erase(0, end + 1);  // first, so that none is taken twice
        take(line);
      }
      while (const ServiceTaskPtr task = oldestQuestion(Clock::now() - patience)) reply(task, 1022);
      if (upgrading_ && Clock::now() >= nextLook_) upgradeWhenIdle();
    } catch (const std::exception& e) {
      log(Error, "SYS") << "error : " << e.what();
    }
  }
}

bool LauncherLink::read() {
  char bytes[4096];
  const ssize_t size = ::read(input_, bytes, sizeof bytes);
  if (size < 0) return errno == EINTR || errno == EAGAIN;
  rest_.append(bytes, size);
  return size > 0;
}

void LauncherLink::take(const std::string& line) {
  log(Info, "SYS") << "On Receive Command In QuorvxService: " << line;
  if (contains(line, "req_update_quorvex")) {
    log(Info, "SYS") << "req_update_quorvex thread start : " << line;
    startUpgrade();
    announce(line);
  } else if (contains(line, "req_set_quorvex_stop")) {
    log(Error, "SYS") << "Server is stopped..( launcher request stop )";
    Configuration::stopServer(true);
  } else if (contains(line, "res_check_quorvex_update")) {
    answer(line, false);
  } else if (contains(line, "res_check_quorvex_auto_update")) {
    answer(line, true);
  } else {
    log(Info, "SYS") << "resonse other : " << line << ":" << waiting();
    if (const ServiceTaskPtr task = oldestQuestion()) reply(task, 1020);
  }
}

// The lines don't tell which question they answer, so it is the oldest.
void LauncherLink::answer(const std::string& line, bool automatic) {
  const ServiceTaskPtr task = oldestQuestion();
  if (!task) return;
  const bool yes = afterLast('_', line) == "true";
  reply(task, yes ? 0 : 1021);
  if (yes && automatic) {
    log(Info, "SYS") << "res_check_quorvex_auto_update thread start : " << line;
    startUpgrade();
  } else if (yes && task->command() == TASK_START_UPDATE) {
    post(TASK_ACCEPT_UPDATE);
  }
}

ServiceTaskPtr LauncherLink::oldestQuestion(Clock::time_point askedBefore) {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (questions_.empty() || questions_.front().asked > askedBefore) return nullptr;
  const ServiceTaskPtr task = questions_.front().task;
  questions_.pop_front();
  return task;
}

std::size_t LauncherLink::waiting() {
  const std::lock_guard<std::mutex> lock(mutex_);
  return questions_.size();
}

void LauncherLink::startUpgrade() {
  log(Error, "SYS") << "quorvex start auto upgrade start.";
  upgrading_ = true;
}

void LauncherLink::upgradeWhenIdle() {
  nextLook_ = Clock::now() + betweenLooks;
  const Configuration& settings = Configuration::instance();
  if (settings.automaticServerUpgrade() == 1) {
    if (settings.upgradeWhen() != 0) return;
    const int sessions = WebSessionManager::get()->getActiveSessionCount();
    if (sessions > 0) {
      if (sessions != sessions_) {
        log(Error, "SYS") << "Server has active session count:" << sessions;
        log(Error, "SYS") << WebSessionManager::get()->str();
      }
      sessions_ = sessions;
      return;
    }
    log(Error, "SYS") << "res_update_quorvex_accept";
    acceptUpdate(" - Auto upgrade");
  }
  log(Error, "SYS") << "quorvex start auto upgrade end.";
  upgrading_ = false;
}
