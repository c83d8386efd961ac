#include "service/device/device_status.h"

#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "database/due_settings.h"
#include "database/sync_helper.h"
#include "service/device/device_connection_manager.h"
#include "service/device/device_tools.h"
#include "service/service_manager.h"

using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using quorvex::database::SyncHelper;

namespace {

void notify(const ptree& device) {
  ptree notice;
  notice.put_child("Device", device);
  post(TASK_NOTIFY_DEVICE_STATUS, notice);
}

int statusOf(const DeviceConnectionManager& links, std::uint32_t device) {
  if (!links.isReachable(device)) return 0;
  if (getDueSettings(connection(), device).blocks != 0) return 2;
  // Slaves are served by their master, and users are left to the terminals unless the server sends them.
  const bool withUsers = quorvex::Configuration::instance().sendsUsers();
  return links.isConnectedDevice(device) && SyncHelper::haveDataToSync(connection(), device, withUsers) ? 2
                                                                                                        : 1;
}

}  // namespace

void updateDeviceStatus(const DeviceConnectionManager& links, std::uint32_t device, ptree notice) {
  int status;
  do {
    status = statusOf(links, device);
    if (!DeviceHelper::updateDeviceStatus(connection(), device, status, true))
      log(Warning, "SYS") << "the status will be stored later, device " << device;
    notice.put("id", device);
    notice.put("status", status);
    notify(notice);
  } while (links.isReachable(device) != (status != 0));  // it came or went meanwhile, and its news came first
}

void refreshStatus(std::uint32_t device, ptree notice) {
  notice.put("id", device);
  ptree parameter;
  parameter.put_child("Device", notice);
  post(TASK_REFRESH_DEVICE_STATUS, std::move(parameter));
}

void notifyConfiguration(std::uint32_t device) {
  const auto stored = DeviceHelper::getDevice(connection(), device);
  if (!stored) return;
  ptree notice;
  notice.put("id", device);
  notice.put("rs485.mode", stored->getValueInt(Device::_RS485_MODE));
  notice.put("lan.connection_mode", stored->getValueInt(Device::_CONNECTION_MODE));
  notify(notice);
}
