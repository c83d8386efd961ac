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
};

}  // namespace quorvex::database
