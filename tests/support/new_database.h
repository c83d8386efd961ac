#pragma once

#include <stdexcept>

#include "database/connection.h"
#include "database/schema_maintainer.h"

// Makes a new database of the real schema, which it finds in the working folder.
inline void makeDatabase(const std::string& file) {
  quorvex::database::Connection maker(file, "", false);
  maker.open();
  quorvex::database::SchemaMaintainer schema(&maker);
  if (!schema.create() || !schema.update()) throw std::runtime_error("run this where data.dat is");
}
