#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data/entity.h"
#include "data/query.h"
#include "database/statement.h"

// The pieces of which every list with search, sort and page is made. A list first finds the ids of its page:
//
//   Statement found(connection);
//   found << "SELECT USRUID FROM T_USR WHERE DEL = 'N' AND " << matches(connection, terms, {"NM", "EML"},
//   Any); ids = page(found, orderBy(connection, orders, data::User::fields()), offset, limit, total);

namespace quorvex::database {

constexpr int mostRows = 20000;  // of a list that is given to somebody: it has to fit into the memory

// The LIKE pattern that finds a word anywhere in a text. A "%" in it still stands for anything.
std::string patternOf(const std::string& word);

enum Terms { Any, All };

// Any or all of the terms, each found in one of the columns. Terms are LIKE patterns with '/' as escape;
// without terms everything matches.
Statement matches(Connection* connection, const std::vector<std::string>& terms,
                  const std::vector<const char*>& columns, Terms wanted);

// Whether nobody may read the value of this JSON key, nor find it out by sorting his own beside it.
bool isSecret(const std::string& key);

// " ORDER BY ..." for the JSON keys of the entity, or nothing. A key without a column, or a secret one,
// throws DatabaseException `unknownKey`, or is passed over when that is 0.
Statement orderBy(Connection* connection, const std::vector<data::SortOrder>& orders,
                  const data::Fields& fields, int unknownKey = 65639);

// The page's ids in their order, and how many there are in all. A limit of 0 asks for all of them.
std::vector<std::int64_t> page(const Statement& found, const Statement& order, unsigned offset,
                               unsigned limit, int& total);

}  // namespace quorvex::database
