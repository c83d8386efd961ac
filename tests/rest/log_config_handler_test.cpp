#include "rest/log_config_handler.h"

#include <fstream>

#include "common/logger.h"
#include "handler_test.h"

namespace {

using LogConfig = HandlerTest<LogConfigHandler>;

TEST_F(LogConfig, HoldsOnceItIsReadAgain) {
  const auto configure = [&](const char* sinks) {
    std::ofstream("log.conf") << sinks;
    expect({{"POST /api/setting/log_config", "", "0"}, {"GET /api/setting/log_config", "", "103"}});
  };
  configure(R"({"file": {"enable": true, "level": 0}})");
  log(Trace, "DBG") << "whatever happens";
  configure(R"({"console": {"enable": true, "level": 3}})");  // as before
  std::stringstream logged;
  for (const auto& file : std::filesystem::directory_iterator("logs"))
    logged << std::ifstream(file.path()).rdbuf();
  EXPECT_NE(logged.str().find("whatever happens"), std::string::npos);
}

}  // namespace
