#include <algorithm>

#include "data/date_time_util.h"
#include "data/device_setting.h"
#include "database/device_group_helper.h"
#include "database/device_helper.h"
#include "database/device_settings.h"
#include "database/door_helper.h"
#include "database/due_settings.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "database/user_helper.h"

namespace quorvex::database {

using data::Device;
using data::DevicePtr;

namespace {

constexpr int idInUse = 65663, nameInUse = 65664, refused = 65665;

// The device's own columns but for its id. A group or master 0 means none.
Columns columnsOf(const Device& device) {
  Columns columns;
  for (const data::Field* field : device.getArguments()) {
    if (field->index == Device::_DEVICE_ID) continue;
    const bool none = field->type == data::Reference && !device.getValueInt(field->index);
    columns.set(field->column, none ? Cell() : cellOf(device, *field));
  }
  return columns;
}

// No two rows have the same name, but a deleted device gives its name up.
bool freeName(Connection* connection, const Device& device, std::uint32_t id) {
  if (!device.isSet(Device::_NAME)) return true;
  const std::string name = device.getValueString(Device::_NAME);
  Statement rename(connection), others(connection);
  rename << "UPDATE T_DEV SET NM = SUBSTR(NM, 1, 40) || ' #' || DEVID WHERE DEL = 'Y' AND NM = " << name
         << " AND DEVID <> " << id;
  others << "SELECT 1 FROM T_DEV WHERE NM = " << name << " AND DEVID <> " << id;
  return rename.run() && !others.exists();
}

// An RS-485 line has one master, and its slaves have none of their own.
bool canHang(Connection* connection, const DeviceHelper::Ids& devices, std::uint32_t master) {
  Statement slaves(connection);
  slaves << "SELECT 1 FROM T_DEV WHERE DEL = 'N' AND PARENTDEVID IN " << devices;
  return !std::count(devices.begin(), devices.end(), master) &&
         DeviceHelper::stillExist(connection, master) && !DeviceHelper::isSlaveDevice(connection, master) &&
         !slaves.exists();
}

// Deleted groups keep their rows.
bool groupExists(Connection* connection, const Device& device) {
  const std::int64_t group = device.getValueInt(Device::_DEVICE_GROUP_ID);
  return !group || DeviceGroupHelper::stillExist(connection, group);
}

// Only slaves have none, which are listed with their masters.
bool losesGroup(Connection* connection, const DeviceHelper::Ids& devices, const Device& values) {
  if (!values.isSet(Device::_DEVICE_GROUP_ID) || values.getValueInt(Device::_DEVICE_GROUP_ID) ||
      values.isSet(Device::_PARENT_DEVICE_ID))
    return false;
  Statement grouped(connection);
  grouped << "SELECT 1 FROM T_DEV WHERE DEVGRUID IS NOT NULL AND DEVID IN " << devices;
  return grouped.exists();
}

bool operatorsExist(Connection* connection, Device& device) {
  for (const data::DeviceOperatorPtr& each : device.getAdminUsers())
    if (!UserHelper::stillExist(connection, each->getUserId().getValueString(data::User::_USER_ID)))
      return LastError::refuse("There is no such device operator.");
  return true;
}

// Before these devices get this master, or none: it and the former ones still have to take their new slaves,
// which are among a terminal's settings, beside the rate of the line.
bool noteNewSlaves(Connection* connection, const DeviceHelper::Ids& devices, std::uint32_t master) {
  Statement masters(connection);
  masters << "RS4BRT IS NOT NULL AND (DEVID = " << master
          << " OR DEVID IN (SELECT PARENTDEVID FROM T_DEV WHERE DEL = 'N' AND DEVID IN " << devices << "))";
  return devices.empty() || addDueSettings(connection, masters, Device::Rs485Block, "");
}

// Doors go with their devices.
bool changeMaster(Connection* connection, const DeviceHelper::Ids& devices, std::uint32_t master) {
  Statement others(connection);
  others << "SELECT value FROM " << devices
         << " EXCEPT SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND IFNULL(PARENTDEVID, 0) = " << master;
  const DeviceHelper::Ids moving = others.list<std::uint32_t>();
  return noteNewSlaves(connection, moving, master) && DoorHelper::devicesMove(connection, moving);
}

// Writes the row of a device that is registered. One that was deleted comes back without its old settings,
// but keeps the columns for which there is no new value.
bool enrol(Connection* connection, const Device& device) {
  const std::uint32_t id = device.getValueInt(Device::_DEVICE_ID);
  const std::uint32_t master = device.getValueInt(Device::_PARENT_DEVICE_ID);
  if (!id || (master && !canHang(connection, {id}, master)) || !groupExists(connection, device)) return false;
  if (!freeName(connection, device, id) || !changeMaster(connection, {id}, master)) return false;
  Columns columns = columnsOf(device);
  Statement deleted(connection), update(connection);
  deleted << "SELECT DEL FROM T_DEV WHERE DEVID = " << id;
  const std::optional<Row> row = deleted.first();
  if (!row) return columns.set("DEVID", id).insert(connection, "T_DEV");
  const bool comesBack = row->get<bool>("DEL");
  if (comesBack && !clearSettings(connection, id)) return false;
  update << "UPDATE T_DEV SET " << columns.set("DEL", std::string("N")).set("DELDT", Cell())
         << " WHERE DEVID = " << id;
  // It may still hold users who have been deleted since.
  return update.run() &&
         (!comesBack || SyncHelper::setLastVersion(connection, SyncKind::Users, {id}, std::nullopt));
}

bool deleteOtherSlaves(Connection* connection, const DeviceHelper::Ids& masters, Device& device) {
  DeviceHelper::Ids kept;
  for (const DevicePtr& slave : device.getSlaveDevices()) {
    if (!slave->isSet(Device::_DEVICE_ID)) return LastError::refuse("A slave has no id.");
    kept.push_back(slave->getValueInt(Device::_DEVICE_ID));
  }
  Statement others(connection);
  others << "SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND PARENTDEVID IN " << masters << " AND DEVID NOT IN "
         << kept;
  return DeviceHelper::removeDevices(connection, others.list<std::uint32_t>());
}

}  // namespace

bool DeviceHelper::createDevice(Connection* connection, Device device) {
  const LastErrorHelper errors;
  const std::uint32_t id = device.getValueInt(Device::_DEVICE_ID);
  const bool grouped = device.getValueInt(Device::_DEVICE_GROUP_ID) != 0;
  const bool slave = device.getValueInt(Device::_PARENT_DEVICE_ID) != 0;
  if (!id || grouped == slave) return false;

  Transaction transaction(connection);
  if (stillExist(connection, id)) throw DatabaseException(idInUse, "There is a device with this id.");
  if (!freeName(connection, device, id))
    throw DatabaseException(nameInUse, "There is a device with this name.");
  if (!operatorsExist(connection, device)) return false;
  if (!enrol(connection, device) || !addFirstSettings(connection, id, device))
    throw DatabaseException(refused);
  for (const DevicePtr& listed : device.getSlaveDevices()) {
    Device slave = *listed;
    slave.setValue(Device::_PARENT_DEVICE_ID, id);
    if (!enrol(connection, slave) ||
        !addFirstSettings(connection, slave.getValueInt(Device::_DEVICE_ID), slave))
      throw DatabaseException(refused);
  }
  return transaction.finish(replaceSettings(connection, id, device));
}

bool DeviceHelper::updateDevice(Connection* connection, const Ids& ids, Device values, bool edit) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  const bool several = ids.size() > 1;
  if (several && (values.isSet(Device::_NAME) || !values.getSlaveDevices().empty()))
    return LastError::refuse("Only one device can have this name or these slaves.");

