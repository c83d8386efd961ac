#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "common/crypto/symmetric.h"
#include "data/access_group.h"
#include "data/card.h"
#include "data/common_util.h"
#include "database/access_group_helper.h"
#include "database/device_helper.h"
#include "database/door_helper.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"
#include "large_site.h"
#include "support/new_database.h"
#include "support/scratch.h"

// The stores on a site of 200,000 users, 1,000 devices and 1,000 doors. What has a counterpart "plain" may
// take twice as long as it: the fewest prepared statements of the bare engine that answer the same. What
// changes the site is rolled back.

namespace quorvex::database {
namespace {

class Site {
 public:
  Site() {
    makeDatabase(folder_ / "site.db");
    connection_.open();
    Transaction transaction(connection());
    connection_.execute(largeSite);
    const Blob record{crypto::symmetric::encryptAES(std::string(384, 'f'), data::CommonUtil::_ENCRYPT_KEY)};
    Statement fingers(connection());
    fingers << "INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX, TMPL0, TMPL1) SELECT 1000 + N.I, F.I, " << record
            << ", " << record << " FROM N JOIN N F ON F.I <= 2 WHERE N.I <= 200000 AND N.I % 5 = 0";
    transaction.finish(fingers.run());
  }

  Connection* connection() { return &connection_; }

 private:
  ScratchFolder folder_;
  Connection connection_{folder_ / "site.db", ""};
};

Connection* site() {
  static Site site;
  return site.connection();
}

// A prepared statement of the bare engine. Reads every column and gives the first one of all rows.
class Plain {
 public:
  explicit Plain(const std::string& sql) {
    if (sqlite3_prepare_v2(site()->database()->handle(), sql.c_str(), -1, &statement_, nullptr) != SQLITE_OK)
      throw SqliteException(site()->database()->handle());
  }
  ~Plain() { sqlite3_finalize(statement_); }
  Plain(const Plain&) = delete;
  Plain& operator=(const Plain&) = delete;

  template <class... Values>
  std::vector<std::int64_t> operator()(const Values&... values) {
    int position = 0;
    (bind(++position, values), ...);
    std::vector<std::int64_t> first;
    while (sqlite3_step(statement_) == SQLITE_ROW) {
      first.push_back(sqlite3_column_int64(statement_, 0));
      for (int i = 1; i < sqlite3_column_count(statement_); ++i)
        benchmark::DoNotOptimize(sqlite3_column_text(statement_, i));
    }
    sqlite3_reset(statement_);
    return first;
  }

 private:
  void bind(int position, std::int64_t value) { sqlite3_bind_int64(statement_, position, value); }
  void bind(int position, const std::string& value) {
    sqlite3_bind_text(statement_, position, value.data(), static_cast<int>(value.size()), SQLITE_STATIC);
  }

  sqlite3_stmt* statement_ = nullptr;
};

struct PlainUser {
  // Lists show how many templates a user has, but not the templates.
  explicit PlainUser(const std::string& templateColumns = "*")
      : fingers("SELECT " + templateColumns + " FROM T_FNGPTMPL WHERE USRUID = ?"),
        faces("SELECT " + templateColumns + " FROM T_FCTMPL WHERE USRUID = ?") {}

  void read(std::int64_t uid) {
    for (Plain* part : {&row, &modes, &fingers, &faces, &cards, &access}) (*part)(uid);
  }

