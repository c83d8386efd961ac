#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "support/log_test.h"

using namespace quorvex;
using database::LogHelper;
using database::Sql;

namespace {

const std::string march = "2015-03-31T23:59:59", april = "2015-04-01T00:00:00";

TEST_F(LogTest, StoresEachRecordOnceInTheMonthOfItsTime) {
  const std::string records = record(1, march, 4102, "7") + record(2, april, 4102, "7", 1002) +
                              record(3, april, 4102, "it's\x07") + record(4, "2106-02-07T06:28:15", 4102);
  ASSERT_TRUE(upload(records));
  EXPECT_EQ(LogHelper::getLastLogIndex(con, 1001), 4u);
  ASSERT_TRUE(upload(records + record(5, april, 4103)));
  ASSERT_TRUE(live(record(1, march, 4102, "7")));
  ASSERT_TRUE(upload(""));
  EXPECT_EQ(table("SELECT EVTLGUID, EVT, DEVLGIDX, DEVUID, USRID FROM T_LG201503"), "1 4102 1 1001 7");
  EXPECT_EQ(table("SELECT EVTLGUID, EVT, DEVLGIDX, DEVUID, USRID FROM T_LG201504"),
            "1 4102 2 1002 7\n2 4102 3 1001 -\n3 4103 5 1001 -");
  EXPECT_EQ(table("SELECT LGTABLENM, STTDT, ENDDT FROM T_LGTBIDX ORDER BY STTDT"),
            "T_LG201503 2015-03-01 00:00:00 2015-03-31 23:59:59\n"
            "T_LG201504 2015-04-01 00:00:00 2015-04-30 23:59:59\n"
            "T_LG210601 2106-01-01 00:00:00 2106-12-31 23:59:59");
}

// 800 sets of tables would make the server slow for good.
TEST_F(LogTest, AWrongClockFillsOneSetOfTablesAYear) {
  ASSERT_TRUE(upload(record(1, "2101-03-01T00:00:00", 0x5600) + record(2, "2101-09-01T00:00:00", 0x5600) +
                     record(3, "2015-12-31T23:59:59", 4102) + record(4, "2015-01-01T00:00:00", 4102) +
                     record(5, "2015-05-01T00:00:00", 4102)));
  EXPECT_EQ(table("SELECT LGTABLENM, date(STTDT), date(ENDDT) FROM T_LGTBIDX ORDER BY STTDT"),
            "T_LG201501 2015-01-01 2015-02-28\nT_LG201503 2015-03-01 2015-03-31\n"
            "T_LG201504 2015-04-01 2015-04-30\nT_LG201505 2015-05-01 2015-12-31\n"
            "T_LG210101 2101-01-01 2101-12-31");
  EXPECT_EQ(table("SELECT COUNT(*), (SELECT COUNT(*) FROM T_ALMEVT210101) FROM T_LG201505"), "2 2");
}

TEST_F(LogTest, GoesOnBehindTheLastRecordBeforeAGap) {
  const auto live = [&](std::uint32_t index, std::uint16_t code = 4102, std::uint32_t device = 1001) {
    EXPECT_TRUE(LogTest::live(record(index, april, code, "", device)));
    return LogHelper::getLastLogIndex(con, 1001);
  };
  EXPECT_EQ(live(1), 1u);
  EXPECT_EQ(live(3), 1u) << "the record before it has not come yet";
  ASSERT_TRUE(upload(record(2, april, 4102) + record(3, april, 4102)));
  EXPECT_EQ(live(4), 4u);
  ASSERT_TRUE(upload(record(2, april, 4102)));
  EXPECT_EQ(live(2), 4u);
  EXPECT_EQ(live(9, 0x4200, 1002), 4u) << "a slave's log was cleared, not this one";
  EXPECT_EQ(live(1, 0x4200), 1u) << "the terminal counts anew";
  ASSERT_TRUE(upload(record(7, april, 4103)));
  EXPECT_EQ(live(3, 4104, 1002), 7u) << "a slave may count for itself";
  EXPECT_EQ(live(3, 4104), 0u) << "and once more, when nobody listened";
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_LG201504"), "9");
}

TEST_F(LogTest, AFailedUploadLeavesNothing) {
  ASSERT_TRUE(upload(record(1, april, 4102)));
  con->execute(
      "CREATE TRIGGER FULL BEFORE INSERT ON T_ALMEVT201504 BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  const std::string longAgo = "2010-03-31T23:59:59";
  EXPECT_FALSE(upload(record(2, april, 4102) + record(3, longAgo, 4102) + record(4, april, 0x5600)));
  EXPECT_EQ(LogHelper::getLastLogIndex(con, 1001), 1u);
  EXPECT_EQ(table("SELECT COUNT(*), (SELECT COUNT(*) FROM T_LGTBIDX) FROM T_LG201504"), "1 2");
  con->execute("DROP TRIGGER FULL");
  EXPECT_TRUE(upload(record(2, april, 4102) + record(3, longAgo, 4102) + record(4, april, 0x5600)));
  EXPECT_EQ(table("SELECT EVTLGUID, ACKACT FROM T_ALMEVT201504"), "3 0");
}

TEST_F(LogTest, AlarmsOfTheOnlyDoorSetAndClearItsStatus) {
  con->execute(
      "INSERT INTO T_DR (DRUID, NM, OUSDEVUID, STA) VALUES (5, 'Yard', 1002, 8);"
      "INSERT INTO T_DR (DRUID, NM, RELDEVIDX, DEL) VALUES (6, 'Old', 1001, 'Y')");
  const auto status = [&](const std::string& records) {
    EXPECT_TRUE(upload(records));
    return table("SELECT STA FROM T_DR WHERE DRUID = 5");
  };
  EXPECT_EQ(status(record(1, april, 0x5600) + record(2, april, 0x6100, "", 1002)), "13");
  EXPECT_EQ(status(record(3, april, 0x5700) + record(4, april, 0x5800) + record(5, april, 0x5900)), "12");
  EXPECT_EQ(status(record(6, april, 0x6200) + record(7, april, 0x5600)), "9");
  EXPECT_EQ(table("SELECT DISTINCT DRUID FROM T_LG201504"), "5");

  con->execute("INSERT INTO T_DR (DRUID, NM, SNSDEVIDX) VALUES (7, 'Gate', 1002)");
  EXPECT_EQ(status(record(8, april, 0x5700)), "9") << "it may have been the other door";
  EXPECT_EQ(table("SELECT DRUID FROM T_LG201504 WHERE DEVLGIDX = 8"), "-");
  EXPECT_EQ(LogHelper::getDoorsOfDevice(con, 1001), (LogHelper::Ids{5, 7}));
}

TEST_F(LogTest, ATerminalSpeaksForItselfAndItsSlavesOnly) {
  con->execute(
      "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (2000, 1, 'Vault');"
      "INSERT INTO T_DR (DRUID, NM, INSDEVUID) VALUES (5, 'Yard', 1002), (6, 'Vault', 2000)");
  const std::string forced = record(1, april, 0x5600, "", 2000) + record(2, april, 0x5600, "", 1002) +
                             record(3, april, 4102, "", 77);
  ASSERT_TRUE(upload(forced));
  EXPECT_EQ(table("SELECT DEVLGIDX, DEVUID FROM T_LG201504 ORDER BY DEVLGIDX"), "1 1001\n2 1002\n3 77");
  EXPECT_EQ(table("SELECT NM FROM T_DR WHERE STA > 0"), "Yard");

  EXPECT_TRUE(LogHelper::isStored(con, 1001, forced));
  EXPECT_FALSE(LogHelper::isStored(con, 1001, record(1, march, 0x5600, "", 2000)));
  EXPECT_FALSE(LogHelper::isStored(con, 1001, record(1, april, 0x5700, "", 2000)));
}

std::string hundredAfter(std::uint32_t last) {
  std::string records;
  for (std::uint32_t i = last + 1; i <= last + 100; ++i) records += record(i, i % 2 ? march : april, 4102);
  return records;
}

// Uploads for ever from where the last upload ended, and tells of each portion that was stored.
[[noreturn]] void uploadTo(const std::string& path, int stored) {
  database::Connection own(path, "");
  if (!own.open()) _exit(1);
  for (;;) {
    const std::uint32_t last = LogHelper::getLastLogIndex(&own, 1001);
    if (!LogHelper::insertBulkEventLog(&own, 1001, hundredAfter(last))) _exit(1);
    const std::uint32_t next = last + 100;
    if (write(stored, &next, sizeof next) != sizeof next) _exit(1);
  }
}

TEST_F(LogTest, AKilledServerLosesAndDoublesNoRecord) {
  LogHelper::backupLogTables(con, 2);  // March
  connection_.close();
  std::uint32_t last = 0;
  for (int round = 1; round <= 5; ++round) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t server = fork();
    if (server == 0) uploadTo(folder / "site.db", ends[1]);
    close(ends[1]);
    for (int i = 0; i < 5 * round; ++i) ASSERT_EQ(read(ends[0], &last, sizeof last), ssize_t{sizeof last});
    kill(server, SIGKILL);
    while (read(ends[0], &last, sizeof last) > 0) {
    }
    close(ends[0]);
    waitpid(server, nullptr, 0);
  }
  ASSERT_TRUE(connection_.open());
  const std::uint32_t stored = LogHelper::getLastLogIndex(con, 1001);
  EXPECT_GE(stored, last);
  ASSERT_TRUE(upload(hundredAfter(stored))) << "of which some may be there";
  EXPECT_EQ(
      table("SELECT COUNT(*) = LSTLGID, COUNT(DISTINCT DEVLGIDX) = LSTLGID, MAX(DEVLGIDX) = LSTLGID"
            " FROM T_DEV, (SELECT DEVLGIDX FROM backup.T_LG201503 UNION ALL SELECT DEVLGIDX FROM T_LG201504)"
            " WHERE DEVID = 1001"),
      "1 1 1");
}

}  // namespace
