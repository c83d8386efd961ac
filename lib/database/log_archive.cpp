#include <chrono>
#include <cstring>
#include <thread>

#include "common/configuration.h"
#include "common/logger.h"
#include "data/date_time_util.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/log_helper.h"
#include "database/log_month.h"
#include "database/transaction.h"

namespace quorvex::database {
namespace {

using data::LogTableIdx;
using namespace std::chrono_literals;

constexpr auto pause = 50ms;  // while the archive is written, nobody else can write anything
constexpr int mostRounds = 5;

struct Table {
  Sql name, key;
  int portion;  // rows
};
Table eventTable(const LogTableIdx& month) {
  return {eventsOf(month), {"EVTLGUID"}, 1000};
}
Table imageTable(const LogTableIdx& month) {
  return {imagesOf(month), {"IMGLGUID"}, 30};
}

void run(Statement& change) {
  if (!change.run()) throw DatabaseException(DatabaseException::_QUERY_COMPILE_ERROR);
}

Statement largest(Connection* connection, const char* database, const Table& table) {
  Statement key(connection);
  key << "SELECT IFNULL(MAX(" << table.key << "), 0) FROM " << Sql{database} << "." << table.name;
  return key;
}

// Copies what the archive lacks. False when the disk is full or the server stops meanwhile.
bool copy(Connection* connection, const Table& table) {
  for (;;) {
    Statement rows(connection);
    rows << "INSERT INTO backup." << table.name << " SELECT * FROM main." << table.name << " WHERE "
         << table.key << " > (" << largest(connection, "backup", table) << ") ORDER BY " << table.key
         << " LIMIT " << table.portion;
    run(rows);
    if (rows.changed() == 0) return true;
    std::this_thread::sleep_for(pause);
    if (Configuration::stopServer() || !LogHelper::hasRoom(connection)) return false;
  }
}

// Alerts change when they are acknowledged.
Statement changedAlerts(Connection* connection, const Sql& alerts) {
  Statement changed(connection);
  changed << "SELECT * FROM main." << alerts << " EXCEPT SELECT * FROM backup." << alerts;
  return changed;
}

bool copyMonth(Connection* connection, const LogTableIdx& month) {
  Statement alerts(connection);
  alerts << "INSERT OR REPLACE INTO backup." << alertsOf(month) << " "
         << changedAlerts(connection, alertsOf(month));
  if (!copy(connection, eventTable(month)) || !copy(connection, imageTable(month))) return false;
  run(alerts);
  return true;
}

bool isCopied(Connection* connection, const LogTableIdx& month) {
  for (const Table& table : {eventTable(month), imageTable(month)})
    if (largest(connection, "main", table).value<std::int64_t>() >
        largest(connection, "backup", table).value<std::int64_t>())
      return false;
  return !changedAlerts(connection, alertsOf(month)).exists();
}

// Whether the archive has the same events as far as both go. Else a backup was put back and has gone on by
// itself, and the archive may have the only copy of what came after it the first time.
bool belongTogether(Connection* connection, const LogTableIdx& month) {
  const Table table = eventTable(month);
  Statement last(connection), differs(connection);
  last << " WHERE EVTLGUID = MIN((" << largest(connection, "main", table) << "), ("
       << largest(connection, "backup", table) << "))";
  differs << "SELECT EVT, DEVLGIDX, DEVDT, DEVUID FROM main." << table.name << last
          << " EXCEPT SELECT EVT, DEVLGIDX, DEVDT, DEVUID FROM backup." << table.name << last;
  return !differs.exists();
}

void pointToArchive(Connection* connection, const LogTableIdx& month) {
  Statement names(connection);
  names << "UPDATE T_LGTBIDX SET LGTABLENM = 'backup.' || LGTABLENM,"
           " LGIMGDATTABLENM = 'backup.' || LGIMGDATTABLENM, ALMEVTTABLENM = 'backup.' || ALMEVTTABLENM,"
           " LGALMTRSTRCTABLENM = 'backup.' || LGALMTRSTRCTABLENM WHERE LGTABLENM = "
        << month.getValueString(LogTableIdx::_LOG_TABLE);
  run(names);
}

// Lets the copy stand for the month, unless something has come since.
bool replaceByCopy(Connection* connection, const LogTableIdx& month) {
  Transaction transaction(connection);
  if (!isCopied(connection, month)) return false;
  pointToArchive(connection, month);
  return transaction.finish();
}

// Lets the index point to what the archive has of a month that the main file lacks, or has fewer events of:
// an older backup was put back.
void findAgain(Connection* connection, const std::string& events) {
  Statement known(connection), last(connection), alerts(connection);
  const std::optional<Row> row = (known << "SELECT * FROM T_LGTBIDX WHERE LGTABLENM = " << events).first();
  if (row) {
    const auto month = entityOf<LogTableIdx>(*row);
    createMonthTables(connection, "backup", month);
    if (largest(connection, "backup", eventTable(month)).value<std::int64_t>() <=
            largest(connection, "main", eventTable(month)).value<std::int64_t>() ||
        !belongTogether(connection, month) || !copy(connection, imageTable(month)))
      return;
    run(alerts << "INSERT OR IGNORE INTO backup." << alertsOf(month) << " SELECT * FROM main."
               << alertsOf(month));
    pointToArchive(connection, month);
  } else {
    const auto time = (last << "SELECT MAX(DEVDT) FROM backup." << Sql{events}).value<std::int64_t>();
    if (!time) return;
    const int name = std::stoi(events.substr(std::strlen("T_LG")));
    const boost::gregorian::date first(name / 100, name % 100, 1);
    const LogTableIdx month = monthOf(first, data::DateTimeUtil::fromPosix64(time).date().end_of_month());
    Transaction transaction(connection);
    enterMonth(connection, month);
    pointToArchive(connection, month);
    transaction.finish();
  }
  log(Warning, "SYS") << "event log: found again in the archive: " << events;
}

// What the main file still has of archived months. Indexes first and one at a time: with millions of events
// each takes seconds, in which nobody else can write.
void dropArchived(Connection* connection) {
  Statement parts(connection);
  parts
      << "SELECT type || ' main.' || name FROM main.sqlite_master JOIN T_LGTBIDX ON 'backup.' || tbl_name IN"
         " (LGTABLENM, LGIMGDATTABLENM, ALMEVTTABLENM, LGALMTRSTRCTABLENM)"
         " WHERE type IN ('index', 'table') AND sql IS NOT NULL ORDER BY type";
  for (const std::string& part : parts.list<std::string>()) {
    Statement drop(connection);
    run(drop << "DROP " << Sql{part});
    std::this_thread::sleep_for(pause);
  }
}

}  // namespace

void LogHelper::backupLogTables(Connection* connection, int months) {
  if (!hasRoom(connection)) return;
  const LastErrorHelper errors;
  Statement old(connection);
  old << "SELECT * FROM T_LGTBIDX WHERE LGTABLENM NOT LIKE 'backup.%' AND ENDDT < datetime('now',"
         " 'start of month', "
      << std::to_string(-months) + " months"
      << ") AND STTDT < (SELECT MAX(STTDT) FROM T_LGTBIDX WHERE STTDT <= datetime('now')) ORDER BY STTDT";
  for (const Row& row : old.rows()) {
    const auto month = entityOf<LogTableIdx>(row);
    createMonthTables(connection, "backup", month);
    if (!belongTogether(connection, month)) {
      log(Warning, "SYS") << "event log: the archive has other events of " << eventsOf(month).text;
      continue;
    }
    int round = 0;
    do {
      if (!copyMonth(connection, month)) return;
    } while (!replaceByCopy(connection, month) && ++round < mostRounds);
    if (round == mostRounds)
      log(Warning, "SYS") << "event log: left for the next night: " << eventsOf(month).text;
  }
  dropArchived(connection);
}

void LogHelper::completeArchive(Connection* connection) {
  const LastErrorHelper errors;
  Statement unknown(connection), archived(connection);
  unknown << "SELECT name FROM backup.sqlite_master WHERE type = 'table' AND name GLOB 'T_LG[0-9]*'"
             " AND NOT EXISTS (SELECT 1 FROM T_LGTBIDX WHERE LGTABLENM = 'backup.' || name)";
  for (const std::string& events : unknown.list<std::string>()) try {
      findAgain(connection, events);
    } catch (const std::exception& e) {  // the doors need no old events
      log(Error, "SYS") << "event log: cannot look for " << events << " in the archive: " << e.what();
    }

  archived << "SELECT * FROM T_LGTBIDX WHERE LGTABLENM LIKE 'backup.%'";
  for (const Row& row : archived.rows()) {
    const auto month = entityOf<LogTableIdx>(row);
    for (const int table :
         {LogTableIdx::_LOG_TABLE, LogTableIdx::_LOG_IMAGE_TABLE, LogTableIdx::_LOG_ALARM_EVENT_TABLE}) {
      const std::string name = month.getValueString(table);
      Statement there(connection);
      there << "SELECT 1 FROM backup.sqlite_master WHERE 'backup.' || name = " << name;
      if (there.exists()) continue;
      log(Error, "SYS") << "event log: the archive lacks " << name << ", which is made anew, empty";
      createMonthTables(connection, "backup", month);
    }
  }
}

}  // namespace quorvex::database
