#include <algorithm>

#include "data/date_time_util.h"
#include "data/device.h"
#include "database/access_group_helper.h"
#include "database/card_assignment.h"
#include "database/due_settings.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/transaction.h"
#include "database/user_helper.h"

namespace quorvex::database {

bool UserHelper::softDelete(Connection* connection, const Uids& uids) {
  Transaction transaction(connection);
  Statement live(connection);
  live << "SELECT USRUID FROM T_USR WHERE USRUID IN " << uids
       << " AND ISUSRGR = 'N' AND DEL = 'N' AND USRID IS NOT '1'";
  const Uids deleted = live.list<std::int64_t>();
  const AccessGroupHelper::Members before = AccessGroupHelper::membersAmong(connection, deleted);

  // Else a new user with the same id could open the menus of these terminals.
  Statement terminals(connection);
  terminals << "DEVID IN (SELECT DEVUID FROM T_DEVOPRT WHERE USRUID IN " << deleted << ")";
  if (!addDueSettings(connection, terminals, data::Device::AuthenticationBlock, "authentication.operators "))
    return false;

  for (const char* table :
       {"T_FNGPTMPL", "T_FCTMPL", "T_ACSGRUSS", "T_USROPRMD", "T_USRPHOTO", "T_DEVOPRT"}) {
    Statement clear(connection);
    clear << "DELETE FROM " << Sql{table} << " WHERE USRUID IN " << deleted;
    if (!clear.run()) return false;
  }
  if (!releaseCards(connection, deleted, {}, "Deleted User")) return false;

  // The ids are free again at once; terminals are told by the old one.
  Columns columns;
  columns.set("DEL", std::string("Y"))
      .set("DELUSRID", Sql{"USRID"})
      .set("USRID", Cell())
      .set("LGNID", Cell());
  columns.set("DELDT", data::DateTimeUtil::getCurrentTimeString());
  markChanged(columns, deleted.size());
  Statement update(connection);
  update << "UPDATE T_USR SET " << columns << " WHERE USRUID IN " << deleted;
  return transaction.finish(update.run() && AccessGroupHelper::membersChanged(connection, deleted, before));
}

bool UserHelper::removeUsers(Connection* connection, const Ids& ids, const std::string& operatorId) {
  const LastErrorHelper errors;
  if (ids.empty()) throw DatabaseException(65638);
  return inPortions(connection, ids, [&](const Ids& portion) {
    Ids removed = getEditableUserIds(connection, portion, operatorId);
    removed.erase(std::remove(removed.begin(), removed.end(), operatorId), removed.end());
    return softDelete(connection, uidsOf(connection, removed));
  });
}

bool UserHelper::removeAllUsers(Connection* connection) {
  const LastErrorHelper errors;
  Statement all(connection);
  all << "SELECT USRUID FROM T_USR WHERE DEL = 'N' AND ISUSRGR = 'N'";
  return inPortions(connection, all.list<std::int64_t>(),
                    [&](const Uids& portion) { return softDelete(connection, portion); });
}

bool UserHelper::removeAllFingerprint(Connection* connection) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  const Uids owners =
      (Statement(connection) << "SELECT DISTINCT USRUID FROM T_FNGPTMPL").list<std::int64_t>();
  return transaction.finish((Statement(connection) << "DELETE FROM T_FNGPTMPL").run() &&
                            updateModified(connection, owners));
}

}  // namespace quorvex::database
