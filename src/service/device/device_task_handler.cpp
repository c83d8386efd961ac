#include "service/device/device_task_handler.h"

#include <algorithm>

#include "common/logger.h"
#include "data/device.h"
#include "database/door_helper.h"
#include "service/device/device_status.h"
#include "service/device/device_sync.h"
#include "service/device/device_tasks.h"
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
  else
    for (const std::uint32_t device : task.links.getConnectedDevices())
      updateDeviceStatus(task.links, device);
  return nullptr;
}

const DeviceCommand commands[] = {
    {TASK_UPDATE_DEVICE, toDevice, QX2_CMD_GET_CONFIG, 0, 10, allBlocks},
    {TASK_UDP_DISCOVER, handleUdpDiscover, QX2_CMD_UDP_DISCOVER},
    {TASK_UDP_GET_CONFIG, toDevice, QX2_CMD_UDP_GET_CONFIG, 0, 10, lanBlock},
    {TASK_UDP_SET_CONFIG, toDevice, QX2_CMD_UDP_SET_CONFIG, 0, 10, lanSettings},
    {TASK_TCP_DISCOVER, handleTcpDiscover},
    {TASK_SCAN_CARD, toDevice, QX2_CMD_SCAN_CARD, 0, 30},
    {TASK_ERASE_CARD, toDevice, QX2_CMD_ERASE_CARD},
    {TASK_WRITE_CARD, toDevice, QX2_CMD_WRITE_CARD},
    {TASK_SCAN_FINGERPRINT, toDevice, QX2_CMD_SCAN_FINGERPRINT, 0, 30, scanOptions},
    {TASK_VERIFY_FINGERPRINT, toDevice, QX2_CMD_VERIFY_FINGERPRINT, 0, 30, templates},
    {TASK_CONNECT_DEVICE, nullptr},
    {TASK_DISCONNECT_DEVICE, nullptr},
    {TASK_RESTORE_CONNECTION, nullptr},
    {TASK_REGISTER_DEVICE, handleRegisterDevice, QX2_CMD_RS485_SET_SLAVE},
    {TASK_UNREGISTER_DEVICE, handleUnregisterDevice, QX2_CMD_RS485_SET_SLAVE},
    {TASK_GET_WAITING_DEVICES, nullptr},
    {TASK_DISCOVER_SLAVES, handleDiscoverSlaves, QX2_CMD_RS485_DISCOVER},
    {TASK_GET_CONFIG, toDevice, QX2_CMD_GET_CONFIG, 0, 10, allBlocks},
    {TASK_SET_CONFIG, handleSetConfig, QX2_CMD_SET_CONFIG},
    {TASK_SYNC_ACCESS_GROUP, handleSync, 0, 0, 60},
    {TASK_SYNC_USER_ACCESS_GROUP, handleSyncUserAccessGroup, 0, 0, 60},
    {TASK_SYNC_ACCESS_LEVEL, handleSync, 0, 0, 60},
    {TASK_SYNC_DOOR, handleSync, 0, 0, 60},
    {TASK_SYNC_SCHEDULE, handleSync, 0, 0, 60},
    {TASK_SYNC_HOLIDAY_GROUP, handleSync, 0, 0, 60},
    {TASK_SYNC_BLACKLIST, handleSync, 0, 0, 60},
    {TASK_UPLOAD_LOG, handleUploadLog, QX2_CMD_GET_LOG, 0, 60},
    {TASK_START_LOG_MONITORING, handleStartMonitoring, 0, 0, 30},
    {TASK_GET_DEVICE_TIME, toDevice, QX2_CMD_GET_TIME},
    {TASK_SET_DEVICE_TIME, toDevice, QX2_CMD_SET_TIME, 0, 10, time},
    {TASK_UPDATE_FIRMWARE, handleUpdateFirmware, QX2_CMD_UPDATE_FIRMWARE, 0, 60},
    {TASK_UPDATE_RESOURCE, handleUpdateResource, QX2_CMD_UPDATE_RESOURCE},
    {TASK_RESET_DEVICE, toDevices, QX2_CMD_REBOOT_DEVICE, 0, 60},
    {TASK_RESET_DEVICE_CONFIG, toDevices, QX2_CMD_RESET_CONFIG, 1, 60},
    {TASK_FACTORY_RESET_DEVICE, toDevices, QX2_CMD_RESET_CONFIG, 1, 60},
    {TASK_GET_ACCESS_GROUP, toDevices, QX2_CMD_GET_ACCESS_GROUP, 1, 60},
    {TASK_GET_ACCESS_LEVEL, toDevices, QX2_CMD_GET_ACCESS_LEVEL, 1, 60},
    {TASK_GET_SCHEDULE, toDevices, QX2_CMD_GET_SCHEDULE, 1, 60},
    {TASK_GET_HOLIDAY_GROUP, toDevices, QX2_CMD_GET_HOLIDAY_GROUP, 1, 60},
    {TASK_GET_DOOR, toDevices, QX2_CMD_GET_DOOR, 1, 60},
    {TASK_GET_ALL, handleGetAll, 0, 0, 60},
    {TASK_DELETE_ACCESS_GROUP, handleDelete, QX2_CMD_DEL_ACCESS_GROUP, 0, 60},
    {TASK_DELETE_ACCESS_LEVEL, handleDelete, QX2_CMD_DEL_ACCESS_LEVEL, 0, 60},
    {TASK_DELETE_SCHEDULE, handleDelete, QX2_CMD_DEL_SCHEDULE, 0, 60},
    {TASK_DELETE_HOLIDAY_GROUP, handleDelete, QX2_CMD_DEL_HOLIDAY_GROUP, 0, 60},
    {TASK_DELETE_DOOR, handleDelete, QX2_CMD_DEL_DOOR, 0, 60},
    {TASK_DELETE_ALL, handleDelAll, 0, 0, 60},
    {TASK_GET_DOOR_STATUS, handleGetDoorStatus, QX2_CMD_GET_DOOR_STATUS, 1},
    {TASK_SET_DOOR, handleSetDoor, QX2_CMD_SET_DOOR, 0, 30},
    {TASK_OPEN_DOOR, toDoors, QX2_CMD_UNLOCK_DOOR, 0, 10, build},
    {TASK_LOCK_DOOR, toDoors, QX2_CMD_LOCK_DOOR, 4, 10, build},
    {TASK_UNLOCK_DOOR, toDoors, QX2_CMD_UNLOCK_DOOR, 4, 10, build},
    {TASK_CLEAR_DOOR_ALARM, toDoors, QX2_CMD_CLEAR_DOOR_ALARM, 0, 10, build},
    {TASK_CLEAR_APB, toDoors, QX2_CMD_CLEAR_APB_ZONE, 1, 10, apbDoor},
    {TASK_GET_DEVICE_USERS, toDevice, QX2_CMD_GET_USER, ANY_FLAG, 60, usersToList},
    {TASK_DELETE_DEVICE_USERS, toDevice, QX2_CMD_DEL_USER, 0, 60, usersToDelete},
    {TASK_IMPORT_USERS_FROM_DEVICE, toDevice, QX2_CMD_GET_USER, 0, 60, usersToImport},
    {TASK_SET_FIRE_ALARM, toDevice, QX2_CMD_SET_FIRE_ALARM, 0, 60, fireAlarm},
    {TASK_RUN_ACTION, handleAction, QX2_CMD_RUN_ACTION, 0, 60},
    {TASK_FINGERPRINT_FORMAT_CHANGED, handleFingerprintFormatChanged, 0, 0, 60},
    {TASK_REFRESH_DEVICE_STATUS, handleRefreshStatus},
};

}  // namespace

