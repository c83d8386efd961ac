#include "data/query.h"

#include <sstream>

namespace quorvex::data {

const Fields& SortOrder::fields() {
  static const Fields fields{{_COLUMN, "", Text, "column"}, {_DESCENDING, "", Flag, "descending"}};
  return fields;
}

const Fields& Condition::fields() {
  static const Fields fields{{_COLUMN, "", Text, "column"},
                             {_OPERATOR, "", Int32, "operator"},
                             {_VALUES, "", Relation, "values", 0, part<&Condition::values_>()}};
  return fields;
}

const Fields& Query::fields() {
  static const Fields fields{{_COLUMNS, "", Relation, "columns", 0, part<&Query::columns_>()},
                             {_OFFSET, "", Int32, "offset"},
                             {_LIMIT, "", Int32, "limit"},
                             {_TOTAL, "", Flag, "total"},
                             {_SEARCH_TEXT, "", Text, "search_text"},
                             {_ORDERS, "", Relation, "orders", 0, part<&Query::orders_>()},
                             {_CONDITIONS, "", Relation, "conditions", 0, part<&Query::conditions_>()}};
  return fields;
}

std::vector<std::string> Query::getSearchText() const {
  std::vector<std::string> words;
  std::istringstream text(getValueString(_SEARCH_TEXT));
  for (std::string word; std::getline(text, word, ' ');)
    if (!word.empty()) words.push_back(word);
  return words;
}

}  // namespace quorvex::data
