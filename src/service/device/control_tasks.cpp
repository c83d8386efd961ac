#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "database/door_helper.h"
#include "database/log_helper.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/protocol/device_packet_builder.h"
#include "service/service_manager.h"

// Doors, outputs and event logs.

using quorvex::ptree;
using quorvex::database::DeviceHelper;
using quorvex::database::DoorHelper;
using quorvex::database::LogHelper;

// One frame for each door, which asks for all doors of its terminal. Doors without a terminal are left out.
DeviceRequestPtr handleGetDoorStatus(const DeviceTask& task) {
  const ptree* rows = doorRows(task.parameter());
  DoorHelper::Ids doors;
  if (!rows)
    doors = DoorHelper::getDoorIds(connection());
  else
    for (const auto& [key, row] : *rows) doors.push_back(idOf(row));

  const DeviceRequestPtr request = task.newRequest();
  const auto masters = DoorHelper::getMasterDevices(connection(), doors);
  for (const auto door : doors) {
    const auto master = masters.find(door);
    if (master == masters.end())
      log(Warning, "SYS") << "no device found for door: " << door;
    else
      request->pushRequestPacket(master->second, task.newFrame());
  }
  return request;
}

// Each door in turn replaces all that its terminal has by those so far.
DeviceRequestPtr handleSetDoor(const DeviceTask& task) {
  const ptree* rows = doorRows(task.parameter());
  if (!rows) return task.refuse(601, "no door collection object: ");
  const DeviceRequestPtr request = task.newRequest();
  ptree doors;
  ptree& sent = doors.put_child("DoorCollection.rows", ptree());
  for (const auto& [key, row] : *rows) {
    const std::uint32_t master = DoorHelper::getMasterDeviceOnDoor(connection(), idOf(row));
    DoorHelper::getDoor(connection(), idOf(row))->save(sent.push_back({"", ptree()})->second);
    pushForAll(QX2_CMD_DEL_DOOR, master, *request);
    const packet_ptr frame = task.newFrame();
    if (DevicePacketBuilder().build(frame, doors, 0)) request->pushRequestPacket(master, frame);
  }
  return request;
}

DeviceRequestPtr handleAction(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "ActionCollection.rows");
  if (!rows) return task.refuse(104, "no action collection: ");
  const DeviceRequestPtr request = task.newRequest();
  for (const auto& [key, row] : *rows) {
    const std::uint32_t device = idOf(row, "output_device_id.id");
    const packet_ptr frame = task.newFrame();
    if (device == 0)
      log(Error, "SYS") << "output device id not defined";
    else if (DevicePacketBuilder().build(frame, row, 0))
      request->pushRequestPacket(device, frame);
  }
  return request;
}

// Event logs. Slaves have none of their own: their master keeps their events.

bool asksForLastEvent(const ptree& upload) {
  return !upload.get("goes_on", false);
}

DeviceRequestPtr handleUploadLog(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows");
  const std::uint32_t device = idOf(task.parameter(), "Device.id");
  const std::vector<std::uint32_t> devices = rows     ? idsOf(*rows)
                                             : device ? std::vector<std::uint32_t>{device}
                                                      : DeviceHelper::getAllDeviceIds(connection());
  const DeviceRequestPtr request = task.newRequest();
  for (const std::uint32_t id : devices) {
    if (id == 0 || DeviceHelper::isSlaveDevice(connection(), id)) continue;
    const packet_ptr frame = task.newFrame();
    const std::uint32_t last = LogHelper::getLastLogIndex(connection(), id);
    const bool withLast = last > 0 && asksForLastEvent(task.parameter());
    const auto limit = task.parameter().get<std::uint32_t>("limit", 0);
    frame->setUInt32(QX2_PARAM1, withLast ? last - 1 : last);
    frame->setUInt32(QX2_PARAM2, withLast && limit == 1 ? 2 : limit);  // the last one is nothing new
    request->pushRequestPacket(id, frame);
  }
  return request;
}

void postOwnTask(int command, std::uint32_t device, int retry, bool goesOn) {
  constexpr int AT_ONCE = 1000;
  ptree parameter;
  parameter.put("Device.id", device);
  if (command == TASK_UPLOAD_LOG) parameter.put("limit", AT_ONCE);
  if (retry > 0) parameter.put("retry", retry);
  if (goesOn) parameter.put("goes_on", true);
  const auto task = ServiceTask::createTask(command, std::move(parameter));
  task->setRequester(ServiceBase::Device);
  ServiceManager::instance()->postRequest(task);
}

// "Device.all": the setting has changed. Each terminal then either sends what it has and from then on its
// events as they come, or is told to keep them.
DeviceRequestPtr handleStartMonitoring(const DeviceTask& task) {
  const quorvex::Configuration& settings = quorvex::Configuration::instance();
  const bool fetches = settings.fetchesEvents();
  const std::uint32_t device = idOf(task.parameter(), "Device.id");
  if (device == 0 && idOf(task.parameter(), "Device.all") != 0) {
    log(Info, "SYS") << "start change log sync mode : " << settings.logSyncMethod();
    for (const std::uint32_t each : task.links.getConnectedDevices())
      postOwnTask(fetches ? TASK_UPLOAD_LOG : TASK_START_LOG_MONITORING, each);
  }
  if (!task.links.isConnectedDevice(device)) return nullptr;

  log(Info, "SYS") << (fetches ? "request start monitoring: " : "request stop monitoring: ") << device;
  const packet_ptr frame =
      packet::createCommandPacket(fetches ? QX2_CMD_START_LOG_MON : QX2_CMD_STOP_LOG_MON, 0);
  if (fetches) {
    frame->setUInt32(QX2_PARAM1, LogHelper::getLastLogIndex(connection(), device));
    frame->setUInt32(QX2_PARAM2, task.parameter().get<std::uint32_t>("limit", 0));
  }
  const DeviceRequestPtr request = task.newRequest();
  request->pushRequestPacket(device, frame);
  return request;
}
