#pragma once

#include <boost/date_time/posix_time/posix_time_types.hpp>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

#include "database/connection.h"
#include "database/database_exception.h"

namespace quorvex::database {

using boost::posix_time::ptime;

struct Blob {
  std::string bytes;
};

// What a column holds or a statement binds; monostate is NULL.
using Cell = std::variant<std::monostate, std::int64_t, double, std::string, Blob>;

// SQL that a store has put together itself. A std::string given to a statement is always a value.
struct Sql {
  std::string text;
};

// One row, with its columns by position or by name. A column that is missing reads as NULL, and NULL reads as
// 0, the empty text, false or no time.
class Row {
 public:
  template <class T, class Column>
  T get(const Column& column) const {
    T value{};
    read(cell(column), value);
    return value;
  }
  template <class T, class Column>
  T get(const Column& column, const T& ifNull) const {
    return isNull(column) ? ifNull : get<T>(column);
  }
  template <class Column>
  bool isNull(const Column& column) const {
    return std::holds_alternative<std::monostate>(cell(column));
  }

  const std::vector<std::string>& names() const { return *names_; }
  const Cell& cell(int position) const;
  const Cell& cell(const char* name) const;  // the first of that name

 private:
  friend class Statement;

  static void read(const Cell& cell, std::int64_t& value);
  static void read(const Cell& cell, double& value);
  static void read(const Cell& cell, std::string& value);
  static void read(const Cell& cell, bool& value);  // 'Y' or a number other than 0
  static void read(const Cell& cell, ptime& value);
  template <class T>
  static std::enable_if_t<std::is_integral_v<T> || std::is_enum_v<T>> read(const Cell& cell, T& value) {
    std::int64_t wide = 0;
    read(cell, wide);
    value = static_cast<T>(wide);
  }

  std::shared_ptr<const std::vector<std::string>> names_;
  std::vector<Cell> cells_;
};

// One SQL statement with its values side by side:
//
//   Statement query(connection);
//   query << "SELECT NM FROM T_USR WHERE USRUID = " << id << " AND PERMUID IN " << permissions;
//   for (const Row& row : query.rows()) names.push_back(row.get<std::string>("NM"));
//
// Literals are SQL. Everything else is bound: flags as 'Y' and 'N', times as text, a vector as a list for IN.
class Statement {
 public:
  // A null connection throws 65638. `failure` is the code thrown when a query does not run.
  explicit Statement(Connection* connection, int failure = DatabaseException::_QUERY_COMPILE_ERROR);

  template <std::size_t N>
  Statement& operator<<(const char (&sql)[N]) {
    sql_.append(sql, N - 1);
    return *this;
  }
  Statement& operator<<(const Sql& sql);
  Statement& operator<<(const Statement& part);  // its text with its values
  Statement& operator<<(const Cell& value);
  Statement& operator<<(std::nullptr_t) { return *this << Cell(); }
  Statement& operator<<(const std::string& value) { return *this << Cell(value); }
  Statement& operator<<(const Blob& value) { return *this << Cell(value); }
  Statement& operator<<(bool flag) { return *this << Cell(std::string(flag ? "Y" : "N")); }
  Statement& operator<<(double value) { return *this << Cell(value); }
  Statement& operator<<(const ptime& time);  // NULL when it is no time
  template <class T>
  std::enable_if_t<std::is_integral_v<T> || std::is_enum_v<T>, Statement&> operator<<(T value) {
    return *this << Cell(static_cast<std::int64_t>(value));
  }
  template <class T>
  Statement& operator<<(const std::optional<T>& value) {
    return value ? *this << *value : *this << nullptr;
  }
  Statement& operator<<(const std::vector<std::string>& list);
  template <class T>
  Statement& operator<<(const std::vector<T>& list) {
    return bindIds(std::vector<std::int64_t>(list.begin(), list.end()));
  }
  template <class T>
  std::enable_if_t<std::is_pointer_v<T>, Statement&> operator<<(const T&) = delete;  // say Sql or std::string

  Connection* connection() const { return connection_; }

  // A change. False when the engine refuses it; the thread's last error says why.
  [[nodiscard]] bool run();
  int changed() const { return changed_; }  // rows of the last change

  // A query, read to its end, so that nothing stands in the way of the connection's next write.
  std::vector<Row> rows();
  std::optional<Row> first();
  bool exists() { return first().has_value(); }
  template <class T>
  std::vector<T> list() {  // the first column of all rows
    std::vector<T> values;
    each([&](const Row& row) { values.push_back(row.get<T>(0)); });
    return values;
  }
  template <class T>
  T value(const T& otherwise = {}) {
    const std::optional<Row> row = first();
    return row ? row->get<T>(0, otherwise) : otherwise;
  }

  // A query whose rows pass one by one, for long results. The function must not write to the database.
  template <class Function>
  void each(Function&& function) {
    Cursor cursor(*this);
    while (cursor.next()) function(cursor.row());
  }

 private:
  class Cursor {
   public:
    explicit Cursor(Statement& statement);
    ~Cursor();
    Cursor(const Cursor&) = delete;
    Cursor& operator=(const Cursor&) = delete;

    bool next();
    const Row& row() const { return row_; }
    Row& row() { return row_; }

   private:
    Statement& of_;
    sqlite3_stmt* const statement_;
    Row row_;
  };

  Statement& bindIds(const std::vector<std::int64_t>& list);
  sqlite3_stmt* prepare();
  void giveBack(sqlite3_stmt* statement) { database_->giveBack(sql_, statement); }

  Connection* connection_;
  std::shared_ptr<Database> database_;
  int failure_;
  int changed_ = 0;
  std::string sql_;
  std::vector<Cell> values_;
};

std::int64_t lastInsertId(Connection* connection);

}  // namespace quorvex::database
