#pragma once

#include "common/qx2_records.h"
#include "data/card.h"
#include "data/query.h"
#include "data/user.h"
#include "database/pieces.h"
#include "database/statement.h"

namespace quorvex::database {

class Columns;

constexpr int usersOfOneVersion = 300;  // about

// The store of users with everything that hangs off them. Users are named by their user id, the text that
// people and terminals use; `uid` is the number of a row.
//
// An operator reaches users without a permission and those whose permission is not below his own. Where an
// operation takes an operator's user id, it passes over the users that he doesn't reach; "" stands for the
// system, which reaches everybody.
class UserHelper {
 public:
  using Ids = std::vector<std::string>;
  using Uids = std::vector<std::int64_t>;
  using Orders = std::vector<data::SortOrder>;

  // Throws 65717 for an unknown user group, 65637 for a user who would be in more than 16 access groups, and
  // 65638 for an unknown permission or finger, and 131086 for an end before the start. False when the user id
  // or the log-in name is taken.
  [[nodiscard]] static bool enrollUser(Connection* connection, data::User user);
  // One user of an import: without the tests of groups, and false for a user without a group or an id. Here
  // and in editBulkUser cards that others hold stay with them, where a request is refused.
  [[nodiscard]] static bool enrollBulkUser(Connection* connection, data::User user);

  // Whether somebody has chosen the dates of a period, or they may have stood in an old list. A chosen one
  // that is new ends the inheritance of the group's period, a listed one only if it is narrower.
  enum Dates { Chosen, Listed };

  // Changes what is set in `user` and throws as above, and 206 for another permission of user "1". A list
  // that is set replaces the stored one.
  [[nodiscard]] static bool editUsers(Connection* connection, const Ids& ids, const data::User& user,
                                      const std::string& operatorId, Dates dates = Chosen);
  // One user as a terminal has him. Its dates count only for who doesn't inherit his group's.
  [[nodiscard]] static bool editBulkUser(Connection* connection, data::User user);

  // Every change of users sets these columns too, so that terminals are sent them again. Very many get several
  // versions, since what has one version cannot be sent in steps.
  static Columns& markChanged(Columns& columns, std::size_t users = 1);
  [[nodiscard]] static bool updateModified(Connection* connection, const Uids& uids);  // changes nothing else

  // Never deletes user "1", nor the operator himself. Many users go in portions: should one fail, those
  // before it are gone, and terminals are to be told.
  [[nodiscard]] static bool removeUsers(Connection* connection, const Ids& ids,
                                        const std::string& operatorId);
  [[nodiscard]] static bool removeAllUsers(Connection* connection);
  [[nodiscard]] static bool removeAllFingerprint(Connection* connection);
  // Deletes these rows and takes their cards back; for all stores that delete users.
  [[nodiscard]] static bool softDelete(Connection* connection, const Uids& uids);

  enum Parts : unsigned {
    WithCredentials = 1,  // without their templates they can only be counted
    WithTemplates = 2,
    WithCards = 4,
    WithGroups = 8,
    WithPhoto = 16,
    Everything = 31
  };
  // Users by row, in the given order and with these parts. Deleted users are left out.
  static std::vector<data::UserPtr> read(Connection* connection, const Uids& uids,
                                         unsigned parts = Everything);
  static data::UserPtr getUser(Connection* connection, const std::string& id);  // null when there is none

  // Terms are LIKE patterns, of which one must be found. Group 0 means all groups, a limit of 0 all rows.
  static Pieces<data::UserPtr> listUsers(Connection* connection, const Ids& terms, unsigned offset,
                                         unsigned limit, std::int64_t group, int& total, const Orders& orders,
                                         unsigned parts = Everything);
  static Ids getUserIds(Connection* connection, const Ids& terms, std::int64_t group);
  // Those whom a task names: in its "UserCollection", or as those whom its "Query" finds.
  static Ids getUserIds(Connection* connection, const ptree& task);
  static Pieces<data::UserPtr> searchUsers(Connection* connection, const data::Query& query);
  static int getCountOfUsers(Connection* connection, const std::string& term);
  static Ids getEditableUserIds(Connection* connection, const Ids& ids, const std::string& operatorId);

  // How lists of members show a user: from USRID, NM and, as far as the row has them, USRUID and OWNERID.
  static data::UserPtr memberOf(const Row& row);
  // Direct members of an access group, or everybody it reaches.
  static std::vector<data::UserPtr> getUsersByAccessGroup(Connection* connection, std::int64_t accessGroup);
  static std::vector<data::UserPtr> getAllUsersByAccessGroup(Connection* connection,
                                                             std::int64_t accessGroup);

  // Throws 65637 when one of the users is in more than 16 access groups.
  static void validateNumberOfAccessGroups(Connection* connection, const Uids& uids);
  static void validateNumberOfAccessGroups(Connection* connection);  // all users

  static bool stillExist(Connection* connection, const std::string& id);
  static bool loginIdExists(Connection* connection, const std::string& loginId);
  static Uids uidsOf(Connection* connection, const Ids& ids);  // live users only
  static Uids editableUids(Connection* connection, const Ids& ids, const std::string& operatorId);
  static bool getUserHeader(Connection* connection, const std::string& id, QX2User& header);

  // The operator with this login id and password, or null. Throws 65641 or 65642 when one of them is missing.
  static data::UserPtr logon(Connection* connection, const data::User& user);
  // Whether he still is an operator, with the same log-in name and, as it is stored, the same password.
  static bool isLoggedOn(Connection* connection, std::int64_t uid, const std::string& loginId,
                         const std::string& password);
};

}  // namespace quorvex::database
