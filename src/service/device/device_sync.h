#pragma once

#include "database/sync_helper.h"
#include "service/device/device_request.h"

struct DeviceTask;

// Each of these puts into the request what terminals lack, and as its goals what they then have. The task's
// parameter says which terminals: those of its "DeviceCollection.rows", the one of its "SyncHelper", or all
// that are behind.
void syncUsers(const DeviceTask& task, DeviceRequest& request);
bool followsAChange(const ServiceTask& task);  // of the site, and names no terminals
// `members`: whether access groups are sent with their users, since these do not come with the users
// themselves.
void syncKind(quorvex::database::SyncKind kind, const DeviceTask& task, DeviceRequest& request,
              bool members = true);
// Users as they are, whatever the terminals have.
void sendUsers(const std::vector<std::string>& ids, const std::vector<std::uint32_t>& devices, bool overwrite,
               DeviceRequest& request);
