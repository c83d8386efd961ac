#pragma once

#include "data/entity.h"

namespace quorvex::data {

// A sort key: a JSON key of the listed entity.
class SortOrder : public EntityOf<SortOrder> {
 public:
  enum : int { _COLUMN, _DESCENDING };
  static const Fields& fields();

  std::string getColumn() const { return getValueString(_COLUMN); }
  bool getDescending() const { return getValueBool(_DESCENDING); }
  void setColumn(const std::string& column) { setValue(_COLUMN, Value(column)); }
  void setDescending(bool descending) { setValue(_DESCENDING, descending); }
};

// A filter on a JSON key of the listed entity.
class Condition : public EntityOf<Condition> {
 public:
  enum : int { _COLUMN, _OPERATOR, _VALUES };
  enum Operator : int { Equal, Different, OneOf, Between };  // any other number compares nothing
  static const Fields& fields();

  std::string getColumn() const { return getValueString(_COLUMN); }
  int getOperation() const { return static_cast<int>(getValueInt(_OPERATOR, -1)); }
  const std::vector<std::string>& getValues() const { return values_; }

 private:
  std::vector<std::string> values_;
};

// What a browser asks of a list.
class Query : public EntityOf<Query> {
 public:
  enum : int { _COLUMNS, _OFFSET, _LIMIT, _ORDERS, _CONDITIONS, _SEARCH_TEXT, _TOTAL };
  static const Fields& fields();

  const std::vector<std::string>& getColumns() const { return columns_; }  // JSON keys of each row
  int getOffset() const { return static_cast<int>(getValueInt(_OFFSET)); }
  int getLimit() const { return static_cast<int>(getValueInt(_LIMIT)); }       // 0: all rows
  const std::vector<SortOrder>& getOrders() const { return orders_; }          // the most significant first
  const std::vector<Condition>& getConditions() const { return conditions_; }  // all must hold
  bool getTotal() const { return getValueInt(_TOTAL, true) != 0; }             // count all that match
  std::vector<std::string> getSearchText() const;                              // its words

 private:
  std::vector<std::string> columns_;
  std::vector<SortOrder> orders_;
  std::vector<Condition> conditions_;
};

}  // namespace quorvex::data
