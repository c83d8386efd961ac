#include "database/id_list.h"

#include <sqlite3.h>

#include <cstring>

namespace quorvex::database {
namespace {

enum Column { Value, List };  // the second is hidden: the argument of the function

struct Cursor : sqlite3_vtab_cursor {
  std::string list;
  std::size_t position = 0;
  sqlite3_int64 row = 0;

  bool numbers() const { return list[0] == 'i'; }
  std::uint32_t textLength() const {
    std::uint32_t length;
    std::memcpy(&length, &list[position], sizeof length);
    return length;
  }
};

Cursor& cursorOf(sqlite3_vtab_cursor* cursor) {
  return *static_cast<Cursor*>(cursor);
}

int connect(sqlite3* database, void*, int, const char* const*, sqlite3_vtab** table, char**) {
  *table = new sqlite3_vtab{};
  return sqlite3_declare_vtab(database, "CREATE TABLE id_list(value, list HIDDEN)");
}

int disconnect(sqlite3_vtab* table) {
  delete table;
  return SQLITE_OK;
}

int bestIndex(sqlite3_vtab*, sqlite3_index_info* info) {
  for (int i = 0; i < info->nConstraint; ++i) {
    const auto& constraint = info->aConstraint[i];
    if (constraint.iColumn != List || constraint.op != SQLITE_INDEX_CONSTRAINT_EQ || !constraint.usable)
      continue;
    info->aConstraintUsage[i].argvIndex = 1;
    info->aConstraintUsage[i].omit = 1;
    info->idxNum = 1;
    info->estimatedCost = 10;
    info->estimatedRows = 10;
    return SQLITE_OK;
  }
  info->estimatedCost = 1e12;
  return SQLITE_OK;
}

int open(sqlite3_vtab*, sqlite3_vtab_cursor** cursor) {
  *cursor = new Cursor;
  return SQLITE_OK;
}

int close(sqlite3_vtab_cursor* cursor) {
  delete static_cast<Cursor*>(cursor);
  return SQLITE_OK;
}

int filter(sqlite3_vtab_cursor* base, int hasList, const char*, int, sqlite3_value** arguments) {
  Cursor& cursor = cursorOf(base);
  cursor.list.clear();
  if (hasList) {
    const auto* const bytes = static_cast<const char*>(sqlite3_value_blob(arguments[0]));
    if (bytes) cursor.list.assign(bytes, sqlite3_value_bytes(arguments[0]));
  }
  cursor.position = 1;
  cursor.row = 0;
  return SQLITE_OK;
}

int next(sqlite3_vtab_cursor* base) {
  Cursor& cursor = cursorOf(base);
  cursor.position += cursor.numbers() ? sizeof(std::int64_t) : sizeof(std::uint32_t) + cursor.textLength();
  ++cursor.row;
  return SQLITE_OK;
}

int eof(sqlite3_vtab_cursor* base) {
  return cursorOf(base).position >= cursorOf(base).list.size();
}

int column(sqlite3_vtab_cursor* base, sqlite3_context* context, int index) {
  const Cursor& cursor = cursorOf(base);
  if (index != Value) return SQLITE_OK;
  const char* const at = &cursor.list[cursor.position];
  if (cursor.numbers()) {
    std::int64_t id;
    std::memcpy(&id, at, sizeof id);
    sqlite3_result_int64(context, id);
  } else {
    sqlite3_result_text(context, at + sizeof(std::uint32_t), static_cast<int>(cursor.textLength()),
                        SQLITE_TRANSIENT);
  }
  return SQLITE_OK;
}

int rowid(sqlite3_vtab_cursor* base, sqlite3_int64* row) {
  *row = cursorOf(base).row;
  return SQLITE_OK;
}

sqlite3_module makeModule() {
  sqlite3_module module{};  // without xCreate the table exists by its name alone
  module.xConnect = connect;
  module.xBestIndex = bestIndex;
  module.xDisconnect = disconnect;
  module.xOpen = open;
  module.xClose = close;
  module.xFilter = filter;
  module.xNext = next;
  module.xEof = eof;
  module.xColumn = column;
  module.xRowid = rowid;
  return module;
}

template <class T>
void append(std::string& list, const T& value) {
  list.append(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace

void registerIdList(sqlite3* database) {
  static const sqlite3_module module = makeModule();
  sqlite3_create_module(database, "id_list", &module, nullptr);
}

std::string packIds(const std::vector<std::int64_t>& ids) {
  std::string list = "i";
  for (const std::int64_t id : ids) append(list, id);
  return list;
}

std::string packIds(const std::vector<std::string>& ids) {
  std::string list = "t";
  for (const std::string& id : ids) {
    append(list, static_cast<std::uint32_t>(id.size()));
    list += id;
  }
  return list;
}

}  // namespace quorvex::database
