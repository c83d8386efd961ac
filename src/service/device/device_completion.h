#pragma once

#include "service/device/device_connection_manager.h"
#include "service/device/device_request.h"

// The devices whose status may have changed, each with the code of its first frame that failed, or 0.
using Outcome = std::map<std::uint32_t, int>;

// The last step of a task whose frames have all ended: notes in the database what the terminals have now, and
// adds to the result what each of them answered.
Outcome completeTask(const DeviceRequest& request, const DeviceConnectionManager& links);
// The terminals that have taken one step of their users, while somebody waits until they have all. None: the
// task has no next step.
std::vector<std::uint32_t> devicesOfNextStep(const DeviceRequest& request, const Outcome& outcome);
// Whether completeTask() writes to the database.
bool recordsWhatItDid(const DeviceRequest& request);
