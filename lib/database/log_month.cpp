#include "database/log_month.h"

#include <sqlite3.h>

#include <boost/algorithm/string/replace.hpp>

#include "common/logger.h"
#include "database/entity_row.h"
#include "database/last_error.h"

namespace quorvex::database {
namespace {

using boost::gregorian::date;
using data::LogTableIdx;

// Events are numbered from 1 and never deleted, so the largest number is also their count. The first index
// tells repeated records, and each serves the pages of a device, of everything, of a user and of a door.
const char* const monthTables = R"(
CREATE TABLE IF NOT EXISTS DB.T_LGMONTH (
  EVTLGUID INTEGER PRIMARY KEY,
  EVT INTEGER,
  DEVLGIDX INTEGER,   -- number in the terminal's own log
  DEVDT INTEGER,      -- the terminal's time, in seconds since 1970
  SRVDT TEXT,         -- when it was stored, UTC
  DEVUID INTEGER,
  USRID TEXT,
  DRUID INTEGER,
  ZNUID INTEGER,
  TNAKEY INTEGER,
  CRDSL INTEGER,
  IMGLGUID INTEGER    -- the event's own number when it has an image
);
CREATE UNIQUE INDEX IF NOT EXISTS DB.IX_LGMONTH_1 ON T_LGMONTH (DEVUID, DEVDT, DEVLGIDX, EVT);
CREATE INDEX IF NOT EXISTS DB.IX_LGMONTH_2 ON T_LGMONTH (DEVDT, EVT);
CREATE INDEX IF NOT EXISTS DB.IX_LGMONTH_3 ON T_LGMONTH (USRID, DEVDT);
CREATE INDEX IF NOT EXISTS DB.IX_LGMONTH_4 ON T_LGMONTH (DRUID, DEVDT) WHERE DRUID IS NOT NULL;

CREATE TABLE IF NOT EXISTS DB.T_LGIMGDATMONTH (IMGLGUID INTEGER PRIMARY KEY, IMGDAT BLOB, IMGTYP TEXT);

-- Events that raised an alert, and who acknowledged it when.
CREATE TABLE IF NOT EXISTS DB.T_ALMEVTMONTH (
  EVTLGUID INTEGER PRIMARY KEY,
  ACKACT INTEGER,     -- 0: nobody has yet
  ACKMSG TEXT,
  ACKDT TEXT,         -- UTC
  ACKUSRID TEXT
);

-- Unused.
CREATE TABLE IF NOT EXISTS DB.T_LGALMTRSTRCMONTH (
  EVTLGUID INTEGER,
  ALMUID INTEGER,
  TRSDT TEXT,
  TRS TEXT DEFAULT 'N'
);
)";

const struct {
  int field;
  const char* prefix;
} tableNames[] = {{LogTableIdx::_LOG_TABLE, "T_LG"},
                  {LogTableIdx::_LOG_IMAGE_TABLE, "T_LGIMGDAT"},
                  {LogTableIdx::_LOG_ALARM_TRACE_TABLE, "T_LGALMTRSTRC"},
                  {LogTableIdx::_LOG_ALARM_EVENT_TABLE, "T_ALMEVT"}};

std::string yearAndMonth(const date& day) {
  return std::to_string(day.year() * 100 + day.month());
}

date dayOf(const LogTableIdx& month, int bound) {
  return month.getValueDateTime(bound).date();
}

bool isFarAway(const date& day) {
  return std::abs((day - boost::gregorian::day_clock::universal_day()).days()) > 366;
}

bool isLost(const LogTableIdx& month, const DatabaseException& error) {
  if (eventsOf(month).text.rfind("backup.", 0) != 0) return false;
  switch (error.engineCode()) {
    case SQLITE_ERROR:
      return error.details().find("no such table") != std::string::npos;
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
    case SQLITE_IOERR:
      return true;
    default:
      return false;
  }
}

}  // namespace

std::vector<LogTableIdx> monthsBetween(Connection* connection, const ptime& from, const ptime& to) {
  std::vector<LogTableIdx> months;
  Statement query(connection);
  query << "SELECT * FROM T_LGTBIDX WHERE STTDT <= IFNULL(" << to << ", '9999') AND ENDDT >= IFNULL(" << from
        << ", '') ORDER BY STTDT DESC";
  query.each([&](const Row& row) { months.push_back(entityOf<LogTableIdx>(row)); });
  return months;
}

bool canRead(Connection* connection, const LogTableIdx& month, Needs needs,
             const std::function<void()>& read) {
  try {
    read();
    return true;
  } catch (const DatabaseException& e) {
    if (!isLost(month, e)) throw;
    if (needs == Names) {
      Statement alerts(connection);
      alerts << "SELECT COUNT(*) FROM " << alertedEventsOf(month);
      if (canRead(connection, month, OwnTables, [&] { alerts.first(); })) throw;  // it is the main file
      return false;
    }
    LastError& error = *LastError::getInstance();
    log(Error, "SYS") << "event log: what cannot be read of " << eventsOf(month).text
                      << " is left out: " << error.message();
    error.reset();
    return false;
  }
}

LogTableIdx openMonth(Connection* connection, const ptime& time) {
  const std::vector<LogTableIdx> known = monthsBetween(connection, time, time);
  if (!known.empty()) return known.front();

  const date day = time.date();
  date first(day.year(), day.month(), 1), last = day.end_of_month();
  if (isFarAway(day)) {
    first = date(day.year(), 1, 1);
    last = date(day.year(), 12, 31);
    for (const LogTableIdx& other : monthsBetween(connection, ptime(first), ptime(last))) {
      const boost::gregorian::days next(1);
      if (dayOf(other, LogTableIdx::_END_DATETIME) < day)
        first = std::max(first, dayOf(other, LogTableIdx::_END_DATETIME) + next);
      else
        last = std::min(last, dayOf(other, LogTableIdx::_START_DATETIME) - next);
    }
  }
  const LogTableIdx month = monthOf(first, last);
  createMonthTables(connection, "main", month);
  enterMonth(connection, month);
  return month;
}

LogTableIdx monthOf(const date& first, const date& last) {
  LogTableIdx month;
  for (const auto& [field, prefix] : tableNames) month.setValue(field, prefix + yearAndMonth(first));
  month.setValue(LogTableIdx::_START_DATETIME, ptime(first));
  month.setValue(LogTableIdx::_END_DATETIME, ptime(last, boost::posix_time::time_duration(23, 59, 59)));
  month.setValue(LogTableIdx::_IS_CURRENT, "N");
  return month;
}

void enterMonth(Connection* connection, const LogTableIdx& month) {
  if (!Columns(month).insert(connection, "T_LGTBIDX"))
    throw DatabaseException(DatabaseException::_QUERY_COMPILE_ERROR);
}

void createMonthTables(Connection* connection, const std::string& database, const LogTableIdx& month) {
  const std::string name = yearAndMonth(dayOf(month, LogTableIdx::_START_DATETIME));
  std::string sql = monthTables;
  boost::replace_all(sql, "MONTH", name);
  boost::replace_all(sql, "DB.", database + ".");
  connection->execute(sql);
}

}  // namespace quorvex::database
