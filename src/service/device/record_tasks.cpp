#include "common/configuration.h"
#include "common/logger.h"
#include "service/device/device_sync.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/protocol/device_packet_builder.h"

// Users and access rules: bringing terminals up to date, and reading and deleting what they have.

using quorvex::Configuration;
using quorvex::ptree;
using quorvex::database::requireStored;
using quorvex::database::SyncHelper;
using quorvex::database::SyncKind;
using quorvex::database::syncKinds;
using quorvex::database::SyncTraits;

namespace {

// The kind whose service task of that sort is the given one.
SyncKind kindOf(int SyncTraits::*sort, int task) {
  return *std::find_if(std::begin(syncKinds), std::end(syncKinds),
                       [&](SyncKind kind) { return traitsOf(kind).*sort == task; });
}

}  // namespace

bool concernsRecords(int task) {
  return isSynchronisation(task) || (task >= TASK_DELETE_ACCESS_GROUP && task <= TASK_DELETE_ALL) ||
         task == TASK_RESET_DEVICE_CONFIG || task == TASK_FACTORY_RESET_DEVICE || task == TASK_SET_DOOR ||
         task == TASK_DELETE_DEVICE_USERS || task == TASK_EXPORT_USERS_TO_DEVICE ||
         task == TASK_FINGERPRINT_FORMAT_CHANGED;
}

void noteLosses(const DeviceRequest& request) {
  std::map<SyncKind, SyncHelper::Devices> lost;
  for (const auto& [device, command, code] : request.packetCodes())
    for (const SyncKind kind : syncKinds)
      if (command == traitsOf(kind).command + 2 || command == QX2_CMD_RESET_CONFIG)
        lost[kind].push_back(device);
  for (const auto& [kind, devices] : lost)
    requireStored(SyncHelper::setLastVersion(connection(), kind, devices, std::nullopt));
}

DeviceRequestPtr handleSync(const DeviceTask& task) {
  const SyncKind kind = kindOf(&SyncTraits::syncTask, task.command.task);
  const DeviceRequestPtr request = task.newRequest();
  if (kind == SyncKind::AccessGroups)
    request->timeout = std::max(1, Configuration::instance().syncAccessGroupTimeout());
  syncKind(kind, task.parameter(), *request);
  return request;
}

DeviceRequestPtr handleSyncUserAccessGroup(const DeviceTask& task) {
  const DeviceRequestPtr request = task.newRequest();
  syncUsers(task.parameter(), *request);
  syncKind(SyncKind::AccessGroups, task.parameter(), *request);
  return request;
}

// From the synchronisation resource: the records that it names, or all of them. Otherwise those that were
// deleted here and not yet on the terminal.
DeviceRequestPtr handleDelete(const DeviceTask& task) {
  const ptree* rows = deviceRows(task.parameter());
  if (!rows) return task.refuse(104, "no device collection: ");
  const SyncKind kind = kindOf(&SyncTraits::deleteTask, task.command.task);
  const std::string key = traitsOf(kind).name + std::string("Collection.rows");
  const ptree* own = findChild(task.parameter(), "SyncHelper");
  const ptree* named = own ? findChild(*own, key.c_str()) : nullptr;

  const DeviceRequestPtr request = task.newRequest();
  for (const std::uint32_t device : idsOf(*rows)) {
    if (own && !named) {
      pushForAll(task.command.command, device, *request);
      continue;
    }
    ptree records;
    ptree& list = records.put_child(key, named ? *named : ptree());
    if (!named)
      for (const auto& entity : SyncHelper::getDeletedByDevice(
               connection(), kind, SyncHelper::getTaken(connection(), kind, {device}).front()))
        entity->save(list.push_back({"", ptree()})->second);
    const packet_ptr frame = task.newFrame();
    if (!list.empty() && DevicePacketBuilder().build(frame, records, 0))
      request->pushRequestPacket(device, frame);
  }
  return request;
}

DeviceRequestPtr handleDelAll(const DeviceTask& task) {
  constexpr std::pair<const char*, std::uint16_t> flags[] = {
      {"user", QX2_CMD_DEL_USER},
      {"accessgroup", QX2_CMD_DEL_ACCESS_GROUP},
      {"accesslevel", QX2_CMD_DEL_ACCESS_LEVEL},
      {"schedule", QX2_CMD_DEL_SCHEDULE},
      {"holidays", QX2_CMD_DEL_HOLIDAY_GROUP},
      {"door", QX2_CMD_DEL_DOOR},
      {"blacklist", QX2_CMD_DEL_BLACK_LIST},
  };
  const std::uint32_t device = idOf(task.parameter(), "SyncHelper.device.id");
  const DeviceRequestPtr request = task.newRequest();
  for (const auto& [flag, command] : flags)
    if (task.parameter().get(std::string("SyncHelper.access_control.") + flag, false))
      pushForAll(command, device, *request);
  return request;
}

DeviceRequestPtr handleGetAll(const DeviceTask& task) {
  const DeviceRequestPtr request = task.newRequest();
  const ptree* devices = findChild(task.parameter(), "ACInfoInServer");
  if (!devices) return request;
  for (const auto& [key, row] : *devices) {
    const std::uint32_t device = idOf(row, "Device.id");
    if (device == 0) continue;
    const packet_ptr users = packet::createCommandPacket(QX2_CMD_GET_USER, device);
    users->setUInt16(QX2_OPTION, ANY_FLAG);
    users->setUInt32(QX2_PARAM1, 0xFFFF);
    request->pushRequestPacket(device, users);
    for (const std::uint16_t command :
         {QX2_CMD_GET_ACCESS_GROUP, QX2_CMD_GET_ACCESS_LEVEL, QX2_CMD_GET_DOOR, QX2_CMD_GET_HOLIDAY_GROUP,
          QX2_CMD_GET_SCHEDULE, QX2_CMD_GET_BLACK_LIST})
      pushForAll(command, device, *request);
  }
  return request;
}
