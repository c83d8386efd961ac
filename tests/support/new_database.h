#pragma once

#include <stdexcept>

#include "database/connection.h"
#include "database/log_month.h"
#include "database/schema_maintainer.h"

// Makes a new database of the real schema, which it finds in the working folder.
inline void makeDatabase(const std::string& file) {
  quorvex::database::Connection maker(file, "", false);
  maker.open();
  quorvex::database::SchemaMaintainer schema(&maker);
  if (!schema.create() || !schema.update()) throw std::runtime_error("run this where data.dat is");
}

// Gives the event log the tables of one month. By itself it makes years of those that are long gone.
inline void addMonth(quorvex::database::Connection* connection, int year, int month) {
  const boost::gregorian::date first(year, month, 1);
  const auto tables = quorvex::database::monthOf(first, first.end_of_month());
  createMonthTables(connection, "main", tables);
  enterMonth(connection, tables);
}
