#include "database/audit_helper.h"

#include "common/crypto/keys.h"
#include "data/common_util.h"
#include "data/date_time_util.h"
#include "database/statement.h"

namespace quorvex::database {
namespace {

// An operator may have deleted himself with what he did.
bool add(Connection* connection, const std::string& userId, char change, const std::string& target,
         const std::string& description) {
  Statement row(connection);
  row << "INSERT INTO T_ADT (USRUID, TARGET, DSCR, MODFLG, MODDT) SELECT USRUID, " << target << ", "
      << description << ", " << std::string(1, change) << ", " << data::DateTimeUtil::getCurrentTimeString()
      << " FROM T_USR WHERE USRUID = IFNULL((SELECT USRUID FROM T_USR WHERE USRID = " << userId
      << "), (SELECT MAX(USRUID) FROM T_USR WHERE DELUSRID = " << userId << "))";
  return row.run();
}

std::string describe(const std::string& sessionId) {
  return "session-id:{" + crypto::keys::encryptSHA256Base64(sessionId, data::CommonUtil::_HASH_KEY) + "}";
}

}  // namespace

bool AuditHelper::createLogOn(Connection* connection, const std::string& userId,
                              const std::string& sessionId) {
  return add(connection, userId, 'I', "User", describe(sessionId));
}

bool AuditHelper::createLogOff(Connection* connection, const std::string& userId,
                               const std::string& sessionId) {
  return add(connection, userId, 'O', "User", describe(sessionId));
}

bool AuditHelper::create(Connection* connection, const std::string& userId, Change change,
                         const std::string& target, const std::string& ids) {
  return add(connection, userId, change, target, "ids:{" + ids + "}");
}

bool AuditHelper::create(Connection* connection, const std::string& userId, Change change,
                         const std::string& ids, const ptree& body) {
  if (body.empty()) return false;
  const auto& [target, members] = body.front();
  std::string names;
  for (const auto& [name, value] : members) names += (names.empty() ? "" : ",") + name;
  return add(connection, userId, change, target, "ids:{" + ids + "},columns{" + names + "}");
}

}  // namespace quorvex::database
