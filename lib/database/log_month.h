#pragma once

#include "data/event.h"
#include "database/statement.h"

namespace quorvex::database {

// The event log has tables of its own for every month, of the terminals' clocks in UTC. T_LGTBIDX names them:
// once they are in the archive, with "backup." in front.
inline Sql eventsOf(const data::LogTableIdx& month) {
  return Sql{month.getValueString(data::LogTableIdx::_LOG_TABLE)};
}
inline Sql imagesOf(const data::LogTableIdx& month) {
  return Sql{month.getValueString(data::LogTableIdx::_LOG_IMAGE_TABLE)};
}
inline Sql alertsOf(const data::LogTableIdx& month) {
  return Sql{month.getValueString(data::LogTableIdx::_LOG_ALARM_EVENT_TABLE)};
}

// Those that overlap the time, newest first.
std::vector<data::LogTableIdx> monthsBetween(Connection* connection, const ptime& from, const ptime& to);

// The month of an event that is about to be stored, made if it is the first.
data::LogTableIdx openMonth(Connection* connection, const ptime& time);

// Makes what the month lacks of its tables in "main" or "backup".
void createMonthTables(Connection* connection, const std::string& database, const data::LogTableIdx& month);

}  // namespace quorvex::database
