#pragma once

#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "common/json_file.h"
#include "database/connection.h"

namespace monitoring {

// What a live event sets in motion: the parameters of the tasks to post, none of which wants an answer.
struct EventNotices {
  quorvex::ptree event;  // TASK_NOTIFY_EVENT
  quorvex::ptree alert;  // TASK_NOTIFY_ALERT, unless it is empty
  // TASK_NOTIFY_TRIGGER_ACTION and TASK_EXECUTE_TRIGGER_ACTION for each alarm set that the event triggers.
  std::vector<std::pair<quorvex::ptree, quorvex::ptree>> triggers;
};

class EventManager {
 public:
  // Stores a live event: a record (QX2Event), and behind it the picture that the terminal took, if any.
  // Nothing is returned when that fails; the event then comes with the next upload.
  static std::optional<EventNotices> handleEvent(quorvex::database::Connection* connection,
                                                 std::uint32_t device, std::string_view payload);
};

}  // namespace monitoring
