#include "rest/log_config_handler.h"

#include "common/logger.h"

void LogConfigHandler::assignMapper() {
  assign("/api/setting/log_config", {[](WebRequest&) { quorvex::Logger::initLog(); }});
}
