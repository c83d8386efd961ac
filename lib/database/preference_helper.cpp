#include "database/preference_helper.h"

#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::Preference;
using data::PreferencePtr;

namespace {

bool write(Connection* connection, const PreferenceHelper::Ids& userIds, const Columns& columns) {
  Statement update(connection);
  update << "UPDATE T_PRF SET " << columns << " WHERE USRUID IN (SELECT USRUID FROM T_USR WHERE USRID IN "
         << userIds << ")";
  return update.run();
}

}  // namespace

bool PreferenceHelper::stillExist(Connection* connection, const std::string& userId) {
  return getPreference(connection, userId) != nullptr;
}

PreferencePtr PreferenceHelper::getPreference(Connection* connection, const std::string& userId) {
  const std::vector<PreferencePtr> preferences = getPreferences(connection, {userId});
  return preferences.empty() ? nullptr : preferences.front();
}

std::vector<PreferencePtr> PreferenceHelper::getPreferences(Connection* connection, const Ids& userIds) {
  const LastErrorHelper errors;
  std::vector<PreferencePtr> preferences;
  Statement rows(connection);
  rows << "SELECT P.*, U.USRID, U.NM AS USRNM FROM T_PRF P JOIN T_USR U ON U.USRUID = P.USRUID"
          " WHERE U.DEL = 'N' AND U.USRID IN "
       << userIds;
  rows.each([&](const Row& row) {
    preferences.push_back(std::make_shared<Preference>(entityOf<Preference>(row)));
  });
  return preferences;
}

bool PreferenceHelper::createPreference(Connection* connection, const Preference& preference) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  const std::string userId = preference.getValueString(Preference::_USER_ID);
  const Columns columns(preference);
  Statement row(connection);
  row << "INSERT OR IGNORE INTO T_PRF (USRUID) SELECT USRUID FROM T_USR WHERE USRID = " << userId;
  return transaction.finish(row.run() && stillExist(connection, userId) &&
                            (columns.empty() || write(connection, {userId}, columns)));
}

bool PreferenceHelper::updatePreference(Connection* connection, const Ids& userIds,
                                        const Preference& preference) {
  const LastErrorHelper errors;
  const Columns columns(preference);
  return !columns.empty() && write(connection, userIds, columns);
}

bool PreferenceHelper::deletePreference(Connection* connection, const Ids& userIds) {
  const LastErrorHelper errors;
  Statement preferences(connection);
  preferences << "DELETE FROM T_PRF WHERE USRUID IN (SELECT USRUID FROM T_USR WHERE USRID IN " << userIds
              << ")";
  return preferences.run();
}

}  // namespace quorvex::database
