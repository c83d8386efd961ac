#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "data/date_time_util.h"
#include "database/log_helper.h"
#include "support/new_database.h"
#include "support/scratch.h"

// The event log beside the bare engine, on a log of 4.8 million events in 24 months. Storing uploads may take
// twice as long as one prepared insert in a transaction, and so may a page with its total compared with plain
// statements that use the right index.

namespace quorvex::database {
namespace {

constexpr int months = 24, eventsOfMonth = 200000;
constexpr int devices = 100, users = 5000;
constexpr int portion = 1000;  // records of one upload

std::string monthText(int month) {
  return std::to_string(202001 + month / 12 * 100 + month % 12);
}

std::string numbersTo(int last) {
  return "WITH N (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM N WHERE I < " + std::to_string(last) + ")";
}

class Site {
 public:
  Site() {
    makeDatabase(folder_ / "site.db");
    connection_.open();
    connection_.execute(numbersTo(devices) +
                        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) SELECT I, 1, 'Device ' || I FROM N;" +
                        numbersTo(devices) +
                        "INSERT INTO T_DR (NM, INSDEVUID) SELECT 'Door ' || I, I FROM N;" + numbersTo(users) +
                        "INSERT INTO T_USR (USRID, NM, USRGRUID) SELECT I + 10000, 'User ' || I, 1 FROM N");
    for (int month = 0; month < months; ++month) fill(month);
  }

  Connection* connection() { return &connection_; }

  // Stores events of the first device from that time on, ten a second.
  void upload(std::int64_t time, int count) {
    std::string records;
    for (int i = 0; i < count; ++i) {
      QX2Event event;
      event.logIndex = ++lastIndex_;
      event.dateTime = static_cast<std::uint32_t>(time + i / 10);
      event.userId = std::to_string(10001 + std::int64_t{lastIndex_} * 7919 % users);
      event.code = 4102;
      records += event.write();
    }
    if (!LogHelper::insertBulkEventLog(&connection_, 1, records)) throw std::runtime_error("not stored");
  }

 private:
  void fill(int month) {
    const std::string name = monthText(month);
    const std::int64_t start =
        data::DateTimeUtil::toPosix64(name.substr(0, 4) + "-" + name.substr(4) + "-01T00:00:00Z");
    upload(start, 1);  // makes the tables
    const std::string device = "I % " + std::to_string(devices) + " + 1";
    connection_.execute("BEGIN; " + numbersTo(eventsOfMonth - 1) + "INSERT INTO T_LG" + name +
                        " (EVT, DEVLGIDX, DEVDT, SRVDT, DEVUID, USRID, DRUID, TNAKEY) SELECT 4102, I, " +
                        std::to_string(start) + " + I * 12, '2020-01-01 00:00:00', " + device +
                        ", 10001 + I * 7919 % " + std::to_string(users) + ", " + device +
                        ", 0 FROM N; COMMIT");
  }

  ScratchFolder folder_;
  Connection connection_{folder_ / "site.db", ""};
  std::uint32_t lastIndex_ = 0;
};

Site& site() {
  static Site site;
  return site;
}

void plainUpload(benchmark::State& state) {
  Connection* const connection = site().connection();
  std::int64_t time = 1700000000, index = 0;
  site().upload(time, 1);
  const std::string sql =
      "INSERT INTO T_LG202311 (EVT, DEVLGIDX, DEVDT, SRVDT, DEVUID, USRID, DRUID, TNAKEY)"
      " VALUES (4102, ?, ?, '2023-11-14 00:00:00', 1, ?, 1, 0)";
  sqlite3_stmt* const insert = connection->database()->take(sql);
  for (auto _ : state) {
    time += portion / 10;
    connection->execute("BEGIN IMMEDIATE");
    for (int i = 0; i < portion; ++i) {
      const std::string user = std::to_string(10001 + ++index * 7919 % users);
      sqlite3_bind_int64(insert, 1, index);
      sqlite3_bind_int64(insert, 2, time + i / 10);
      sqlite3_bind_text(insert, 3, user.c_str(), -1, SQLITE_TRANSIENT);
      sqlite3_step(insert);
      sqlite3_reset(insert);
    }
    connection->execute("COMMIT");
  }
  connection->database()->giveBack(sql, insert);
  state.SetItemsProcessed(state.iterations() * portion);
}
BENCHMARK(plainUpload)->Iterations(200)->Unit(benchmark::kMillisecond);

void upload(benchmark::State& state) {
  std::int64_t time = 1720000000;
  site().upload(time, 1);
  for (auto _ : state) site().upload(time += portion / 10, portion);
  state.SetItemsProcessed(state.iterations() * portion);
}
BENCHMARK(upload)->Iterations(200)->Unit(benchmark::kMillisecond);

// One statement for the page and one for the total.
void plainPage(benchmark::State& state, const std::string& where) {
  std::string rows, counts;
  for (int month = months - 1; month >= 0; --month) {
    const std::string separator = rows.empty() ? "" : " UNION ALL ", table = "T_LG" + monthText(month);
    rows += separator + "SELECT * FROM " + table;
    counts += separator + "SELECT COUNT(*) AS N FROM " + table + where;
  }
  const std::string statements[] = {
      "SELECT P.*, D.NM, E.NM, U.NM, G.USRGRUID, G.NM FROM (SELECT * FROM (" + rows + ")" + where +
          " ORDER BY DEVDT DESC LIMIT 50) P LEFT JOIN T_DEV D ON D.DEVID = P.DEVUID"
          " LEFT JOIN T_EVTTYP E ON E.EVT = P.EVT LEFT JOIN T_USR U ON U.USRID = P.USRID"
          " LEFT JOIN T_USRGR G ON G.USRGRUID = U.USRGRUID ORDER BY P.DEVDT DESC",
      "SELECT SUM(N) FROM (" + counts + ")"};
  Database& database = *site().connection()->database();
  for (auto _ : state) {
    for (const std::string& sql : statements) {
      sqlite3_stmt* const statement = database.take(sql);
      while (sqlite3_step(statement) == SQLITE_ROW)
        for (int i = 0; i < sqlite3_column_count(statement); ++i)
          benchmark::DoNotOptimize(sqlite3_column_text(statement, i));
      database.giveBack(sql, statement);
    }
  }
}

void page(benchmark::State& state, const std::string& conditions) {
  const auto query =
      data::fromJson<data::Query>(parseJson(R"({"limit": 50, "conditions": [)" + conditions + "]}"));
  int total = 0;
  site();
  for (auto _ : state) benchmark::DoNotOptimize(LogHelper::getEvents(site().connection(), query, total));
  state.counters["total"] = total;
}

BENCHMARK_CAPTURE(plainPage, newest, "")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(page, newest, "")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(plainPage, user, " WHERE USRID = '10007'")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(page, user, R"({"column": "user_id.user_id", "operator": 0, "values": ["10007"]})")
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(plainPage, door, " WHERE DRUID = 7")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(page, door, R"({"column": "door_id.id", "operator": 0, "values": ["7"]})")
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace quorvex::database

BENCHMARK_MAIN();
