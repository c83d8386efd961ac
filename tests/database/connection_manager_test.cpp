#include "database/connection_manager.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "database/statement.h"
#include "support/scratch.h"

namespace quorvex::database {

TEST(ConnectionManager, MakesTheDatabaseAndGivesEachThreadItsOwnConnection) {
  const ScratchFolder folder;
  ConnectionManager manager;
  EXPECT_THROW(manager.connectionForLog(), DatabaseException);
  manager.init(ConnectionManager::sqlite, folder / "new/folder/site.db", "");

  Connection* const mine = manager.connectionForLog();
  EXPECT_EQ((Statement(mine) << "SELECT VAL FROM T_SYSCFG WHERE SYSCFGUID = 1000").value<int>(), 23);
  EXPECT_EQ(manager.connectionForDevice(), mine);
  Connection* other = nullptr;
  std::thread([&] { other = manager.connectionForLog(); }).join();
  EXPECT_NE(other, mine);

  manager.clear();
  EXPECT_FALSE(std::filesystem::exists(folder / "new/folder/site.db-wal")) << "the journal is folded in";
  EXPECT_TRUE((Statement(manager.connectionForLog()) << "SELECT 1 FROM T_USR").exists());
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

// A process killed at its first start leaves a file without tables.
TEST(ConnectionManager, MakesWhatAKilledStartLeftUndone) {
  const ScratchFolder folder;
  ASSERT_TRUE(Connection(folder / "site.db", "").open());
  ConnectionManager manager;
  manager.init(ConnectionManager::sqlite, folder / "site.db", "");
  EXPECT_TRUE((Statement(manager.connectionForLog()) << "SELECT 1 FROM T_USR").exists());
}

}  // namespace quorvex::database
