#pragma once

#include "database/sync_helper.h"
#include "service/device/device_request.h"

// Each of these puts into the request what terminals lack, and as its goals what they then have. The task's
// parameter says which terminals: those of its "DeviceCollection.rows", the one of its "SyncHelper", or all
// that are behind.
void syncUsers(const quorvex::ptree& parameter, DeviceRequest& request);
bool followsAChange(const ServiceTask& task);  // of users, and names no terminals
// `members`: whether access groups are sent with their users, since these do not come with the users
// themselves.
void syncKind(quorvex::database::SyncKind kind, const quorvex::ptree& parameter, DeviceRequest& request,
              bool members = true);

// Tasks whose frames leave while they are being built.
void handleSyncAll(const quorvex::ptree& parameter, DeviceRequest& request);
void handleExportUsersToDevice(const quorvex::ptree& parameter, DeviceRequest& request);
