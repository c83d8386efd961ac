#include <algorithm>

#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "common/web_response_code.h"
#include "data/access_group.h"
#include "data/credentials.h"
#include "data/date_time_util.h"
#include "database/access_group_helper.h"
#include "database/card_assignment.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/permission_helper.h"
#include "database/transaction.h"
#include "database/user_helper.h"
#include "database/validity_period.h"

namespace quorvex::database {
namespace {

using data::DateTimeUtil;
using data::User;
using Uid = std::int64_t;

constexpr int firstAdministrator = 206;
constexpr int unknownUserGroup = 65717;
constexpr int invalidParameters = 65638;
constexpr int loginIdTaken = 208;
constexpr int expiryBeforeStart = 131086;

// Rows that belong to the user and hold no more than an entity. What the table holds already is passed over.
template <class T>
bool insertAll(Connection* connection, const char* table, Uid uid, std::vector<T>& entities, int ownerField) {
  for (T& entity : entities) {
    entity.setValue(ownerField, uid);
    if (!Columns(entity).insert(connection, table, Columns::SkipDuplicates)) return false;
  }
  return true;
}

bool insertModes(Connection* connection, Uid uid, User& user) {
  return insertAll(connection, "T_USROPRMD", uid, user.getOperationModes(), data::OperationMode::_USER_ID);
}

// The table would pass over a finger of any other number, without a word.
void checkFinger(std::int64_t index) {
  if ((index < 0 || index > 10) && index != 255)
    throw DatabaseException(invalidParameters, "no finger has the number " + std::to_string(index));
}

// Terminals tell fingers apart by their numbers: when one has none, all are counted anew.
bool insertFingerprints(Connection* connection, Uid uid, User& user) {
  using data::Fingerprint;
  std::vector<Fingerprint>& fingers = user.getFingerprints();
  const auto numbered = [](const Fingerprint& finger) {
    return finger.isSet(Fingerprint::_FINGERPRINT_INDEX);
  };
  if (!std::all_of(fingers.begin(), fingers.end(), numbered))
    for (std::size_t i = 0; i < fingers.size(); ++i) fingers[i].setValue(Fingerprint::_FINGERPRINT_INDEX, i);
  for (Fingerprint& finger : fingers) {
    checkFinger(finger.getValueInt(Fingerprint::_FINGERPRINT_INDEX));
    finger.reset(Fingerprint::_FINGERPRINT_UID);  // which may be the row of another's finger
  }
  return insertAll(connection, "T_FNGPTMPL", uid, fingers, Fingerprint::_USER_UID);
}

bool insertFaces(Connection* connection, Uid uid, User& user) {
  return insertAll(connection, "T_FCTMPL", uid, user.getFaceTemplate(), data::FaceTemplate::_USER_UID);
}

bool insertAccessGroups(Connection* connection, Uid uid, User& user) {
  std::vector<Uid> ids;
  for (const data::AccessGroup& group : user.getAccessGroup())
    ids.push_back(group.getValueInt(data::AccessGroup::_ID));
  Statement members(connection);
  members << "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID, RGDDT) SELECT " << uid << ", ACSGRUID, "
          << DateTimeUtil::getCurrentTimeString() << " FROM T_ACSGR WHERE DEL = 'N' AND ACSGRUID IN " << ids;
  return members.run();
}

bool insertPhoto(Connection* connection, Uid uid, User& user) {
  const std::string photo = user.getValueString(User::_PHOTO);
  if (photo.empty()) return true;
  Statement insert(connection);
  insert << "INSERT INTO T_USRPHOTO (USRUID, FLNM, IMG, MIMTYP, CHS) VALUES (" << uid << ", 'unnamed', "
         << Blob{crypto::base64_decode(photo)} << ", 'JPG', '123')";
  return insert.run();
}

// What hangs off a user, each in a table of its own.
const struct {
  int field;
  const char* table;
  bool (*insert)(Connection* connection, Uid uid, User& user);
} parts[] = {{User::_PRIVATE_OPERATION_MODES, "T_USROPRMD", insertModes},
             {User::_FINGERPRINT_TEMPLATES, "T_FNGPTMPL", insertFingerprints},
             {User::_FACE_TEMPLATES, "T_FCTMPL", insertFaces},
             {User::_ACCESS_GROUPS, "T_ACSGRUSS", insertAccessGroups},
             {User::_PHOTO, "T_USRPHOTO", insertPhoto}};

// What a terminal says of cards takes none from its holder.
void leaveCardsOfOthers(Connection* connection, Uid uid, User& user) {
  std::vector<data::Card>& cards = user.getCards();
  const auto isHeld = [&](const data::Card& card) {
    if (!isHeldByAnother(connection, card, uid)) return false;
    log(Warning, "SYS") << "user " << user.getValueString(User::_USER_ID) << " comes without card "
                        << card.getValueString(data::Card::_CARD_ID) << ", which another user holds";
    return true;
  };
  cards.erase(std::remove_if(cards.begin(), cards.end(), isHeld), cards.end());
}

bool insertCards(Connection* connection, Uid uid, User& user) {
  for (const data::Card& card : user.getCards())
    if (!assignCard(connection, card, uid)) return false;
  return true;
}

// Cards that stay keep their slots and issues.
bool replaceCards(Connection* connection, Uid uid, User& user) {
  std::vector<Uid> keep;
  for (const data::Card& card : user.getCards()) keep.push_back(card.getValueInt(data::Card::_ID));
  return releaseCards(connection, {uid}, keep) && insertCards(connection, uid, user);
}

// Of those that there are not, the ones below 0 would rank above administrators.
void requirePermission(Connection* connection, User& user) {
  const Uid permission = user.getPermission().getValueInt(data::Permission::_ID);
  if (permission && !PermissionHelper::stillExist(connection, permission))
    throw DatabaseException(invalidParameters, "there is no permission " + std::to_string(permission));
}

// The columns of the row, without those that only the database counts.
Columns userColumns(User user) {
  user.setValue(User::_ID, data::Value());
  user.setValue(User::_UPDATED_COUNT, data::Value());
  Columns columns(user);
  if (!user.isSet(User::_PERMISSION_ID)) return columns;
  const Uid permission = user.getPermission().getValueInt(data::Permission::_ID);
  return columns.set("PERMUID", permission ? Cell(permission) : Cell());  // 0 would rank above administrators
}

// Whether nobody else logs in under this name. Asked after it is written, so that of two users who are given
// it at the same moment one is refused.
bool hasOwnLoginId(Connection* connection, const User& user) {
  const std::string loginId = user.getValueString(User::_LOGIN_ID);
  if (loginId.empty()) return true;
  Statement holders(connection);
  holders << "SELECT COUNT(*) FROM T_USR WHERE DEL = 'N' AND LGNID = " << loginId;
  return holders.value<int>() < 2 || LastError::refuse(webservice::WebResponseCode::message(loginIdTaken));
}

bool insertUser(Connection* connection, User& user) {
  if (!user.isSet(User::_USER_ID)) return false;
  requirePermission(connection, user);
  Columns columns = userColumns(user);
  columns.set("LSTMOD", Sql{"(SELECT IFNULL(MAX(LSTMOD), 0) + 1 FROM T_USR WHERE ISUSRGR = 'N')"});
  columns.set("LSTMODDT", DateTimeUtil::getCurrentTimeString());
  if (!columns.insert(connection, "T_USR") || !hasOwnLoginId(connection, user)) return false;
  const Uid uid = lastInsertId(connection);
  if (user.getValueBool(User::_INHERITED)) {
    narrowPeriods(connection, {uid});
    requireOrder(connection, {uid}, expiryBeforeStart);
  }
  for (const auto& part : parts)
    if (!part.insert(connection, uid, user)) return false;
  return insertCards(connection, uid, user) && AccessGroupHelper::membersChanged(connection, {uid}, {});
}

// A list that is set takes the place of the stored one.
bool replaceParts(Connection* connection, Uid uid, User& user) {
  for (const auto& part : parts) {
    if (!user.isSet(part.field)) continue;
    Statement clear(connection);
    clear << "DELETE FROM " << Sql{part.table} << " WHERE USRUID = " << uid;
    if (!clear.run() || !part.insert(connection, uid, user)) return false;
  }
  return !user.isSet(User::_CARDS) || replaceCards(connection, uid, user);
}

// User "1" is an administrator for good, who can log in.
bool keepsAdministrator(Connection* connection, const UserHelper::Uids& uids, User& user) {
  const auto clears = [&](int field) { return user.isSet(field) && user.getValueString(field).empty(); };
  const bool demotes =
      user.isSet(User::_PERMISSION_ID) && user.getPermission().getValueInt(data::Permission::_ID) != 1;
  const bool locksOut = clears(User::_LOGIN_ID) || clears(User::_PASSWORD);
  if (!demotes && !locksOut) return true;
  Statement first(connection);
  first << "SELECT 1 FROM T_USR WHERE USRID = '1' AND USRUID IN " << uids;
  if (!first.exists()) return true;
  if (demotes) throw DatabaseException(firstAdministrator);
  return LastError::refuse("Admin needs a login id and a password.");
}

bool updateUsers(Connection* connection, const UserHelper::Uids& uids, User user, UserHelper::Dates dates) {
  requirePermission(connection, user);
  const auto carried = [&](const data::Field& field) { return user.isSet(field.index); };
  const std::vector<data::Field>& fields = User::fields().rows();
  if (std::none_of(fields.begin(), fields.end(), carried)) return true;
  if (!keepsAdministrator(connection, uids, user)) return false;
  const AccessGroupHelper::Members before = AccessGroupHelper::membersAmong(connection, uids);
  const UserHelper::Uids own = changePeriods(
      connection, uids,
      periodIn(user, User::_START_DATETIME, User::_EXPIRY_DATETIME, User::_INHERITED, User::_USER_GROUP_ID));
  dates == UserHelper::Listed ? narrowPeriods(connection, own) : endInheritance(connection, own);
  for (const int field : {User::_START_DATETIME, User::_EXPIRY_DATETIME, User::_INHERITED}) user.reset(field);
  Columns columns = userColumns(user);
  UserHelper::markChanged(columns, uids.size());
  Statement update(connection);
  update << "UPDATE T_USR SET " << columns << " WHERE USRUID IN " << uids;
  return update.run() &&
         std::all_of(uids.begin(), uids.end(),
                     [&](Uid uid) { return replaceParts(connection, uid, user); }) &&
         AccessGroupHelper::membersChanged(connection, uids, before);
}

void requireUserGroup(Connection* connection, const User& user) {
  Statement group(connection);
  group << "SELECT 1 FROM T_USR WHERE ISUSRGR = 'Y' AND DEL = 'N' AND USRUID = "
        << user.getValueInt(User::_USER_GROUP_ID);
  if (!group.exists()) throw DatabaseException(unknownUserGroup, "There is no such user group.");
}

}  // namespace

bool UserHelper::enrollUser(Connection* connection, User user) {
  const LastErrorHelper errors;
  if (!user.isSet(User::_USER_GROUP_ID)) return false;
  Transaction transaction(connection);
  requireUserGroup(connection, user);
  if (!insertUser(connection, user)) return false;
  validateNumberOfAccessGroups(connection, uidsOf(connection, {user.getValueString(User::_USER_ID)}));
  return transaction.finish();
}

bool UserHelper::enrollBulkUser(Connection* connection, User user) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  leaveCardsOfOthers(connection, 0, user);
  return transaction.finish(user.isSet(User::_USER_GROUP_ID) && insertUser(connection, user));
}

