#include <set>

#include "data/access_group.h"
#include "data/device.h"
#include "data/trigger_action.h"
#include "database/access_level_helper.h"
#include "database/device_helper.h"
#include "database/door_group_helper.h"
#include "database/door_helper.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/sync_helper.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::Door;

namespace {

using Ids = DoorHelper::Ids;

constexpr int noDoorGroup = 131096, unknownDoorGroup = 65654;
constexpr int mostApprovalGroups = 16, mostActions = 5;  // of a door and of its alarm, at a terminal
constexpr int severalLines = 65657, deviceInUse = 65655, nameInUse = 65652, noRelay = 65638;

void checkGroup(Connection* connection, const Door& door) {
  const std::int64_t group = door.getValueInt(Door::_DOOR_GROUP_ID);
  if (!group) throw DatabaseException(noDoorGroup, "A door needs a door group.");
  if (!DoorGroupHelper::stillExist(connection, group))
    throw DatabaseException(unknownDoorGroup, "There is no such door group.");
}

// The door's own columns, without those that only the database sets. No device has the id 0.
Columns doorColumns(Door door) {
  for (const int device : {Door::_ENTRY_DEVICE_ID, Door::_EXIT_DEVICE_ID, Door::_RELAY_DEVICE_ID,
                           Door::_SENSOR_DEVICE_ID, Door::_EXIT_BUTTON_DEVICE_ID})
    if (door.isSet(device) && !door.getValueInt(device)) door.setValue(device, data::Value());
  door.reset(Door::_ID);
  door.reset(Door::_DOOR_STATUS);
  return Columns(door);
}

// Those that have a relay, without which terminals cannot have a door.
Ids withRelay(Connection* connection, const Ids& doors) {
  Statement relays(connection);
  relays << "SELECT R.DRUID FROM T_DR R JOIN T_DEV D ON D.DEVID = R.RELDEVIDX AND D.DEL = 'N'"
            " WHERE R.DRUID IN "
         << doors;
  return relays.list<std::int64_t>();
}

void requireRelays(Connection* connection, const Ids& doors) {
  if (withRelay(connection, doors).size() < doors.size())
    throw DatabaseException(noRelay, "Door's relay infomation invalid.");
}

// The names of those doors that have devices on several RS-485 lines, so that no terminal can serve them.
std::vector<std::string> tornDoors(Connection* connection, const Statement& condition) {
  Statement doors(connection);
  doors << "SELECT IFNULL(R.NM, R.DRUID) FROM T_DR R JOIN T_DEV D ON D.DEL = 'N'"
           " AND D.DEVID IN (R.INSDEVUID, R.OUSDEVUID, R.RELDEVIDX, R.SNSDEVIDX, R.EXTBTNDEVIDX) WHERE "
        << condition << " GROUP BY R.DRUID HAVING COUNT(DISTINCT IFNULL(D.PARENTDEVID, D.DEVID)) > 1";
  return doors.list<std::string>();
}

// What holds of every live door, tested on the written row.
void checkDoor(Connection* connection, std::int64_t id) {
  Statement others(connection), names(connection);
  if (!tornDoors(connection, Statement(connection) << "R.DRUID = " << id).empty())
    throw DatabaseException(severalLines, "The door has devices on several RS-485 lines.");
  others << "SELECT 1 FROM T_DR R JOIN T_DR O ON O.DEL = 'N' AND O.DRUID <> R.DRUID"
            " AND (O.INSDEVUID IN (R.INSDEVUID, R.OUSDEVUID) OR O.OUSDEVUID IN (R.INSDEVUID, R.OUSDEVUID))"
            " WHERE R.DRUID = "
         << id;
  if (others.exists()) throw DatabaseException(deviceInUse, "Another door has this entry or exit device.");
  names << "SELECT 1 FROM T_DR R JOIN T_DR O ON O.DEL = 'N' AND O.DRUID <> R.DRUID"
           " AND O.DRGRUID = R.DRGRUID AND O.NM = R.NM WHERE R.DRUID = "
        << id;
  if (names.exists()) throw DatabaseException(nameInUse, "Its group has a door with this name.");
}

bool replaceApprovalGroups(Connection* connection, std::int64_t id, Door& door) {
  Statement clear(connection), insert(connection);
  clear << "DELETE FROM T_DBLMDACSGRS WHERE DRUID = " << id;
  insert << "INSERT INTO T_DBLMDACSGRS (DRUID, ACSGRUID) SELECT " << id
         << ", ACSGRUID FROM T_ACSGR WHERE ACSGRUID IN " << idsOf(door.getDoubleModeAccessGroups());
  return clear.run() && insert.run() &&
         (insert.changed() <= mostApprovalGroups ||
          LastError::refuse("A door has 16 approval groups at most."));
}

data::DeviceTypePtr typeOf(Connection* connection, data::DoorTriggerAction& trigger) {
  if (!trigger.getOutputDevice().isSet(data::Device::_DEVICE_ID)) return nullptr;
  return DeviceHelper::getDeviceType(connection,
                                     trigger.getOutputDevice().getValueInt(data::Device::_DEVICE_ID));
}

bool replaceTriggerActions(Connection* connection, std::int64_t id, Door& door) {
  Statement clear(connection);
  clear << "DELETE FROM T_DRTRGACT WHERE DRUID = " << id;
  if (!clear.run()) return false;
  for (const data::DoorTriggerActionPtr& action : door.getTriggerActions()) {
    data::DoorTriggerAction trigger = *action;
    trigger.setValue(data::DoorTriggerAction::_DRUID, id);
    if (!trigger.isValidTrigger(typeOf(connection, trigger)) ||
        !Columns(trigger).insert(connection, "T_DRTRGACT"))
      return false;
  }
  Statement crowded(connection);
  crowded << "SELECT 1 FROM T_DRTRGACT WHERE DRUID = " << id << " GROUP BY INPEVT HAVING COUNT(*) > "
          << mostActions;
  return !crowded.exists() || LastError::refuse("An alarm of a door sets off 5 actions at most.");
}

bool writeLists(Connection* connection, std::int64_t id, Door& door) {
  return (!door.isSet(Door::_DOUBLE_MODE_ACCESS_GROUPS) || replaceApprovalGroups(connection, id, door)) &&
         (!door.isSet(Door::_TRIGGER_ACTION) || replaceTriggerActions(connection, id, door));
}

// Some access levels open whole groups of doors. They change when doors come or go.
bool moveDoors(Connection* connection, const Ids& ids, std::int64_t group) {
  Statement left(connection);
  left << "SELECT DISTINCT DRGRUID FROM T_DR WHERE DRGRUID <> " << group << " AND DRUID IN " << ids;
  Ids changed = left.list<std::int64_t>();
  if (changed.empty()) return true;
  changed.push_back(group);
  return AccessLevelHelper::doorGroupsChanged(connection, changed);
}

// Each door with each terminal that serves one of its readers.
using Places = std::set<std::pair<std::int64_t, std::uint32_t>>;

Places placesOf(Connection* connection, const Ids& doors) {
  Places places;
  Statement rows(connection);
  rows << "SELECT R.DRUID, IFNULL(D.PARENTDEVID, D.DEVID) FROM T_DR R"
          " JOIN T_DEV D ON D.DEL = 'N' AND D.DEVID IN (R.INSDEVUID, R.OUSDEVUID) WHERE R.DRUID IN "
       << doors;
  rows.each([&](const Row& row) { places.emplace(row.get<std::int64_t>(0), row.get<std::uint32_t>(1)); });
  return places;
}

}  // namespace

