#pragma once

#include "data/alarm.h"

namespace monitoring {

class EventAlarm {
 public:
  // Mails the message of the action to each of its recipients, which may take a minute. What fails is logged
  // and holds up none of the others.
  static void executeAction(quorvex::data::AlarmAction& action);
};

}  // namespace monitoring
