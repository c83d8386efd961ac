#pragma once

#include <string_view>

#include "common/qx2_records.h"
#include "data/alert.h"
#include "data/query.h"
#include "database/statement.h"

namespace quorvex::database {

// A live event as it was stored, with the names that belong to it.
struct StoredEvent {
  data::LogEvent event;
  data::EventType type;
  bool alert = false;
  std::vector<std::int64_t> doors;  // where it may have happened
};

// The event log, month by month, with its alerts and the types of events.
//
// A record is known by its device, time, index and code, and stored once however often it comes. The record
// names no door: it belongs to the one that its device serves, and its alarms set and clear that door's
// status.
class LogHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;

  // Where the next upload from a terminal goes on; 0 for the beginning.
  static std::uint32_t getLastLogIndex(Connection* connection, std::uint32_t device);

  // Stores the records (QX2Event, one after the other) that a terminal has uploaded. False or an exception:
  // none of them is stored.
  static bool insertBulkEventLog(Connection* connection, std::uint32_t device, std::string_view records);

  // Stores the record of a live event and its picture, if there is one. The next upload goes on behind it
  // unless something may be missing before it. Nothing is returned when it fails.
  static std::optional<StoredEvent> insertEvent(Connection* connection, std::uint32_t device,
                                                std::string_view record, const std::string& jpeg);

  // The live doors that a device, or else one of its slaves, has to do with.
  static Ids getDoorsOfDevice(Connection* connection, std::uint32_t device);

  // Lists hold at most 20,000 rows, the first of those asked for; a limit of 0 asks for all. They throw 65649
  // when the log has no month for them.
  //
  // Events, newest first. Each term is a LIKE pattern that must be found in the name of an event's device,
  // user, user group, type, door or zone.
  static std::vector<data::LogEventPtr> getEvents(Connection* connection, const Terms& terms, unsigned offset,
                                                  unsigned limit, int& total);
  // The total is counted only when the query asks for it, and its search text is not used.
  static std::vector<data::LogEventPtr> getEvents(Connection* connection, const data::Query& query,
                                                  int& total);
  // With the words of the search text as terms, and always with the total.
  static std::vector<data::AlertPtr> getAlerts(Connection* connection, const data::Query& query, int& total);

  // Acknowledges an alert, known by its event's id and time. Throws 65638 when there is no such month.
  static bool updateAlert(Connection* connection, data::Alert& alert);

  // Moves the months before the last `months` whole ones into the archive, where everything finds them as
  // before. Takes its time, so that others can write meanwhile; what a stop or a crash leaves undone is gone
  // on with next time.
  static void backupLogTables(Connection* connection, int months);

  // Alerts by week for the period "1", by month for "2", else by day; each with the counts of the three types
  // that raised the most in all that time. Throws 65649 when the log has no month for it.
  static std::vector<data::AlertStatisticSummaryPtr> getAlertStatistic(Connection* connection,
                                                                       const std::string& period);

  static std::vector<data::EventTypePtr> getEventType(Connection* connection);
  static bool isExistEventType(Connection* connection, int code);
  // Changes whether the type raises alerts and what they say, as far as that is set, if it can raise any.
  static bool UpdateEventType(Connection* connection, const data::EventType& type);
};

}  // namespace quorvex::database
