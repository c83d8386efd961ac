#pragma once

#include <string_view>

#include "common/qx2_records.h"
#include "data/alert.h"
#include "data/query.h"
#include "database/pieces.h"
#include "database/statement.h"

namespace quorvex::database {

// A live event with the names that belong to it.
struct LiveEvent {
  data::LogEvent event;  // has an id once it is stored
  data::EventType type;
  bool alert = false;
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

  // Lets the next upload begin at the start.
  [[nodiscard]] static bool forgetLastLogIndex(Connection* connection, std::uint32_t device);

  // What a terminal reports, as a record (QX2Event). It speaks for itself and its slaves: what it says of
  // other terminals counts as its own.
  static QX2Event readRecord(Connection* connection, std::uint32_t device, std::string_view bytes);
  // Whether the terminal's record, as it came, is in the log.
  static bool isStored(Connection* connection, std::uint32_t device, std::string_view bytes);

  // Whether the disk has room for events, or the rest is left to what people may do from now on. The log is
  // told of a full disk once a day.
  static bool hasRoom(Connection* connection);

  // Stores the records, one after the other, that a terminal has uploaded. False or an exception: the next
  // upload begins with them again.
  [[nodiscard]] static bool insertBulkEventLog(Connection* connection, std::uint32_t device,
                                               std::string_view records);

  // What there is to say of a live event, stored or not.
  static LiveEvent describe(Connection* connection, const QX2Event& record);
  // Stores the record of a live event, with the picture that the event has, and gives the event its id. The
  // next upload goes on behind it unless something may be missing before it. False or an exception: nothing
  // is stored, but where there is no room, what the event says of its door.
  [[nodiscard]] static bool insertEvent(Connection* connection, std::uint32_t device, const QX2Event& record,
                                        data::LogEvent& event);

  // The live doors that a device, or else one of its slaves, has to do with.
  static Ids getDoorsOfDevice(Connection* connection, std::uint32_t device);

  // Lists hold at most 20,000 rows, the first of those asked for; a limit of 0 asks for all. They throw 65649
  // when the log has no month for them. What is damaged or gone of the archive is left out.
  //
  // Events, newest first. Each term is a LIKE pattern that must be found in the name of an event's device,
  // user, user group, type, door or zone.
  static Pieces<data::LogEventPtr> getEvents(Connection* connection, const Terms& terms, unsigned offset,
                                             unsigned limit, int& total);
  // The total is counted only when the query asks for it, and its search text is not used.
  static Pieces<data::LogEventPtr> getEvents(Connection* connection, const data::Query& query, int& total);
  // With the words of the search text as terms, and always with the total.
  static Pieces<data::AlertPtr> getAlerts(Connection* connection, const data::Query& query, int& total);

  // Acknowledges an alert, known by its event's id and time. Throws 65638 when there is no such month.
  [[nodiscard]] static bool updateAlert(Connection* connection, data::Alert& alert);

  // Moves the months before the last `months` whole ones, but never the newest, into the archive, where
  // everything finds them as before. Takes its time, so that others can write meanwhile; what a stop or a
  // crash leaves undone is gone on with next time.
  static void backupLogTables(Connection* connection, int months);
  // At the start, before anything new is stored. An archive that is newer than the database tells it what it
  // lacks. One that is missing, or older, gets the tables of the months that it should hold, empty: without
  // them no list of events could be read.
  static void completeArchive(Connection* connection);

  // Alerts by week for the period "1", by month for "2", else by day; each with the counts of the three types
  // that raised the most in all that time. Throws 65649 when the log has no month for it.
  static std::vector<data::AlertStatisticSummaryPtr> getAlertStatistic(Connection* connection,
                                                                       const std::string& period);

  static std::vector<data::EventTypePtr> getEventTypes(Connection* connection);
  static bool isExistEventType(Connection* connection, int code);
  // Changes whether the type raises alerts and what they say, as far as that is set, if it can raise any.
  [[nodiscard]] static bool UpdateEventType(Connection* connection, const data::EventType& type);
};

}  // namespace quorvex::database
