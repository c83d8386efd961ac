#include "database/access_level_helper.h"

#include <algorithm>

#include "common/logger.h"
#include "data/door.h"
#include "database/door_group_helper.h"
#include "database/door_helper.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/schedule_helper.h"
#include "database/search.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::AccessLevel;
using data::AccessLevelItem;
using data::AccessLevelItemPtr;
using data::AccessLevelPtr;
using data::Door;
using data::DoorPtr;

namespace {

using Ids = AccessLevelHelper::Ids;

constexpr std::size_t mostDoors = 128;  // of a level, at a terminal

// Levels that are changed together share their items.
bool insertItem(Connection* connection, const Ids& levels, AccessLevelItem& item) {
  const std::int64_t group = item.getValueInt(AccessLevelItem::_DOOR_GROUP_ID);
  Ids ids;
  for (const DoorPtr& door : item.getDoors()) {
    if (!door->isSet(Door::_ID)) return LastError::refuse("A Door has no id.");
    if (!group) ids.push_back(door->getValueInt(Door::_ID));
  }
  // Else the item would open nothing, or doors, unknown to terminals, once something new gets the id.
  const std::int64_t schedule = item.getValueInt(AccessLevelItem::_SCHEDULE_ID);
  if (!ScheduleHelper::stillExist(connection, schedule) ||
      (group && !DoorGroupHelper::stillExist(connection, group)))
    return LastError::refuse("There is no such schedule or door group.");
  Statement row(connection), doors(connection), links(connection);
  row << "INSERT INTO T_ACSLVLITM (DRGRUID, SCHUID) VALUES (NULLIF(" << group << ", 0), " << schedule << ")";
  if (!row.run()) return false;
  const std::int64_t id = lastInsertId(connection);
  item.setValue(AccessLevelItem::_ID, id);
  doors << "INSERT INTO T_ACSLVLITMDRS (ACSLVLITMUID, DRUID) SELECT " << id
        << ", DRUID FROM T_DR WHERE DEL = 'N' AND DRUID IN " << ids;
  links << "INSERT INTO T_ACSLVLITMS (ACSLVLUID, ACSLVLITMUID) SELECT ACSLVLUID, " << id
        << " FROM T_ACSLVL WHERE ACSLVLUID IN " << levels;
  return doors.run() && links.run();
}

bool replaceItems(Connection* connection, const Ids& levels, AccessLevel& level) {
  Statement clear(connection);
  clear << "DELETE FROM T_ACSLVLITMS WHERE ACSLVLUID IN " << levels;
  if (!clear.run()) return false;
  for (const AccessLevelItemPtr& item : level.getAccessLevelItems())
    if (!insertItem(connection, levels, *item)) return false;
  return true;
}

Statement findLevels(Connection* connection, const AccessLevelHelper::Terms& terms) {
  Statement found(connection);
  found << "SELECT ACSLVLUID FROM T_ACSLVL WHERE DEL = 'N' AND "
        << matches(connection, terms, {"NM", "DSCR"}, Any);
  return found;
}

DoorPtr doorOf(const Row& row) {
  return std::make_shared<Door>(entityOf<Door>(row));
}

// Items with a door group come first, and without doors.
std::vector<AccessLevelPtr> readLevels(Connection* connection, const Ids& ids) {
  Statement rows(connection), items(connection), doors(connection);
  rows << "SELECT * FROM T_ACSLVL WHERE ACSLVLUID IN " << ids;
  const EntitiesById<AccessLevel> levels("ACSLVLUID", rows, SetEmpty);
  items << "SELECT L.ACSLVLUID, I.ACSLVLITMUID, I.DRGRUID, G.NM AS DRGRNM, S.SCHUID, S.NM AS SCHNM "
           "FROM T_ACSLVLITMS L JOIN T_ACSLVLITM I ON I.ACSLVLITMUID = L.ACSLVLITMUID"
           " JOIN T_SCH S ON S.SCHUID = I.SCHUID AND S.DEL = 'N'"
           " LEFT JOIN T_DRGR G ON G.DRGRUID = I.DRGRUID AND G.DEL = 'N' WHERE L.ACSLVLUID IN "
        << ids
        << " AND (I.DRGRUID IS NULL OR G.DRGRUID IS NOT NULL) ORDER BY I.DRGRUID IS NULL, I.ACSLVLITMUID";
  levels.attach(items, [](AccessLevel& level, const Row& row) {
    level.getAccessLevelItems().push_back(std::make_shared<AccessLevelItem>(entityOf<AccessLevelItem>(row)));
  });
  doors << "SELECT L.ACSLVLUID, L.ACSLVLITMUID, D.DRUID, D.NM FROM T_ACSLVLITMS L"
           " JOIN T_ACSLVLITMDRS I ON I.ACSLVLITMUID = L.ACSLVLITMUID"
           " JOIN T_DR D ON D.DRUID = I.DRUID AND D.DEL = 'N' WHERE L.ACSLVLUID IN "
        << ids;
  levels.attach(doors, [](AccessLevel& level, const Row& row) {
    for (const AccessLevelItemPtr& item : level.getAccessLevelItems())
      if (item->getValueInt(AccessLevelItem::_ID) == row.get<std::int64_t>("ACSLVLITMUID"))
        item->getDoors().push_back(doorOf(row));
  });
  return levels.inOrder(ids);
}

// A door counts once for each of its schedules.
Ids doorsOf(AccessLevel& level) {
  Ids doors;
  for (const AccessLevelItemPtr& item : level.getAccessLevelItems())
    for (const DoorPtr& door : item->getDoors()) doors.push_back(door->getValueInt(Door::_ID));
  return doors;
}

}  // namespace

