#include "database/connection_manager.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "database/schema_maintainer.h"
#include "database/statement.h"
#include "support/scratch.h"

namespace quorvex::database {

TEST(ConnectionManager, MakesTheDatabaseAndGivesEachThreadItsOwnConnection) {
  const ScratchFolder folder;
  ConnectionManager manager;
  EXPECT_THROW(manager.connection(), DatabaseException);
  manager.init(ConnectionManager::sqlite, folder / "new/folder/site.db", "");

  Connection* const mine = manager.connection();
  EXPECT_FALSE(SchemaMaintainer(mine).isOutOfDate());
  EXPECT_EQ(manager.connection(), mine);
  Connection* other = nullptr;
  std::thread([&] { other = manager.connection(); }).join();
  EXPECT_NE(other, mine);

  manager.clear();
  EXPECT_FALSE(std::filesystem::exists(folder / "new/folder/site.db-wal")) << "the journal is folded in";
  EXPECT_TRUE((Statement(manager.connection()) << "SELECT 1 FROM T_USR").exists());
}

TEST(ConnectionManager, WaitsForTheDiskExceptOnThreadsThatAllowLoss) {
  const ScratchFolder folder;
  ConnectionManager manager;
  manager.init(ConnectionManager::sqlite, folder / "site.db", "");
  const auto levels = [&manager] {
    Connection* const connection = manager.connection();
    return std::pair{(Statement(connection) << "PRAGMA synchronous").value<int>(),
                     (Statement(connection) << "PRAGMA backup.synchronous").value<int>()};
  };
  const std::pair normal{1, 2}, full{2, 2};
  for (const bool openBefore : {false, true}) {
    std::thread::id careless;
    std::thread([&] {
      careless = std::this_thread::get_id();
      if (openBefore) {
        EXPECT_EQ(levels(), full);
      }
      manager.allowLoss();
      EXPECT_EQ(levels(), normal);
      manager.clear();
      EXPECT_EQ(levels(), normal);
    }).join();
    std::thread([&] {
      EXPECT_EQ(std::this_thread::get_id(), careless) << "else this shows nothing";
      EXPECT_EQ(levels(), full);
    }).join();
  }
  EXPECT_EQ(levels(), full);
}

TEST(ConnectionManager, GivesBackTheRoomOfAGreatChange) {
  const ScratchFolder folder;
  ConnectionManager manager;
  manager.init(ConnectionManager::sqlite, folder / "site.db", "");
  Connection* const connection = manager.connection();
  for (const std::string schema : {"main", "backup"}) {
    connection->execute("CREATE TABLE " + schema + ".great AS SELECT zeroblob(20000000) AS bytes");
    for (int i = 0; i < 2; ++i) connection->execute("UPDATE " + schema + ".great SET bytes = ''");
  }
  for (const char* journal : {"site.db-wal", "site.db.log.bk-wal"})
    EXPECT_LE(std::filesystem::file_size(folder / journal), 8000000u) << journal;
}

TEST(ConnectionManager, LeavesNoHalfMadeDatabase) {
  const ScratchFolder folder;
  const std::filesystem::path here = std::filesystem::current_path();
  std::filesystem::current_path(folder.path());  // where there is no data.dat
  ConnectionManager manager;
  EXPECT_THROW(manager.init(ConnectionManager::sqlite, "site.db", ""), DatabaseException);
  std::filesystem::current_path(here);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(ConnectionManager, KeepsTheOldEventsOfAnotherDatabaseApart) {
  const ScratchFolder folder;
  for (const char* kept : {"site.db.log.bk.old", "site.db.log.bk.old2"}) {
    ConnectionManager manager;
    manager.init(ConnectionManager::sqlite, folder / "site.db", "");
    manager.connection()->execute("CREATE TABLE backup.T_LG201503 (EVT)");
    manager.clear();
    std::filesystem::remove(folder / "site.db");
    manager.init(ConnectionManager::sqlite, folder / "site.db", "");
    EXPECT_FALSE((Statement(manager.connection()) << "SELECT 1 FROM backup.sqlite_master").exists());
    EXPECT_TRUE(std::filesystem::exists(folder / kept));
  }
}

// A process killed at its first start leaves a file without tables.
TEST(ConnectionManager, MakesWhatAKilledStartLeftUndone) {
  const ScratchFolder folder;
  ASSERT_TRUE(Connection(folder / "site.db", "").open());
  ConnectionManager manager;
  manager.init(ConnectionManager::sqlite, folder / "site.db", "");
  EXPECT_TRUE((Statement(manager.connection()) << "SELECT 1 FROM T_USR").exists());
}

}  // namespace quorvex::database
