#include "service/device/device_status.h"

#include <algorithm>

#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "database/due_settings.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "service/device/device_connection_manager.h"
#include "service/device/device_tools.h"
#include "service/service_manager.h"

using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using quorvex::database::SyncHelper;
using quorvex::database::Transaction;

namespace {

void notify(const ptree& device) {
  ptree notice;
  notice.put_child("Device", device);
  post(TASK_NOTIFY_DEVICE_STATUS, notice);
}

// Of these devices, in their order.
std::vector<int> statusesOf(const DeviceConnectionManager& links, const std::vector<std::uint32_t>& devices) {
  const bool withUsers = quorvex::Configuration::instance().sendsUsers();
  const auto lacking = SyncHelper::getDevicesWithDataToSync(connection(), devices, withUsers);
  const auto unclean = SyncHelper::getDevicesToClean(connection(), devices, withUsers);
  const auto due = getDevicesWithDueSettings(connection(), devices);
  const auto isAmong = [](const auto& list, std::uint32_t device) {
    return std::binary_search(list.begin(), list.end(), device);
  };
  std::vector<int> statuses;
  for (const std::uint32_t device : devices) {
    // Slaves are served by their master.
    const bool lacks = isAmong(due, device) || (links.isConnectedDevice(device) &&
                                                (isAmong(lacking, device) || isAmong(unclean, device)));
    statuses.push_back(!links.isReachable(device) ? 0 : lacks ? 2 : 1);
  }
  return statuses;
}

}  // namespace

void updateDeviceStatus(const DeviceConnectionManager& links, std::uint32_t device, ptree notice) {
  int status;
  do {
    status = statusesOf(links, {device}).front();
    if (!DeviceHelper::updateDeviceStatus(connection(), device, status, true))
      log(Warning, "SYS") << "the status will be stored later, device " << device;
    notice.put("id", device);
    notice.put("status", status);
    notify(notice);
  } while (links.isReachable(device) != (status != 0));  // it came or went meanwhile, and its news came first
}

// Some at a time, since it may be a thousand after each change.
void updateDeviceStatuses(const DeviceConnectionManager& links, const std::vector<std::uint32_t>& devices) {
  constexpr std::size_t most = 50;
  for (std::size_t begin = 0; begin < devices.size(); begin += most) {
    const std::vector<std::uint32_t> some(devices.begin() + begin,
                                          devices.begin() + std::min(begin + most, devices.size()));
    const std::vector<int> statuses = statusesOf(links, some);
    bool stored = true;
    Transaction transaction(connection());
    for (std::size_t i = 0; i < some.size(); ++i)
      stored = DeviceHelper::updateDeviceStatus(connection(), some[i], statuses[i], true) && stored;
    if (!transaction.finish(stored)) log(Warning, "SYS") << "statuses will be stored later";
    for (std::size_t i = 0; i < some.size(); ++i) {
      ptree notice;
      notice.put("id", some[i]);
      notice.put("status", statuses[i]);
      notify(notice);
      if (links.isReachable(some[i]) != (statuses[i] != 0)) updateDeviceStatus(links, some[i]);
    }
  }
}

void refreshStatus(std::uint32_t device, ptree notice) {
  notice.put("id", device);
  ptree parameter;
  parameter.put_child("Device", notice);
  post(TASK_REFRESH_DEVICE_STATUS, std::move(parameter));
}

void refreshStatus(const std::set<std::uint32_t>& devices) {
  if (devices.empty()) return;
  ptree parameter;
  ptree& rows = parameter.put_child("DeviceCollection.rows", ptree());
  for (const std::uint32_t device : devices) rows.push_back({"", ptree()})->second.put("id", device);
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
