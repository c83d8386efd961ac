#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "common/json_file.h"

class DeviceConnectionManager;

// Stores the status that a device has by its link, and tells it to the browsers together with what else is
// new of the device: 0 disconnected, 1 connected, 2 connected with data still to synchronise.
void updateDeviceStatus(const DeviceConnectionManager& links, std::uint32_t device,
                        quorvex::ptree notice = {});
void updateDeviceStatuses(const DeviceConnectionManager& links, const std::vector<std::uint32_t>& devices);

// Has that done in its turn.
void refreshStatus(std::uint32_t device, quorvex::ptree notice = {});
void refreshStatus(const std::set<std::uint32_t>& devices);

// Tells the browsers that its settings have changed.
void notifyConfiguration(std::uint32_t device);