bool AccessLevelHelper::createAccessLevel(Connection* connection, AccessLevel& level) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  level.reset(AccessLevel::_ID);
  if (!Columns(level).nextVersion("T_ACSLVL").insert(connection, "T_ACSLVL")) return false;
  const std::int64_t id = lastInsertId(connection);
  level.setValue(AccessLevel::_ID, id);
  return transaction.finish(replaceItems(connection, {id}, level));
}

bool AccessLevelHelper::updateAccessLevels(Connection* connection, const Ids& ids, AccessLevel level) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  level.reset(AccessLevel::_ID);
  Statement update(connection);
  update << "UPDATE T_ACSLVL SET " << Columns(level).nextVersion("T_ACSLVL") << " WHERE ACSLVLUID IN " << ids;
  return transaction.finish(update.run() && (!level.isSet(AccessLevel::_ACCESS_LEVEL_ITEMS) ||
                                             replaceItems(connection, ids, level)));
}

bool AccessLevelHelper::deleteAccessLevel(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  Statement update(connection), items(connection), groups(connection);
  update << "UPDATE T_ACSLVL SET " << Columns().deletion("T_ACSLVL") << " WHERE ACSLVLUID IN " << ids;
  items << "DELETE FROM T_ACSLVLITMS WHERE ACSLVLUID IN " << ids;
  groups << "DELETE FROM T_ACSGRLVLS WHERE ACSLVLUID IN " << ids;
  return transaction.finish(update.run() && items.run() && groups.run());
}

bool AccessLevelHelper::deleteAllAccessLevel(Connection* connection) {
  const Ids all = getAccessLevelIds(connection, {});
  return all.empty() || deleteAccessLevel(connection, all);
}

// The levels keep their version: no other door ever gets the id of a deleted one.
bool AccessLevelHelper::deleteAccessLevelDoor(Connection* connection, const Ids& doors) {
  Transaction transaction(connection);
  Statement held(connection), leave(connection);
  held << "SELECT DISTINCT ACSLVLITMUID FROM T_ACSLVLITMDRS WHERE DRUID IN " << doors;
  const Ids items = held.list<std::int64_t>();
  leave << "DELETE FROM T_ACSLVLITMDRS WHERE DRUID IN " << doors;
  if (!doorsMoved(connection, doors) || !leave.run()) return false;
  for (const char* table : {"T_ACSLVLITMS", "T_ACSLVLITM"}) {
    Statement clear(connection);
    clear << "DELETE FROM " << Sql{table} << " WHERE ACSLVLITMUID IN " << items
          << " AND ACSLVLITMUID NOT IN (SELECT ACSLVLITMUID FROM T_ACSLVLITMDRS)";
    if (!clear.run()) return false;
  }
  return transaction.finish();
}

bool AccessLevelHelper::doorGroupsChanged(Connection* connection, const Ids& doorGroups) {
  Statement update(connection);
  update << "UPDATE T_ACSLVL SET " << Columns().nextVersion("T_ACSLVL")
         << " WHERE DEL = 'N' AND ACSLVLUID IN (SELECT L.ACSLVLUID FROM T_ACSLVLITMS L"
            " JOIN T_ACSLVLITM I ON I.ACSLVLITMUID = L.ACSLVLITMUID WHERE I.DRGRUID IN "
         << doorGroups << ")";
  return update.run();
}

