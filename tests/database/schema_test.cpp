#include <gtest/gtest.h>

#include "database/schema_maintainer.h"
#include "database/statement.h"
#include "database/sys_helper.h"
#include "database/upgrades.h"
#include "support/scratch.h"

namespace quorvex::database {

class SchemaTest : public testing::Test {
 protected:
  // A database as it was when `version` was the newest.
  std::unique_ptr<Connection> make(int version) {
    auto connection = open(std::to_string(version) + ".db", false);
    EXPECT_TRUE(SchemaMaintainer(connection.get()).create());
    for (const Upgrade& upgrade : upgrades())
      if (upgrade.version <= version &&
          (upgrade.unless.empty() || !(Statement(connection.get()) << Sql{upgrade.unless}).exists()))
        connection->execute(upgrade.sql);
    connection->execute("UPDATE T_SYSCFG SET VAL = " + std::to_string(version));
    return connection;
  }

  std::unique_ptr<Connection> open(const std::string& name, bool foreignKeys) {
    auto connection = std::make_unique<Connection>(folder / name, "", foreignKeys);
    EXPECT_TRUE(connection->open());
    return connection;
  }

  // The first column of all rows.
  template <std::size_t N>
  std::vector<std::string> list(Connection& connection, const char (&sql)[N]) {
    std::vector<std::string> values;
    for (const Row& row : (Statement(&connection) << sql).rows()) values.push_back(row.get<std::string>(0));
    return values;
  }

  std::vector<std::string> definitions(Connection& connection) {
    return list(connection, "SELECT name || ': ' || IFNULL(sql, '') FROM sqlite_master ORDER BY name");
  }

