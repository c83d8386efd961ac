#include "rest/device_handler.h"

#include "common/configuration.h"
#include "data/device.h"
#include "database/device_helper.h"
#include "database/door_helper.h"
#include "database/due_settings.h"
#include "database/masked_device.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "rest/report.h"
#include "rest/resource.h"

using namespace rest;
using namespace quorvex::database;
using quorvex::data::Device;
using quorvex::data::DevicePtr;
using Devices = DeviceHelper::Ids;

namespace {

// Tasks get lists of devices in this form: {"total": 2, "rows": [{"id": 5}, {"id": 6}]}
void putDevices(ptree& parameter, const char* key, const Devices& ids) {
  ptree& collection = parameter.put_child(key, ptree());
  collection.put("total", ids.size());
  ptree& rows = collection.put_child("rows", ptree());
  for (const std::uint32_t id : ids) rows.push_back({"", ptree()})->second.put("id", id);
}

// Those that the request names. "*" stands for all that the list would show.
Devices chosen(const WebRequest& request, const Ids& ids, int notANumber) {
  if (isAll(ids)) {
    const ListQuery query = getListQuery(request);
    return DeviceHelper::getDeviceIds(connection(), query.terms, query.group);
  }
  const Numbers numbers = toNumbers(ids, notANumber);
  return {numbers.begin(), numbers.end()};
}

void requireRegistered(const Devices& ids) {
  require(!ids.empty(), 301);
  for (const std::uint32_t id : ids) require(DeviceHelper::stillExist(connection(), id), 301);
}

void validate(Device& device, const Devices& ids) {
  const bool fullAccess = device.getValueBool(Device::_ENABLE_FULL_ACCESS);
  require(!fullAccess || !DeviceHelper::includedInAccessGroup(connection(), ids), 302);
  require(device.getAdminUsers().size() <= 10, 303);
}

// --- Registration and settings

void listDevices(WebRequest& request, const ListQuery& query) {
  int total = 0;
  const auto devices = DeviceHelper::getDevices(connection(), query.terms, query.offset, query.limit,
                                                query.group, query.orders, total);
  const auto masked = [](const Device& device, ptree& tree) { saveMaskedDevice(connection(), device, tree); };
  answerList(request, "Device", total, devices, masked, Keep);
}

// When devices come, go or move: masters have other slaves, doors go with their readers, and levels with many
// doors name to each terminal only its own.
void synchroniseDoors() {
  DeviceHandler::sendDueSettings(Device::Rs485Block);
  post(TASK_SYNC_ACCESS_LEVEL);
  post(TASK_SYNC_DOOR);
}

// Their readers may open doors that are on no terminal yet, or on another one.
void registerDevices(WebRequest& request) {
  synchroniseDoors();
  ptree parameter = request.json();
  if (!parameter.get_child_optional("DeviceCollection.rows"))
    parameter.put_child("DeviceCollection.rows", ptree()).push_back({"", request.json().get_child("Device")});
  attach(request, TASK_REGISTER_DEVICE, std::move(parameter)).setSync(false);
}

void createDevices(WebRequest& request) {
  auto devices = loadEach<Device>(request, "Device");
  require(!devices.empty(), 700);
  for (Device& device : devices)
    if (device.isSet(Device::_DEVICE_ID))
      validate(device, {static_cast<std::uint32_t>(device.getValueInt(Device::_DEVICE_ID))});
  createEach(
      request, "Device", devices, Device::_DEVICE_ID, 304,
      [](const Device& device) { return DeviceHelper::createDevice(connection(), device); }, registerDevices);
}

// Says so when doors of these devices cannot work, since their relay or another reader hangs elsewhere.
void reportTornDoors(WebRequest& request, const Devices& ids) {
  std::string names;
  for (const std::string& door : DoorHelper::getTornDoors(connection(), ids))
    names += (names.empty() ? "" : ", ") + door;
  if (names.empty()) return;
  request.response.setErrorCode(1);
  request.response.setErrorMessage("These doors have devices on several RS-485 lines and must be edited: " +
                                   names);
}

// Slaves that a new list leaves out are deleted, and take no more commands.
void unregisterDeleted(const Devices& slaves) {
  Devices deleted;
  for (const std::uint32_t id : slaves)
    if (!DeviceHelper::stillExist(connection(), id)) deleted.push_back(id);
  if (deleted.empty()) return;
  ptree parameter;
  putDevices(parameter, "DeviceCollection", deleted);
  post(TASK_UNREGISTER_DEVICE, std::move(parameter));
}

Devices change(WebRequest& request, const Ids& named) {
  auto device = load<Device>(request, "Device", 702);
  Transaction transaction(connection());  // or slaves could get a master that is deleted after the test
  const Devices ids = chosen(request, named, 301);
  requireRegistered(ids);
  validate(device, ids);
  const Devices slaves = device.isSet(Device::_SLAVE_DEVICES)
                             ? DeviceHelper::getSlaveDeviceIds(connection(), ids.front())
                             : Devices();
  require(transaction.finish(DeviceHelper::updateDevice(connection(), ids, device)), 800);
  unregisterDeleted(slaves);
  if (device.isSet(Device::_PARENT_DEVICE_ID)) {
    ptree parameter;
    putDevices(parameter, "DeviceCollection", ids);
    post(TASK_REGISTER_DEVICE, std::move(parameter));  // with the terminals that they hang on now
    reportTornDoors(request, ids);
  }
  if (device.isSet(Device::_PARENT_DEVICE_ID) || device.isSet(Device::_SLAVE_DEVICES)) synchroniseDoors();
  // Browsers are shown the status anew. Only the device service knows whether the terminal is there.
  if (request.json().get_optional<int>("Device.rs485.mode"))
    for (const std::uint32_t id : ids) {
      ptree parameter;
      parameter.put("Device.id", id);
      post(TASK_REFRESH_DEVICE_STATUS, std::move(parameter));
    }
  return ids;
}

// Sends these blocks of the stored settings to the terminals.
void setConfig(WebRequest& request, const Devices& ids, int blocks) {
  if (blocks == 0) return;
  ptree parameter;
  putDevices(parameter, "DeviceCollection", ids);
  parameter.put("mask", blocks);
  attach(request, TASK_SET_CONFIG, std::move(parameter)).setSync(false);
}

void updateDevice(WebRequest& request) {
  const Devices ids = change(request, {request.id});
  audit(request, AuditHelper::Updated, request.id);
  setConfig(request, ids, Device::getConfigMask(request.json().get_child("Device")));
}

void updateDevices(WebRequest& request) {
  const Ids named = getId(request);
  require(!named.empty(), 103);
  const Devices ids = change(request, named);
  audit(request, AuditHelper::Updated, getParameter(request, "id"));
  setConfig(request, ids, Device::LanBlock | Device::Rs485Block);
}

void remove(WebRequest& request, const Devices& ids) {
  requireRegistered(ids);
  require(DeviceHelper::removeDevices(connection(), ids), 800);
  DeviceHandler::unregister(request, ids);
}

void removeDevice(WebRequest& request) {
  remove(request, chosen(request, {request.id}, 1000));
  audit(request, AuditHelper::Deleted, "Device", request.id);
}

void removeDevices(WebRequest& request) {
  const Ids named = getId(request);
  const Devices ids =
      named.empty() ? DeviceHelper::getDeviceIds(connection(), {}, 0) : chosen(request, named, 1000);
  if (!named.empty() || !ids.empty()) remove(request, ids);
  audit(request, AuditHelper::Deleted, "Device", named.empty() ? "all" : getParameter(request, "id"));
}

// --- Commands

// Passes the body on with the device of the path.
Operation toDevice(int command) {
  return [command](WebRequest& request) {
    ptree parameter = request.json();
    parameter.put("Device.id", request.id);
    attach(request, command, std::move(parameter));
  };
}

// What the device service needs to know of a terminal in order to reach it.
Operation toRegisteredDevice(int command) {
  return [command](WebRequest& request) {
    const DevicePtr device = DeviceHelper::getDevice(connection(), toNumber(request.id, 301));
    require(device != nullptr, 301);
    ptree parameter;
    device->save(parameter.put_child("Device", ptree()));
    attach(request, command, std::move(parameter)).setSync(false);
  };
}

// Has the devices do one of the things that alarms can have them do.
Operation runAction(int function) {
  return [function](WebRequest& request) {
    const auto devices = request.json().get_child_optional("DeviceCollection.rows");
    require(devices.has_value(), 700);
    ptree parameter;
    parameter.put("ActionCollection.total", devices->size());
    ptree& rows = parameter.put_child("ActionCollection.rows", ptree());
    for (const auto& [key, device] : *devices) {
      ptree& action = rows.push_back({"", ptree()})->second;
      action.put("output_device_id.id", device.get<std::uint32_t>("id", 0));
      action.put("output_type", 0);
      action.put("output_function_mask", function);
    }
    attach(request, TASK_RUN_ACTION, std::move(parameter));
  };
}

// Whoever tells one terminal after the other is not held up by silent ones.
void setFireAlarm(WebRequest& request) {
  ptree parameter;
  parameter.put("Device.id", request.id);
  parameter.put("activate", getParameter(request, "activate") == "true");
  attach(request, TASK_SET_FIRE_ALARM, std::move(parameter));
  request.patience = std::chrono::seconds(2);
}

// The task learns of slaves too, since they make its answer "partially".
void syncDevices(WebRequest& request) {
  Devices masters, slaves;
  if (const auto rows = request.json().get_child_optional("DeviceCollection.rows"))
    for (const auto& [key, row] : *rows)
      if (const auto id = row.get<std::uint32_t>("id", 0))
        (DeviceHelper::isSlaveDevice(connection(), id) ? slaves : masters).push_back(id);
  require(!masters.empty(), 103);
  ptree parameter;
  putDevices(parameter, "DeviceCollection", masters);
  putDevices(parameter, "DeviceCollectionExcluded", slaves);
  parameter.put("SyncOption.clean", getParameter(request, "clean") == "true");
  attach(request, TASK_SYNC_ALL, std::move(parameter));
}

// --- The users on a terminal, who need not be the site's

void putQuery(const WebRequest& request, ptree& parameter) {
  ptree& query = parameter.put_child("Query", ptree());
  for (const char* name : {"limit", "page", "flag"})
    if (hasParameter(request, name)) query.put(name, getParameter(request, name));
}

// A terminal may have a hundred thousand. A browser gets them page by page.
void limitPage(ptree& query) {
  constexpr int most = 2000;
  const int limit = query.get("limit", 0);
  if (limit < 1 || limit > most) query.put("limit", most);
}

// Those that the request names. Without ids, or for "*", it means all of them.
void putUsers(const WebRequest& request, ptree& parameter) {
  if (!hasParameter(request, "id") || getParameter(request, "id") == "*") return;
  const Ids ids = getId(request);
  require(!ids.empty(), 105);
  ptree& users = parameter.put_child("UserCollection", ptree());
  for (const std::string& id : ids) users.push_back({"", ptree()})->second.put("user_id", id);
}

Operation toUsers(int command) {
  return [command](WebRequest& request) {
    ptree parameter;
    putUsers(request, parameter);
    putQuery(request, parameter);
    if (command == TASK_GET_DEVICE_USERS) limitPage(parameter.get_child("Query"));
    parameter.put("Device.id", request.id);
    attach(request, command, std::move(parameter));
  };
}

void importUsers(WebRequest& request) {
  ptree parameter;
  putUsers(request, parameter);
  if (getParameter(request, "id") == "*") putQuery(request, parameter);
  parameter.put("Device.id", request.id);
  parameter.put("operator_id", operatorOf(request));
  // Now: the terminal may be told more before its answer is read.
  parameter.put("version", SyncHelper::getVersionOfItsUsers(connection(), toNumber(request.id)));
  attach(request, TASK_IMPORT_USERS_FROM_DEVICE, std::move(parameter));
}

void factoryReset(WebRequest& request) {
  require(request.json().get_child_optional("DeviceCollection.rows").has_value(), 30);
  attach(request, TASK_FACTORY_RESET_DEVICE);
}

void updateResource(WebRequest& request) {
  const ptree& body = request.json();
  const auto rowsOf = [&body](const char* collection) {
    const auto rows = body.get_child_optional(std::string(collection) + ".rows");
    return rows ? rows->size() : 0;
  };
  const std::size_t devices = rowsOf("DeviceCollection");
  require(devices != 0 && devices == body.get<std::size_t>("DeviceCollection.total", 0), 30);
  require(body.count("ResourceFile") != 0 || rowsOf("ResourceDataCollection") != 0, 30);
  attach(request, TASK_UPDATE_RESOURCE);
}

void doNothing(WebRequest&) {}

}  // namespace

