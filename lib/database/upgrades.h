#pragma once

#include <string>
#include <vector>

namespace quorvex::database {

// What brings the schema from the version before to this one.
struct Upgrade {
  int version;
  std::string sql;
};

// All of them in order. They start from schema.sql and run on every new database too.
const std::vector<Upgrade>& upgrades();

}  // namespace quorvex::database
