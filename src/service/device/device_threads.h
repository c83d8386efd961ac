#pragma once

#include "service/device/work_lane.h"

// What runs on which thread of the device service. No door waits for a busy disk.
struct DeviceThreads {
  WorkQueue main;     // five of them: links, tasks, and answers that are dealt with at once
  WorkQueue events;   // stores events in the order in which they came
  WorkQueue users;    // takes in the users of terminals, and all that they have
  WorkQueue records;  // writes what terminals have, and what they say of themselves
  WorkQueue alarms;   // what alarms switch: nothing that writes, or waits for others

  WorkLane synchronisation{main};  // tasks that concern records
  WorkLane settings{main};         // the last edit must be sent last

  void start();
  void stop();
};
