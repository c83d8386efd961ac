#pragma once

#include <optional>

#include "data/device.h"
#include "database/statement.h"

namespace quorvex::database {

// Terminals take their settings in blocks, one for each section of a device's JSON, with the same bits. What
// a device still has to take is kept with it, whether it is away, refuses, or the server ends meanwhile: an
// edit adds to it in its own transaction, and the terminal's answer takes away what it has taken.
//
// What a terminal says of itself is the site's from then on, but for what is due. Before it has told its
// settings for the first time the site has only the fields that were set, and no block is whole enough to be
// sent.
struct DueSettings {
  std::uint32_t blocks = 0;  // those alone that the device's type has
  std::int64_t edits = 0;    // so far: an answer counts only when there was no other one
  // " lan.ip lan.gateway ": what the site has set before the terminal told its settings; none once it has.
  std::optional<std::string> fields;

  bool has(const data::Field& field) const;  // whether the site's value stands against the terminal's
};
DueSettings getDueSettings(Connection* connection, std::uint32_t device);
// Live devices that still have to take one of the blocks.
std::vector<std::uint32_t> getDevicesWithDueSettings(Connection* connection, std::uint32_t blocks);
// Which of these have any.
std::vector<std::uint32_t> getDevicesWithDueSettings(Connection* connection,
                                                     const std::vector<std::uint32_t>& devices);

// For all stores that change settings of devices, inside their transactions. The condition says which ones,
// and the fields are each followed by a blank.
[[nodiscard]] bool addDueSettings(Connection* connection, const Statement& condition, int blocks,
                                  const std::string& fields);
// The same for what is set in `values`: before an edit, and after a registration.
[[nodiscard]] bool addEditedSettings(Connection* connection, std::uint32_t device,
                                     const data::Device& values);
[[nodiscard]] bool addFirstSettings(Connection* connection, std::uint32_t device, const data::Device& values);

[[nodiscard]] bool removeDueSettings(Connection* connection, std::uint32_t device, std::uint32_t blocks,
                                     std::int64_t edits);

// Stores what the terminal says of itself. Values that the site refuses are left out. Where it has other
// slaves than the site says, or strangers, who are left out of `values`, among its operators, these settings
// are due, once for each difference.
[[nodiscard]] bool storeOwnSettings(Connection* connection, std::uint32_t device, data::Device values,
                                    const std::string& strangers);

// For a terminal that has lost its settings, or is another one: the same difference counts again.
[[nodiscard]] bool forgetWhatItTold(Connection* connection, std::uint32_t device);

}  // namespace quorvex::database
