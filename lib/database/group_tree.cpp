#include "database/group_tree.h"

#include "database/last_error.h"

namespace quorvex::database {

const GroupTree userGroupTree{
    "T_USRGR", "USRGRUID", "PARENTUSRGRUID",
    "EXISTS (SELECT 1 FROM T_USR WHERE USRUID = T_USRGR.USRGRUID AND ISUSRGR = 'Y' AND DEL = 'N')"};
const GroupTree deviceGroupTree{"T_DEVGR", "DEVGRUID", "PARENTDEVGRUID", "IFNULL(DEL, 'N') = 'N'"};
const GroupTree doorGroupTree{"T_DRGR", "DRGRUID", "PARENTDRGRUID", "IFNULL(DEL, 'N') = 'N'"};

namespace {

// UNION, not UNION ALL: groups that are each other's parents then end the walk.
Statement walk(Connection* connection, const GroupTree& tree, const std::vector<std::int64_t>& ids,
               const char* found, const char* next) {
  const Sql table{tree.table}, id{tree.id}, live{tree.live};
  Statement groups(connection);
  groups << "(WITH RECURSIVE FOUND(ID, PARENT) AS (SELECT " << id << ", " << Sql{tree.parent} << " FROM "
         << table << " WHERE " << id << " IN " << ids << " AND " << live << " UNION SELECT " << id << ", "
         << Sql{tree.parent} << " FROM " << table << " JOIN FOUND ON " << Sql{next} << " = FOUND."
         << Sql{found} << " WHERE " << live << ") SELECT ID FROM FOUND)";
  return groups;
}

}  // namespace

Statement below(Connection* connection, const GroupTree& tree, const std::vector<std::int64_t>& ids) {
  return walk(connection, tree, ids, "ID", tree.parent);
}

Statement above(Connection* connection, const GroupTree& tree, const std::vector<std::int64_t>& ids) {
  return walk(connection, tree, ids, "PARENT", tree.id);
}

std::optional<std::string> duplicatedName(Connection* connection, const GroupTree& tree,
                                          const std::vector<std::int64_t>& ids) {
  Statement names(connection);
  names << "SELECT NM FROM " << Sql{tree.table} << " WHERE " << Sql{tree.live} << " GROUP BY "
        << Sql{tree.parent} << ", NM HAVING COUNT(NM) > 1 AND MAX(" << Sql{tree.id} << " IN " << ids << ")";
  const std::optional<Row> row = names.first();
  return row ? std::optional(row->get<std::string>("NM")) : std::nullopt;
}

bool recomputeDepths(Connection* connection, const GroupTree& tree) {
  constexpr int deepest = 100;
  const Sql table{tree.table}, id{tree.id}, parent{tree.parent};
  Statement depths(connection), deeper(connection), update(connection);
  depths << "WITH RECURSIVE DEPTHS(ID, DEPTH) AS (SELECT " << id << ", 0 FROM " << table << " WHERE "
         << parent << " IS NULL UNION SELECT " << id << ", DEPTH + 1 FROM " << table << " JOIN DEPTHS ON "
         << parent << " = DEPTHS.ID) ";
  deeper << depths << "SELECT 1 FROM " << table << " JOIN DEPTHS ON ID = " << id << " WHERE DEPTH > "
         << deepest << " AND DEPTH > IFNULL(DEP, 0)";
  if (deeper.exists())
    return LastError::refuse("Groups can be at most " + std::to_string(deepest) + " deep.");
  update << depths << "UPDATE " << table << " SET DEP = (SELECT DEPTH FROM DEPTHS WHERE ID = " << id
         << ") WHERE DEP IS NOT (SELECT DEPTH FROM DEPTHS WHERE ID = " << id << ")";
  return update.run();
}

}  // namespace quorvex::database
