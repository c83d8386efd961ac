#pragma once

namespace quorvex::database {

class Connection;
struct Upgrade;

// Makes the tables of a new database and brings those of an older one to the present version. Needs a
// connection with foreign keys off, since upgrades rebuild tables that others refer to.
class SchemaMaintainer {
 public:
  explicit SchemaMaintainer(Connection* connection) : connection_(connection) {}

  // The base schema, from "data.dat" in the working directory. update() belongs after it.
  [[nodiscard]] bool create();
  // All upgrades that are missing, or none when one of them fails.
  [[nodiscard]] bool update();

  int getCurrentVersion();  // throws DatabaseException when there is none
  bool isOutOfDate();

 private:
  bool isDone(const Upgrade& upgrade);

  Connection* const connection_;
};

}  // namespace quorvex::database
