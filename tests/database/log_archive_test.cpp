#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "common/configuration.h"
#include "support/log_test.h"

using namespace quorvex;
using database::LogHelper;

namespace {

class LogArchiveTest : public LogTest {
 protected:
  LogArchiveTest() {
    std::string records;
    for (std::uint32_t i = 1; i <= 2500; ++i)
      records += record(i, "2015-03-04T05:06:07", i % 100 ? 4102 : 4609);
    EXPECT_TRUE(upload(records));
  }

  // How many events and alerts can be found.
  std::string found() {
    int events = 0, alerts = 0;
    LogHelper::getEvents(con, {}, 0, 1, events);
    LogHelper::getAlerts(con, {}, alerts);
    return std::to_string(events) + " " + std::to_string(alerts);
  }
};

TEST_F(LogArchiveTest, GoesOnAfterAStopOrACrashAndThenTakesLateRecords) {
  Configuration::stopServer(true);
  LogHelper::backupLogTables(con, 2);
  Configuration::stopServer(false);
  EXPECT_EQ(table("SELECT COUNT(*) FROM backup.T_LG201503"), "1000");
  EXPECT_EQ(found(), "2500 25");

  connection_.close();
  const pid_t server = fork();
  if (server == 0) {
    database::Connection own(folder / "site.db", "");
    if (own.open()) LogHelper::backupLogTables(&own, 2);
    _exit(0);
  }
  ASSERT_TRUE(connection_.open());
  while (table("SELECT COUNT(*) FROM backup.T_LG201503") == "1000") {
  }
  kill(server, SIGKILL);
  waitpid(server, nullptr, 0);
  EXPECT_EQ(found(), "2500 25");

  ASSERT_TRUE(upload(record(2501, "2015-03-31T00:00:00", 4609)));
  LogHelper::backupLogTables(con, 2);
  EXPECT_EQ(found(), "2501 26");
  EXPECT_EQ(table("SELECT LGTABLENM FROM T_LGTBIDX"), "backup.T_LG201503\nT_LG201504") << "the newest stays";
  EXPECT_EQ(table("SELECT COUNT(*) FROM main.sqlite_master WHERE name LIKE '%201503%'"), "0");

  con->execute("CREATE TABLE main.T_LG201503 (EVT)");  // as another crash leaves it
  ASSERT_TRUE(upload(record(2501, "2015-03-31T00:00:00", 4609) + record(2502, "2015-03-31T00:00:00", 4609)));
  LogHelper::backupLogTables(con, 2);
  EXPECT_EQ(found(), "2502 27");
  EXPECT_EQ(table("SELECT COUNT(*) FROM main.sqlite_master WHERE name LIKE '%201503%'"), "0");

  connection_.close();
  std::filesystem::remove(folder / "site.db.log.bk");
  ASSERT_TRUE(connection_.open());
  LogHelper::completeArchive(con);
  EXPECT_EQ(found(), "0 0");
  EXPECT_TRUE(upload(record(1, "2015-03-31T00:00:00", 4609)));
  EXPECT_EQ(found(), "1 1");
}

}  // namespace
