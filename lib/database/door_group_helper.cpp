#include "database/door_group_helper.h"

#include <algorithm>
#include <map>
#include <set>

#include "data/date_time_util.h"
#include "database/door_helper.h"
#include "database/entity_row.h"
#include "database/group_tree.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::Door;
using data::DoorGroup;
using data::DoorGroupPtr;

namespace {

constexpr int root = 1;

bool refuseParent() {
  return LastError::refuse("There are no results. (check if exists parent group)", LastError::_RESULT_ERROR);
}

void checkNames(Connection* connection, const DoorGroupHelper::Ids& ids) {
  if (duplicatedName(connection, doorGroupTree, ids))
    throw DatabaseException(65653, "There is a door group with this name.");
}

// Rows of V_DR as groups in their order, each with the groups and doors that are its own.
std::vector<DoorGroupPtr> linked(Statement& tree) {
  std::vector<DoorGroupPtr> groups;
  std::map<std::int64_t, DoorGroupPtr> byId;
  const std::vector<Row> rows = tree.rows();
  for (const Row& row : rows) {
    const std::int64_t id = row.get<std::int64_t>("DRGRUID");
    if (!id) continue;
    const auto group = std::make_shared<DoorGroup>(entityOf<DoorGroup>(row));
    group->setValue(DoorGroup::_PARENT_ID, row.get<std::int64_t>("PARENTDRGRUID"));  // 0 for the root
    group->getParentId()->setValue(DoorGroup::_NAME, data::Value(row.get<std::string>("PARENTDRGRNM")));
    groups.push_back(group);
    byId[id] = group;
  }
  for (const Row& row : rows) {
    const auto parent = byId.find(row.get<std::int64_t>("PARENTDRGRUID"));
    if (parent == byId.end()) continue;
    if (const std::int64_t id = row.get<std::int64_t>("DRGRUID"))
      parent->second->getDoorGroups().push_back(byId[id]);
    else
      parent->second->getDoors().push_back(std::make_shared<Door>(entityOf<Door>(row, SetEmpty)));
  }
  return groups;
}

}  // namespace

bool DoorGroupHelper::createDoorGroup(Connection* connection, DoorGroup& group) {
  const LastErrorHelper errors;
  const std::int64_t parent = group.getValueInt(DoorGroup::_PARENT_ID);
  if (!parent) return LastError::refuse("Door Group must be belong to parent Door Group.");
  Transaction transaction(connection);
  Statement insert(connection);
  insert << "INSERT INTO T_DRGR (NM, DSCR, PARENTDRGRUID) SELECT " << cellOf(group, DoorGroup::_NAME) << ", "
         << cellOf(group, DoorGroup::_DESCRIPTION) << ", DRGRUID FROM T_DRGR WHERE DRGRUID = " << parent
         << " AND " << Sql{doorGroupTree.live};
  if (!insert.run()) return false;
  if (!insert.changed()) return refuseParent();
  group.setValue(DoorGroup::_ID, lastInsertId(connection));
  checkNames(connection, {group.getValueInt(DoorGroup::_ID)});
  return transaction.finish(recomputeDepths(connection, doorGroupTree));
}

bool DoorGroupHelper::updateDoorGroups(Connection* connection, const Ids& ids, DoorGroup values) {
  const LastErrorHelper errors;
  if (std::count(ids.begin(), ids.end(), root)) return LastError::refuse("Can't Update Root Door Group.");
  values.reset(DoorGroup::_ID);
  values.reset(DoorGroup::_DEPTH);
  const Columns columns(values);
  if (ids.empty() || columns.empty()) return false;
  Transaction transaction(connection);
  if (values.isSet(DoorGroup::_PARENT_ID)) {
    const std::int64_t parent = values.getValueInt(DoorGroup::_PARENT_ID);
    if (!stillExist(connection, parent)) return refuseParent();
    Statement cycle(connection);
    cycle << "SELECT 1 WHERE " << parent << " IN " << below(connection, doorGroupTree, ids);
    if (cycle.exists()) throw DatabaseException(65638, "Can't move Parent Group to Child Group ");
  }
  Statement update(connection);
  update << "UPDATE T_DRGR SET " << columns << " WHERE DRGRUID IN " << ids;
  if (!update.run() || !recomputeDepths(connection, doorGroupTree)) return false;
  checkNames(connection, ids);
  return transaction.finish();
}

bool DoorGroupHelper::deleteDoorGroups(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (ids.empty()) return false;
  Transaction transaction(connection);
  const Statement groups = below(connection, doorGroupTree, ids);
  Statement doors(connection), update(connection);
  doors << "SELECT DRUID FROM T_DR WHERE DEL = 'N' AND DRGRUID IN " << groups;
  if (!DoorHelper::deleteDoors(connection, doors.list<std::int64_t>())) return false;
  update << "UPDATE T_DRGR SET DEL = 'Y', DELDT = " << data::DateTimeUtil::getCurrentTimeString()
         << " WHERE DRGRUID <> " << root << " AND DRGRUID IN " << groups;
  return transaction.finish(update.run());
}

bool DoorGroupHelper::stillExist(Connection* connection, std::int64_t id) {
  Statement group(connection);
  group << "SELECT 1 FROM T_DRGR WHERE " << Sql{doorGroupTree.live} << " AND DRGRUID = " << id;
  return group.exists();
}

DoorGroupPtr DoorGroupHelper::getDoorGroup(Connection* connection, std::int64_t id) {
  const Statement groups = below(connection, doorGroupTree, {id});
  Statement tree(connection);
  tree << "SELECT * FROM V_DR WHERE DRGRUID IN " << groups << " OR (DRUID <> 0 AND PARENTDRGRUID IN "
       << groups << ") ORDER BY PATH";
  for (const DoorGroupPtr& group : linked(tree))
    if (group->getValueInt(DoorGroup::_ID) == id) return group;
  return nullptr;
}

std::vector<DoorGroupPtr> DoorGroupHelper::getDoorGroups(Connection* connection, const Terms& terms,
                                                         unsigned offset, unsigned limit, int& total) {
  Statement tree(connection);
  tree << "SELECT * FROM V_DR WHERE " << matches(connection, terms, {"NM"}, Any) << " ORDER BY PATH";
  if (limit) tree << " LIMIT " << limit << " OFFSET " << offset;
  std::vector<DoorGroupPtr> groups = linked(tree);
  total = static_cast<int>(groups.size());
  const std::vector<std::int64_t> ids = idsOf(groups);
  const std::set<std::int64_t> listed(ids.begin(), ids.end());
  const auto hasParent = [&](const DoorGroupPtr& group) {
    return listed.count(group->getValueInt(DoorGroup::_PARENT_ID)) != 0;
  };
  groups.erase(std::remove_if(groups.begin(), groups.end(), hasParent), groups.end());
  return groups;
}

DoorGroupHelper::Ids DoorGroupHelper::getDoorGroupIds(Connection* connection, const Terms& terms) {
  Statement groups(connection);
  groups << "SELECT DRGRUID FROM T_DRGR WHERE DRGRUID <> " << root << " AND " << Sql{doorGroupTree.live}
         << " AND " << matches(connection, terms, {"NM"}, Any);
  return groups.list<std::int64_t>();
}

}  // namespace quorvex::database
