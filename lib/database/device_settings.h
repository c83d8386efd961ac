#pragma once

#include "data/device.h"
#include "database/entity_row.h"

namespace quorvex::database {

// A subquery for live devices as they stand in the lists of others: few fields, with the ids of the master
// and of the group in the columns MASTER and OWNER. A slave is in the group of its master.
extern const Sql deviceSummaries;

// The settings of devices that are lists, each in a table of its own.

// Puts the lists that are set in `values` in the place of the device's own.
[[nodiscard]] bool replaceSettings(Connection* connection, std::uint32_t device, data::Device& values);
[[nodiscard]] bool clearSettings(Connection* connection, std::uint32_t device);

void readSettings(Connection* connection, const std::vector<std::int64_t>& ids,
                  const EntitiesById<data::Device>& devices);

}  // namespace quorvex::database
