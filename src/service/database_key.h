#pragma once

#include <string>

// The key of this site's encrypted database, in the engine's raw form, which spares a slow derivation at each
// opening. It lies in the file "database.key", made here for a new database, which is worth nothing without
// that file. Throws std::runtime_error when the file holds no key, or is missing although the database
// exists.
std::string databaseKey(const std::string& database);

// The same for a plain database that is about to be encrypted. A key that is there stays: earlier backups
// need it.
std::string newDatabaseKey();
