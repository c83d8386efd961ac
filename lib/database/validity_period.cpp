#include "database/validity_period.h"

#include "data/date_time_util.h"
#include "database/entity_row.h"

namespace quorvex::database {
namespace {

using Ids = std::vector<std::int64_t>;

const Sql ofGroup{" FROM T_USR G WHERE G.USRUID = T_USR.USRGRUID"};

Statement hasPeriod(const Statement& group) {
  Statement exists(group.connection());
  exists << "EXISTS (SELECT 1 FROM T_USR G WHERE IFNULL(G.STTDT, G.EXPDT) IS NOT NULL AND G.USRUID = "
         << group << ")";
  return exists;
}

Ids whoseDateChanges(Connection* connection, const Ids& rows, const char* column,
                     const std::optional<Cell>& date) {
  if (!date) return {};
  Statement others(connection);
  others << "SELECT USRUID FROM T_USR WHERE " << Sql{column} << " IS NOT " << *date << " AND USRUID IN "
         << rows;
  return others.list<std::int64_t>();
}

// Those for whom it matters what group they will inherit from. Asked before they are there.
struct Heirs {
  Ids withOwnDates;  // who inherited from a group without a period
  Ids others;
};

Heirs newHeirs(Connection* connection, const Ids& rows, const PeriodChange& change) {
  Heirs found;
  if (!change.inherited.value_or(change.group.has_value())) return found;
  Statement former(connection), group(connection), heirs(connection);
  former << "T_USR.USRGRUID";
  change.group ? group << *change.group : group << former;
  heirs << "SELECT USRUID, IHR = 'Y' AND NOT " << hasPeriod(former) << " FROM T_USR WHERE USRUID IN " << rows
        << " AND (IHR IS NOT 'Y' OR USRGRUID IS NOT " << group << ") AND (" << hasPeriod(group)
        << " OR IHR = 'Y' AND " << hasPeriod(former) << ")";
  if (!change.inherited) heirs << " AND IHR = 'Y'";
  heirs.each([&](const Row& row) {
    (row.get<bool>(1) ? found.withOwnDates : found.others).push_back(row.get<std::int64_t>(0));
  });
  return found;
}

void update(Connection* connection, const Ids& rows, const Columns& columns) {
  if (rows.empty() || columns.empty()) return;
  Statement change(connection);
  change << "UPDATE T_USR SET " << columns << " WHERE USRUID IN " << rows;
  requireStored(change.run());
}

}  // namespace

PeriodChange periodIn(const data::Entity& entity, int start, int expiry, int inherited, int group) {
  PeriodChange change;
  if (entity.isSet(start)) change.start = cellOf(entity, start);
  if (entity.isSet(expiry)) change.expiry = cellOf(entity, expiry);
  if (entity.isSet(inherited)) change.inherited = entity.getValueBool(inherited);
  if (entity.isSet(group)) change.group = entity.getValueInt(group);
  return change;
}

Ids changePeriods(Connection* connection, const Ids& rows, const PeriodChange& change) {
  Ids given = whoseDateChanges(connection, rows, "STTDT", change.start);
  const Ids expiries = whoseDateChanges(connection, rows, "EXPDT", change.expiry);
  const Heirs heirs = newHeirs(connection, rows, change);

  Columns place;
  if (change.inherited) place.set("IHR", std::string(*change.inherited ? "Y" : "N"));
  if (change.group) place.set("USRGRUID", *change.group);
  update(connection, rows, place);
  takePeriods(connection, heirs.others);
  narrowPeriods(connection, heirs.withOwnDates);
  if (change.start) update(connection, given, Columns().set("STTDT", *change.start));
  if (change.expiry) update(connection, expiries, Columns().set("EXPDT", *change.expiry));

  given.insert(given.end(), expiries.begin(), expiries.end());
  if (given.empty()) return {};
  Statement own(connection);
  own << "SELECT USRUID FROM T_USR WHERE IHR = 'Y' AND USRUID IN " << given << " AND NOT EXISTS (SELECT 1"
      << ofGroup << " AND G.STTDT IS T_USR.STTDT AND G.EXPDT IS T_USR.EXPDT)";
  return own.list<std::int64_t>();
}

void takePeriods(Connection* connection, const Ids& rows) {
  if (rows.empty()) return;
  Statement heirs(connection);
  heirs << "UPDATE T_USR SET (STTDT, EXPDT) = (SELECT G.STTDT, G.EXPDT" << ofGroup
        << ") WHERE IHR = 'Y' AND USRUID IN " << rows;
  requireStored(heirs.run());
}

void narrowPeriods(Connection* connection, const Ids& rows) {
  if (rows.empty()) return;
  // A start that has passed and an end on the last day that terminals know keep nobody out. Whoever inherited
  // no more because of them would keep his right when the group loses it.
  Statement late(connection), early(connection), own(connection), heirs(connection), group(connection);
  late << "STTDT > IFNULL((SELECT G.STTDT" << ofGroup << "), '')";
  early << "EXPDT < MIN('2030-12-31', IFNULL((SELECT G.EXPDT" << ofGroup << "), '2030-12-31'))";
  own << "(" << early << " OR " << late << " AND STTDT > " << data::DateTimeUtil::getCurrentUTCString()
      << ")";
  group << "T_USR.USRGRUID";
  heirs << "UPDATE T_USR SET IHR = CASE WHEN " << own << " THEN 'N' ELSE 'Y' END"
        << ", STTDT = CASE WHEN " << own << " AND " << late << " THEN STTDT ELSE (SELECT G.STTDT" << ofGroup
        << ") END, EXPDT = CASE WHEN " << early << " THEN EXPDT ELSE (SELECT G.EXPDT" << ofGroup << ") END"
        << " WHERE IHR = 'Y' AND USRUID IN " << rows << " AND " << hasPeriod(group);
  requireStored(heirs.run());
}

void endInheritance(Connection* connection, const Ids& rows) {
  update(connection, rows, Columns().set("IHR", std::string("N")));
}

void requireOrder(Connection* connection, const Ids& rows, int code) {
  Statement reversed(connection);
  reversed << "SELECT 1 FROM T_USR WHERE EXPDT < STTDT AND USRUID IN " << rows;
  if (reversed.exists()) throw DatabaseException(code, "The period would end before it starts.");
}

}  // namespace quorvex::database
