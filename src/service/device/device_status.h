#pragma once

#include <cstdint>
#include <vector>

#include "common/json_file.h"

// What browsers are told of a device, in the form of its JSON.
void notifyDeviceStatus(const quorvex::ptree& device);

// 0 disconnected, 1 connected, 2 connected with data still to synchronise. Stored, and told to the browsers.
void updateDeviceStatus(std::uint32_t device, int status);

// Connected devices anew, by what they have still to be sent.
void refreshDeviceStatus(const std::vector<std::uint32_t>& devices);
int connectedStatus(std::uint32_t device);

// Its settings have changed.
void notifyConfiguration(std::uint32_t device);
