#include "common/logger.h"
#include "data/access_group.h"
#include "data/device.h"
#include "data/schedule.h"
#include "data/trigger_action.h"
#include "database/door_helper.h"
#include "database/entity_row.h"
#include "database/group_tree.h"
#include "database/last_error.h"
#include "database/search.h"

namespace quorvex::database {

using data::Door;
using data::DoorPtr;

namespace {

// Doors with the names of what they refer to.
const Sql namedDoors{
    "(SELECT R.*, G.NM AS DRGRNM, I.NM AS INDEVNM, O.NM AS OUTDEVNM, L.NM AS RELDEVNM, S.NM AS SNSDEVNM,"
    " B.NM AS EXTBTNDEVNM, US.NM AS UNLOCKSCHNM, LS.NM AS LOCKSCHNM, DS.NM AS DBLMDSCHNM "
    "FROM T_DR R JOIN T_DRGR G ON G.DRGRUID = R.DRGRUID"
    " LEFT JOIN T_DEV I ON I.DEVID = R.INSDEVUID AND I.DEL = 'N'"
    " LEFT JOIN T_DEV O ON O.DEVID = R.OUSDEVUID AND O.DEL = 'N'"
    " LEFT JOIN T_DEV L ON L.DEVID = R.RELDEVIDX AND L.DEL = 'N'"
    " LEFT JOIN T_DEV S ON S.DEVID = R.SNSDEVIDX AND S.DEL = 'N'"
    " LEFT JOIN T_DEV B ON B.DEVID = R.EXTBTNDEVIDX AND B.DEL = 'N'"
    " LEFT JOIN T_SCH US ON US.SCHUID = R.ULDSCHUID AND US.DEL = 'N'"
    " LEFT JOIN T_SCH LS ON LS.SCHUID = R.LCKDSCHUID AND LS.DEL = 'N'"
    " LEFT JOIN T_SCH DS ON DS.SCHUID = R.DBLMDSCHUID AND DS.DEL = 'N')"};

template <class T>
void setName(std::shared_ptr<T>& held, const Row& row, const char* column) {
  if (!held) held = std::make_shared<T>();
  held->setValue(T::_NAME, data::Value(row.get<std::string>(column)));
}

// A deleted device counts as none. Schedules are there in any case, as browsers expect.
Door doorOf(const Row& row) {
  Door door = entityOf<Door>(row, SetEmpty);
  const struct {
    int field;
    data::DevicePtr& (Door::*held)();
    const char* column;
  } devices[] = {{Door::_ENTRY_DEVICE_ID, &Door::getEntryDeviceId, "INDEVNM"},
                 {Door::_EXIT_DEVICE_ID, &Door::getExitDeviceId, "OUTDEVNM"},
                 {Door::_RELAY_DEVICE_ID, &Door::getRelayDeviceId, "RELDEVNM"},
                 {Door::_SENSOR_DEVICE_ID, &Door::getSensorDeviceId, "SNSDEVNM"},
                 {Door::_EXIT_BUTTON_DEVICE_ID, &Door::getExitButtonDeviceId, "EXTBTNDEVNM"}};
  for (const auto& device : devices) {
    if (row.isNull(device.column))
      door.reset(device.field);
    else
      setName((door.*device.held)(), row, device.column);
  }
  setName(door.getDoorGroupId(), row, "DRGRNM");
  setName(door.getUnlockScheduleId(), row, "UNLOCKSCHNM");
  setName(door.getLockScheduleId(), row, "LOCKSCHNM");
  setName(door.getDoubleModeScheduleId(), row, "DBLMDSCHNM");
  return door;
}

data::DoorTriggerActionPtr triggerOf(const Row& row) {
  const auto trigger =
      std::make_shared<data::DoorTriggerAction>(entityOf<data::DoorTriggerAction>(row, SetEmpty));
  if (!row.isNull("NM")) read(row, trigger->getOutputSignal(), SetEmpty);
  trigger->getEvent().setValue(data::EventType::_NAME, data::Value(row.get<std::string>("EVTNM")));
  if (!row.isNull("DEVNM"))
    trigger->getOutputDevice().setValue(data::Device::_NAME, data::Value(row.get<std::string>("DEVNM")));
  return trigger;
}

}  // namespace

std::vector<DoorPtr> DoorHelper::read(Connection* connection, const Ids& ids) {
  Statement rows(connection), groups(connection), triggers(connection);
  rows << "SELECT * FROM " << namedDoors << " WHERE DRUID IN " << ids;
  const EntitiesById<Door> doors("DRUID", rows, doorOf);
  groups << "SELECT L.DRUID, A.ACSGRUID, A.NM FROM T_DBLMDACSGRS L JOIN T_ACSGR A ON A.ACSGRUID = L.ACSGRUID "
            "AND A.DEL = 'N' WHERE L.DRUID IN "
         << ids;
  doors.attach(groups, [](Door& door, const Row& row) {
    door.getDoubleModeAccessGroups().push_back(
        std::make_shared<data::AccessGroup>(entityOf<data::AccessGroup>(row)));
  });
  triggers << "SELECT T.*, E.NM AS EVTNM, D.NM AS DEVNM, S.NM, S.DLYMS, S.CNT, S.ONDRTMS, S.OFFDRTMS "
              "FROM T_DRTRGACT T JOIN T_EVTTYP E ON E.EVT = T.INPEVT"
              " LEFT JOIN T_DEV D ON D.DEVID = T.OUPDEVID AND D.DEL = 'N'"
              " LEFT JOIN T_OUPSIG S ON S.OUPSIGUID = T.OUPSIGUID WHERE T.DRUID IN "
           << ids << " ORDER BY T.ROWID";
  doors.attach(triggers,
               [](Door& door, const Row& row) { door.getTriggerActions().push_back(triggerOf(row)); });
  return doors.inOrder(ids);
}

DoorPtr DoorHelper::getDoor(Connection* connection, std::int64_t id) {
  const LastErrorHelper errors;
  return stillExist(connection, id) ? read(connection, {id}).front() : nullptr;
}

Pieces<DoorPtr> DoorHelper::getDoors(Connection* connection, const Terms& terms, unsigned offset,
                                     unsigned limit, std::int64_t group, const Orders& orders, int& total) {
  const LastErrorHelper errors;
  Statement found(connection), order(connection);
  found << "SELECT DRUID FROM " << namedDoors << " WHERE DEL = 'N' AND "
        << matches(connection, terms,
                   {"NM", "DSCR", "DRGRNM", "INDEVNM", "OUTDEVNM", "RELDEVNM", "SNSDEVNM", "EXTBTNDEVNM",
                    "UNLOCKSCHNM", "LOCKSCHNM", "DBLMDSCHNM"},
                   All);
  if (group) found << " AND DRGRUID IN " << below(connection, doorGroupTree, {group});
  if (orders.empty())
    order << " ORDER BY NM";
  else
    order << orderBy(connection, orders, Door::fields(), 65638);
  return inPieces(page(found, order, offset, limit, total),
                  [connection](const Ids& ids) { return read(connection, ids); });
}

DoorHelper::Ids DoorHelper::getDoorIds(Connection* connection) {
  return (Statement(connection) << "SELECT DRUID FROM T_DR WHERE DEL = 'N'").list<std::int64_t>();
}

bool DoorHelper::stillExist(Connection* connection, std::int64_t id) {
  return (Statement(connection) << "SELECT 1 FROM T_DR WHERE DEL = 'N' AND DRUID = " << id).exists();
}

std::map<std::int64_t, std::uint32_t> DoorHelper::getMasterDevices(Connection* connection, const Ids& ids) {
  std::map<std::int64_t, std::uint32_t> masters;
  Statement rows(connection);
  rows << "SELECT R.DRUID, MIN(M.DEVID) FROM T_DR R JOIN T_DEV D ON D.DEVID IN (R.INSDEVUID, R.OUSDEVUID)"
          " JOIN T_DEV M ON M.DEVID = IFNULL(D.PARENTDEVID, D.DEVID) AND M.DEL = 'N' WHERE R.DEL = 'N' AND "
          "R.DRUID IN "
       << ids << " GROUP BY R.DRUID HAVING COUNT(DISTINCT M.DEVID) = 1";
  rows.each([&](const Row& row) { masters[row.get<std::int64_t>(0)] = row.get<std::uint32_t>(1); });
  return masters;
}

std::uint32_t DoorHelper::getMasterDeviceOnDoor(Connection* connection, std::int64_t id) {
  const std::map<std::int64_t, std::uint32_t> masters = getMasterDevices(connection, {id});
  if (masters.empty()) {
    log(Warning, "SYS") << "no device found for door: " << id;
    throw DatabaseException(65644, "No terminal serves this door.");
  }
  return masters.begin()->second;
}

}  // namespace quorvex::database