bool DoorHelper::createDoor(Connection* connection, Door& door) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  checkGroup(connection, door);
  if (!doorColumns(door).nextVersion("T_DR").insert(connection, "T_DR")) return false;
  const std::int64_t id = lastInsertId(connection);
  door.setValue(Door::_ID, id);
  checkDoor(connection, id);
  requireRelays(connection, {id});
  return transaction.finish(
      writeLists(connection, id, door) &&
      AccessLevelHelper::doorGroupsChanged(connection, {door.getValueInt(Door::_DOOR_GROUP_ID)}));
}

bool DoorHelper::updateDoors(Connection* connection, const Ids& ids, Door values) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  if (values.isSet(Door::_DOOR_GROUP_ID)) {
    checkGroup(connection, values);
    if (!moveDoors(connection, ids, values.getValueInt(Door::_DOOR_GROUP_ID))) return false;
  }
  const Ids relays = withRelay(connection, ids);
  const Places former = placesOf(connection, ids);
  Statement update(connection);
  update << "UPDATE T_DR SET " << doorColumns(values).nextVersion("T_DR") << " WHERE DRUID IN " << ids;
  if (!update.run()) return false;
  for (const std::int64_t id : ids) {
    checkDoor(connection, id);
    if (!writeLists(connection, id, values)) return false;
  }
  // A door that lost its relay with the device may be changed all the same.
  requireRelays(connection, relays);
  for (const auto& [id, terminal] : former)
    if (getMasterDeviceOnDoor(connection, id) != terminal &&
        !SyncHelper::insertRemovalJob(connection, id, terminal))
      return false;
  return transaction.finish(placesOf(connection, ids) == former ||
                            AccessLevelHelper::doorsMoved(connection, ids));
}

