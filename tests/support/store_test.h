#pragma once

#include <gtest/gtest.h>

#include "data/common_util.h"
#include "database/statement.h"
#include "support/new_database.h"
#include "support/scratch.h"

// A store test works on a new database of the real schema, with foreign keys on as in the server.
class StoreTest : public testing::Test {
 protected:
  StoreTest() {
    quorvex::data::CommonUtil::_ENCRYPT_KEY = quorvex::data::CommonUtil::_HASH_KEY =
        quorvex::crypto::keys::toKey("a key for tests");
    makeDatabase(folder / "site.db");
    EXPECT_TRUE(connection_.open());
  }

  quorvex::database::Statement query() { return quorvex::database::Statement(con); }

  // The rows of a query as text: columns parted by blanks, rows by line feeds, NULL as "-".
  template <std::size_t N>
  std::string table(const char (&sql)[N]) {
    std::string text;
    for (const auto& row : (query() << sql).rows()) {
      if (!text.empty()) text += '\n';
      for (int i = 0; i < static_cast<int>(row.names().size()); ++i)
        text += (i ? " " : "") + (row.isNull(i) ? "-" : row.template get<std::string>(i));
    }
    return text;
  }

  ScratchFolder folder;
  quorvex::database::Connection connection_{folder / "site.db", ""};
  quorvex::database::Connection* const con = &connection_;
};
