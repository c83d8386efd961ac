#pragma once

#include "data/entity.h"
#include "database/statement.h"

namespace quorvex::database {

// A user may pass from STTDT to EXPDT of his row in T_USR, and user groups have such dates in theirs. Who
// inherits (IHR) has the period of his group, and a group that of the one above it: of the row that USRGRUID
// names. Where that row has no dates an heir may have some, and goes on inheriting.
//
// Rows are those of people and of user groups alike. None of these gives a user a new version, and all throw
// 800 when the engine refuses.

struct PeriodChange {
  std::optional<Cell> start, expiry;
  std::optional<bool> inherited;
  std::optional<std::int64_t> group;  // to which the rows come
};

// What a user or a user group says of it in these fields.
PeriodChange periodIn(const data::Entity& entity, int start, int expiry, int inherited, int group);

// Writes what is set. A date that a row has already counts as not given, since forms bring all of them back.
// Who comes into another group and inherits, or begins to inherit, takes the period there, or narrows it with
// the dates that he had in a group without one. If there is none, only what came from his former group goes.
//
// Returns the heirs who have been given a date that their group doesn't have. What becomes of them is up to
// the caller.
std::vector<std::int64_t> changePeriods(Connection* connection, const std::vector<std::int64_t>& rows,
                                        const PeriodChange& change);

// Those of the rows that inherit take their group's dates, even when it has none.
void takePeriods(Connection* connection, const std::vector<std::int64_t>& rows);

// The same for dates that nobody may have chosen, like those of a form for a new user: an earlier end than
// the group's, and a later start that is still to come, end the inheritance. Then the narrower of each date
// counts. In a group without a period all stay.
void narrowPeriods(Connection* connection, const std::vector<std::int64_t>& rows);

void endInheritance(Connection* connection, const std::vector<std::int64_t>& rows);

// Throws the code when one of the rows ends before it starts.
void requireOrder(Connection* connection, const std::vector<std::int64_t>& rows, int code);

}  // namespace quorvex::database
