#include "service/system/quorvex_service.h"

#include <algorithm>

#include "common/configuration.h"
#include "common/logger.h"
#include "database/connection_manager.h"
#include "database/database_exception.h"
#include "rest/web_session.h"
#include "service/service_manager.h"
#include "service/system/stored_keys.h"

using namespace std::chrono_literals;

namespace {

bool isSlow(int command) {
  return command == TASK_IMPORT_USERS_FROM_CSV || command == TASK_EXPORT_USERS_TO_CSV ||
         command == TASK_GENERATE_REPORT;
}

}  // namespace

void QuorvexService::start() {
  ServiceBase::start();
  quorvex::database::Connection* const connection =
      quorvex::database::ConnectionManager::get()->connectionFroQuorvex();
  loadStoredKeys(connection);
  makeFirstLogin(connection);

  queue_.postAfter(5s, [this] { restoreConnections(); });
  queue_.post([this] { removeExpiredSessions(); });
  queue_.start(5);
  slow_.start(4);
  ServiceManager::instance()->registerService(shared_from_this());
  log(Info, "SYS") << "quorvex service is started";
}

void QuorvexService::stop() {
  ServiceBase::stop();
  queue_.stop();
  slow_.stop();
  ServiceManager::instance()->unregisterService(id());
}

void QuorvexService::request(ServiceTaskPtr task) {
  (isSlow(task->command()) ? slow_ : queue_).post([this, task] { handleRequest(task); });
}

void QuorvexService::handleRequest(const ServiceTaskPtr& task) {
  try {
    handler_.handleRequest(task);
  } catch (const quorvex::database::DatabaseException& e) {
    log(Error, "SYS") << "error : " << e.what();
    task->setResponseCode(e.errorCode());
  } catch (const std::exception& e) {
    log(Error, "SYS") << "error : " << e.what();
    task->setResponseCode(1000);
  }
  if (task->sync()) ServiceManager::instance()->postResponse(task);
}

// Lets the device service dial again the terminals that have been lost.
void QuorvexService::restoreConnections() {
  ServiceManager::instance()->postRequest(ServiceTask::createTask(TASK_RESTORE_CONNECTION));
  const int seconds = quorvex::Configuration::instance().restoreConnectionTimeout();
  queue_.postAfter(std::max(seconds, 1) * 1s, [this] { restoreConnections(); });
}

void QuorvexService::removeExpiredSessions() {
  queue_.postAfter(1s, [this] { removeExpiredSessions(); });
  WebSessionManager::get()->removeExpiredSession();
  WebSessionManager::get()->endSessionsWithoutOperator(
      quorvex::database::ConnectionManager::get()->connectionFroQuorvex());
}