bool AccessLevelHelper::doorsMoved(Connection* connection, const Ids& doors) {
  Statement update(connection);
  update << "UPDATE T_ACSLVL SET " << Columns().nextVersion("T_ACSLVL")
         << " WHERE DEL = 'N' AND ACSLVLUID IN (SELECT L.ACSLVLUID FROM T_ACSLVLITMS L"
            " JOIN T_ACSLVLITM I ON I.ACSLVLITMUID = L.ACSLVLITMUID"
            " WHERE I.DRGRUID IN (SELECT DRGRUID FROM T_DR WHERE DRUID IN "
         << doors << ") OR I.ACSLVLITMUID IN (SELECT ACSLVLITMUID FROM T_ACSLVLITMDRS WHERE DRUID IN "
         << doors << "))";
  return update.run();
}

std::vector<AccessLevelPtr> AccessLevelHelper::getAccessLevels(Connection* connection, const Terms& terms,
                                                               unsigned offset, unsigned limit, int& total,
                                                               const Orders& orders) {
  const LastErrorHelper errors;
  const Statement order = orderBy(connection, orders, AccessLevel::fields(), 0);
  return readLevels(connection, page(findLevels(connection, terms), order, offset, limit, total));
}

AccessLevelPtr AccessLevelHelper::getAccessLevel(Connection* connection, std::int64_t id) {
  const LastErrorHelper errors;
  return stillExist(connection, id) ? readLevels(connection, {id}).front() : nullptr;
}

Ids AccessLevelHelper::getAccessLevelIds(Connection* connection, const Terms& terms) {
  return findLevels(connection, terms).list<std::int64_t>();
}

bool AccessLevelHelper::stillExist(Connection* connection, std::int64_t id) {
  return (Statement(connection) << "SELECT 1 FROM T_ACSLVL WHERE DEL = 'N' AND ACSLVLUID = " << id).exists();
}

bool AccessLevelHelper::isDuplicatedName(Connection* connection, const std::string& name,
                                         std::int64_t except) {
  Statement others(connection);
  others << "SELECT 1 FROM T_ACSLVL WHERE DEL = 'N' AND NM = " << name << " AND ACSLVLUID <> " << except;
  return others.exists();
}

std::vector<AccessLevelPtr> AccessLevelHelper::read(Connection* connection, const Ids& ids) {
  const std::vector<AccessLevelPtr> levels = readLevels(connection, ids);
  for (const AccessLevelPtr& level : levels)
    for (const AccessLevelItemPtr& item : level->getAccessLevelItems()) {
      if (!item->isSet(AccessLevelItem::_DOOR_GROUP_ID)) continue;
      Statement doors(connection);
      doors << "SELECT DRUID, NM FROM T_DR WHERE DEL = 'N' AND DRGRUID = "
            << item->getValueInt(AccessLevelItem::_DOOR_GROUP_ID);
      item->getDoors().clear();
      doors.each([&](const Row& row) { item->getDoors().push_back(doorOf(row)); });
    }
  return levels;
}

ServedDoors::ServedDoors(Connection* connection, const std::vector<std::shared_ptr<data::Entity>>& levels) {
  for (const auto& entity : levels) {
    auto& level = dynamic_cast<AccessLevel&>(*entity);
    const Ids all = doorsOf(level);
    if (all.size() <= mostDoors) continue;
    const std::map<std::int64_t, std::uint32_t> masters = DoorHelper::getMasterDevices(connection, all);
    for (const AccessLevelItemPtr& item : level.getAccessLevelItems()) {
      Item& known = items_.emplace_back(Item{level.getValueInt(AccessLevel::_ID), item, {}});
      for (const DoorPtr& door : item->getDoors())
        if (const auto master = masters.find(door->getValueInt(Door::_ID)); master != masters.end())
          known.doors[master->second].push_back(door);
    }
  }
}

void ServedDoors::keep(std::uint32_t device) const {
  std::map<std::int64_t, std::size_t> served;
  for (const Item& known : items_) {
    const auto doors = known.doors.find(device);
    known.item->getDoors() = doors == known.doors.end() ? std::vector<DoorPtr>() : doors->second;
    served[known.level] += known.item->getDoors().size();
  }
  for (const auto& [level, count] : served)
    if (count > mostDoors)
      log(Warning, "SYS") << "access level " << level << " has " << count << " doors at device " << device
                          << ", which keeps " << mostDoors;
}

}  // namespace quorvex::database
