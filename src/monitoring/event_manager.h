#pragma once

#include <string_view>
#include <vector>

#include "common/json_file.h"
#include "database/connection.h"

namespace monitoring {

// The alarm sets that a live event sets off.
struct TriggeredAlarms {
  std::vector<std::int64_t> sets;
  std::vector<quorvex::ptree> actions;  // TASK_EXECUTE_TRIGGER_ACTION for each, without its sound
};

// What browsers are told of a live event: the parameters of the tasks to post, none of which wants an answer.
struct EventNotices {
  bool stored = false;                   // else the event has no id, and comes again with the next upload
  quorvex::ptree event;                  // TASK_NOTIFY_EVENT
  quorvex::ptree alert;                  // TASK_NOTIFY_ALERT, unless it is empty
  std::vector<quorvex::ptree> triggers;  // TASK_NOTIFY_TRIGGER_ACTION for each alarm set
};

// A live event is a record (QX2Event), and behind it the picture that the terminal took, if any.
class EventManager {
 public:
  // Decided from the record alone. Stores nothing, so that no alarm waits for the database.
  static TriggeredAlarms findAlarms(quorvex::database::Connection* connection, std::uint32_t device,
                                    std::string_view payload);

  // Stores the event, which has set off these alarm sets.
  static EventNotices handleEvent(quorvex::database::Connection* connection, std::uint32_t device,
                                  std::string_view payload, const std::vector<std::int64_t>& alarmSets);
};

}  // namespace monitoring
