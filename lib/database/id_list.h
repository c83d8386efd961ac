#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct sqlite3;

namespace quorvex::database {

// Lists of any length in a statement of fixed text: "X IN (SELECT value FROM id_list(?))" with the whole list
// bound as one blob.
void registerIdList(sqlite3* database);

// The blob: 'i' and 8 bytes for each number, or 't' and for each text its length in 4 bytes and its
// characters.
std::string packIds(const std::vector<std::int64_t>& ids);
std::string packIds(const std::vector<std::string>& ids);

}  // namespace quorvex::database