bool DoorHelper::deleteDoors(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  Statement update(connection);
  update << "UPDATE T_DR SET " << Columns().deletion("T_DR") << " WHERE DRUID IN " << ids;
  return transaction.finish(update.run() && AccessLevelHelper::deleteAccessLevelDoor(connection, ids));
}

bool DoorHelper::devicesMove(Connection* connection, const Devices& devices) {
  Transaction transaction(connection);
  Statement read(connection), update(connection);
  read << "SELECT DRUID FROM T_DR WHERE INSDEVUID IN " << devices << " OR OUSDEVUID IN " << devices;
  const Ids doors = read.list<std::int64_t>();
  for (const auto& [door, terminal] : placesOf(connection, doors))
    if (!SyncHelper::insertRemovalJob(connection, door, terminal)) return false;
  update << "UPDATE T_DR SET " << Columns().nextVersion("T_DR")
         << " WHERE DRUID IN (SELECT DRUID FROM T_DRTRGACT WHERE OUPDEVID IN " << devices << ")";
  for (const char* device : doorDeviceColumns) update << " OR " << Sql{device} << " IN " << devices;
  return transaction.finish(update.run() && AccessLevelHelper::doorsMoved(connection, doors));
}

std::vector<std::string> DoorHelper::getTornDoors(Connection* connection, const Devices& devices) {
  Statement condition(connection);
  condition << "R.DEL = 'N' AND EXISTS (SELECT 1 FROM " << devices
            << " WHERE value IN (R.INSDEVUID, R.OUSDEVUID, R.RELDEVIDX, R.SNSDEVIDX, R.EXTBTNDEVIDX))";
  return tornDoors(connection, condition);
}

bool DoorHelper::deleteDeviceInDoors(Connection* connection, const Devices& devices) {
  const LastErrorHelper errors;
  if (devices.empty()) return false;
  Transaction transaction(connection);
  Statement triggers(connection), antiPassback(connection);
  triggers << "DELETE FROM T_DRTRGACT WHERE OUPDEVID IN " << devices;
  antiPassback << "UPDATE T_DR SET APBTYP = NULL, APBRESMM = NULL, APBOPWHNDSCN = NULL WHERE INSDEVUID IN "
               << devices << " OR OUSDEVUID IN " << devices;
  if (!devicesMove(connection, devices) || !triggers.run() || !antiPassback.run()) return false;
  for (const char* device : doorDeviceColumns) {
    Statement clear(connection);
    clear << "UPDATE T_DR SET " << Sql{device} << " = NULL WHERE " << Sql{device} << " IN " << devices;
    if (!clear.run()) return false;
  }
  return transaction.finish();
}

bool DoorHelper::updateDoorStatus(Connection* connection, std::int64_t id, int set, int clear) {
  Statement update(connection);
  update << "UPDATE T_DR SET STA = (IFNULL(STA, 0) & ~" << clear << ") | " << set
         << " WHERE DEL = 'N' AND DRUID = " << id;
  return update.run();
}

}  // namespace quorvex::database