void DeviceHandler::unregister(WebRequest& request, const std::vector<std::uint32_t>& ids) {
  synchroniseDoors();
  ptree parameter;
  putDevices(parameter, "DeviceCollection", ids);
  attach(request, TASK_UNREGISTER_DEVICE, std::move(parameter)).setSync(false);
}

void DeviceHandler::sendDueSettings(int blocks) {
  const Devices ids = getDevicesWithDueSettings(connection(), blocks);
  if (ids.empty()) return;
  ptree parameter;
  putDevices(parameter, "DeviceCollection", ids);
  post(TASK_SET_CONFIG, std::move(parameter));
}

void DeviceHandler::assignMapper() {
  constexpr int clearAlarm = 0x4, lock = 0x1001, unlock = 0x1002;  // as in trigger actions

  assign("/api/devices", {createDevices, listOf(listDevices), updateDevices, removeDevices});
  assign("/api/devices/\\d+", {400, toDevice(TASK_GET_CONFIG), updateDevice, removeDevice});
  assign("/api/devices/search", {doNothing, doNothing, doNothing, doNothing});  // the list has a search

  assign("/api/devices/report", postOnly(reportOf(listDevices, "report/device_report_view.json")));
  assign("/api/devices/waiting", {103, passOn(TASK_GET_WAITING_DEVICES)});
  assign("/api/devices/sync", {syncDevices});
  assign("/api/devices/reset", {passOn(TASK_RESET_DEVICE)});
  assign("/api/devices/reset_config", {passOn(TASK_RESET_DEVICE_CONFIG)});
  assign("/api/devices/factory_reset", {factoryReset});
  assign("/api/devices/lock", {runAction(lock)});
  assign("/api/devices/unlock", {runAction(unlock)});
  assign("/api/devices/clear_alarm", {runAction(clearAlarm)});
  assign("/api/firmwares/update", {passOn(TASK_UPDATE_FIRMWARE)});
  assign("/api/resources/update", {updateResource});

  assign("/api/devices/\\d+/connect", {toRegisteredDevice(TASK_CONNECT_DEVICE)});
  assign("/api/devices/\\d+/disconnect", {toRegisteredDevice(TASK_DISCONNECT_DEVICE)});
  assign("/api/devices/\\d+/discover", {toDevice(TASK_DISCOVER_SLAVES)});
  assign("/api/devices/\\d+/upload_log", {toDevice(TASK_UPLOAD_LOG)});
  assign("/api/devices/\\d+/set_fire_alarm", {setFireAlarm});
  assign("/api/devices/\\d+/users",
         {102, toUsers(TASK_GET_DEVICE_USERS), 102, toUsers(TASK_DELETE_DEVICE_USERS), 102});
  assign("/api/devices/\\d+/users/export", postOnly(importUsers));
  assign("/api/devices/\\d+/get_time", {102, toDevice(TASK_GET_DEVICE_TIME), 102, 102, 102});
  assign("/api/devices/\\d+/set_time", {102, 102, toDevice(TASK_SET_DEVICE_TIME), 102, 102});
  assign("/api/devices/\\d+/scan_card", postOnly(toDevice(TASK_SCAN_CARD)));
  assign("/api/devices/\\d+/erase_card", postOnly(toDevice(TASK_ERASE_CARD)));
  assign("/api/devices/\\d+/write_card", postOnly(toDevice(TASK_WRITE_CARD)));
  assign("/api/devices/\\d+/scan_fingerprint", postOnly(toDevice(TASK_SCAN_FINGERPRINT)));
  assign("/api/devices/\\d+/verify_fingerprint", postOnly(toDevice(TASK_VERIFY_FINGERPRINT)));
}
