#pragma once

#include <string>

// The key of this site's encrypted database, in the engine's raw form, which spares a slow derivation at each
// opening. It lies in the file "database.key", made here when it is missing: the database is worth nothing
// without that file. Throws std::runtime_error when the file holds no key.
std::string databaseKey();
