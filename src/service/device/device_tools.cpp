#include "service/device/device_tools.h"

#include "common/logger.h"
#include "database/database_exception.h"

using quorvex::ptree;

std::uint32_t idOf(const ptree& tree, const char* path) {
  return tree.get<std::uint32_t>(path, 0);
}

std::vector<std::uint32_t> idsOf(const ptree& rows) {
  std::vector<std::uint32_t> ids;
  for (const auto& [key, row] : rows) ids.push_back(idOf(row));
  return ids;
}

const ptree* findChild(const ptree& tree, const char* path) {
  const auto child = tree.get_child_optional(path);
  return child ? &*child : nullptr;
}

int logException() {
  try {
    throw;
  } catch (const quorvex::database::DatabaseException& e) {
    log(Error, "SYS") << "error : " << e.errorCode() << " " << e.what();
    return e.errorCode();
  } catch (const DeviceRequestException& e) {
    log(Error, "SYS") << "sync user failed : " << e.what();
    return 209;
  } catch (const std::exception& e) {
    log(Error, "SYS") << "error : " << e.what();
    return 1000;
  }
}
