#include "database/device_helper.h"
#include "database/device_settings.h"
#include "database/group_tree.h"
#include "database/last_error.h"
#include "database/search.h"

namespace quorvex::database {

using data::Device;
using data::DevicePtr;
using data::DeviceType;
using data::DeviceTypePtr;

const Sql deviceSummaries{
    "(SELECT D.DEVID, D.NM, D.DEVTYPUID, T.MODELNM, IFNULL(D.STA, 0) AS STA,"
    " CASE WHEN D.RS4MD IN ('M', 'S') THEN D.RS4MD ELSE 'D' END AS RS4MD,"
    " M.DEVID AS MASTER, IFNULL(M.DEVGRUID, D.DEVGRUID) AS OWNER FROM T_DEV D"
    " JOIN T_DEVTYP T ON T.DEVTYPUID = D.DEVTYPUID"
    " LEFT JOIN T_DEV M ON M.DEVID = D.PARENTDEVID WHERE D.DEL = 'N')"};

namespace {

constexpr int unknownOrder = 65638, noDevice = 65701;

// Live devices with the names of what they refer to. A slave is in the group of its master.
const Sql namedDevices{
    "(SELECT D.*, T.MODELNM, M.NM AS PARENTDEVNM, G.DEVGRUID AS PARENTDEVGRUID, G.NM AS DEVGRNM FROM T_DEV D"
    " JOIN T_DEVTYP T ON T.DEVTYPUID = D.DEVTYPUID"
    " LEFT JOIN T_DEV M ON M.DEVID = D.PARENTDEVID"
    " LEFT JOIN T_DEVGR G ON G.DEVGRUID = IFNULL(M.DEVGRUID, D.DEVGRUID) WHERE D.DEL = 'N')"};

// Browsers expect every number, flag and code, also those that the terminal has not told yet.
Device deviceOf(const Row& row) {
  Device device = entityOf<Device>(row);
  // Neither master nor slave.
  if (!device.isSet(Device::_RS485_MODE)) device.setValue(Device::_RS485_MODE, 0);
  for (const data::Field& field : Device::fields().rows()) {
    if ((field.rules & data::Joined) || device.isSet(field.index)) continue;
    if (field.type <= data::Flag) device.setValue(field.index, 0);
    if (field.type == data::Code)
      device.setValue(field.index, std::get<data::Codes>(field.more).numberOf(""));
  }
  return device;
}

DeviceHelper::Devices list(Statement& rows) {
  DeviceHelper::Devices devices;
  rows.each([&](const Row& row) { devices.push_back(std::make_shared<Device>(entityOf<Device>(row))); });
  return devices;
}

DeviceHelper::Devices read(Connection* connection, const std::vector<std::int64_t>& ids) {
  Statement rows(connection), slaves(connection);
  rows << "SELECT * FROM " << namedDevices << " WHERE DEVID IN " << ids;
  const EntitiesById<Device> devices("DEVID", rows, deviceOf);
  slaves << "SELECT * FROM " << deviceSummaries << " WHERE MASTER IN " << ids << " ORDER BY DEVID";
  devices.attach(slaves, "MASTER", [](Device& device, const Row& row) {
    device.getSlaveDevices().push_back(std::make_shared<Device>(entityOf<Device>(row)));
  });
  readSettings(connection, ids, devices);
  return devices.inOrder(ids);
}

Statement findDevices(Connection* connection, const DeviceHelper::Terms& terms, std::int64_t group) {
  Statement found(connection);
  found << "WITH RECURSIVE FOUND (DEVID) AS (SELECT DEVID FROM " << namedDevices
        << " WHERE PARENTDEVID IS NULL AND "
        << matches(connection, terms, {"NM", "DEVID", "MODELNM", "DEVGRNM"}, Any);
  if (group) found << " AND DEVGRUID IN " << below(connection, deviceGroupTree, {group});
  found << " UNION SELECT D.DEVID FROM T_DEV D JOIN FOUND F ON D.PARENTDEVID = F.DEVID)"
           " SELECT DEVID FROM "
        << namedDevices << " WHERE DEVID IN (SELECT DEVID FROM FOUND)";
  return found;
}

}  // namespace

DevicePtr DeviceHelper::getDevice(Connection* connection, std::uint32_t id) {
  const LastErrorHelper errors;
  const Devices devices = read(connection, {id});
  return devices.empty() ? nullptr : devices.front();
}

Pieces<DevicePtr> DeviceHelper::getDevices(Connection* connection, const Terms& terms, unsigned offset,
                                           unsigned limit, std::int64_t group, const Orders& orders,
                                           int& total) {
  const LastErrorHelper errors;
  const Statement order = orderBy(connection, orders, Device::fields(), unknownOrder);
  return inPieces(page(findDevices(connection, terms, group), order, offset, limit, total),
                  [connection](const std::vector<std::int64_t>& ids) { return read(connection, ids); });
}

DeviceHelper::Ids DeviceHelper::getDeviceIds(Connection* connection, const Terms& terms, std::int64_t group) {
  return findDevices(connection, terms, group).list<std::uint32_t>();
}

DeviceHelper::Devices DeviceHelper::getDevicesToConnect(Connection* connection) {
  const LastErrorHelper errors;
  Statement devices(connection);
  devices << "SELECT DEVID, IP, DEVPT FROM T_DEV WHERE CNCTMD = 'S' AND PARENTDEVID IS NULL AND DEL = 'N'";
  return list(devices);
}

DeviceHelper::Devices DeviceHelper::getSlaveDevices(Connection* connection, std::uint32_t master) {
  Statement slaves(connection);
  slaves << "SELECT * FROM " << deviceSummaries << " WHERE MASTER = " << master << " ORDER BY DEVID";
  return list(slaves);
}

DeviceHelper::Ids DeviceHelper::getSlaveDeviceIds(Connection* connection, std::uint32_t master) {
  Statement slaves(connection);
  slaves << "SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND PARENTDEVID = " << master << " ORDER BY DEVID";
  return slaves.list<std::uint32_t>();
}

DeviceHelper::Ids DeviceHelper::getAllDeviceIds(Connection* connection) {
  const Ids ids = (Statement(connection) << "SELECT DEVID FROM T_DEV WHERE DEL = 'N' ORDER BY DEVID")
                      .list<std::uint32_t>();
  if (ids.empty()) throw DatabaseException(noDevice);
  return ids;
}

DeviceHelper::Ids DeviceHelper::getAllParentDeviceIds(Connection* connection) {
  Statement masters(connection);
  masters << "SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND PARENTDEVID IS NULL ORDER BY DEVID";
  return masters.list<std::uint32_t>();
}

std::map<std::uint32_t, int> DeviceHelper::getDeviceStatuses(Connection* connection) {
  std::map<std::uint32_t, int> statuses;
  Statement devices(connection);
  devices << "SELECT DEVID, STA FROM T_DEV WHERE DEL = 'N'";
  devices.each([&](const Row& row) { statuses[row.get<std::uint32_t>(0)] = row.get<int>(1); });
  return statuses;
}

bool DeviceHelper::stillExist(Connection* connection, std::uint32_t id) {
  Statement device(connection);
  device << "SELECT 1 FROM T_DEV WHERE DEL = 'N' AND DEVID = " << id;
  return device.exists();
}

bool DeviceHelper::isSlaveDevice(Connection* connection, std::uint32_t id) {
  Statement slave(connection);
  slave << "SELECT 1 FROM T_DEV WHERE DEL = 'N' AND PARENTDEVID IS NOT NULL AND DEVID = " << id;
  return slave.exists();
}

std::uint32_t DeviceHelper::getParentDeviceId(Connection* connection, std::uint32_t id) {
  Statement master(connection);
  master << "SELECT PARENTDEVID FROM T_DEV WHERE DEVID = " << id;
  return master.value<std::uint32_t>();
}

bool DeviceHelper::needToSyncDevice(Connection* connection, std::uint32_t id) {
  Statement device(connection);
  device << "SELECT 1 FROM T_DEV WHERE UDTCNT = 0 AND PARENTDEVID IS NULL AND DEVID = " << id;
  return device.exists();
}

bool DeviceHelper::includedInAccessGroup(Connection* connection, const Ids& ids) {
  Statement doors(connection);
  doors << "SELECT 1 FROM T_DR R JOIN T_ACSLVLITM I"
           " ON R.DRUID IN (SELECT DRUID FROM T_ACSLVLITMDRS WHERE ACSLVLITMUID = I.ACSLVLITMUID)"
           " OR R.DRGRUID = (SELECT DRGRUID FROM T_DRGR WHERE DEL = 'N' AND DRGRUID = I.DRGRUID)"
           " JOIN T_ACSLVLITMS S ON S.ACSLVLITMUID = I.ACSLVLITMUID"
           " JOIN T_ACSLVL L ON L.ACSLVLUID = S.ACSLVLUID AND L.DEL = 'N'"
           " JOIN T_ACSGRLVLS A ON A.ACSLVLUID = L.ACSLVLUID"
           " JOIN T_ACSGR G ON G.ACSGRUID = A.ACSGRUID AND G.DEL = 'N'"
           " WHERE R.DEL = 'N' AND (R.INSDEVUID IN "
        << ids << " OR R.OUSDEVUID IN " << ids << ")";
  return doors.exists();
}

// Device types

std::vector<DeviceTypePtr> DeviceHelper::getDeviceTypes(Connection* connection) {
  std::vector<DeviceTypePtr> types;
  Statement rows(connection);
  rows << "SELECT * FROM T_DEVTYP ORDER BY DEVTYPUID";
  rows.each(
      [&](const Row& row) { types.push_back(std::make_shared<DeviceType>(entityOf<DeviceType>(row))); });
  return types;
}

DeviceTypePtr DeviceHelper::getDeviceType(Connection* connection, std::uint32_t id) {
  Statement type(connection);
  type << "SELECT T.* FROM T_DEV D JOIN T_DEVTYP T ON T.DEVTYPUID = D.DEVTYPUID WHERE D.DEVID = " << id;
  const std::optional<Row> row = type.first();
  return std::make_shared<DeviceType>(row ? entityOf<DeviceType>(*row) : DeviceType());
}

std::string DeviceHelper::getDeviceTypeName(Connection* connection, int type) {
  Statement name(connection);
  name << "SELECT MODELNM FROM T_DEVTYP WHERE DEVTYPUID = " << type;
  return name.value<std::string>();
}

std::uint32_t DeviceHelper::getDeviceTypeJsonMask(Connection* connection, std::uint32_t id) {
  return getDeviceType(connection, id)->getValueInt(DeviceType::_JSON_MASK);
}

}  // namespace quorvex::database