DeviceRequestPtr DeviceTaskHandler::handleTask(const ServiceTaskPtr& task) const {
  static constexpr DeviceCommand none = {0, undefined};
  const auto found =
      std::find_if(std::begin(commands), std::end(commands),
                   [&task](const DeviceCommand& command) { return command.task == task->command(); });
  const DeviceCommand& command = found == std::end(commands) ? none : *found;
  return command.make ? command.make({task, command, links_}) : nullptr;
}

bool DeviceTaskHandler::handleCallbackTask(const ServiceTaskPtr& task) const {
  using Fill = void (*)(const ptree& parameter, DeviceRequest& request);
  const Fill fill = task->command() == TASK_SYNC_ALL                 ? handleSyncAll
                    : task->command() == TASK_SYNC_USER              ? syncUsers
                    : task->command() == TASK_EXPORT_USERS_TO_DEVICE ? handleExportUsersToDevice
                                                                     : nullptr;
  if (!fill) return false;
  const auto request = std::make_shared<DeviceCallbackRequest>(task, callback);
  request->timeout = 60;
  request->transaction(true);
  int code = 0;
  try {
    fill(task->parameter(), *request);
  } catch (...) {
    code = logException();
  }
  request->transaction(false, code);
  return true;
}

// A task at work

DeviceRequestPtr DeviceTask::newRequest() const {
  const auto request = std::make_shared<DeviceRequest>(task);
  request->timeout = command.timeout;
  request->udp = command.command >= QX2_CMD_UDP_DISCOVER;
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

void pushForAll(std::uint16_t command, std::uint32_t device, DeviceRequest& request) {
  const packet_ptr frame = packet::createCommandPacket(command, device);
  frame->setUInt16(QX2_OPTION, 1);
  request.pushRequestPacket(device, frame);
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