  using Texts = std::vector<std::string>;
  const int newest = upgrades().back().version;
  ScratchFolder folder;
};

TEST_F(SchemaTest, EveryVersionEndsLikeANewDatabase) {
  Texts expected;
  for (int version = 0; version < newest; ++version) {
    const auto connection = make(version);
    SchemaMaintainer maintainer(connection.get());
    EXPECT_TRUE(maintainer.isOutOfDate());
    ASSERT_TRUE(maintainer.update()) << version;
    EXPECT_EQ(maintainer.getCurrentVersion(), newest);
    EXPECT_FALSE(maintainer.isOutOfDate());
    EXPECT_EQ(list(*connection, "PRAGMA integrity_check"), Texts{"ok"});
    EXPECT_EQ(list(*connection, "PRAGMA foreign_key_check"), Texts{});
    EXPECT_EQ(list(*connection, "SELECT COUNT(*) FROM T_EVTTYP"), Texts{"129"});
    EXPECT_EQ(list(*connection, "SELECT NM FROM T_EVTTYP WHERE EVT IN (5124, 15872)"),
              (Texts{"IDENTIFY_FAIL_FINGERPRINT", "RS485_DISCONNECTED"}));
    if (version == 0) expected = definitions(*connection);
    EXPECT_EQ(definitions(*connection), expected);
  }
}

// For a time upgrade 23 brought what 24 does now, or only its first part.
TEST_F(SchemaTest, ADatabaseMayHaveWhatAnUpgradeBrings) {
  const Texts expected = [&] {
    const auto fresh = make(0);
    EXPECT_TRUE(SchemaMaintainer(fresh.get()).update());
    return definitions(*fresh);
  }();
  for (const std::size_t parts : {0, 1, 2}) {
    std::filesystem::remove(folder / "23.db");
    const auto connection = make(23);
    connection->execute("INSERT INTO T_DEV (DEVID, NM, DEVTYPUID) VALUES (200, 'Gate', 1)");
    std::size_t part = 0;
    for (const Upgrade& upgrade : upgrades())
      if (upgrade.version == 24 && part++ < parts) connection->execute(upgrade.sql);
    if (parts > 0) connection->execute("UPDATE T_DEV SET CFGDUE = 5");
    ASSERT_TRUE(SchemaMaintainer(connection.get()).update()) << parts;
    EXPECT_EQ(definitions(*connection), expected) << parts;
    EXPECT_EQ(list(*connection, "SELECT CFGDUE FROM T_DEV"), Texts{parts > 0 ? "5" : "0"});
  }
}

// The first sites with version 23.
TEST_F(SchemaTest, ADatabaseMayHaveEarlierIndexes) {
  const auto connection = make(22);
  connection->execute(
      "DROP INDEX IX_TN_USR_024;"
      "CREATE INDEX IX_USR_NM ON T_USR (DEL, ISUSRGR, NM);"
      "CREATE INDEX IX_USR_USRID ON T_USR (DEL, ISUSRGR, USRID);"
      "CREATE INDEX IX_USR_USRGRUID ON T_USR (USRGRUID, DEL, ISUSRGR);"
      "CREATE INDEX IX_USR_LGNID ON T_USR (LGNID);"
      "UPDATE T_SYSCFG SET VAL = 23");
  ASSERT_TRUE(SchemaMaintainer(connection.get()).update());
  EXPECT_EQ(list(*connection, "SELECT name FROM sqlite_master WHERE name LIKE 'IX_TN_USR%'"),
            Texts{"IX_TN_USR_026"});
  EXPECT_EQ(list(*connection, "SELECT 1 FROM sqlite_master WHERE name = 'IX_USR_LSTMOD'"), Texts{"1"});
}

// Users who were changed at once are sent in steps from then on.
TEST_F(SchemaTest, TerminalsLackNoMoreUsersThanBefore) {
  const auto connection = make(30);
  connection->execute(
      "WITH RECURSIVE N (I) AS (SELECT 10 UNION ALL SELECT I + 1 FROM N WHERE I < 5000)"
      "  INSERT INTO T_USR (USRUID, ISUSRGR, LSTMOD)"
      "  SELECT I, 'N', CASE WHEN I < 2000 THEN 4 WHEN I < 4000 THEN 6 ELSE I - 3990 END FROM N;"
      "INSERT INTO T_DEV (DEVID, NM, DEVTYPUID) SELECT USRUID, USRUID, 1 FROM T_USR WHERE USRUID BETWEEN 10 "
      "AND 20;"
      "INSERT INTO T_LSTSYNSTA (DEVID, USR) SELECT DEVID, DEVID - 10 FROM T_DEV");
  const auto lacking = [&] {
    return list(*connection,
                "SELECT (SELECT COUNT(*) || '/' || IFNULL(SUM(USRUID), 0) FROM T_USR"
                "         WHERE ISUSRGR = 'N' AND LSTMOD > USR) FROM T_LSTSYNSTA ORDER BY DEVID");
  };
  const Texts before = lacking();
  ASSERT_TRUE(SchemaMaintainer(connection.get()).update());
  EXPECT_EQ(lacking(), before);
  EXPECT_EQ(list(*connection, "SELECT LSTMOD FROM T_USR GROUP BY LSTMOD HAVING COUNT(*) > 400"), Texts{});
}

TEST_F(SchemaTest, FailedUpgradeChangesNothing) {
  const auto connection = make(20);
  connection->execute("ALTER TABLE T_ACSGRUSS RENAME TO ELSEWHERE");  // a later upgrade needs it
  const Texts before = definitions(*connection);
  SchemaMaintainer maintainer(connection.get());
  EXPECT_FALSE(maintainer.update());
  EXPECT_EQ(definitions(*connection), before);
  EXPECT_EQ(maintainer.getCurrentVersion(), 20);
  EXPECT_EQ(list(*connection, "SELECT JSNMSK FROM T_DEVTYP WHERE DEVTYPUID = 1"), Texts{"2111215"});
  EXPECT_FALSE(connection->inTransaction());

  connection->execute("ALTER TABLE ELSEWHERE RENAME TO T_ACSGRUSS");
  EXPECT_TRUE(maintainer.update());
  EXPECT_EQ(maintainer.getCurrentVersion(), newest);
}

TEST_F(SchemaTest, DamagedSchemaFileLeavesNoTables) {
  namespace fs = std::filesystem;
  const fs::path here = fs::current_path();
  const auto connection = open("new.db", false);
  fs::copy(here / "data.dat", folder.path());
  fs::resize_file(folder / "data.dat", fs::file_size(folder / "data.dat") / 2);
  fs::current_path(folder.path());
  EXPECT_FALSE(SchemaMaintainer(connection.get()).create());
  fs::remove("data.dat");
  EXPECT_FALSE(SchemaMaintainer(connection.get()).create());
  fs::current_path(here);
  EXPECT_EQ(definitions(*connection), Texts{});
}

TEST_F(SchemaTest, DevicesKeepTheirSettings) {
  const auto connection = make(17);
  connection->execute(
      "INSERT INTO T_DEV (DEVID, NM, DEVTYPUID, DEL, WLNENB, WLNESSID, WLNATHTYP, FNGPSNSMD, UDTCNT, LSTLGID)"
      " VALUES (4000000000, 'Gate', 8, 'N', 'Y', 'yard', '2', 'P', 7, 99)");
  ASSERT_TRUE(SchemaMaintainer(connection.get()).update());
  EXPECT_EQ(list(*connection,
                 "SELECT DEVID||NM||WLNENB||WLNESSID||WLNATHTYP||FNGPSNSMD||UDTCNT||LSTLGID||TNAFXDCD"
                 " FROM T_DEV"),
            Texts{"4000000000GateYyard2P7990"});
}

class PresentSchemaTest : public SchemaTest {
 protected:
  PresentSchemaTest() {
    EXPECT_TRUE(SchemaMaintainer(make(0).get()).update());
    connection = open("0.db", true);
  }
  std::unique_ptr<Connection> connection;
};

// A foreign key whose parent is missing, or has no key, makes every write to its table fail.
TEST_F(PresentSchemaTest, EveryTableCanBeWritten) {
  for (const std::string& table : list(*connection, "SELECT name FROM sqlite_master WHERE type = 'table'"))
    EXPECT_NO_THROW(connection->execute("INSERT OR IGNORE INTO " + table + " DEFAULT VALUES; DELETE FROM " +
                                        table + " WHERE ROWID < 0"))
        << table;
}

TEST_F(PresentSchemaTest, DoorsStandInTheTreeOfTheirGroups) {
  connection->execute(
      "INSERT INTO T_DRGR (DRGRUID, NM, PARENTDRGRUID, DEL) VALUES (2, 'L', 1, 'N'), (3, 'gone', 1, 'Y');"
      "INSERT INTO T_DR (NM, DRGRUID, DEL)"
      "  VALUES ('D1', 1, 'N'), ('D2', 2, 'N'), ('D3', 3, 'N'), ('D4', 2, 'Y')");
  EXPECT_EQ(list(*connection, "SELECT DEP || PATH FROM V_DR ORDER BY PATH"),
            (Texts{"0All Doors", "1All Doors\\/D1", "1All Doors\\/L\\/", "2All Doors\\/L\\/\\/D2"}));
}

TEST_F(PresentSchemaTest, AccessGroupsReachUsersThroughTheirGroups) {
  connection->execute(
      // Group 10 is below the root, 11 below 10.
      "INSERT INTO T_USR (USRUID, USRGRUID, ISUSRGR, DEL) VALUES (10, 1, 'Y', 'N'), (11, 10, 'Y', 'N'),"
      "  (20, 1, 'N', 'N'), (21, 11, 'N', 'N'), (22, 11, 'N', 'Y');"
      "INSERT INTO T_USRGR (USRGRUID, PARENTUSRGRUID) VALUES (10, 1), (11, 10);"
      "INSERT INTO T_ACSGR (ACSGRUID, DEL) VALUES (1, 'N'), (2, 'Y');"
      "INSERT INTO T_ACSGRUSS (ACSGRUID, USRUID) VALUES (1, 10), (1, 20), (1, 22), (2, 20)");
  EXPECT_EQ(
      list(*connection, "SELECT ACSGRUID || '/' || IFNULL(USRGRUID, '') || '/' || USRUID FROM V_ACSGR_USS"),
      (Texts{"1//20", "1/10/21"}));
}

TEST_F(PresentSchemaTest, TokensAreKeptOnce) {
  EXPECT_EQ(SysHelper::getEncryptionToken(connection.get(), 2000), "");
  EXPECT_TRUE(SysHelper::createEncryptionToken(connection.get(), 2000, "first"));
  EXPECT_FALSE(SysHelper::createEncryptionToken(connection.get(), 2000, "second"));
  EXPECT_EQ(SysHelper::getEncryptionToken(connection.get(), 2000), "first");
  EXPECT_EQ(list(*connection, "SELECT NM FROM T_SYSCFG WHERE SYSCFGUID = 2000"), Texts{"Encryption Key"});
}

}  // namespace quorvex::database
