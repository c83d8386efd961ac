#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "common/configuration.h"
#include "common/file.h"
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

  // As a start does it.
  void reopen() {
    ASSERT_TRUE(connection_.open());
    LogHelper::completeArchive(con);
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
  reopen();
  EXPECT_EQ(found(), "0 0");
  EXPECT_TRUE(upload(record(1, "2015-03-31T00:00:00", 4609)));
  EXPECT_EQ(found(), "1 1");
}

TEST_F(LogArchiveTest, IsToldAgainWhatItFailedToTake) {
  LogHelper::backupLogTables(con, 2);
  connection_.close();
  const std::string journal = folder / "site.db.log.bk-wal";
  std::filesystem::create_symlink("/dev/full", journal);
  ASSERT_TRUE(connection_.open());
  const std::string late =
      record(2501, "2015-03-31T00:00:00", 4609) + record(2502, "2015-04-01T00:00:00", 4609);
  EXPECT_THROW(upload(late), database::DatabaseException);
  EXPECT_EQ(found(), "2501 26") << "the main file has its part";
  EXPECT_EQ(LogHelper::getLastLogIndex(con, 1001), 2500u);

  connection_.close();
  std::filesystem::remove(journal);
  ASSERT_TRUE(connection_.open());
  ASSERT_TRUE(upload(late));
  EXPECT_EQ(found(), "2502 27");
  EXPECT_EQ(LogHelper::getLastLogIndex(con, 1001), 2502u);
}

TEST_F(LogArchiveTest, GivesAnOlderBackupWhatCameAfterIt) {
  const std::string site = folder / "site.db", copy = folder / "copy";
  const auto putBack = [&] {
    connection_.close();
    std::filesystem::copy_file(copy, site, std::filesystem::copy_options::overwrite_existing);
    reopen();
  };
  connection_.close();
  std::filesystem::copy_file(site, copy);
  ASSERT_TRUE(connection_.open());
  const std::string late =
      record(2501, "2015-03-31T00:00:00", 4609) + record(2502, "2012-06-01T00:00:00", 4609);
  ASSERT_TRUE(upload(late));
  con->execute("UPDATE T_ALMEVT201503 SET ACKACT = 1");
  LogHelper::backupLogTables(con, 2);
  EXPECT_EQ(found(), "2502 27");

  putBack();
  EXPECT_EQ(found(), "2502 27");
  EXPECT_EQ(table("SELECT LGTABLENM, date(STTDT), date(ENDDT) FROM T_LGTBIDX ORDER BY STTDT"),
            "backup.T_LG201201 2012-01-01 2012-06-30\nbackup.T_LG201503 2015-03-01 2015-03-31\n"
            "T_LG201504 2015-04-01 2015-04-30");
  ASSERT_TRUE(upload(late)) << "the terminal has it, too";
  LogHelper::backupLogTables(con, 2);
  EXPECT_EQ(found(), "2502 27");
  EXPECT_EQ(table("SELECT COUNT(*) FROM backup.T_ALMEVT201503 WHERE ACKACT = 1"), "26");

  // One that had gone on by itself before anybody looked into the archive.
  connection_.close();
  std::filesystem::copy_file(copy, site, std::filesystem::copy_options::overwrite_existing);
  ASSERT_TRUE(connection_.open());
  ASSERT_TRUE(upload(record(2501, "2015-03-30T00:00:00", 4609)));
  reopen();
  LogHelper::backupLogTables(con, 2);
  EXPECT_EQ(found(), "2502 27") << "2501 of March, and the one of 2012";
  EXPECT_EQ(table("SELECT COUNT(*) FROM backup.T_LG201503"), "2501") << "the only copy stays";
}

TEST_F(LogArchiveTest, HidesNoOtherEventsWhenOldOnesAreLost) {
  const auto daysAgo = [](int days) {
    const std::int64_t time = std::time(nullptr) - days * 24 * 3600;
    return data::DateTimeUtil::toRfc3339String(data::DateTimeUtil::fromPosix64(time)).substr(0, 19);
  };
  ASSERT_TRUE(upload(record(0, daysAgo(0), 4102, "", 1002) + record(2501, daysAgo(150), 4609) +
                     record(2502, "2012-06-01T00:00:00", 4102)));
  LogHelper::backupLogTables(con, 2);
  const auto showsOthers = [](database::Connection* connection) {
    int total = 0;
    const auto indexes = [&](const std::string& query) {
      std::vector<std::int64_t> list;
      const auto events =
          LogHelper::getEvents(connection, data::fromJson<data::Query>(parseJson(query)), total);
      for (const auto& event : database::inOnePiece(events))
        list.push_back(event->getValueInt(data::LogEvent::_DEVICE_LOG_IDX));
      return list;
    };
    bool shown = indexes(R"({"total": false, "orders": [{"column": "index"}]})").at(0) == 0 &&
                 indexes(R"({"limit": 9})").at(0) == 0;
    // The last page lies in two months of the archive.
    shown &= !indexes(R"({"limit": 9, "offset": )" + std::to_string(total - 9) + "}").empty();
    bool newest = false;  // which comes last by terminal
    for (int offset = 0; offset == 0 || offset < total; offset += 400) {
      const std::string page = R"({"limit": 400, "orders": [{"column": "device_id.id"}], "offset": )";
      const auto list = indexes(page + std::to_string(offset) + "}");
      newest |= std::count(list.begin(), list.end(), 0) > 0;
    }
    shown &= newest;
    database::inOnePiece(LogHelper::getAlerts(connection, {}, total));
    LogHelper::getAlertStatistic(connection, "2");
    return shown;
  };
  const std::size_t page = 4096;
  const std::string site = folder / "site.db", archive = site + ".log.bk";
  const std::int64_t devices =
      (query() << "SELECT rootpage FROM main.sqlite_master WHERE name = 'T_DEV'").value<std::int64_t>();
  connection_.close();

  const std::string sound = readFile(archive);
  for (std::size_t lost = page; lost < sound.size(); lost += 5 * page) {
    writeFile(archive, std::string(sound).replace(lost, page, page, 'x'));
    ASSERT_TRUE(connection_.open());
    EXPECT_TRUE(showsOthers(con)) << lost;
    connection_.close();
  }

  // The alerts' names come from the main file.
  writeFile(archive, sound);
  const std::string main = readFile(site);
  writeFile(site, std::string(main).replace((devices - 1) * page, page, page, 'x'));
  ASSERT_TRUE(connection_.open());
  EXPECT_THROW(found(), database::DatabaseException);
  connection_.close();

  writeFile(site, main);
  ASSERT_TRUE(connection_.open());
  std::filesystem::remove(archive);
  database::Connection later(site, "");
  ASSERT_TRUE(later.open());
  EXPECT_TRUE(showsOthers(&later) && showsOthers(con));
}

}  // namespace
