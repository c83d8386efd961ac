#pragma once

#include <string>
#include <vector>

namespace quorvex::database {

// What brings the schema from the version before to this one.
struct Upgrade {
  int version;
  std::string sql;
  std::string unless = {};  // a query: where it finds something, the database has this already
};

// All of them in order. They start from schema.sql and run on every new database too. One that has landed
// never changes: sites have it already. Take the next number; gaps mean nothing.
const std::vector<Upgrade>& upgrades();

}  // namespace quorvex::database
