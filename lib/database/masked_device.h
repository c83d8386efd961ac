#pragma once

#include "data/device.h"
#include "database/connection.h"

namespace quorvex::database {

// Writes a device as browsers get it: without its secrets, and only with the sections of settings that its
// type has. The network is a matter of masters.
void saveMaskedDevice(Connection* connection, data::Device device, ptree& tree);

}  // namespace quorvex::database
