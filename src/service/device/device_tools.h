#pragma once

#include <cstdint>
#include <stdexcept>
#include <vector>

#include "common/json_file.h"
#include "database/connection_manager.h"

// What most files of this folder use.

using quorvex::database::connection;

// A task's JSON
std::uint32_t idOf(const quorvex::ptree& tree, const char* path = "id");  // 0: there is none
std::vector<std::uint32_t> idsOf(const quorvex::ptree& rows);
const quorvex::ptree* findChild(const quorvex::ptree& tree, const char* path);

// Ends the work on a request to terminals, or on an answer of one.
class DeviceRequestException : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

// For what was just thrown. Returns its result code.
int logException();