  Plain row{
      "SELECT U.*, G.NM, P.*, F.IMG FROM T_USR U LEFT JOIN T_USRGR G ON G.USRGRUID = U.USRGRUID"
      " LEFT JOIN T_PERM P ON P.PERMUID = U.PERMUID LEFT JOIN T_USRPHOTO F ON F.USRUID = U.USRUID"
      " WHERE U.USRUID = ?"};
  Plain modes{"SELECT * FROM T_USROPRMD WHERE USRUID = ?"};
  Plain fingers, faces;
  Plain cards{
      "SELECT * FROM T_USRCRD A JOIN T_CRD C ON C.CRDUID = A.CRDUID"
      " JOIN T_CRDTYP T ON T.CRDTYPUID = C.CRDTYPUID LEFT JOIN T_BLKL B ON B.CRDUID = C.CRDUID"
      " LEFT JOIN T_WGDFMT W ON W.WGDFMUID = C.WGDFMUID WHERE A.USRUID = ?"};
  Plain access{
      "WITH RECURSIVE L (ID, NEXT) AS (SELECT USRUID, USRGRUID FROM T_USR WHERE USRUID = ?"
      " UNION ALL SELECT USRGRUID, PARENTUSRGRUID FROM L JOIN T_USRGR ON USRGRUID = NEXT)"
      " SELECT A.ACSGRUID, A.NM, ID FROM L CROSS JOIN T_ACSGRUSS M ON M.USRUID = ID"
      " JOIN T_ACSGR A ON A.ACSGRUID = M.ACSGRUID AND A.DEL = 'N'"};
};

// One small query, beside a statement that is kept and one that is prepared each time.

constexpr char smallQuery[] = "SELECT NM, USRGRUID FROM T_USR WHERE USRUID = ";

void plainStatement(benchmark::State& state) {
  Plain name(smallQuery + std::string("?"));
  for (auto _ : state) benchmark::DoNotOptimize(name(1001));
}
BENCHMARK(plainStatement);

void preparedStatement(benchmark::State& state) {
  site();
  for (auto _ : state) benchmark::DoNotOptimize(Plain(smallQuery + std::string("?"))(1001));
}
BENCHMARK(preparedStatement);

void statement(benchmark::State& state) {
  site();
  for (auto _ : state)
    benchmark::DoNotOptimize((Statement(site()) << smallQuery << 1001).value<std::string>());
}
BENCHMARK(statement);

constexpr int pageLength = 50;

// The user list by name: its first page as it opens, and what is found for a word.

void plainUserPage(benchmark::State& state, const std::string& term) {
  const std::string where =
      " FROM T_USR WHERE DEL = 'N' AND ISUSRGR = 'N'" +
      std::string(term.empty() ? "" : " AND (NM LIKE ?1 OR USRID LIKE ?1 OR EML LIKE ?1 OR TIT LIKE ?1)");
  Plain count("SELECT COUNT(*)" + where);
  Plain ids("SELECT USRUID" + where + " ORDER BY NM LIMIT " + std::to_string(pageLength));
  PlainUser user("USRUID");
  for (auto _ : state) {
    benchmark::DoNotOptimize(term.empty() ? count() : count(term));
    for (const std::int64_t uid : term.empty() ? ids() : ids(term)) user.read(uid);
  }
}

void userPage(benchmark::State& state, const std::string& term) {
  data::SortOrder byName;
  byName.setColumn("name");
  UserHelper::Ids terms;
  if (!term.empty()) terms.push_back(term);
  const unsigned parts = UserHelper::WithCredentials | UserHelper::WithCards | UserHelper::WithGroups;
  int total = 0;
  site();
  for (auto _ : state)
    benchmark::DoNotOptimize(UserHelper::listUsers(site(), terms, 0, pageLength, 0, total, {byName}, parts));
  state.counters["total"] = total;
}

BENCHMARK_CAPTURE(plainUserPage, first, "")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(userPage, first, "")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(plainUserPage, found, "%minjun 12%")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(userPage, found, "%minjun 12%")->Unit(benchmark::kMicrosecond);

// One user whole.

void plainUser(benchmark::State& state) {
  Plain id("SELECT USRUID FROM T_USR WHERE USRID = ? AND DEL = 'N' AND ISUSRGR = 'N'");
  PlainUser user;
  for (auto _ : state) user.read(id(std::string("150000")).at(0));
}
BENCHMARK(plainUser)->Unit(benchmark::kMicrosecond);

void user(benchmark::State& state) {
  site();
  for (auto _ : state) benchmark::DoNotOptimize(UserHelper::getUser(site(), "150000"));
}
BENCHMARK(user)->Unit(benchmark::kMicrosecond);

// The 1,000 users that a terminal lacks, as it is sent them, and the ids of all users for a new terminal.

constexpr std::uint32_t terminal = 540000001;

void plainUsersDue(benchmark::State& state) {
  Plain ids(
      "SELECT USRUID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N'"
      " AND LSTMOD > (SELECT USR FROM T_LSTSYNSTA WHERE DEVID = ?)");
  PlainUser user;
  for (auto _ : state)
    for (const std::int64_t uid : ids(terminal)) user.read(uid);
}
BENCHMARK(plainUsersDue)->Unit(benchmark::kMicrosecond);

void usersDue(benchmark::State& state) {
  const auto taken = SyncHelper::getTaken(site(), SyncKind::Users, {terminal}).front().version;
  for (auto _ : state) {
    SyncHelper::Texts ids;
    for (const auto& user : SyncHelper::getUpdatedUsers(site(), taken)) ids.push_back(user.id);
    benchmark::DoNotOptimize(SyncHelper::getUsers(site(), ids));
  }
}
BENCHMARK(usersDue)->Unit(benchmark::kMicrosecond);

void plainAllUsersDue(benchmark::State& state) {
  Plain ids("SELECT USRID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N'");
  for (auto _ : state) benchmark::DoNotOptimize(ids());
}
BENCHMARK(plainAllUsersDue)->Unit(benchmark::kMicrosecond);

void allUsersDue(benchmark::State& state) {
  site();
  for (auto _ : state) benchmark::DoNotOptimize(SyncHelper::getUpdatedUsers(site(), {}));
}
BENCHMARK(allUsersDue)->Unit(benchmark::kMicrosecond);

// 10,000 new users, each with a card and an access group, and each stored whole or not at all.

constexpr int newUsers = 10000;

void plainEnrolment(benchmark::State& state) {
  Plain begin("SAVEPOINT A"), end("RELEASE A");
  Plain row(
      "INSERT INTO T_USR (USRID, NM, GEN, EML, IHR, USRGRUID, DSBDUSR, LSTMOD, LSTMODDT)"
      " VALUES (?, ?, 'M', ?, 'N', 121, 'N', ?, '2024-05-06 07:08:09')");
  Plain access("INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID, RGDDT) VALUES (?, 1, '2024-05-06 07:08:09')");
  Plain card(
      "INSERT INTO T_USRCRD (CRDUID, USRUID, IDX, ISSDDT, ISSDCNT) VALUES (?, ?, 0, '2024-05-06 07:08:09', "
      "1)");
  Plain issue(
      "INSERT INTO T_CRDISSHIS (CRDUID, USRUID, ISSDDT, ISSDCNT) VALUES (?, ?, '2024-05-06 07:08:09', 1)");
  for (auto _ : state) {
    Transaction transaction(site());
    for (std::int64_t i = 0; i < newUsers; ++i) {
      const std::string id = std::to_string(400000 + i);
      begin();
      row(id, "Kim Minjun " + id, "kim" + id + "@example.org", 300000 + i);
      const std::int64_t uid = sqlite3_last_insert_rowid(site()->database()->handle());
      access(uid);
      card(200001 + i, uid);
      issue(200001 + i, uid);
      end();
    }
    state.PauseTiming();
    transaction.finish(false);
    state.ResumeTiming();
  }
}
BENCHMARK(plainEnrolment)->Unit(benchmark::kMillisecond);

void enrolment(benchmark::State& state) {
  using data::User;
  site();
  for (auto _ : state) {
    Transaction transaction(site());
    for (int i = 0; i < newUsers; ++i) {
      const std::string id = std::to_string(400000 + i);
      User user;
      user.setValue(User::_USER_ID, id.c_str());
      user.setValue(User::_NM, ("Kim Minjun " + id).c_str());
      user.setValue(User::_GENDER, 1);
      user.setValue(User::_EMAIL, ("kim" + id + "@example.org").c_str());
      user.setValue(User::_INHERITED, 0);
      user.setValue(User::_USER_GROUP_ID, 121);
      user.setValue(User::_DISABLED, 0);
      user.getAccessGroup().emplace_back().setValue(data::AccessGroup::_ID, 1);
      user.getCards().emplace_back().setValue(data::Card::_ID, 200001 + i);
      if (!UserHelper::enrollBulkUser(site(), user)) throw std::runtime_error("not enrolled");
    }
    state.PauseTiming();
    transaction.finish(false);
    state.ResumeTiming();
  }
}
BENCHMARK(enrolment)->Unit(benchmark::kMillisecond);

// Without a counterpart

template <class Page>
void page(benchmark::State& state, Page read) {
  int total = 0;
  site();
  for (auto _ : state) benchmark::DoNotOptimize(read(total));
  state.counters["total"] = total;
}

BENCHMARK_CAPTURE(page, devices, [](int& total) {
  return DeviceHelper::getDevices(site(), {"%door%"}, 0, pageLength, 0, {}, total);
})->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(page, doors, [](int& total) {
  return DoorHelper::getDoors(site(), {"%door%"}, 0, pageLength, 0, {}, total);
})->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(page, accessGroups, [](int& total) {
  return AccessGroupHelper::getAccessGroups(site(), {"%door%"}, 0, pageLength, total, {});
})->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(page, userGroups, [](int& total) {
  return UserGroupHelper::getUserGroups(site(), {"%team%"}, 0, pageLength, total);
})->Unit(benchmark::kMicrosecond);

void accessGroupLimit(benchmark::State& state) {
  site();
  for (auto _ : state)
    if (!UserHelper::validateNumberOfAccessGroups(site())) throw std::runtime_error("limit exceeded");
}
BENCHMARK(accessGroupLimit)->Unit(benchmark::kMicrosecond);

void devicesToSync(benchmark::State& state) {
  site();
  for (auto _ : state)
    benchmark::DoNotOptimize(SyncHelper::getDevicesToSync(site(), SyncKind::Users, 200001));
}
BENCHMARK(devicesToSync)->Unit(benchmark::kMicrosecond);

// Two of the teams, with a good thousand users.
void userGroupDeletion(benchmark::State& state) {
  site();
  for (auto _ : state) {
    Transaction transaction(site());
    if (!UserGroupHelper::deleteUserGroups(site(), {130, 131}, "1")) throw std::runtime_error("not deleted");
    state.PauseTiming();
    transaction.finish(false);
    state.ResumeTiming();
  }
}
BENCHMARK(userGroupDeletion)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace quorvex::database

BENCHMARK_MAIN();