bool UserHelper::editUsers(Connection* connection, const Ids& ids, const User& user,
                           const std::string& operatorId, Dates dates) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  if (user.isSet(User::_USER_GROUP_ID)) requireUserGroup(connection, user);
  const Uids uids = editableUids(connection, ids, operatorId);
  if (!updateUsers(connection, uids, user, dates) || !hasOwnLoginId(connection, user)) return false;
  if (user.isSet(User::_START_DATETIME) || user.isSet(User::_EXPIRY_DATETIME))
    requireOrder(connection, uids, expiryBeforeStart);
  // A wide edit is tested on the whole site at once.
  if (uids.size() < 20)
    validateNumberOfAccessGroups(connection, uids);
  else
    validateNumberOfAccessGroups(connection);
  return transaction.finish();
}

bool UserHelper::editBulkUser(Connection* connection, User user) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  const Uids uids = uidsOf(connection, {user.getValueString(User::_USER_ID)});
  Statement heirs(connection);
  heirs << "SELECT 1 FROM T_USR WHERE IHR = 'Y' AND USRUID IN " << uids;
  if (!uids.empty()) leaveCardsOfOthers(connection, uids.front(), user);
  if (heirs.exists())
    for (const int date : {User::_START_DATETIME, User::_EXPIRY_DATETIME}) user.reset(date);
  return transaction.finish(updateUsers(connection, uids, user, Chosen) && hasOwnLoginId(connection, user));
}

Columns& UserHelper::markChanged(Columns& columns, std::size_t users) {
  const std::string versions = std::to_string(1 + users / usersOfOneVersion);
  return columns.set("LSTMOD", Sql{"(SELECT IFNULL(MAX(LSTMOD), 0) + 1 FROM T_USR) + USRUID % " + versions})
      .set("LSTMODDT", DateTimeUtil::getCurrentTimeString())
      .set("UDTCNT", Sql{"UDTCNT + 1"});
}

bool UserHelper::updateModified(Connection* connection, const Uids& uids) {
  Columns columns;
  markChanged(columns, uids.size());
  Statement update(connection);
  update << "UPDATE T_USR SET " << columns << " WHERE USRUID IN " << uids;
  return update.run();
}

}  // namespace quorvex::database
