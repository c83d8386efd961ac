#include "service/device/device_status.h"

#include "common/configuration.h"
#include "database/device_helper.h"
#include "database/sync_helper.h"
#include "service/device/device_tasks.h"

using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using quorvex::database::SyncHelper;

void notifyDeviceStatus(const ptree& device) {
  ptree notice;
  notice.put_child("Device", device);
  postTask(TASK_NOTIFY_DEVICE_STATUS, notice);
}

void updateDeviceStatus(std::uint32_t device, int status) {
  DeviceHelper::updateDeviceStatus(connection(), device, status);
  ptree notice;
  notice.put("id", device);
  notice.put("status", status);
  notifyDeviceStatus(notice);
}

int connectedStatus(std::uint32_t device) {
  // Users are left to the terminals unless the server sends them.
  const bool withUsers = quorvex::Configuration::instance().userSyncMethod() == 1;
  return SyncHelper::haveDataToSync(connection(), device, withUsers) ? 2 : 1;
}

void refreshDeviceStatus(const std::vector<std::uint32_t>& devices) {
  for (const std::uint32_t device : devices) updateDeviceStatus(device, connectedStatus(device));
}

void notifyConfiguration(std::uint32_t device) {
  const auto stored = DeviceHelper::getDevices(connection(), device);
  if (!stored) return;
  ptree notice;
  notice.put("id", device);
  notice.put("rs485.mode", stored->getValueInt(Device::_RS485_MODE));
  notice.put("lan.connection_mode", stored->getValueInt(Device::_CONNECTION_MODE));
  notifyDeviceStatus(notice);
}
