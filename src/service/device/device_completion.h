#pragma once

#include "service/device/device_connection_manager.h"
#include "service/device/device_request.h"

// The last step of a task whose frames have all ended: notes in the database what the terminals have now, and
// adds to the result what each of them answered. The status of the devices that it returns may have changed.
std::vector<std::uint32_t> completeTask(const DeviceRequest& request, const DeviceConnectionManager& links);
