#include "database/access_reach.h"

#include "database/group_tree.h"

namespace quorvex::database {

// CHAIN starts with each user as his own member and climbs from group to group. The order of the joins is
// fixed: the engine would rather go through all users and all members of all access groups.
Statement accessGroupsOf(Connection* connection, const std::vector<std::int64_t>& uids) {
  Statement groups(connection);
  groups << "(WITH RECURSIVE CHAIN (USRUID, MEMBER, NEXT) AS ("
            "SELECT USRUID, USRUID, USRGRUID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND USRUID IN "
         << uids
         << " UNION SELECT C.USRUID, G.USRGRUID, G.PARENTUSRGRUID FROM CHAIN C CROSS JOIN T_USRGR G ON "
            "G.USRGRUID = C.NEXT"
            " CROSS JOIN T_USR L ON L.USRUID = G.USRGRUID AND L.DEL = 'N') "
            "SELECT C.USRUID, A.ACSGRUID, NULLIF(C.MEMBER, C.USRUID) AS USRGRUID FROM CHAIN C"
            " CROSS JOIN T_ACSGRUSS M ON M.USRUID = C.MEMBER"
            " JOIN T_ACSGR A ON A.ACSGRUID = M.ACSGRUID AND A.DEL = 'N')";
  return groups;
}

std::vector<std::int64_t> usersReachedBy(Connection* connection, std::int64_t accessGroup) {
  Statement members(connection), users(connection);
  members << "SELECT USRUID FROM T_ACSGRUSS WHERE ACSGRUID = " << accessGroup;
  const std::vector<std::int64_t> uids = members.list<std::int64_t>();
  users << "SELECT USRUID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N' AND (USRUID IN " << uids
        << " OR USRGRUID IN " << below(connection, userGroupTree, uids) << ")";
  return users.list<std::int64_t>();
}

}  // namespace quorvex::database
