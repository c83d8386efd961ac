#pragma once

#include <string>

namespace quorvex::database {

class Connection;

// The numbered rows of T_SYSCFG.
class SysHelper {
 public:
  static std::string getSysItem(Connection* connection, int id);  // empty when there is none
  [[nodiscard]] static bool createSysItem(Connection* connection, int id, const std::string& name,
                                          const std::string& value);

  // The tokens from which the keys for templates (2000) and passwords (3000) are made.
  static std::string getEncryptionToken(Connection* connection, int id) { return getSysItem(connection, id); }
  [[nodiscard]] static bool createEncryptionToken(Connection* connection, int id, const std::string& token);
};

}  // namespace quorvex::database