  Transaction transaction(connection);
  const std::uint32_t master = values.getValueInt(Device::_PARENT_DEVICE_ID);
  if (master && !canHang(connection, ids, master)) return LastError::refuse("A slave can not be a master.");
  if (!groupExists(connection, values) || losesGroup(connection, ids, values))
    return LastError::refuse("There is no such device group.");
  if (!operatorsExist(connection, values)) return false;
  if (!freeName(connection, values, ids.front())) return LastError::refuse("Device name is duplicated.");
  for (const std::uint32_t id : ids)
    if (edit && !addEditedSettings(connection, id, values)) return false;
  if (values.isSet(Device::_PARENT_DEVICE_ID) && !changeMaster(connection, ids, master)) return false;
  Statement update(connection);
  // The count leaves 0 only when the device has taken all data.
  Columns columns = columnsOf(values).set("UDTCNT", Sql{"UDTCNT + (UDTCNT > 0)"});
  // Slaves have no group of their own.
  if (values.isSet(Device::_PARENT_DEVICE_ID) && !master && !values.getValueInt(Device::_DEVICE_GROUP_ID))
    columns.set("DEVGRUID", Sql{"IFNULL(DEVGRUID, 1)"});
  update << "UPDATE T_DEV SET " << columns << " WHERE DEVID IN " << ids;
  if (!update.run()) return false;
  if (values.isSet(Device::_SLAVE_DEVICES) && !deleteOtherSlaves(connection, ids, values)) return false;
  if (several) values.reset(Device::_TRIGGER_ACTIONS);
  for (const std::uint32_t id : ids)
    if (!replaceSettings(connection, id, values)) return false;
  return transaction.finish();
}

