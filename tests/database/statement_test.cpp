#include "database/statement.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <numeric>
#include <thread>

#include "database/last_error.h"
#include "database/transaction.h"
#include "support/scratch.h"

namespace quorvex::database {

class StatementTest : public testing::Test {
 protected:
  StatementTest() {
    EXPECT_TRUE(connection.open());
    connection.execute(
        "CREATE TABLE T (ID INTEGER PRIMARY KEY, NM TEXT UNIQUE, FLAG TEXT, AT TEXT, DAT BLOB)");
  }

  Statement query() { return Statement(&connection); }
  bool add(int id, const std::string& name) {
    return (query() << "INSERT INTO T (ID, NM) VALUES (" << id << ", " << name << ")").run();
  }
  int count() { return (query() << "SELECT COUNT(*) FROM T").value<int>(); }

  ScratchFolder folder;
  Connection connection{folder / "test.db", ""};
};

TEST_F(StatementTest, ValuesComeBackAsTheyWere) {
  const ptime time(boost::gregorian::date(2015, 3, 7), boost::posix_time::time_duration(9, 5, 0));
  const std::string name = "O'Neill; DROP TABLE T --";
  const std::string bytes("\0\1\xff", 3);
  ASSERT_TRUE((query() << "INSERT INTO T VALUES (" << 4294967295u << ", " << name << ", " << true << ", "
                       << time << ", " << Blob{bytes} << ")")
                  .run());
  const auto row = (query() << "SELECT *, NULL AS NOTHING FROM T WHERE NM = " << name).first();
  ASSERT_TRUE(row);
  EXPECT_EQ(row->get<std::uint32_t>("ID"), 4294967295u);
  EXPECT_EQ(row->get<std::string>(1), name);
  EXPECT_TRUE(row->get<bool>("FLAG"));
  EXPECT_EQ(row->get<std::string>("AT"), "2015-03-07 09:05:00");
  EXPECT_EQ(row->get<ptime>("AT"), time);
  EXPECT_EQ(row->get<std::string>("DAT"), bytes);
  EXPECT_EQ(row->get<int>("NOTHING", -1), -1);
  EXPECT_EQ(row->get<int>("MISSING", -1), -1);
  EXPECT_TRUE((query() << "SELECT 1 WHERE " << ptime() << " IS NULL").exists());
}

TEST_F(StatementTest, ListsOfAnyLength) {
  for (int id = 1; id <= 9; ++id) ASSERT_TRUE(add(id, "name" + std::to_string(id)));
  std::vector<int> ids(5000);
  std::iota(ids.begin(), ids.end(), 5);
  EXPECT_EQ((query() << "SELECT COUNT(*) FROM T WHERE ID IN " << ids).value<int>(), 5);
  EXPECT_EQ((query() << "SELECT COUNT(*) FROM T WHERE ID IN " << std::vector<int>()).value<int>(), 0);
  const std::vector<std::string> names{"name1", "", "name3", "x') OR ('1'='1"};
  EXPECT_EQ((query() << "SELECT COUNT(*) FROM T WHERE NM IN " << names).value<int>(), 2);
  const std::vector<std::string> texts{"7", "8"};
  EXPECT_EQ((query() << "SELECT COUNT(*) FROM T WHERE ID IN " << texts).value<int>(), 2)
      << "texts match numbers";
}

TEST_F(StatementTest, FailuresAreToldAndHarmNothing) {
  EXPECT_THROW(Statement(nullptr), DatabaseException);
  ASSERT_TRUE(add(1, "one"));
  EXPECT_FALSE(add(2, "one"));
  EXPECT_EQ(LastError::getInstance()->code(), LastError::_EXECUTE_DML_ERROR);
  EXPECT_EQ(LastError::getInstance()->message(), "SQLITE_CONSTRAint[19]: UNIQUE constraint failed: T.NM");
  EXPECT_TRUE(add(2, "two"));
  EXPECT_THROW((query() << "SELECT NOTHING FROM T").rows(), DatabaseException);
  EXPECT_EQ(LastError::getInstance()->code(), LastError::_COMPILE_ERROR);
  Connection closed(folder / "no/such/folder.db", "");
  EXPECT_FALSE(closed.open());
  EXPECT_THROW((Statement(&closed) << "SELECT 1").rows(), DatabaseException);
}

TEST_F(StatementTest, SameTextMayRunWithinItself) {
  for (int id = 1; id <= 3; ++id) add(id, std::to_string(id));
  int pairs = 0;
  (query() << "SELECT ID FROM T").each([&](const Row&) {
    (query() << "SELECT ID FROM T").each([&](const Row&) { ++pairs; });
  });
  EXPECT_EQ(pairs, 9);
}

TEST_F(StatementTest, TransactionsNestAndRollBack) {
  {
    Transaction outer(&connection);
    add(1, "kept");
    {
      Transaction inner(&connection);
      add(2, "lost");
    }
    Transaction inner(&connection);
    add(3, "kept too");
    EXPECT_TRUE(inner.finish());
    EXPECT_TRUE(outer.finish());
  }
  EXPECT_EQ(count(), 2);
  {
    Transaction unfinished(&connection);
    add(4, "lost");
  }
  EXPECT_EQ(count(), 2);
  EXPECT_FALSE(connection.inTransaction());
}

// The engine then rolls back by itself.
TEST_F(StatementTest, AFullDiskLeavesNoOpenTransaction) {
  connection.execute("PRAGMA max_page_count = 20");
  {
    Transaction transaction(&connection);
    add(1, "lost");
    EXPECT_FALSE(transaction.finish((query() << "INSERT INTO T (DAT) VALUES (zeroblob(1000000))").run()));
  }
  EXPECT_EQ(LastError::getInstance()->code(), LastError::_EXECUTE_DML_ERROR);
  EXPECT_EQ(count(), 0);
  EXPECT_TRUE(add(1, "stored"));
}

TEST_F(StatementTest, ASnapshotShowsNoLaterChange) {
  Connection other(folder / "test.db", "");
  ASSERT_TRUE(other.open());
  {
    const Snapshot snapshot(&connection);
    EXPECT_EQ(count(), 0);
    EXPECT_TRUE((Statement(&other) << "INSERT INTO T (ID) VALUES (1)").run());
    const Snapshot inner(&connection);
    EXPECT_EQ(count(), 0);
  }
  EXPECT_EQ(count(), 1);
  EXPECT_FALSE(connection.inTransaction());
}

TEST_F(StatementTest, ThreadsThatWriteAtOnceLoseNothing) {
  constexpr int threads = 4, writes = 250;
  std::vector<std::thread> running;
  std::atomic<int> failed{0};
  for (int t = 0; t < threads; ++t)
    running.emplace_back([&, t] {
      Connection own(folder / "test.db", "");
      own.open();
      for (int i = 0; i < writes; ++i) {
        Transaction transaction(&own);
        const int next = (Statement(&own) << "SELECT COUNT(*) FROM T").value<int>();
        const std::string name = std::to_string(t) + "." + std::to_string(i);
        Statement insert(&own);
        insert << "INSERT INTO T (ID, NM) VALUES (" << next << ", " << name << ")";
        if (!transaction.finish(insert.run())) ++failed;
      }
    });
  for (std::thread& thread : running) thread.join();
  EXPECT_EQ(failed, 0);
  EXPECT_EQ(count(), threads * writes);
}

TEST_F(StatementTest, KilledWriterLosesNoCommittedRow) {
  for (int round = 0; round < 15; ++round) {
    int report[2];
    ASSERT_EQ(pipe(report), 0);
    const pid_t writer = fork();
    if (writer == 0) {
      Connection own(folder / "test.db", "");
      own.open();
      for (int next = count();; ++next) {
        Statement insert(&own);
        insert << "INSERT INTO T (ID, NM) VALUES (" << next << ", " << std::to_string(next) << ")";
        if (!insert.run() || write(report[1], &next, sizeof next) != sizeof next) _exit(1);
      }
    }
    close(report[1]);
    int last = -1;
    for (int i = 0; i < 20 + round * 7; ++i)
      ASSERT_EQ(read(report[0], &last, sizeof last), ssize_t(sizeof last));
    kill(writer, SIGKILL);
    while (read(report[0], &last, sizeof last) > 0) {
    }
    close(report[0]);
    waitpid(writer, nullptr, 0);
    ASSERT_EQ((query() << "PRAGMA integrity_check").value<std::string>(), "ok");
    ASSERT_GT(count(), last);
  }
}

TEST(Encryption, KeyedDatabaseIsUnreadableWithoutItsKey) {
  const ScratchFolder folder;
  const std::string path = folder / "secret.db";
  const std::string key = "x'" + std::string(64, 'a') + "'";
  {
    Connection connection(path, key);
    ASSERT_TRUE(connection.open());
    connection.execute("CREATE TABLE SECRET (A); CREATE TABLE backup.OLD_SECRET (A)");
  }
  for (const char* suffix : {"", ".log.bk"}) {
    std::ifstream file(path + suffix, std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    EXPECT_FALSE(bytes.empty());
    EXPECT_EQ(bytes.find("SECRET"), std::string::npos);
    EXPECT_NE(bytes.substr(0, 6), "SQLite");
  }
  for (const std::string& wrong : {std::string(), "x'" + std::string(64, 'b') + "'"})
    EXPECT_FALSE(Connection(path, wrong).open());
  Connection again(path, key);
  ASSERT_TRUE(again.open());
  EXPECT_TRUE((Statement(&again) << "SELECT 1 FROM sqlite_master WHERE name = 'SECRET'").exists());
}

}  // namespace quorvex::database
