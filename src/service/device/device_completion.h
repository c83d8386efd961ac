#pragma once

#include "service/device/device_connection_manager.h"
#include "service/device/device_request.h"

// The devices whose status may have changed, each with the code of its first frame that failed, or 0.
using Outcome = std::map<std::uint32_t, int>;

// The last step of a task whose frames have all ended: notes in the database what the terminals have now, and
// adds to the result what each of them answered.
Outcome completeTask(const DeviceRequest& request, const DeviceConnectionManager& links);
// Whether the task has a next step, since somebody waits until terminals have taken all that they lack.
bool goesOn(const DeviceRequest& request);
// Whether completeTask() writes to the database.
bool recordsWhatItDid(const DeviceRequest& request);
