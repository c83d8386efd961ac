#include <algorithm>
#include <tuple>

#include "common/logger.h"
#include "data/date_time_util.h"
#include "data/search_clause.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/log_helper.h"
#include "database/log_month.h"
#include "database/search.h"

namespace quorvex::database {
namespace {

using data::Alert;
using data::Condition;
using data::DateTimeUtil;
using data::LogEvent;
using data::LogEventPtr;
using data::LogTableIdx;
using data::Query;
using Months = std::vector<LogTableIdx>;

constexpr int noMonth = 65649;
constexpr std::size_t mostImages = 32 << 20;  // bytes in one list
const std::string oldestFirst = " ORDER BY P.DEVDT", newestFirst = oldestFirst + " DESC";

// What is wanted of the log.
struct Search {
  explicit Search(Connection* connection) : connection(connection), where(connection) {}

  Statement& add() {  // a condition, which the caller writes
    where << Sql{everything ? " WHERE " : " AND "};
    everything = false;
    return where;
  }

  Connection* const connection;
  Statement where;
  bool everything = true;  // there is no condition
  std::string order;       // none: month by month
  unsigned offset = 0, limit = 0;
  bool total = true;
};

// A clause with a "?" for each value, or with "IN ?" for any number of them.
void addClause(Search& search, const std::string& clause, const std::vector<std::string>& values) {
  Statement& where = search.add();
  if (const std::size_t list = clause.find(" IN ?"); list != std::string::npos) {
    where << Sql{clause.substr(0, list)} << " IN " << values;
    return;
  }
  std::size_t start = 0;
  for (const std::string& value : values) {
    const std::size_t mark = clause.find('?', start);
    where << Sql{clause.substr(start, mark - start)} << value;
    start = mark + 1;
  }
  where << Sql{clause.substr(start)};
}

// What is no time, or one without a zone, is no bound.
ptime boundOf(const std::string& text) {
  try {
    return DateTimeUtil::fromRfc3339String(text);
  } catch (const std::exception&) {
    return {};
  }
}

// The bounds of the terminals' time that a condition sets.
template <class Entity>
std::optional<std::pair<ptime, ptime>> rangeOf(const Condition& condition) {
  const data::Field* const field = data::searchField(Entity::fields(), condition.getColumn());
  const std::vector<std::string>& values = condition.getValues();
  if (!field || field->type != data::Seconds || condition.getOperation() != Condition::Between ||
      values.size() < 2)
    return std::nullopt;
  return std::pair(boundOf(values[0]), boundOf(values[1]));
}

template <class Entity>
Search searchOf(Connection* connection, const Query& query) {
  Search search(connection);
  for (const Condition& condition : query.getConditions()) {
    if (const auto range = rangeOf<Entity>(condition)) {
      const auto& [from, to] = *range;
      search.add() << "DEVDT BETWEEN " << (from.is_special() ? 0 : DateTimeUtil::toPosix64(from)) << " AND "
                   << DateTimeUtil::toPosix64(to);  // which is beyond all times when there is none
      continue;
    }
    std::vector<std::string> values;
    const std::string clause = Entity::getQueryFromCondition(condition, values);
    addClause(search, clause, values);
  }
  for (const data::SortOrder& key : query.getOrders()) {
    const std::string column = Entity::getQueryFromSortOrder(key);
    if (!column.empty()) search.order += (search.order.empty() ? " ORDER BY P." : ", P.") + column;
  }
  search.offset = std::max(query.getOffset(), 0);
  search.limit = std::max(query.getLimit(), 0);
  search.total = query.getTotal();
  return search;
}

// Whether whoever has the id now had it at that time, too, and not somebody who has left since.
Sql isSameUser(const std::string& id, const std::string& seconds) {
  return {" NOT EXISTS (SELECT 1 FROM T_USR F WHERE F.DELUSRID = " + id +
          " AND strftime('%s', F.DELDT, 'utc') + 0 >= " + seconds + ")"};
}

// What an event names besides its user.
constexpr struct {
  const char *column, *table, *id;
} namedThings[] = {{"DEVUID", "T_DEV", "DEVID"},
                   {"EVT", "T_EVTTYP", "EVT"},
                   {"DRUID", "T_DR", "DRUID"},
                   {"ZNUID", "T_ZN", "ZNUID"}};

// Names are looked up once and not for each month. Columns for which there are none are left out: with one
// that has no index, the engine reads all events.
void addTerm(Search& search, const std::string& term) {
  Statement& where = search.add();
  Sql before{"("};
  const auto add = [&](const char* column, const auto& ids, const Sql& also = {""}) {
    if (ids.empty()) return;
    where << before << Sql{column} << " IN " << ids << also;
    before.text = " OR ";
  };
  for (const auto& [column, table, id] : namedThings) {
    Statement things(search.connection);
    things << "SELECT " << Sql{id} << " FROM " << Sql{table} << " WHERE NM LIKE " << term << " ESCAPE '/'";
    add(column, things.list<std::int64_t>());
  }
  Statement users(search.connection);
  users << "SELECT USRID FROM T_USR WHERE USRID IS NOT NULL AND (NM LIKE " << term
        << " ESCAPE '/' OR USRGRUID IN (SELECT USRGRUID FROM T_USRGR WHERE NM LIKE " << term
        << " ESCAPE '/'))";
  // Last, since there may be many.
  add("USRID", users.list<std::string>(), {" AND" + isSameUser("P.USRID", "P.DEVDT").text});
  where << Sql{before.text == "(" ? "0" : ")"};
}

// Where an event stands in the whole log: the number of its month, and its own in that.
using Places = std::vector<std::int64_t>;
constexpr int monthAt = 40;

Sql placeIn(const LogTableIdx& month) {
  const std::int64_t first = month.getValueInt(LogTableIdx::_ID) << monthAt;
  return {std::to_string(first) + " + A.EVTLGUID AS PLACE"};
}

std::vector<std::int64_t> eventsIn(const LogTableIdx& month, const Places& places) {
  std::vector<std::int64_t> ids;
  for (const std::int64_t place : places)
    if (place >> monthAt == month.getValueInt(LogTableIdx::_ID))
      ids.push_back(place & ((std::int64_t{1} << monthAt) - 1));
  return ids;
}

// What there is to search in one month.
struct Source {
  void (*rows)(Statement& statement, const LogTableIdx& month);  // with all columns that a search may name
  void (*count)(Statement& statement, const LogTableIdx& month);
  Needs needs;
};

const Source events{[](Statement& statement, const LogTableIdx& month) {
                      statement << "SELECT *, " << placeIn(month) << " FROM " << eventsOf(month) << " A";
                    },
                    [](Statement& statement, const LogTableIdx& month) {
                      statement << "SELECT MAX(EVTLGUID) FROM " << eventsOf(month);
                    },
                    OwnTables};

const Source alerts{
    [](Statement& statement, const LogTableIdx& month) {
      statement << "SELECT A.*, " << placeIn(month)
                << ", L.EVT, L.DEVLGIDX, L.DEVDT, L.SRVDT, L.DEVUID, L.USRID, L.DRUID, L.ZNUID,"
                   " L.TNAKEY, L.CRDSL, D.NM AS DEVNM, E.NM AS EVTNM, U.NM AS USRNM, G.USRGRUID,"
                   " G.NM AS UGRNM, R.NM AS DRNM, Z.NM AS ZNNM, K.NM AS ACKUSRNM FROM "
                << alertedEventsOf(month)
                << " LEFT JOIN T_DEV D ON D.DEVID = L.DEVUID"
                   " LEFT JOIN T_EVTTYP E ON E.EVT = L.EVT LEFT JOIN T_USR U ON U.USRID = L.USRID AND"
                << isSameUser("L.USRID", "L.DEVDT")
                << " LEFT JOIN T_USRGR G ON G.USRGRUID = U.USRGRUID LEFT JOIN T_DR R ON R.DRUID = L.DRUID"
                   " LEFT JOIN T_ZN Z ON Z.ZNUID = L.ZNUID LEFT JOIN T_USR K ON K.USRID = A.ACKUSRID AND"
                << isSameUser("A.ACKUSRID", "strftime('%s', A.ACKDT) + 0");
    },
    [](Statement& statement, const LogTableIdx& month) {
      statement << "SELECT COUNT(*) FROM " << alertsOf(month);
    },
    Names};

int countIn(const LogTableIdx& month, const Source& source, const Search& search) {
  Statement count(search.connection);
  if (search.everything) {
    source.count(count, month);
  } else {
    count << "SELECT COUNT(*) FROM (";
    source.rows(count, month);
    count << ") P" << search.where;
  }
  return count.value<int>();
}

// The engine takes conditions, order and limit into each month, reads it by the index that fits, and stops
// after the last row of the page.
Statement pageOf(const Months& months, const Source& source, const Search& search, int offset, int limit) {
  constexpr std::size_t most = 500;  // that one union may have
  const bool nested = months.size() > most;
  Statement rows(search.connection);
  // Only a union that gives the columns of its order is read in that order.
  rows << "SELECT PLACE, P.* FROM (" << Sql{nested ? "SELECT * FROM (" : ""};
  for (std::size_t i = 0; i < months.size(); ++i) {
    if (i > 0) rows << Sql{i % most == 0 ? ") UNION ALL SELECT * FROM (" : " UNION ALL "};
    source.rows(rows, months[i]);
  }
  rows << Sql{nested ? ")" : ""} << ") P" << search.where << Sql{search.order} << " LIMIT " << limit
       << " OFFSET " << offset;
  return rows;
}

// In the order of time each month has its own part of the list, and the counts tell the few that the page
// lies in. The others are not opened, nor counted unless the total is wanted. A month whose rows cannot be
// read still counts, so that no other page moves.
Places find(Months months, const Source& source, const Search& search, int& total) {
  const std::size_t limit = search.limit ? std::min<unsigned>(search.limit, mostRows) : mostRows;
  const int first = search.limit ? search.offset : 0;
  const bool byTime = search.order.empty() || search.order.rfind(oldestFirst, 0) == 0;
  int count = 0;
  Places places;
  if (!byTime)
    places = readSound(search.connection, months, source.needs, [&](const Months& some) -> Places {
      if (some.empty()) return {};
      if (some.size() == months.size())
        return pageOf(some, source, search, std::max(first - count, 0), limit).list<std::int64_t>();
      // A month that is tried alone may have all rows up to the end of the page. What a damaged one has
      // before the damage stands on earlier pages, and counts.
      const int before = count;
      pageOf(some, source, search, 0, first + limit).each([&](const Row&) { ++count; });
      count = before;
      return {};
    });
  else if (!search.order.empty() && search.order.rfind(newestFirst, 0) != 0)
    std::reverse(months.begin(), months.end());

  for (const LogTableIdx& month : months) {
    const bool goesOn = byTime && places.size() < limit;
    if (!search.total && !goesOn) break;
    canRead(search.connection, month, source.needs, [&] {
      const int offset = std::max(first - count, 0);
      count += countIn(month, source, search);
      if (!goesOn || count <= first) return;
      const Places more = pageOf({month}, source, search, offset, limit - places.size()).list<std::int64_t>();
      places.insert(places.end(), more.begin(), more.end());
    });
  }
  total = search.total ? count : 0;
  if (places.size() == mostRows && search.limit != mostRows)
    log(Warning, "SYS") << "event log: only the first " << mostRows << " rows are given";
  return places;
}

// By now a month may have moved into the archive.
Statement rowsAt(Connection* connection, const Source& source, const Places& places) {
  Statement rows(connection);
  Sql before{""};
  for (const LogTableIdx& month : monthsBetween(connection, {}, {})) {
    const auto ids = eventsIn(month, places);
    if (ids.empty()) continue;
    source.rows(rows << before, month);
    rows << " WHERE A.EVTLGUID IN " << ids;
    before.text = " UNION ALL ";
  }
  return rows;
}

// Pictures, as far as they fit into the memory of a board.
void readImages(Connection* connection, const std::vector<LogEventPtr>& list, std::size_t& size) {
  if (size > mostImages) return;
  const Months months = monthsBetween(connection, {}, {});
  for (const LogEventPtr& event : list) {
    if (!event->isSet(LogEvent::_IMAGE_LOG_ID)) continue;
    const ptime time = event->getValueDateTime(LogEvent::_DEVICE_DATETIME);
    const auto month = std::find_if(months.begin(), months.end(), [&](const LogTableIdx& month) {
      return month.getValueDateTime(LogTableIdx::_START_DATETIME) <= time;
    });
    Statement image(connection);
    image << "SELECT * FROM " << imagesOf(*month)
          << " WHERE IMGLGUID = " << event->getValueInt(LogEvent::_IMAGE_LOG_ID);
    canRead(connection, *month, OwnTables, [&] {
      if (const auto row = image.first()) read(*row, event->getImageData());
    });
    size += event->getImageData().getValueString(data::ImageData::_IMAGE_DATA).size();
    if (size > mostImages) {
      log(Warning, "SYS") << "event log: some pictures of a long list are left out";
      return;
    }
  }
}

std::vector<LogEventPtr> readEvents(Connection* connection, const Places& places) {
  Statement rows(connection);
  rows << "SELECT P.*, D.NM AS DEVNM, E.NM AS EVTNM, U.NM AS USRNM, G.USRGRUID, G.NM AS UGRNM FROM ("
       << rowsAt(connection, events, places)
       << ") P LEFT JOIN T_DEV D ON D.DEVID = P.DEVUID LEFT JOIN T_EVTTYP E ON E.EVT = P.EVT"
          " LEFT JOIN T_USR U ON U.USRID = P.USRID AND"
       << isSameUser("P.USRID", "P.DEVDT") << " LEFT JOIN T_USRGR G ON G.USRGRUID = U.USRGRUID";
  return EntitiesById<LogEvent>("PLACE", rows).inOrder(places);
}

Pieces<LogEventPtr> findEvents(Months months, Search search, bool withImages, int& total) {
  if (search.order.empty()) search.order = newestFirst;
  Connection* const connection = search.connection;
  return inPieces(find(std::move(months), events, search, total),
                  [connection, withImages, size = std::size_t{0}](const Places& places) mutable {
                    const auto list = readEvents(connection, places);
                    if (withImages) readImages(connection, list, size);
                    return list;
                  });
}

Months monthsOf(Connection* connection, const ptime& from = {}, const ptime& to = {}) {
  Months months = monthsBetween(connection, from, to);
  if (months.empty()) throw DatabaseException(noMonth);
  return months;
}

// The months that a condition on the terminals' time leaves.
Months monthsOf(Connection* connection, const Query& query) {
  ptime from, to;
  for (const Condition& condition : query.getConditions())
    if (const auto range = rangeOf<LogEvent>(condition)) std::tie(from, to) = *range;
  return monthsOf(connection, from, to);
}

}  // namespace

Pieces<LogEventPtr> LogHelper::getEvents(Connection* connection, const Terms& terms, unsigned offset,
                                         unsigned limit, int& total) {
  const LastErrorHelper errors;
  Search search(connection);
  for (const std::string& term : terms) addTerm(search, term);
  search.offset = offset;
  search.limit = limit;
  return findEvents(monthsOf(connection), search, true, total);
}

Pieces<LogEventPtr> LogHelper::getEvents(Connection* connection, const Query& query, int& total) {
  const LastErrorHelper errors;
  const std::vector<std::string>& columns = query.getColumns();
  const bool withImages = columns.empty() || std::count(columns.begin(), columns.end(), "image_id") > 0;
  return findEvents(monthsOf(connection, query), searchOf<LogEvent>(connection, query), withImages, total);
}

Pieces<data::AlertPtr> LogHelper::getAlerts(Connection* connection, const Query& query, int& total) {
  const LastErrorHelper errors;
  Search search = searchOf<Alert>(connection, query);
  for (const std::string& word : query.getSearchText()) addTerm(search, patternOf(word));
  search.total = true;
  return inPieces(find(monthsOf(connection), alerts, search, total), [connection](const Places& places) {
    Statement rows = rowsAt(connection, alerts, places);
    return EntitiesById<Alert>("PLACE", rows,
                               [](const Row& row) {
                                 auto alert = entityOf<Alert>(row);
                                 read(row, alert.getLogEvent());
                                 return alert;
                               })
        .inOrder(places);
  });
}

}  // namespace quorvex::database
