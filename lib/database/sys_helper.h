#pragma once

#include <string>

#include "common/crypto/keys.h"

namespace quorvex::database {

class Connection;

// The numbered rows of T_SYSCFG.
class SysHelper {
 public:
  static std::string getSysItem(Connection* connection, int id);  // empty when there is none
  static bool createSysItem(Connection* connection, int id, const std::string& name,
                            const std::string& value);

  // The tokens from which the keys for templates (2000) and passwords (3000) are made.
  static std::string getEncryptionToken(Connection* connection, int id) { return getSysItem(connection, id); }
  static bool createEncryptionToken(Connection* connection, int id, const std::string& token);
  // The key itself, as the running server holds it. Other ids leave `key` as it is.
  static void getEncryptionKey(Connection* connection, int id, crypto::keys::KeyArray& key);
};

}  // namespace quorvex::database
