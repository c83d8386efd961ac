#include "database/statement.h"

#include <sqlite3.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "common/logger.h"
#include "data/date_time_util.h"
#include "database/id_list.h"
#include "database/last_error.h"

namespace quorvex::database {
namespace {

const Cell null;

int bindCell(sqlite3_stmt* statement, int position, const Cell& cell) {
  if (const auto* number = std::get_if<std::int64_t>(&cell))
    return sqlite3_bind_int64(statement, position, *number);
  if (const auto* number = std::get_if<double>(&cell))
    return sqlite3_bind_double(statement, position, *number);
  if (const auto* text = std::get_if<std::string>(&cell))
    return sqlite3_bind_text(statement, position, text->data(), static_cast<int>(text->size()),
                             SQLITE_STATIC);
  if (const auto* blob = std::get_if<Blob>(&cell))
    return sqlite3_bind_blob(statement, position, blob->bytes.data(), static_cast<int>(blob->bytes.size()),
                             SQLITE_STATIC);
  return sqlite3_bind_null(statement, position);
}

Cell readColumn(sqlite3_stmt* statement, int i) {
  const auto bytes = [&](const void* data) {
    return std::string(static_cast<const char*>(data), sqlite3_column_bytes(statement, i));
  };
  switch (sqlite3_column_type(statement, i)) {
    case SQLITE_INTEGER:
      return sqlite3_column_int64(statement, i);
    case SQLITE_FLOAT:
      return sqlite3_column_double(statement, i);
    case SQLITE_TEXT:
      return bytes(sqlite3_column_text(statement, i));
    case SQLITE_BLOB:
      if (const void* data = sqlite3_column_blob(statement, i)) return Blob{bytes(data)};
      return Blob{};
    default:
      return {};
  }
}

// YYYY-MM-DD HH:MM:SS, also without leading zeros or without the time.
ptime parseTime(const std::string& text) {
  int year, month, day, hour = 0, minute = 0, second = 0;
  if (std::sscanf(text.c_str(), "%d-%d-%d %d:%d:%d", &year, &month, &day, &hour, &minute, &second) < 3)
    return {};
  try {
    return ptime(boost::gregorian::date(year, month, day),
                 boost::posix_time::time_duration(hour, minute, second));
  } catch (const std::out_of_range&) {
    return {};
  }
}

}  // namespace

const Cell& Row::cell(int position) const {
  return position >= 0 && position < static_cast<int>(cells_.size()) ? cells_[position] : null;
}

const Cell& Row::cell(const char* name) const {
  for (std::size_t i = 0; i < names_->size(); ++i)
    if ((*names_)[i] == name) return cells_[i];
  return null;
}

void Row::read(const Cell& cell, std::int64_t& value) {
  if (const auto* number = std::get_if<std::int64_t>(&cell)) value = *number;
  if (const auto* number = std::get_if<double>(&cell)) value = static_cast<std::int64_t>(*number);
  if (const auto* text = std::get_if<std::string>(&cell)) value = std::strtoll(text->c_str(), nullptr, 10);
}

void Row::read(const Cell& cell, double& value) {
  if (const auto* number = std::get_if<std::int64_t>(&cell)) value = static_cast<double>(*number);
  if (const auto* number = std::get_if<double>(&cell)) value = *number;
  if (const auto* text = std::get_if<std::string>(&cell)) value = std::strtod(text->c_str(), nullptr);
}

void Row::read(const Cell& cell, std::string& value) {
  if (const auto* number = std::get_if<std::int64_t>(&cell)) value = std::to_string(*number);
  if (const auto* number = std::get_if<double>(&cell)) value = std::to_string(*number);
  if (const auto* text = std::get_if<std::string>(&cell)) value = *text;
  if (const auto* blob = std::get_if<Blob>(&cell)) value = blob->bytes;
}

void Row::read(const Cell& cell, bool& value) {
  if (const auto* number = std::get_if<std::int64_t>(&cell)) value = *number != 0;
  if (const auto* text = std::get_if<std::string>(&cell)) value = *text == "Y";
}

void Row::read(const Cell& cell, ptime& value) {
  if (const auto* text = std::get_if<std::string>(&cell)) value = parseTime(*text);
}

Statement::Statement(Connection* connection, int failure) : connection_(connection), failure_(failure) {
  if (!connection) throw DatabaseException(65638);
  database_ = connection->database();
}

Statement& Statement::operator<<(const Sql& sql) {
  sql_ += sql.text;
  return *this;
}

Statement& Statement::operator<<(const Statement& part) {
  sql_ += part.sql_;
  values_.insert(values_.end(), part.values_.begin(), part.values_.end());
  return *this;
}

Statement& Statement::operator<<(const Cell& value) {
  sql_ += '?';
  values_.push_back(value);
  return *this;
}

Statement& Statement::operator<<(const ptime& time) {
  return time.is_special() ? *this << nullptr : *this << data::DateTimeUtil::toSimpleString(time);
}

Statement& Statement::operator<<(const std::vector<std::string>& list) {
  return *this << "(SELECT value FROM id_list(" << Blob{packIds(list)} << "))";
}

Statement& Statement::bindIds(const std::vector<std::int64_t>& list) {
  return *this << "(SELECT value FROM id_list(" << Blob{packIds(list)} << "))";
}

sqlite3_stmt* Statement::prepare() {
  try {
    if (!database_) throw SqliteException(SQLITE_MISUSE, "Database not open");
    sqlite3_stmt* const statement = database_->take(sql_);
    for (std::size_t i = 0; i < values_.size(); ++i) {
      if (bindCell(statement, static_cast<int>(i) + 1, values_[i]) == SQLITE_OK) continue;
      const SqliteException error(database_->handle());
      giveBack(statement);
      throw error;
    }
    return statement;
  } catch (const SqliteException& e) {
    LastError::getInstance()->setError(LastError::_COMPILE_ERROR, e.what(), sql_);
    throw DatabaseException(DatabaseException::_QUERY_COMPILE_ERROR, e.what(), e.errorCode());
  }
}

bool Statement::run() {
  sqlite3_stmt* const statement = prepare();
  int result;
  do {
    result = sqlite3_step(statement);
  } while (result == SQLITE_ROW);
  if (result == SQLITE_DONE) {
    changed_ = sqlite3_changes(database_->handle());
  } else {
    const SqliteException error(database_->handle());
    log(Warning, "SYS") << "SQL Error: " << error.what();
    LastError::getInstance()->setError(LastError::_EXECUTE_DML_ERROR, error.what(), sql_);
  }
  giveBack(statement);
  return result == SQLITE_DONE;
}

std::vector<Row> Statement::rows() {
  std::vector<Row> rows;
  Cursor cursor(*this);
  while (cursor.next()) rows.push_back(cursor.row());
  return rows;
}

std::optional<Row> Statement::first() {
  Cursor cursor(*this);
  if (!cursor.next()) return std::nullopt;
  return std::move(cursor.row());
}

Statement::Cursor::Cursor(Statement& statement) : of_(statement), statement_(statement.prepare()) {
  auto names = std::make_shared<std::vector<std::string>>();
  const int columns = sqlite3_column_count(statement_);
  names->reserve(columns);
  for (int i = 0; i < columns; ++i) {
    // From a subquery the engine may give "U.NM" where "NM" was meant.
    const char* const name = sqlite3_column_name(statement_, i);
    const char* const dot = std::strrchr(name, '.');
    names->emplace_back(dot ? dot + 1 : name);
  }
  row_.names_ = std::move(names);
  row_.cells_.resize(columns);
}

Statement::Cursor::~Cursor() {
  of_.giveBack(statement_);
}

bool Statement::Cursor::next() {
  const int result = sqlite3_step(statement_);
  if (result == SQLITE_DONE) return false;
  if (result != SQLITE_ROW) {
    const SqliteException error(of_.database_->handle());
    LastError::getInstance()->setError(LastError::_EXECUTE_ERROR, error.what(), of_.sql_);
    throw DatabaseException(of_.failure_, error.what(), error.errorCode());
  }
  for (std::size_t i = 0; i < row_.cells_.size(); ++i)
    row_.cells_[i] = readColumn(statement_, static_cast<int>(i));
  return true;
}

std::int64_t lastInsertId(Connection* connection) {
  return (Statement(connection) << "SELECT last_insert_rowid()").value<std::int64_t>();
}

}  // namespace quorvex::database
