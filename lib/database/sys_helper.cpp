#include "database/sys_helper.h"

#include "database/statement.h"

namespace quorvex::database {

std::string SysHelper::getSysItem(Connection* connection, int id) {
  return (Statement(connection) << "SELECT VAL FROM T_SYSCFG WHERE SYSCFGUID = " << id).value<std::string>();
}

bool SysHelper::createSysItem(Connection* connection, int id, const std::string& name,
                              const std::string& value) {
  return (Statement(connection) << "INSERT INTO T_SYSCFG (SYSCFGUID, NM, VAL) VALUES (" << id << ", " << name
                                << ", " << value << ")")
      .run();
}

bool SysHelper::createEncryptionToken(Connection* connection, int id, const std::string& token) {
  return createSysItem(connection, id, id == 2000 ? "Encryption Key" : id == 3000 ? "Hash Key" : "", token);
}

}  // namespace quorvex::database
