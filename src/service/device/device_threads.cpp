#include "service/device/device_threads.h"

#include "service/device/device_tools.h"

void DeviceThreads::start() {
  const auto allowLoss = [] { quorvex::database::ConnectionManager::get()->allowLoss(); };
  main.start(5);
  events.start(1);
  events.post(allowLoss);  // events are fetched again
  users.start(1);
  records.start(1);
  records.post(allowLoss);  // what a pulled plug takes of this is asked or sent again
  alarms.start(1);
  alarms.post([] { connection(); });  // opened now, and not by the first alarm
}

void DeviceThreads::stop() {
  for (WorkQueue* queue : {&main, &events, &users, &records, &alarms}) queue->stop();
}
