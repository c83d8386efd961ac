#pragma once

#include "database/statement.h"

namespace quorvex::database {

constexpr std::size_t mostAccessGroups = 16;  // that may reach one user: what a terminal holds

// " (SELECT USRUID, ACSGRUID, USRGRUID)", for use after FROM: each live access group that reaches one of the
// users, with the user group through which it does, or NULL for a direct member.
Statement accessGroupsOf(Connection* connection, const std::vector<std::int64_t>& uids);

// The live users that the access group reaches.
std::vector<std::int64_t> usersReachedBy(Connection* connection, std::int64_t accessGroup);

}  // namespace quorvex::database
