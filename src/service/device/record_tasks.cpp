#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "database/user_helper.h"
#include "service/device/device_sync.h"
#include "service/device/device_tasks.h"
#include "service/device/late_terminals.h"
#include "service/device/record_kinds.h"
#include "service/protocol/device_packet_builder.h"
#include "service/service_base.h"

// Users and access rules: bringing terminals up to date, and reading and deleting what they have.

using quorvex::Configuration;
using quorvex::ptree;
using quorvex::database::DeviceHelper;
using quorvex::database::requireStored;
using quorvex::database::SyncHelper;
using quorvex::database::syncKinds;
using quorvex::database::UserHelper;

void noteLosses(const DeviceRequest& request) {
  // Who is only on the terminal is nothing that the site would have to send again.
  if (const ptree* named = findChild(request.task()->parameter(), "UserCollection")) {
    UserHelper::Ids ids;
    for (const auto& [key, user] : *named) ids.push_back(user.get("user_id", ""));
    if (UserHelper::uidsOf(connection(), ids).empty()) return;
  }
  std::map<SyncKind, SyncHelper::Devices> lost;
  for (const auto& frame : request.packetCodes())
    for (const SyncKind kind : syncKinds)
      if (frame.command == findCommands(&RecordCommands::kind, kind)->remove ||
          frame.command == QX2_CMD_RESET_CONFIG)
        lost[kind].push_back(frame.device);
  for (const auto& [kind, devices] : lost)
    requireStored(SyncHelper::setLastVersion(connection(), kind, devices, std::nullopt));
}

DeviceRequestPtr handleSyncAll(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows");
  // Without a list all terminals are due, once they count as never synchronised.
  if (task.parameter().get("SyncOption.clean", false) && !rows)
    requireStored(SyncHelper::resetLastSyncStatus(connection(), {}));
  const DeviceRequestPtr request = task.newRequest();
  if (task.task->requester() != ServiceBase::Device) {
    request->untilAll = true;
    for (const std::uint32_t device : rows ? idsOf(*rows) : task.links.getConnectedDevices())
      task.late.startsAnew(device);
  }
  const bool withUsers = Configuration::instance().sendsUsers();
  for (const SyncKind kind : syncKinds)
    kind == SyncKind::Users ? syncUsers(task, *request) : syncKind(kind, task, *request, !withUsers);
  return request;
}

DeviceRequestPtr handleSync(const DeviceTask& task) {
  const SyncKind kind = findCommands(&RecordCommands::syncTask, task.command.task)->kind;
  // Terminals that are away are sent them when they are back.
  if (kind == SyncKind::Users && followsAChange(*task.task) && !Configuration::instance().sendsUsers())
    requireStored(SyncHelper::oweUsers(connection()));
  const DeviceRequestPtr request = task.newRequest();
  request->untilAll = kind == SyncKind::Users && !followsAChange(*task.task);
  if (kind == SyncKind::AccessGroups)
    request->timeout = std::max(1, Configuration::instance().syncAccessGroupTimeout());
  kind == SyncKind::Users ? syncUsers(task, *request)
                          : syncKind(kind, task, *request, !Configuration::instance().sendsUsers());
  return request;
}

DeviceRequestPtr handleSyncUserAccessGroup(const DeviceTask& task) {
  const DeviceRequestPtr request = task.newRequest();
  syncUsers(task, *request);
  syncKind(SyncKind::AccessGroups, task, *request, !Configuration::instance().sendsUsers());
  return request;
}

DeviceRequestPtr handleExportUsersToDevice(const DeviceTask& task) {
  SyncHelper::Devices devices;
  if (const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows")) {
    for (const std::uint32_t device : idsOf(*rows)) {
      if (device == 0 || DeviceHelper::isSlaveDevice(connection(), device))
        log(Debug, "SYS") << "export ignored to slave device: " << device;
      else
        devices.push_back(device);
    }
  } else {
    devices = DeviceHelper::getAllParentDeviceIds(connection());
  }
  const DeviceRequestPtr request = task.newRequest();
  sendUsers(UserHelper::getUserIds(connection(), task.parameter()), devices,
            task.parameter().get("ExportOption.overwrite", false), *request);
  return request;
}

// From the synchronisation resource: the records that it names, or all of them. Otherwise those that were
// deleted here and not yet on the terminal.
DeviceRequestPtr handleDelete(const DeviceTask& task) {
  const ptree* rows = deviceRows(task.parameter());
  if (!rows) return task.refuse(104, "no device collection: ");
  const SyncKind kind = findCommands(&RecordCommands::deleteTask, task.command.task)->kind;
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
      for (const auto& row : SyncHelper::getDeletedRows(
               connection(), kind, SyncHelper::getTaken(connection(), kind, {device}).front()))
        list.push_back({"", ptree()})->second.put("id", row.id);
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
