#pragma once

#include "service/protocol/fields.h"
#include "service/protocol/packet.h"
#include "service/protocol/stored_data.h"

// The functions of the command table. They append to a frame's payload or read it into the result, and answer
// false after logging why they cannot.

// link_payloads.cpp
bool parseHandshake(packet& frame, ptree& result, const StoredData&);
bool parseDeviceInfo(packet& frame, ptree& result, const StoredData&);
bool parseDeviceTime(packet& frame, ptree& result, const StoredData&);
bool parseUdpDiscover(packet& frame, ptree& result, const StoredData&);
bool buildSetSlaveDevice(packet& frame, const ptree& tree, std::uint32_t);
bool parseDiscoverSlaves(packet& frame, ptree& result, const StoredData&);
bool parseScanCard(packet& frame, ptree& result, const StoredData&);
bool parseScanFingerprint(packet& frame, ptree& result, const StoredData&);
bool buildVerifyFingerprint(packet& frame, const ptree& tree, std::uint32_t);

// file_payloads.cpp
bool buildUpdateFirmware(packet& frame, const ptree& tree, std::uint32_t);
bool buildUpdateResource(packet& frame, const ptree& tree, std::uint32_t);

// config.cpp; the mask names the blocks to send
bool buildSetConfig(packet& frame, const ptree& tree, std::uint32_t mask);
bool parseDeviceConfig(packet& frame, ptree& result, const StoredData&);

// users.cpp
bool buildUsers(packet& frame, const ptree& tree, std::uint32_t);
bool buildUserIDs(packet& frame, const ptree& tree, std::uint32_t);
bool parseUsers(packet& frame, ptree& result, const StoredData&);

// records.cpp
bool buildAccessGroupMembers(packet& frame, const ptree& tree, std::uint32_t);
bool buildBlackList(packet& frame, const ptree& tree, std::uint32_t);
bool parseBlackList(packet& frame, ptree& result, const StoredData&);

// doors.cpp, output_actions.cpp
bool parseDoorStatus(packet& frame, ptree& result, const StoredData&);
bool buildAction(packet& frame, const ptree& tree, std::uint32_t);
