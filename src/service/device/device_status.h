#pragma once

#include <cstdint>

#include "common/json_file.h"

class DeviceConnectionManager;

// Stores the status that a device has by its link, and tells it to the browsers together with what else is
// new of the device: 0 disconnected, 1 connected, 2 connected with data still to synchronise.
void updateDeviceStatus(const DeviceConnectionManager& links, std::uint32_t device,
                        quorvex::ptree notice = {});

// Has that done in its turn.
void refreshStatus(std::uint32_t device, quorvex::ptree notice = {});

// Tells the browsers that its settings have changed.
void notifyConfiguration(std::uint32_t device);
