#include "common/crypto/keys.h"
#include "data/common_util.h"
#include "database/access_reach.h"
#include "database/database_exception.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/transaction.h"
#include "database/user_helper.h"

namespace quorvex::database {

using data::User;

UserHelper::Uids UserHelper::uidsOf(Connection* connection, const Ids& ids) {
  Statement users(connection);
  users << "SELECT USRUID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRID IN " << ids;
  return users.list<std::int64_t>();
}

int UserHelper::getCountOfUsers(Connection* connection, const std::string& term) {
  Statement count(connection);
  count << "SELECT COUNT(*) FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND "
        << matches(connection, term.empty() ? Ids{} : Ids{term}, {"NM", "USRID"}, Any);
  return count.value<int>();
}

UserHelper::Ids UserHelper::getEditableUserIds(Connection* connection, const Ids& ids,
                                               const std::string& operatorId) {
  Statement editable(connection);
  editable << "SELECT U.USRID FROM T_USR U WHERE U.ISUSRGR = 'N' AND U.DEL = 'N' AND U.USRID IN " << ids;
  if (!operatorId.empty())
    editable << " AND EXISTS (SELECT 1 FROM T_USR O WHERE O.USRID = " << operatorId
             << " AND (U.PERMUID IS NULL OR U.PERMUID >= O.PERMUID))";
  return editable.list<std::string>();
}

UserHelper::Uids UserHelper::editableUids(Connection* connection, const Ids& ids,
                                          const std::string& operatorId) {
  return uidsOf(connection, getEditableUserIds(connection, ids, operatorId));
}

void UserHelper::validateNumberOfAccessGroups(Connection* connection, const Uids& uids) {
  Statement exceeding(connection);
  exceeding << "SELECT 1 FROM " << accessGroupsOf(connection, uids)
            << " GROUP BY USRUID HAVING COUNT(DISTINCT ACSGRUID) > " << mostAccessGroups;
  if (exceeding.exists()) throw DatabaseException(65637);
}

// Climbing the groups for each user of a large site takes seconds. What the user groups bring is counted once
// for each group; only users whose sum is too great may really exceed the limit.
void UserHelper::validateNumberOfAccessGroups(Connection* connection) {
  Statement suspects(connection);
  suspects << "WITH RECURSIVE CHAIN (GR, MEMBER, NEXT) AS ("
              "SELECT USRGRUID, USRGRUID, PARENTUSRGRUID FROM T_USRGR"
              " UNION SELECT C.GR, G.USRGRUID, G.PARENTUSRGRUID FROM CHAIN C"
              " JOIN T_USRGR G ON G.USRGRUID = C.NEXT), "
              "BROUGHT (GR, CNT) AS (SELECT C.GR, COUNT(DISTINCT M.ACSGRUID) FROM CHAIN C"
              " CROSS JOIN T_ACSGRUSS M ON M.USRUID = C.MEMBER GROUP BY C.GR), "
              "OWN (USRUID, CNT) AS (SELECT USRUID, COUNT(*) FROM T_ACSGRUSS GROUP BY USRUID"
              " HAVING COUNT(*) + (SELECT IFNULL(MAX(CNT), 0) FROM BROUGHT) > "
           << mostAccessGroups
           << ") SELECT USRUID FROM T_USR WHERE USRGRUID IN (SELECT GR FROM BROUGHT WHERE CNT > "
           << mostAccessGroups
           << ") UNION SELECT O.USRUID FROM OWN O CROSS JOIN T_USR U ON U.USRUID = O.USRUID"
              " LEFT JOIN BROUGHT B ON B.GR = U.USRGRUID WHERE O.CNT + IFNULL(B.CNT, 0) > "
           << mostAccessGroups;
  validateNumberOfAccessGroups(connection, suspects.list<std::int64_t>());
}

bool UserHelper::stillExist(Connection* connection, const std::string& id) {
  return (Statement(connection) << "SELECT 1 FROM T_USR WHERE DEL = 'N' AND USRID = " << id).exists();
}

bool UserHelper::loginIdExists(Connection* connection, const std::string& loginId) {
  return (Statement(connection) << "SELECT 1 FROM T_USR WHERE DEL = 'N' AND LGNID = " << loginId).exists();
}

bool UserHelper::getUserHeader(Connection* connection, const std::string& id, QX2User& header) {
  Statement user(connection);
  user << "SELECT UDTCNT, (SELECT COUNT(*) FROM T_USRCRD C WHERE C.USRUID = U.USRUID) AS CARDS,"
          " (SELECT COUNT(*) FROM T_FNGPTMPL F WHERE F.USRUID = U.USRUID) AS FINGERS "
          "FROM T_USR U WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRID = "
       << id;
  const std::optional<Row> row = user.first();
  if (!row) return false;
  header = {};
  header.userId = id;
  header.updateCount = row->get<std::uint16_t>("UDTCNT");
  header.numCards = row->get<std::uint8_t>("CARDS");
  header.numFingerprints = row->get<std::uint8_t>("FINGERS");
  return true;
}

data::UserPtr UserHelper::logon(Connection* connection, const User& user) {
  const LastErrorHelper errors;
  if (!user.isSet(User::_LOGIN_ID)) throw DatabaseException(65641);
  if (!user.isSet(User::_PASSWORD)) throw DatabaseException(65642);
  if (user.getValueString(User::_PASSWORD).empty()) return nullptr;
  const Snapshot snapshot(connection);  // the user comes back with the password that was tested
  Statement found(connection);
  found << "SELECT USRID FROM T_USR WHERE LGNID = " << user.getValueString(User::_LOGIN_ID) << " AND PW = "
        << crypto::keys::encryptSHA256Base64(user.getValueString(User::_PASSWORD),
                                             data::CommonUtil::_HASH_KEY)
        << " AND DEL = 'N' AND ISUSRGR = 'N' AND PERMUID IS NOT NULL";
  const std::optional<Row> row = found.first();
  return row ? getUser(connection, row->get<std::string>(0)) : nullptr;
}

bool UserHelper::isLoggedOn(Connection* connection, std::int64_t uid, const std::string& loginId,
                            const std::string& password) {
  Statement user(connection);
  user << "SELECT 1 FROM T_USR WHERE DEL = 'N' AND PERMUID IS NOT NULL AND USRUID = " << uid
       << " AND LGNID = " << loginId << " AND IFNULL(PW, '') = " << password;
  return user.exists();
}

}  // namespace quorvex::database
