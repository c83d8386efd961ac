#include "service/device/device_tasks.h"

#include <algorithm>

#include "common/logger.h"
#include "data/device.h"
#include "database/door_helper.h"
#include "service/device/device_status.h"
#include "service/protocol/commands.h"
#include "service/protocol/device_packet_builder.h"

using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DoorHelper;

namespace {

bool build(const packet_ptr& frame, const ptree& parameter) {
  return DevicePacketBuilder().build(frame, parameter, 0xFFFFFFFF);
}

// What frames say besides their command

bool allBlocks(const packet_ptr& frame, const ptree&) {
  frame->setUInt32(QX2_PARAM2, 0xFFFFFFFF);
  return true;
}

bool lanBlock(const packet_ptr& frame, const ptree&) {
  frame->setUInt32(QX2_PARAM2, Device::LanBlock);
  return true;
}

bool lanSettings(const packet_ptr& frame, const ptree& parameter) {
  return DevicePacketBuilder().build(frame, parameter, Device::LanBlock);
}

bool scanOptions(const packet_ptr& frame, const ptree& parameter) {
  frame->setUInt32(QX2_PARAM1, parameter.get("ScanFingerprintOption.enroll_quality", 0));
  frame->setUInt16(QX2_OPTION, parameter.get("ScanFingerprintOption.raw_image", false));
  return true;
}

bool templates(const packet_ptr& frame, const ptree& parameter) {
  frame->setUInt32(QX2_PARAM1, parameter.get("VerifyFingerprintOption.security_level", 0));
  return build(frame, parameter);
}

bool time(const packet_ptr& frame, const ptree& parameter) {
  const auto time = parameter.get<std::uint32_t>("DeviceTime.datetime", 0);
  frame->setUInt32(QX2_PARAM1, time);
  return time != 0;
}

bool fireAlarm(const packet_ptr& frame, const ptree& parameter) {
  frame->setUInt16(QX2_OPTION, parameter.get("activate", false));
  frame->write({"\1\0\0\0", 4});
  return true;
}

// Users of a terminal: those that the task lists, else all, or all with a flag.

int flagOf(const ptree& parameter) {
  return parameter.get<std::uint8_t>("Query.flag", ANY_FLAG);
}

bool usersToList(const packet_ptr& frame, const ptree& parameter) {
  if (flagOf(parameter) == ANY_FLAG)
    frame->setUInt32(QX2_PARAM1, parameter.get("Query.page", 0) * 0x10000 + parameter.get("Query.limit", 0));
  frame->setUInt32(QX2_PARAM2, 3);
  return build(frame, parameter);
}

bool usersToDelete(const packet_ptr& frame, const ptree& parameter) {
  frame->setUInt16(QX2_OPTION, findChild(parameter, "UserCollection") ? ANY_FLAG : flagOf(parameter));
  return build(frame, parameter);
}

bool usersToImport(const packet_ptr& frame, const ptree& parameter) {
  frame->setUInt16(QX2_OPTION, findChild(parameter, "UserCollection") ? flagOf(parameter) : ANY_FLAG);
  frame->setUInt32(QX2_PARAM2, 0xFFFF);
  return build(frame, parameter);
}

bool apbDoor(const packet_ptr& frame, const ptree& parameter) {
  frame->setUInt32(QX2_PARAM2, idOf(parameter, "DoorCollection.rows..id"));
  return true;
}

DeviceRequestPtr undefined(const DeviceTask& task) {
  log(Warning, "SYS") << "command is not defined: " << task.task->command();
  return nullptr;
}

// Of one device, with what else is new of it, or of all that are connected.
DeviceRequestPtr handleRefreshStatus(const DeviceTask& task) {
  if (const ptree* one = findChild(task.parameter(), "Device"))
    updateDeviceStatus(task.links, idOf(*one), *one);
  else if (const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows"))
    updateDeviceStatuses(task.links, idsOf(*rows));
  else
    updateDeviceStatuses(task.links, task.links.getConnectedDevices());
  return nullptr;
}

const DeviceCommand commands[] = {
    {TASK_UPDATE_DEVICE, Lane::Main, Records::Untouched, toDevice, QX2_CMD_GET_CONFIG, 0, 10, allBlocks},
    {TASK_UDP_DISCOVER, Lane::Main, Records::Untouched, handleUdpDiscover, QX2_CMD_UDP_DISCOVER},
    {TASK_UDP_GET_CONFIG, Lane::Main, Records::Untouched, toDevice, QX2_CMD_UDP_GET_CONFIG, 0, 10, lanBlock},
    {TASK_UDP_SET_CONFIG, Lane::Main, Records::Untouched, toDevice, QX2_CMD_UDP_SET_CONFIG, 0, 10,
     lanSettings},
    {TASK_TCP_DISCOVER, Lane::Main, Records::Untouched, handleTcpDiscover},
    {TASK_SCAN_CARD, Lane::Main, Records::Untouched, toDevice, QX2_CMD_SCAN_CARD, 0, 30},
    {TASK_ERASE_CARD, Lane::Main, Records::Untouched, toDevice, QX2_CMD_ERASE_CARD},
    {TASK_WRITE_CARD, Lane::Main, Records::Untouched, toDevice, QX2_CMD_WRITE_CARD},
    {TASK_SCAN_FINGERPRINT, Lane::Main, Records::Untouched, toDevice, QX2_CMD_SCAN_FINGERPRINT, 0, 30,
     scanOptions},
    {TASK_VERIFY_FINGERPRINT, Lane::Main, Records::Untouched, toDevice, QX2_CMD_VERIFY_FINGERPRINT, 0, 30,
     templates},
    {TASK_CONNECT_DEVICE, Lane::Main, Records::Untouched, nullptr},
    {TASK_DISCONNECT_DEVICE, Lane::Main, Records::Untouched, nullptr},
    {TASK_RESTORE_CONNECTION, Lane::Main, Records::Untouched, nullptr},
    {TASK_REGISTER_DEVICE, Lane::Main, Records::Untouched, handleRegisterDevice, QX2_CMD_RS485_SET_SLAVE},
    {TASK_UNREGISTER_DEVICE, Lane::Main, Records::Untouched, handleUnregisterDevice, QX2_CMD_RS485_SET_SLAVE},
    {TASK_GET_WAITING_DEVICES, Lane::Main, Records::Untouched, nullptr},
    {TASK_DISCOVER_SLAVES, Lane::Main, Records::Untouched, handleDiscoverSlaves, QX2_CMD_RS485_DISCOVER},
    {TASK_GET_CONFIG, Lane::Main, Records::Untouched, toDevice, QX2_CMD_GET_CONFIG, 0, 10, allBlocks},
    {TASK_SET_CONFIG, Lane::Settings, Records::Untouched, handleSetConfig, QX2_CMD_SET_CONFIG},
    {TASK_SYNC_ALL, Lane::Synchronisation, Records::Sent, handleSyncAll, 0, 0, 60},
    {TASK_SYNC_USER, Lane::Synchronisation, Records::Sent, handleSync, 0, 0, 60},
    {TASK_SYNC_ACCESS_GROUP, Lane::Synchronisation, Records::Sent, handleSync, 0, 0, 60},
    {TASK_SYNC_USER_ACCESS_GROUP, Lane::Synchronisation, Records::Sent, handleSyncUserAccessGroup, 0, 0, 60},
    {TASK_SYNC_ACCESS_LEVEL, Lane::Synchronisation, Records::Sent, handleSync, 0, 0, 60},
    {TASK_SYNC_DOOR, Lane::Synchronisation, Records::Sent, handleSync, 0, 0, 60},
    {TASK_SYNC_SCHEDULE, Lane::Synchronisation, Records::Sent, handleSync, 0, 0, 60},
    {TASK_SYNC_HOLIDAY_GROUP, Lane::Synchronisation, Records::Sent, handleSync, 0, 0, 60},
    {TASK_SYNC_BLACKLIST, Lane::Synchronisation, Records::Sent, handleSync, 0, 0, 60},
    {TASK_UPLOAD_LOG, Lane::Main, Records::Untouched, handleUploadLog, QX2_CMD_GET_LOG, 0, 60},
    {TASK_START_LOG_MONITORING, Lane::Main, Records::Untouched, handleStartMonitoring, 0, 0, 30},
    {TASK_GET_DEVICE_TIME, Lane::Main, Records::Untouched, toDevice, QX2_CMD_GET_TIME},
    {TASK_SET_DEVICE_TIME, Lane::Main, Records::Untouched, toDevice, QX2_CMD_SET_TIME, 0, 10, time},
    {TASK_UPDATE_FIRMWARE, Lane::Main, Records::Untouched, handleUpdateFirmware, QX2_CMD_UPDATE_FIRMWARE, 0,
     60},
    {TASK_UPDATE_RESOURCE, Lane::Main, Records::Untouched, handleUpdateResource, QX2_CMD_UPDATE_RESOURCE},
    {TASK_RESET_DEVICE, Lane::Main, Records::Untouched, toDevices, QX2_CMD_REBOOT_DEVICE, 0, 60},
    {TASK_RESET_DEVICE_CONFIG, Lane::Synchronisation, Records::Removed, toDevices, QX2_CMD_RESET_CONFIG, 1,
     60},
    {TASK_FACTORY_RESET_DEVICE, Lane::Synchronisation, Records::Removed, toDevices, QX2_CMD_RESET_CONFIG, 1,
     60},
    {TASK_GET_ACCESS_GROUP, Lane::Main, Records::Untouched, toDevices, QX2_CMD_GET_ACCESS_GROUP, 1, 60},
    {TASK_GET_ACCESS_LEVEL, Lane::Main, Records::Untouched, toDevices, QX2_CMD_GET_ACCESS_LEVEL, 1, 60},
    {TASK_GET_SCHEDULE, Lane::Main, Records::Untouched, toDevices, QX2_CMD_GET_SCHEDULE, 1, 60},
    {TASK_GET_HOLIDAY_GROUP, Lane::Main, Records::Untouched, toDevices, QX2_CMD_GET_HOLIDAY_GROUP, 1, 60},
    {TASK_GET_DOOR, Lane::Main, Records::Untouched, toDevices, QX2_CMD_GET_DOOR, 1, 60},
    {TASK_GET_ALL, Lane::Main, Records::Untouched, handleGetAll, 0, 0, 60},
    {TASK_DELETE_ACCESS_GROUP, Lane::Synchronisation, Records::Removed, handleDelete,
     QX2_CMD_DEL_ACCESS_GROUP, 0, 60},
    {TASK_DELETE_ACCESS_LEVEL, Lane::Synchronisation, Records::Removed, handleDelete,
     QX2_CMD_DEL_ACCESS_LEVEL, 0, 60},
    {TASK_DELETE_SCHEDULE, Lane::Synchronisation, Records::Removed, handleDelete, QX2_CMD_DEL_SCHEDULE, 0,
     60},
    {TASK_DELETE_HOLIDAY_GROUP, Lane::Synchronisation, Records::Removed, handleDelete,
     QX2_CMD_DEL_HOLIDAY_GROUP, 0, 60},
    {TASK_DELETE_DOOR, Lane::Synchronisation, Records::Removed, handleDelete, QX2_CMD_DEL_DOOR, 0, 60},
    {TASK_DELETE_ALL, Lane::Synchronisation, Records::Removed, handleDelAll, 0, 0, 60},
    {TASK_GET_DOOR_STATUS, Lane::Main, Records::Untouched, handleGetDoorStatus, QX2_CMD_GET_DOOR_STATUS, 1},
    {TASK_SET_DOOR, Lane::Synchronisation, Records::Removed, handleSetDoor, QX2_CMD_SET_DOOR, 0, 30},
    {TASK_OPEN_DOOR, Lane::Main, Records::Untouched, toDoors, QX2_CMD_UNLOCK_DOOR, 0, 10, build},
    {TASK_LOCK_DOOR, Lane::Main, Records::Untouched, toDoors, QX2_CMD_LOCK_DOOR, 4, 10, build},
    {TASK_UNLOCK_DOOR, Lane::Main, Records::Untouched, toDoors, QX2_CMD_UNLOCK_DOOR, 4, 10, build},
    {TASK_CLEAR_DOOR_ALARM, Lane::Main, Records::Untouched, toDoors, QX2_CMD_CLEAR_DOOR_ALARM, 0, 10, build},
    {TASK_CLEAR_APB, Lane::Main, Records::Untouched, toDoors, QX2_CMD_CLEAR_APB_ZONE, 1, 10, apbDoor},
    {TASK_GET_DEVICE_USERS, Lane::Main, Records::Untouched, toDevice, QX2_CMD_GET_USER, ANY_FLAG, 60,
     usersToList},
    {TASK_DELETE_DEVICE_USERS, Lane::Synchronisation, Records::Removed, toDevice, QX2_CMD_DEL_USER, 0, 60,
     usersToDelete},
    {TASK_IMPORT_USERS_FROM_DEVICE, Lane::Main, Records::Untouched, toDevice, QX2_CMD_GET_USER, 0, 60,
     usersToImport},
    {TASK_EXPORT_USERS_TO_DEVICE, Lane::Synchronisation, Records::Sent, handleExportUsersToDevice, 0, 0, 60},
    {TASK_SET_FIRE_ALARM, Lane::Main, Records::Untouched, toDevice, QX2_CMD_SET_FIRE_ALARM, 0, 60, fireAlarm},
    {TASK_RUN_ACTION, Lane::Alarms, Records::Untouched, handleAction, QX2_CMD_RUN_ACTION, 0, 60},
    {TASK_FINGERPRINT_FORMAT_CHANGED, Lane::Synchronisation, Records::Removed, handleFingerprintFormatChanged,
     0, 0, 60},
    {TASK_REFRESH_DEVICE_STATUS, Lane::Statuses, Records::Untouched, handleRefreshStatus},
};

}  // namespace

const DeviceCommand& deviceCommandOf(int task) {
  static constexpr DeviceCommand none = {0, Lane::Main, Records::Untouched, undefined};
  const auto found = std::find_if(std::begin(commands), std::end(commands),
                                  [task](const DeviceCommand& command) { return command.task == task; });
  return found == std::end(commands) ? none : *found;
}

// A task at work

DeviceRequestPtr DeviceTask::newRequest() const {
  const auto request = std::make_shared<DeviceRequest>(task);
  request->timeout = command.timeout;
  request->records = command.records;
  request->udp = command.command >= QX2_CMD_UDP_DISCOVER;
  if (command.records == Records::Sent) begin(request);
  return request;
}

packet_ptr DeviceTask::newFrame() const {
  const packet_ptr frame = packet::createCommandPacket(command.command, 0);
  frame->setUInt16(QX2_OPTION, command.option);
  return frame;
}

DeviceRequestPtr DeviceTask::refuse(int code, const char* why) const {
  log(Error, "SYS") << why << task->str();
  task->setResponseCode(code);
  return nullptr;
}

const ptree* deviceRows(const ptree& parameter) {
  const ptree* own = findChild(parameter, "SyncHelper");
  return findChild(own ? *own : parameter, "DeviceCollection.rows");
}

const ptree* doorRows(const ptree& parameter) {
  const ptree* rows = findChild(parameter, "DoorCollection.rows");
  return rows && !rows->empty() ? rows : nullptr;
}

// Senders

void pushForAll(std::uint16_t command, std::uint32_t device, DeviceRequest& request, CargoPtr cargo) {
  const packet_ptr frame = packet::createCommandPacket(command, device);
  frame->setUInt16(QX2_OPTION, 1);
  request.pushRequestPacket(device, frame, std::move(cargo));
}

DeviceRequestPtr toDevice(const DeviceTask& task) {
  const std::uint32_t device = idOf(task.parameter(), "Device.id");
  if (device == 0) return task.refuse(task.command.task == TASK_UPDATE_DEVICE ? 103 : 104, "no device id: ");
  const packet_ptr frame = task.newFrame();
  if (!task.command.fill(frame, task.parameter())) return task.refuse(104, "failed to build payload: ");
  const DeviceRequestPtr request = task.newRequest();
  request->pushRequestPacket(device, frame);
  return request;
}

DeviceRequestPtr toDevices(const DeviceTask& task) {
  const ptree* rows = deviceRows(task.parameter());
  if (!rows) return task.refuse(104, "no device collection: ");
  const DeviceRequestPtr request = task.newRequest();
  for (const auto& [key, row] : *rows) request->pushRequestPacket(idOf(row), task.newFrame());
  return request;
}

// A door is served by the terminal at the head of the line of its devices. If one of the doors has none,
// nothing is sent.
DeviceRequestPtr toDoors(const DeviceTask& task) {
  const ptree* rows = doorRows(task.parameter());
  if (!rows) return task.refuse(601, "no door collection object: ");
  const DeviceRequestPtr request = task.newRequest();
  for (const auto& [key, row] : *rows) {
    const std::uint32_t master = DoorHelper::getMasterDeviceOnDoor(connection(), idOf(row));
    ptree door;
    door.put_child("DoorCollection.rows", ptree()).push_back({"", row});
    const packet_ptr frame = task.newFrame();
    if (task.command.fill(frame, door)) request->pushRequestPacket(master, frame);
  }
  return request;
}
