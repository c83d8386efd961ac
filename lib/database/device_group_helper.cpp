#include "database/device_group_helper.h"

#include <map>

#include "data/date_time_util.h"
#include "data/device.h"
#include "database/device_helper.h"
#include "database/device_settings.h"
#include "database/entity_row.h"
#include "database/group_tree.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::Device;
using data::DeviceGroup;
using data::DeviceGroupPtr;
using data::DevicePtr;

namespace {

using Ids = DeviceGroupHelper::Ids;

constexpr int root = 1;
constexpr int nameTaken = 65645, belowItself = 65706;

void checkNames(Connection* connection, const Ids& ids) {
  if (const auto name = duplicatedName(connection, deviceGroupTree, ids))
    throw DatabaseException(nameTaken, "Device Group (" + *name + ") has name duplicated with the others.");
}

DeviceHelper::Ids mastersIn(Connection* connection, const Statement& groups) {
  Statement devices(connection);
  devices << "SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND PARENTDEVID IS NULL AND DEVGRUID IN " << groups
          << " ORDER BY DEVID";
  return devices.list<std::uint32_t>();
}

bool deleteTrees(Connection* connection, const Ids& ids) {
  const Statement trees = below(connection, deviceGroupTree, ids);
  Statement groups(connection);
  groups << "UPDATE T_DEVGR SET DEL = 'Y', DELDT = " << data::DateTimeUtil::getCurrentTimeString()
         << " WHERE DEVGRUID <> " << root << " AND DEVGRUID IN " << trees;
  return DeviceHelper::removeDevices(connection, mastersIn(connection, trees)) && groups.run();
}

bool replaceDevices(Connection* connection, const Ids& groups, const Ids& devices) {
  for (const std::int64_t device : devices)
    if (!DeviceHelper::stillExist(connection, device)) return LastError::refuse("There is no such device.");
  Statement others(connection), move(connection);
  others << "SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND PARENTDEVID IS NULL AND DEVGRUID IN " << groups
         << " AND DEVID NOT IN " << devices;
  move << "UPDATE T_DEV SET DEVGRUID = " << groups.front()
       << " WHERE DEL = 'N' AND PARENTDEVID IS NULL AND DEVID IN " << devices;
  return DeviceHelper::removeDevices(connection, others.list<std::uint32_t>()) && move.run();
}

// The listed groups come first, as one of them may be below a group that is left out.
bool replaceChildren(Connection* connection, const Ids& groups, const Ids& children) {
  Statement move(connection), others(connection);
  for (const std::int64_t child : children)
    if (!DeviceGroupHelper::stillExist(connection, child))
      return LastError::refuse("There is no such child group.");
  move << "UPDATE T_DEVGR SET PARENTDEVGRUID = " << groups.front() << " WHERE DEVGRUID IN " << children;
  others << "SELECT DEVGRUID FROM T_DEVGR WHERE DEL = 'N' AND PARENTDEVGRUID IN " << groups
         << " AND DEVGRUID NOT IN " << children;
  return move.run() && deleteTrees(connection, others.list<std::int64_t>());
}

// Groups with the names of their parents.
const Sql namedGroups{
    "SELECT G.*, P.NM AS PARENTNM FROM T_DEVGR G LEFT JOIN T_DEVGR P ON P.DEVGRUID = G.PARENTDEVGRUID"
    " WHERE G.DEL = 'N' AND "};

DeviceGroup groupOf(const Row& row) {
  DeviceGroup group = entityOf<DeviceGroup>(row);
  if (const DeviceGroupPtr& parent = group.getParentId())
    parent->setValue(DeviceGroup::_NAME, data::Value(row.get<std::string>("PARENTNM")));
  return group;
}

Statement findGroups(Connection* connection, const DeviceGroupHelper::Terms& terms) {
  Statement found(connection);
  found << "SELECT DEVGRUID FROM T_DEVGR WHERE DEL = 'N' AND "
        << matches(connection, terms, {"NM", "DSCR"}, Any);
  return found;
}

using Groups = std::map<std::int64_t, DeviceGroupPtr>;

// Hangs the masters in these groups onto them, and the slaves onto their masters.
void readDevices(const Statement& parents, const Groups& groups) {
  Statement rows(parents.connection());
  rows << "SELECT * FROM " << deviceSummaries << " WHERE OWNER IN " << parents << " ORDER BY MASTER, NM";
  std::map<std::uint32_t, DevicePtr> masters;
  rows.each([&](const Row& row) {
    const auto device = std::make_shared<Device>(entityOf<Device>(row));
    if (row.isNull("MASTER")) {
      masters[row.get<std::uint32_t>("DEVID")] = device;
      groups.at(row.get<std::int64_t>("OWNER"))->getDevices().push_back(device);
    } else if (const auto master = masters.find(row.get<std::uint32_t>("MASTER")); master != masters.end()) {
      master->second->getSlaveDevices().push_back(device);
    }
  });
}

}  // namespace

