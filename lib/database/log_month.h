#pragma once

#include <algorithm>
#include <boost/date_time/gregorian/gregorian_types.hpp>
#include <functional>

#include "data/event.h"
#include "database/statement.h"

namespace quorvex::database {

// The event log has tables of its own for every month, of the terminals' clocks in UTC. T_LGTBIDX names them:
// once they are in the archive, with "backup." in front. A clock that has gone wrong may name any month from
// 1970 to 2106, so what lies more than a year away has one set of tables for a whole year, or for what other
// sets leave of it.
inline Sql eventsOf(const data::LogTableIdx& month) {
  return Sql{month.getValueString(data::LogTableIdx::_LOG_TABLE)};
}
inline Sql imagesOf(const data::LogTableIdx& month) {
  return Sql{month.getValueString(data::LogTableIdx::_LOG_IMAGE_TABLE)};
}
inline Sql alertsOf(const data::LogTableIdx& month) {
  return Sql{month.getValueString(data::LogTableIdx::_LOG_ALARM_EVENT_TABLE)};
}
// Its alerts as A, each with its event as L. They are few, so the engine begins with them.
inline Sql alertedEventsOf(const data::LogTableIdx& month) {
  return Sql{alertsOf(month).text + " A CROSS JOIN " + eventsOf(month).text +
             " L ON L.EVTLGUID = A.EVTLGUID"};
}

// Those that overlap the time, newest first.
std::vector<data::LogTableIdx> monthsBetween(Connection* connection, const ptime& from, const ptime& to);

// What is read of a month: its own tables alone, or also names, which come from the main file.
enum Needs { OwnTables, Names };

// Old events that are lost must not hide all others: it returns false when the month is in the archive, and
// damaged or gone there. Any other error stays one.
bool canRead(Connection* connection, const data::LogTableIdx& month, Needs needs,
             const std::function<void()>& read);

// What is read of several months together. Those that cannot be read go from the list.
template <class Read>
auto readSound(Connection* connection, std::vector<data::LogTableIdx>& months, Needs needs, Read read) {
  try {
    return read(months);
  } catch (const DatabaseException&) {
    // Which one it is shows when each is read alone.
    const auto lost = std::remove_if(months.begin(), months.end(), [&](const data::LogTableIdx& month) {
      return !canRead(connection, month, needs, [&] { read({month}); });
    });
    if (lost == months.end()) throw;
    months.erase(lost, months.end());
  }
  return read(months);
}

// The month of an event that is about to be stored, made if it is the first.
data::LogTableIdx openMonth(Connection* connection, const ptime& time);

// From the first of one month to the end of another, or of the same. The names come from the first.
data::LogTableIdx monthOf(const boost::gregorian::date& first, const boost::gregorian::date& last);
void enterMonth(Connection* connection, const data::LogTableIdx& month);  // in the index

// Makes what the month lacks of its tables in "main" or "backup".
void createMonthTables(Connection* connection, const std::string& database, const data::LogTableIdx& month);

}  // namespace quorvex::database
