#pragma once

#include <string>

// The key of this site's encrypted database, in the engine's raw form, which spares a slow derivation at each
// opening. It lies in the file "database.key", made here for a new database, which is worth nothing without
// that file. Throws std::runtime_error when the file holds no key, or is missing although the database
// exists, and when the database is a plain one.
std::string databaseKey(const std::string& database);
