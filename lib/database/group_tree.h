#pragma once

#include "database/statement.h"

namespace quorvex::database {

// One of the trees of groups: of users, devices and doors. The root has no parent.
struct GroupTree {
  const char* table;
  const char* id;
  const char* parent;
  const char* live;  // condition on a row of the table
};
extern const GroupTree userGroupTree;
extern const GroupTree deviceGroupTree;
extern const GroupTree doorGroupTree;

// " (SELECT ...)" of the live groups with these ids and all below them, for use after IN. A deleted group
// cuts off what is below it.
Statement below(Connection* connection, const GroupTree& tree, const std::vector<std::int64_t>& ids);
// The same with all above them.
Statement above(Connection* connection, const GroupTree& tree, const std::vector<std::int64_t>& ids);

// The name of one of these live groups that a sibling has too.
std::optional<std::string> duplicatedName(Connection* connection, const GroupTree& tree,
                                          const std::vector<std::int64_t>& ids);

// Sets every group's depth anew, after any move and for every new one. Refuses one that would come to be so
// deep that showing it takes all memory.
[[nodiscard]] bool recomputeDepths(Connection* connection, const GroupTree& tree);

}  // namespace quorvex::database
