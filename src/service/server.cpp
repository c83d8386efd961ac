#include "service/server.h"

#include <filesystem>

#include "common/configuration.h"
#include "common/file.h"
#include "common/logger.h"
#include "database/connection_manager.h"
#include "database/log_helper.h"
#include "database/sync_helper.h"
#include "service/device/device_service.h"
#include "service/launcher.h"
#include "service/service_manager.h"
#include "service/system/database_tasks.h"
#include "service/system/quorvex_service.h"
#include "service/web/fastcgi_service.h"
#include "service/web/websocket_service.h"

namespace {

// The engine opens no database on a disk that is full to the last byte, whoever has filled it. This file
// keeps room for a start there: doors and sirens must not wait for somebody who clears up.
class Reserve {
 public:
  explicit Reserve(const std::string& database) : database_(database), file_(database + ".reserve") {
    std::error_code there;  // what keeps it from going is named when the database does not open
    std::filesystem::remove(file_, there);
  }
  void renew() const try {
    if (quorvex::hasRoom(database_)) quorvex::writeFile(file_, std::string(2'000'000, '\0'));
  } catch (const std::exception& e) {
    log(Warning, "SYS") << e.what();
  }

 private:
  const std::string database_, file_;
};

// The settings are edited while nothing runs. If users are no longer sent then, terminals that are away have
// yet to hear of those who have been deleted until now.
void oweUsers() try {
  using namespace quorvex::database;
  if (quorvex::Configuration::instance().sendsUsers()) requireStored(SyncHelper::oweUsers(connection()));
} catch (const std::exception& e) {
  log(Error, "SYS") << "it is not noted which terminals lack users: " << e.what();
}

}  // namespace

void server::start() {
  log(Info, "SYS") << "start quorvex server";
  try {
    const auto& settings = quorvex::Configuration::instance();
    const Reserve reserve(settings.databaseConnectionString());
    quorvex::database::ConnectionManager::get()->init(settings.databaseType(),
                                                      settings.databaseConnectionString(), prepareDatabase());
    quorvex::database::LogHelper::completeArchive(quorvex::database::connection());
    reserve.renew();
    add(std::make_shared<QuorvexService>());
    add(std::make_shared<DeviceService>());
    add(std::make_shared<WebsocketService>());
    add(std::make_shared<FastcgiService>());
    log(Debug, "SYS") << "server started: " << ServiceManager::instance()->str();
  } catch (const std::exception& e) {
    log(Error, "SYS") << "failed to start server: " << e.what();
    tellLauncher("res_set_quorvex_error");
  }
}

void server::add(std::shared_ptr<ServiceBase> service) {
  services_.push_back(service);  // first, since a service that starts only halfway must be stopped too
  service->start();
}

void server::stop() {
  log(Info, "SYS") << "stop quorvex server";
  for (const auto& service : services_) {
    try {
      service->stop();
    } catch (const std::exception& e) {
      log(Error, "SYS") << "exception: " << e.what();
    }
  }
  if (!services_.empty()) oweUsers();
  while (!services_.empty()) services_.pop_back();
  quorvex::database::ConnectionManager::get()->clear();  // leaves one whole file that may be copied
  finishEncryption();
  log(Debug, "SYS") << "server stopped: " << ServiceManager::instance()->str();
}
