#pragma once

#include <map>
#include <memory>
#include <utility>
#include <variant>
#include <vector>

#include "data/entity.h"
#include "database/statement.h"
#include "database/transaction.h"

namespace quorvex::database {

// What NULL and an empty text make of a field. Browsers expect all numbers and flags of some entities, and of
// others all texts too.
enum Missing { LeaveUnset, SetZero, SetEmpty };

// Sets the fields of the entity that the row has columns for.
void read(const Row& row, data::Entity& entity, Missing missing = LeaveUnset);

template <class T>
T entityOf(const Row& row, Missing missing = LeaveUnset) {
  T entity;
  read(row, entity, missing);
  return entity;
}

// Entities by the id of their rows, read with as many statements as they have kinds of parts, all at one
// moment:
//
//   EntitiesById<HolidayGroup> groups("HOLGRUID", rows);
//   groups.attach(holidays, [](HolidayGroup& group, const Row& row) { ... });
//   return groups.inOrder(ids);
template <class T>
class EntitiesById {
 public:
  template <class Make>
  EntitiesById(const char* id, Statement& rows, Make&& make) : snapshot_(rows.connection()), id_(id) {
    rows.each([&](const Row& row) { entities_[row.get<std::int64_t>(id)] = std::make_shared<T>(make(row)); });
  }
  EntitiesById(const char* id, Statement& rows, Missing missing = LeaveUnset)
      : EntitiesById(id, rows, [&](const Row& row) { return entityOf<T>(row, missing); }) {}

  // Hands each row to the entity whose id it carries in the column of the same name, or in `owner`.
  template <class Add>
  void attach(Statement& parts, Add&& add) const {
    attach(parts, id_, add);
  }
  template <class Add>
  void attach(Statement& parts, const char* owner, Add&& add) const {
    parts.each([&](const Row& row) {
      const auto entity = entities_.find(row.get<std::int64_t>(owner));
      if (entity != entities_.end()) add(*entity->second, row);
    });
  }

  std::vector<std::shared_ptr<T>> inOrder(const std::vector<std::int64_t>& ids) const {
    std::vector<std::shared_ptr<T>> ordered;
    for (const std::int64_t id : ids)
      if (const auto entity = entities_.find(id); entity != entities_.end())
        ordered.push_back(entity->second);
    return ordered;
  }

 private:
  Snapshot snapshot_;
  const char* id_;
  std::map<std::int64_t, std::shared_ptr<T>> entities_;
};

// The ids of entities that another one holds.
template <class T>
std::vector<std::int64_t> idsOf(const std::vector<std::shared_ptr<T>>& entities) {
  std::vector<std::int64_t> ids;
  for (const auto& entity : entities) ids.push_back(entity->getValueInt(data::entityId));
  return ids;
}

// The column of one field as the database keeps it: passwords and PINs as digests, templates enciphered.
Cell cellOf(const data::Entity& entity, const data::Field& field);
inline Cell cellOf(const data::Entity& entity, int index) {
  return cellOf(entity, *entity.table().at(index));
}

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
  Columns& deletion(const char* table);  // which is a change too

  enum Duplicates { RefuseDuplicates, SkipDuplicates };
  [[nodiscard]] bool insert(Connection* connection, const char* table,
                            Duplicates duplicates = RefuseDuplicates) const;

  friend Statement& operator<<(Statement& statement, const Columns& columns);

 private:
  std::vector<std::pair<const char*, std::variant<Cell, Sql>>> columns_;
};

}  // namespace quorvex::database