bool DeviceGroupHelper::create(Connection* connection, DeviceGroup& group) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  Statement insert(connection);
  insert << "INSERT INTO T_DEVGR (NM, DSCR, PARENTDEVGRUID) SELECT " << cellOf(group, DeviceGroup::_NAME)
         << ", " << cellOf(group, DeviceGroup::_DESCRIPTION)
         << ", DEVGRUID FROM T_DEVGR WHERE DEL = 'N' AND DEVGRUID = "
         << group.getValueInt(DeviceGroup::_PARENT_ID);
  if (!insert.run()) return false;
  if (!insert.changed()) return LastError::refuse("There is no such parent group.");
  const std::int64_t id = lastInsertId(connection);
  checkNames(connection, {id});
  group.setValue(DeviceGroup::_ID, id);
  return transaction.finish(recomputeDepths(connection, deviceGroupTree));
}

bool DeviceGroupHelper::update(Connection* connection, const Ids& ids, DeviceGroup values) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  const std::int64_t parent = values.getValueInt(DeviceGroup::_PARENT_ID);
  if (parent && !stillExist(connection, parent)) return LastError::refuse("There is no such parent group.");
  if (!parent) values.reset(DeviceGroup::_PARENT_ID);
  values.reset(DeviceGroup::_ID);
  values.reset(DeviceGroup::_DEPTH);

  const Columns columns(values);
  Statement update(connection);
  update << "UPDATE T_DEVGR SET " << columns << " WHERE DEVGRUID IN " << ids;
  if (!columns.empty() && !update.run()) return false;

  const auto replaces = [&](int list, const Ids& members) {
    return values.isSet(list) && (ids.size() == 1 || members.empty());
  };
  const Ids devices = idsOf(values.getDevices()), children = idsOf(values.getDeviceGroups());
  if (replaces(DeviceGroup::_DEVICES, devices) && !replaceDevices(connection, ids, devices)) return false;
  if (replaces(DeviceGroup::_DEVICE_GROUPS, children) && !replaceChildren(connection, ids, children))
    return false;

  // A group that is below itself is no longer below the root, or is the root.
  Statement lost(connection);
  lost << "SELECT 1 FROM T_DEVGR WHERE DEL = 'N' AND (DEVGRUID = " << root
       << " AND PARENTDEVGRUID IS NOT NULL OR DEVGRUID IN " << ids << " AND DEVGRUID NOT IN "
       << below(connection, deviceGroupTree, {root}) << ")";
  if (lost.exists()) throw DatabaseException(belowItself, "The group would be below itself.");
  if (!columns.empty()) checkNames(connection, ids);
  checkNames(connection, children);
  return transaction.finish(recomputeDepths(connection, deviceGroupTree));
}

bool DeviceGroupHelper::remove(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  return transaction.finish(deleteTrees(connection, ids));
}

bool DeviceGroupHelper::deleteAllDeviceGroups(Connection* connection) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  return transaction.finish(deleteTrees(connection, {root}) && DeviceHelper::deleteAllDevices(connection));
}

bool DeviceGroupHelper::stillExist(Connection* connection, std::int64_t id) {
  return (Statement(connection) << "SELECT 1 FROM T_DEVGR WHERE DEL = 'N' AND DEVGRUID = " << id).exists();
}

std::vector<DeviceGroupPtr> DeviceGroupHelper::getDeviceGroups(Connection* connection, const Terms& terms,
                                                               unsigned offset, unsigned limit,
                                                               std::int64_t parent, int& total) {
  const LastErrorHelper errors;
  Statement found = findGroups(connection, terms), order(connection), rows(connection);
  if (parent) found << " AND PARENTDEVGRUID = " << parent;
  order << " ORDER BY NM, DEVGRUID";
  const Ids ids = page(found, order, offset, limit, total);
  rows << namedGroups << "G.DEVGRUID IN " << ids;
  return EntitiesById<DeviceGroup>("DEVGRUID", rows, groupOf).inOrder(ids);
}

Ids DeviceGroupHelper::getDeviceGroupIds(Connection* connection, const Terms& terms) {
  return findGroups(connection, terms).list<std::int64_t>();
}

DeviceGroupPtr DeviceGroupHelper::getDeviceGroup(Connection* connection, std::int64_t id, bool recursive) {
  const LastErrorHelper errors;
  Statement parents(connection), rows(connection);
  recursive ? parents << below(connection, deviceGroupTree, {id}) : parents << Ids{id};
  rows << namedGroups << "(G.DEVGRUID = " << id << " OR G.PARENTDEVGRUID IN " << parents << ") ORDER BY G.NM";
  Groups groups;
  std::vector<DeviceGroupPtr> byName;
  rows.each([&](const Row& row) {
    byName.push_back(std::make_shared<DeviceGroup>(groupOf(row)));
    groups[row.get<std::int64_t>("DEVGRUID")] = byName.back();
  });
  const auto top = groups.find(id);
  if (top == groups.end()) return nullptr;
  for (const DeviceGroupPtr& group : byName)
    if (const auto parent = groups.find(group->getValueInt(DeviceGroup::_PARENT_ID)); parent != groups.end())
      parent->second->getDeviceGroups().push_back(group);
  readDevices(parents, groups);
  return top->second;
}

}  // namespace quorvex::database
