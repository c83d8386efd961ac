#include "database/search.h"

namespace quorvex::database {

std::string patternOf(const std::string& word) {
  std::string pattern = "%";
  for (const char c : word) {
    if (c == '/' || c == '_') pattern += '/';
    pattern += c;
  }
  return pattern + '%';
}

Statement matches(Connection* connection, const std::vector<std::string>& terms,
                  const std::vector<const char*>& columns, Terms wanted) {
  Statement condition(connection);
  if (terms.empty()) {
    condition << "1";
    return condition;
  }
  const Sql between{wanted == All ? " AND " : " OR "};
  Sql separator{"("};
  for (const std::string& term : terms) {
    condition << separator;
    Sql inner{"("};
    for (const char* column : columns) {
      condition << inner << Sql{column} << " LIKE " << term << " ESCAPE '/'";
      inner.text = " OR ";
    }
    condition << ")";
    separator = between;
  }
  condition << ")";
  return condition;
}

bool isSecret(const std::string& key) {
  return key == "pin" || key.find("password") != std::string::npos ||
         key.find("auth_key") != std::string::npos || key.rfind("template", 0) == 0;
}

Statement orderBy(Connection* connection, const std::vector<data::SortOrder>& orders,
                  const data::Fields& fields, int unknownKey) {
  Statement order(connection);
  Sql separator{" ORDER BY "};
  for (const data::SortOrder& key : orders) {
    const std::string column = isSecret(key.getColumn()) ? "" : fields.toDBColumnName(key.getColumn());
    if (column.empty()) {
      if (unknownKey) throw DatabaseException(unknownKey, "Unknown orderby name(" + key.getColumn() + ")");
      continue;
    }
    order << separator << Sql{column} << Sql{key.getDescending() ? " DESC" : " ASC"};
    separator.text = ", ";
  }
  return order;
}

std::vector<std::int64_t> page(const Statement& found, const Statement& order, unsigned offset,
                               unsigned limit, int& total) {
  const unsigned start = limit ? offset : 0;
  // Looking some rows ahead costs next to nothing. When they are the last ones, a search need not run again
  // to count what it finds.
  const std::uint64_t most = std::uint64_t{limit} + 1000;
  Statement rows(found.connection()), count(found.connection());
  rows << found << order;
  if (limit) rows << " LIMIT " << most << " OFFSET " << start;
  std::vector<std::int64_t> ids = rows.list<std::int64_t>();

  const bool ended = !limit || (ids.size() < most && (start == 0 || !ids.empty()));
  total = ended ? static_cast<int>(start + ids.size())
                : (count << "SELECT COUNT(*) FROM (" << found << ")").value<int>();
  if (limit && ids.size() > limit) ids.resize(limit);
  return ids;
}

}  // namespace quorvex::database
