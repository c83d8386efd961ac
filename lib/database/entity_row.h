#pragma once

#include <utility>
#include <variant>
#include <vector>

#include "data/entity.h"
#include "database/statement.h"

namespace quorvex::database {

// Sets the fields of the entity that the row has columns for. NULL and an empty text leave a field unset.
void read(const Row& row, data::Entity& entity);

template <class T>
T entityOf(const Row& row) {
  T entity;
  read(row, entity);
  return entity;
}

// The column of one field as the database keeps it: passwords and PINs as digests, templates enciphered.
Cell cellOf(const data::Entity& entity, const data::Field& field);

// Columns with their values, for an INSERT or an UPDATE.
//
//   Columns columns(door);                    // all fields that are set
//   columns.nextVersion("T_DR");
//   columns.insert(connection, "T_DR");
//   statement << "UPDATE T_DR SET " << columns << " WHERE DRUID = " << id;
class Columns {
 public:
  Columns() = default;
  explicit Columns(const data::Entity& entity);

  bool empty() const { return columns_.empty(); }
  Columns& set(const char* column, Cell value);
  Columns& set(const char* column, const Sql& expression);

  // The row becomes the newest of its table, so that terminals are told of the change.
  Columns& nextVersion(const char* table);

  enum Duplicates { RefuseDuplicates, SkipDuplicates };
  bool insert(Connection* connection, const char* table, Duplicates duplicates = RefuseDuplicates) const;

  friend Statement& operator<<(Statement& statement, const Columns& columns);

 private:
  std::vector<std::pair<const char*, std::variant<Cell, Sql>>> columns_;
};

}  // namespace quorvex::database
