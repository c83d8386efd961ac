#include <algorithm>
#include <map>

#include "data/date_time_util.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/log_helper.h"
#include "database/log_month.h"

namespace quorvex::database {
namespace {

using data::Alert;
using data::AlertStatistic;
using data::AlertStatisticSummary;
using data::DateTimeUtil;
using data::EventType;
using data::LogEvent;
using data::LogTableIdx;
using Months = std::vector<LogTableIdx>;

constexpr int invalidArgument = 65638;
constexpr int noMonth = 65649;
constexpr std::size_t mostFrequent = 3;

const struct Period {
  std::string name;
  const char* start;  // in the engine's words
  const char* group;
} periods[] = {{"1", "'start of day', 'weekday 0', '-35 days'", "'%Y%W'"},
               {"2", "'start of month', '-11 months'", "'%Y%m'"},
               {"", "'start of day', '-6 days'", "'%Y%m%d'"}};

// How many alerts each type raised in each group, in the order of the groups.
std::vector<AlertStatistic> countAlerts(Connection* connection, const Period& period) {
  Statement start(connection);
  start << "SELECT strftime('%s', 'now', " << Sql{period.start} << ")";
  const auto first = start.value<std::int64_t>();
  const std::string now = DateTimeUtil::getCurrentUTCString();
  Months months =
      monthsBetween(connection, DateTimeUtil::fromPosix64(first), DateTimeUtil::fromSimpleString(now));
  if (months.empty()) throw DatabaseException(noMonth);

  return readSound(connection, months, Names, [&](const Months& some) {
    Statement counts(connection);
    counts << "SELECT C.GROUPID, C.EVT, C.ALERT_COUNT, E.NM AS EVTNM FROM (SELECT strftime("
           << Sql{period.group} << ", DEVDT, 'unixepoch') AS GROUPID, EVT, COUNT(*) AS ALERT_COUNT FROM (";
    Sql before{""};
    for (const LogTableIdx& month : some) {
      counts << before << "SELECT L.DEVDT, L.EVT FROM " << alertedEventsOf(month);
      before.text = " UNION ALL ";
    }
    counts << ") WHERE DEVDT BETWEEN " << first
           << " AND strftime('%s', 'now') + 0 GROUP BY 1, 2) C"
              " LEFT JOIN T_EVTTYP E ON E.EVT = C.EVT ORDER BY 1, 3 DESC, 2";
    std::vector<AlertStatistic> rows;
    counts.each([&](const Row& row) { rows.push_back(entityOf<AlertStatistic>(row)); });
    return rows;
  });
}

// The types that raised the most in all groups together.
std::vector<std::int64_t> mostFrequentTypes(const std::vector<AlertStatistic>& counts) {
  std::map<std::int64_t, std::int64_t> totals;
  for (const AlertStatistic& row : counts)
    totals[row.getValueInt(AlertStatistic::_EVT)] += row.getValueInt(AlertStatistic::_COUNT);
  std::vector<std::int64_t> types;
  for (const auto& [type, total] : totals) types.push_back(type);
  std::stable_sort(types.begin(), types.end(),
                   [&](std::int64_t a, std::int64_t b) { return totals[a] > totals[b]; });
  types.resize(std::min(types.size(), mostFrequent));
  return types;
}

}  // namespace

bool LogHelper::updateAlert(Connection* connection, Alert& alert) {
  const LastErrorHelper errors;
  const ptime time = alert.getLogEvent().getValueDateTime(LogEvent::_DEVICE_DATETIME);
  if (time.is_special()) throw DatabaseException(invalidArgument, "Invalid Log Datetime");
  const Months months = monthsBetween(connection, time, time);
  if (months.empty()) throw DatabaseException(invalidArgument, "no log data");
  Statement update(connection);
  update << "UPDATE " << alertsOf(months.front())
         << " SET ACKDT = datetime('now'), ACKMSG = " << cellOf(alert, Alert::_ACK_MESSAGE)
         << ", ACKACT = " << cellOf(alert, Alert::_ACK_ACTION)
         << ", ACKUSRID = " << cellOf(alert, Alert::_ACK_USER)
         << " WHERE EVTLGUID = " << cellOf(alert, Alert::_EVENT_ID);
  return update.run();
}

std::vector<data::AlertStatisticSummaryPtr> LogHelper::getAlertStatistic(Connection* connection,
                                                                         const std::string& period) {
  const LastErrorHelper errors;
  const Period* const chosen = std::find_if(std::begin(periods), std::end(periods) - 1,
                                            [&](const Period& known) { return known.name == period; });
  const std::vector<AlertStatistic> counts = countAlerts(connection, *chosen);
  const std::vector<std::int64_t> frequent = mostFrequentTypes(counts);
  std::vector<data::AlertStatisticSummaryPtr> summaries;
  for (const AlertStatistic& row : counts) {
    const std::string group = row.getValueString(AlertStatistic::_GROUP_ID);
    if (summaries.empty() || summaries.back()->getValueString(AlertStatisticSummary::_ID) != group) {
      summaries.push_back(std::make_shared<AlertStatisticSummary>());
      summaries.back()->setValue(AlertStatisticSummary::_ID, data::Value(group));
    }
    AlertStatisticSummary& summary = *summaries.back();
    summary.setValue(AlertStatisticSummary::_COUNT, summary.getValueInt(AlertStatisticSummary::_COUNT) +
                                                        row.getValueInt(AlertStatistic::_COUNT));
    if (std::count(frequent.begin(), frequent.end(), row.getValueInt(AlertStatistic::_EVT)))
      summary.getRows().push_back(row);
  }
  return summaries;
}

std::vector<data::EventTypePtr> LogHelper::getEventTypes(Connection* connection) {
  const LastErrorHelper errors;
  std::vector<data::EventTypePtr> types;
  Statement query(connection);
  query << "SELECT * FROM T_EVTTYP ORDER BY EVT";
  query.each([&](const Row& row) { types.push_back(std::make_shared<EventType>(entityOf<EventType>(row))); });
  return types;
}

bool LogHelper::isExistEventType(Connection* connection, int code) {
  return (Statement(connection) << "SELECT 1 FROM T_EVTTYP WHERE EVT = " << code).exists();
}

bool LogHelper::UpdateEventType(Connection* connection, const EventType& type) {
  const LastErrorHelper errors;
  const std::int64_t code = type.getValueInt(EventType::_CODE);
  if (code < 1) throw DatabaseException(invalidArgument);
  Columns columns;
  for (const int index : {EventType::_ENABLE_ALERT, EventType::_ALERT_NAME, EventType::_ALERT_MESSAGE}) {
    if (type.isSet(index)) columns.set(EventType::fields().at(index)->column, cellOf(type, index));
  }
  if (columns.empty()) throw DatabaseException(DatabaseException::_QUERY_COMPILE_ERROR, "nothing to change");
  Statement update(connection);
  update << "UPDATE T_EVTTYP SET " << columns << " WHERE ALTBL = 'Y' AND EVT = " << code;
  return update.run();
}

}  // namespace quorvex::database
