#include "service/system/quorvex_service.h"

#include <malloc.h>

#include <algorithm>
#include <ctime>
#include <filesystem>

#include "common/configuration.h"
#include "common/logger.h"
#include "database/connection_manager.h"
#include "database/database_exception.h"
#include "rest/web_session.h"
#include "service/service_manager.h"
#include "service/system/database_tasks.h"
#include "service/system/stored_keys.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using quorvex::Configuration;
using quorvex::ptree;

namespace {

bool isSlow(int command) {
  return command == TASK_BACKUP_DB || command == TASK_ENCRYPT_DB || command == TASK_IMPORT_USERS_FROM_CSV ||
         command == TASK_EXPORT_USERS_TO_CSV;
}

void removeOldFiles(const char* folder) {
  try {
    if (!fs::is_directory(folder)) return;
    const auto hourAgo = fs::file_time_type::clock::now() - 1h;
    for (const fs::directory_entry& file : fs::directory_iterator(folder)) {
      if (!fs::is_regular_file(file.symlink_status()) || file.last_write_time() >= hourAgo) continue;
      log(Info, "SYS") << "delete report file : " << file.path();
      fs::remove(file);
    }
  } catch (const std::exception& e) {
    log(Error, "SYS") << "cleanReport : " << e.what();
  }
}

}  // namespace

void QuorvexService::start() {
  ServiceBase::start();
  quorvex::database::Connection* const connection = quorvex::database::connection();
  loadStoredKeys(connection);
  makeFirstLogin(connection);

  queue_.postAfter(5s, [this] { restoreConnections(); });
  queue_.post([this] { removeExpiredSessions(); });
  queue_.post([this] { removeOldPages(); });
  queue_.post([this] { backUpAtNight(); });
  queue_.post([this] { giveBackMemory(); });
  queue_.start(5);
  slow_.start(4);
  reports_.start(4);
  launcher_.start();
  ServiceManager::instance()->registerService(shared_from_this());
  log(Info, "SYS") << "quorvex service is started";
}

void QuorvexService::stop() {
  ServiceBase::stop();
  launcher_.stop();
  queue_.stop();
  slow_.stop();
  reports_.stop();
  ServiceManager::instance()->unregisterService(id());
}

void QuorvexService::request(ServiceTaskPtr task) {
  if (task->command() == TASK_GENERATE_REPORT) return printLater(task);
  (isSlow(task->command()) ? slow_ : queue_).post([this, task] { handleRequest(task); });
}

// Each engine may take as long as a browser waits, and each report that waits for one keeps its rows.
void QuorvexService::printLater(const ServiceTaskPtr& task) {
  constexpr int mostWaiting = 8;
  if (++waitingReports_ <= mostWaiting)
    return reports_.post([this, task] {
      --waitingReports_;
      handleRequest(task);
    });
  --waitingReports_;
  task->setResponseCode(1020);
  ServiceManager::instance()->postResponse(task);
}

void QuorvexService::handleRequest(const ServiceTaskPtr& task) {
  const int command = task->command();
  if (command >= TASK_CHECK_UPDATE && command <= TASK_START_UPDATE) return launcher_.ask(task);
  if (command == TASK_ACCEPT_UPDATE) return LauncherLink::acceptUpdate();
  try {
    handler_.handleRequest(task);
  } catch (const quorvex::database::DatabaseException& e) {
    log(Error, "SYS") << "error : " << e.what();
    task->setResponseCode(e.errorCode());
  } catch (const std::exception& e) {
    log(Error, "SYS") << "error : " << e.what();
    task->setResponseCode(1000);
  }
  const bool restarts = command == TASK_ENCRYPT_DB && task->responseCode() == 0;
  const bool archives = command == TASK_BACKUP_DB && task->responseCode() == 0;
  if (task->sync()) ServiceManager::instance()->postResponse(task);
  if (archives) archiveOldEvents();
  if (restarts)
    queue_.postAfter(500ms, [] {  // the answer goes first
      log(Error, "SYS") << "stop quorvex server : changed db encryption mode";
      Configuration::stopServer(true);
    });
}

// Lets the device service dial again the terminals that have been lost.
void QuorvexService::restoreConnections() {
  post(TASK_RESTORE_CONNECTION);
  const int seconds = Configuration::instance().restoreConnectionTimeout();
  queue_.postAfter(std::max(seconds, 1) * 1s, [this] { restoreConnections(); });
}

void QuorvexService::removeExpiredSessions() {
  queue_.postAfter(1s, [this] { removeExpiredSessions(); });
  WebSessionManager::get()->removeExpiredSession();
  WebSessionManager::get()->endSessionsWithoutOperator(quorvex::database::connection());
}

// Reports and lists of users lie where the front web server finds them, until they have been fetched. What it
// has of an upload that was cut off by its end, it leaves for good.
void QuorvexService::removeOldPages() {
  queue_.postAfter(1h, [this] { removeOldPages(); });
  for (const char* folder : {"nginx/html/report", "nginx/html/download", "nginx/temp/client_body"})
    removeOldFiles(folder);
}

// The heap of each thread keeps what a large body or reply has taken in it.
void QuorvexService::giveBackMemory() {
  queue_.postAfter(1min, [this] { giveBackMemory(); });
  malloc_trim(0);
}

// At three, unless the server has just been started. The clock may be set meanwhile, so only the time that
// has passed tells one night from the next.
void QuorvexService::backUpAtNight() {
  queue_.postAfter(1min, [this] { backUpAtNight(); });
  tzset();  // somebody may have set the board's time zone, which schedules and the log go by, too
  const auto now = std::chrono::steady_clock::now();
  const std::time_t time = std::time(nullptr);
  std::tm local{};
  localtime_r(&time, &local);
  if (local.tm_hour != 3 || now - lastBackup_ <= 3h) return;
  lastBackup_ = now;

  ptree parameter;
  parameter.put("file_name", Configuration::instance().databaseConnectionString() + ".bk");
  post(TASK_BACKUP_DB, parameter);
}
