#include "data/search_clause.h"

#include <algorithm>

#include "data/date_time_util.h"
#include "data/query.h"

namespace quorvex::data {
namespace {

std::string asStored(const Field& field, const std::string& value) {
  if (field.type == Seconds) return std::to_string(DateTimeUtil::toPosix64(value));
  if (field.type != Time) return value;
  const ptime time = DateTimeUtil::fromRfc3339String(value);
  return time.is_special() ? value : DateTimeUtil::toSimpleString(time);
}

}  // namespace

const Field* searchField(const Fields& fields, const std::string& column) {
  const std::vector<Field>& rows = fields.rows();
  const auto found = std::find_if(rows.begin(), rows.end(), [&](const Field& field) {
    return field.json == column || field.json.compare(0, column.size() + 1, column + ".") == 0;
  });
  return found == rows.end() ? nullptr : &*found;
}

std::string renderCondition(const Field* field, const Condition& condition, std::vector<std::string>& bound) {
  if (!field) throw std::runtime_error("not supported field name : " + condition.getColumn());
  const std::string column = field->column;
  std::vector<std::string> values;
  for (const std::string& value : condition.getValues()) values.push_back(asStored(*field, value));

  const auto bind = [&](std::size_t count) {
    if (count == 0 || values.size() < count) throw std::runtime_error("can't find condition values");
    bound.insert(bound.end(), values.begin(), values.begin() + count);
  };
  switch (condition.getOperation()) {
    case Condition::Equal:
      bind(1);
      return column + " = ?";
    case Condition::Different:
      bind(1);
      return column + " <> ?";
    case Condition::OneOf:
      bind(values.size());
      return column + " IN ?";
    case Condition::Between:
      bind(2);
      return column + " BETWEEN ? AND ?";
    default:
      return column;
  }
}

std::string renderOrder(const Field* field, const SortOrder& order) {
  if (!field) return "";
  return std::string(field->column) + (order.getDescending() ? " DESC" : "");
}

}  // namespace quorvex::data
