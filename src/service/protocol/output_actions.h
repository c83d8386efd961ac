#pragma once

#include "service/protocol/fields.h"
#include "service/protocol/stored_data.h"

// What a terminal does at once, on a door alarm or on a trigger. Three kinds of records hold it in the same
// 24 bytes: u32 device, u8 action and, for RELAY, the relay and its signal.
constexpr std::uint8_t NO_ACTION = 0;
constexpr std::uint8_t RELAY = 6;
constexpr std::uint8_t DOOR_OUTPUT = 8;  // on doors only

// Terminals number their functions otherwise than the masks in the JSON. NO_ACTION when none has the mask.
std::uint8_t actionOfFunction(std::uint32_t mask);
void encodeOutput(const ptree& row, std::uint8_t action, std::string& record, std::size_t at = 0);

// The table of a terminal's triggers in its configuration.
bool buildTriggerActions(const ptree& section, std::string& body);
void parseTriggerActions(std::string_view body, ptree& section, const StoredData&);