bool DeviceHelper::softDelete(Connection* connection, const Ids& ids) {
  Transaction transaction(connection);
  Statement found(connection), rows(connection);
  found << "SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND (DEVID IN " << ids << " OR PARENTDEVID IN " << ids
        << ")";
  const Ids devices = found.list<std::uint32_t>();
  if (!DoorHelper::devicesMove(connection, devices)) return false;
  rows << "UPDATE T_DEV SET DEL = 'Y', DELDT = " << data::DateTimeUtil::getCurrentTimeString()
       << ", PARENTDEVID = NULL, DEVGRUID = NULL, UDTCNT = 0, CFGDUE = 0, CFGSET = ' ' WHERE DEVID IN "
       << devices;
  return transaction.finish(rows.run() &&
                            (devices.empty() || SyncHelper::resetLastSyncStatus(connection, devices)));
}

bool DeviceHelper::deleteDevice(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  return transaction.finish(softDelete(connection, ids) && resetDevices(connection, ids));
}

bool DeviceHelper::removeDevices(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (ids.empty()) return true;
  Transaction transaction(connection);
  Ids gone = ids;
  for (const std::uint32_t id : ids)
    for (const std::uint32_t slave : getSlaveDeviceIds(connection, id)) gone.push_back(slave);
  return transaction.finish(noteNewSlaves(connection, ids, 0) &&
                            DoorHelper::deleteDeviceInDoors(connection, gone) &&
                            deleteDevice(connection, ids));
}

bool DeviceHelper::deleteAllDevices(Connection* connection) {
  const LastErrorHelper errors;
  Statement all(connection);
  all << "SELECT DEVID FROM T_DEV WHERE DEL = 'N'";
  return removeDevices(connection, all.list<std::uint32_t>());
}

bool DeviceHelper::resetDevices(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  Statement reset(connection);
  reset << "UPDATE T_DEV SET RS4MD = 'D', WLNENB = 'N', CNCTMD = 'S', PARENTDEVID = NULL, UDTCNT = 0"
           " WHERE DEVID IN "
        << ids;
  return reset.run();
}

bool DeviceHelper::updateDeviceStatus(Connection* connection, std::uint32_t id, int status, bool force) {
  if (status < 0 || status > 2) return false;
  // Mostly it stays as it is, for a thousand terminals after each change: then nothing is written.
  Statement update(connection);
  update << "UPDATE T_DEV SET STA = " << status << " WHERE DEVID = " << id << " AND STA IS NOT " << status;
  if (status == 2 && !force) update << " AND STA <> 0";
  return update.run();
}

bool DeviceHelper::setDeviceDoorStatus(Connection* connection, int status) {
  const LastErrorHelper errors;
  if (status < 0 || status > 2) return false;
  Transaction transaction(connection);
  Statement devices(connection), doors(connection);
  devices << "UPDATE T_DEV SET STA = " << status << " WHERE DEL = 'N'";
  doors << "UPDATE T_DR SET STA = " << status << " WHERE DEL = 'N'";
  return transaction.finish(devices.run() && doors.run());
}

bool DeviceHelper::setUpdateCount(Connection* connection, std::uint32_t id, int count) {
  Statement update(connection);
  update << "UPDATE T_DEV SET UDTCNT = " << count << " WHERE DEVID = " << id;
  return update.run();
}

bool DeviceHelper::updateFingerprintFormat(Connection* connection, int format) {
  Device values;
  values.setValue(Device::_TEMPLATE_FORMAT, format);
  const data::Field& field = *Device::fields().at(Device::_TEMPLATE_FORMAT);
  Transaction transaction(connection);
  return transaction.finish(
      (Statement(connection) << "UPDATE T_DEV SET " << Columns(values)).run() &&
      addDueSettings(connection, Statement(connection) << "1", Device::blockOf(field), field.json + " "));
}

}  // namespace quorvex::database
