// The stores on a site of 200,000 users, 1,000 devices and 1,000 doors, with the events of 24 months. Each
// may take twice as long as the bare engine: the fewest prepared statements that answer the same.

#include <sqlite3.h>

#include "common/crypto/symmetric.h"
#include "data/access_group.h"
#include "data/card.h"
#include "data/common_util.h"
#include "data/date_time_util.h"
#include "database/log_helper.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"
#include "large_site.h"
#include "support/new_database.h"
#include "support/scratch.h"
#include "table.h"

using namespace quorvex::database;
using namespace quorvex::data;

namespace {

constexpr int months = 24, eventsOfMonth = 50000;
constexpr std::uint32_t terminal = 540000001;

std::string monthText(int month) {
  return std::to_string(202001 + month / 12 * 100 + month % 12);
}

// Events of the first terminal from that time on, ten a second, as it uploads them.
void upload(Connection* connection, std::int64_t time, int count) {
  static std::uint32_t lastIndex = 0;
  std::string records;
  for (int i = 0; i < count; ++i) {
    QX2Event event;
    event.logIndex = ++lastIndex;
    event.dateTime = static_cast<std::uint32_t>(time + i / 10);
    event.userId = std::to_string(100001 + std::int64_t{lastIndex} * 7919 % 5000);
    event.code = 4102;
    records += event.write();
  }
  if (!LogHelper::insertBulkEventLog(connection, terminal, records)) throw std::runtime_error("not stored");
}

void addEvents(Connection* connection) {
  for (int month = 0; month < months; ++month) {
    const std::string name = monthText(month);
    const std::int64_t start =
        DateTimeUtil::toPosix64(name.substr(0, 4) + "-" + name.substr(4) + "-01T00:00:00Z");
    addMonth(connection, std::stoi(name.substr(0, 4)), std::stoi(name.substr(4)));
    connection->execute("INSERT INTO T_LG" + name +
                        " (EVT, DEVLGIDX, DEVDT, SRVDT, DEVUID, USRID, DRUID, TNAKEY) SELECT 4102, I, " +
                        std::to_string(start) +
                        " + I * 50, '2020-01-01 00:00:00', 540000001 + I % 1000, 100001 + I * 7919 % 5000,"
                        " 1 + I % 1000, 0 FROM N WHERE I < " +
                        std::to_string(eventsOfMonth));
  }
}

// Every fifth user has two fingers.
void addFingers(Connection* connection) {
  const Blob record{quorvex::crypto::symmetric::encryptAES(std::string(384, 'f'), CommonUtil::_ENCRYPT_KEY)};
  Statement fingers(connection);
  fingers << "INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX, TMPL0, TMPL1) SELECT 1000 + N.I, F.I, " << record
          << ", " << record << " FROM N JOIN N F ON F.I <= 2 WHERE N.I <= 200000 AND N.I % 5 = 0";
  if (!fingers.run()) throw std::runtime_error("no fingers");
}

// A prepared statement of the bare engine. Reads every column and gives the first one of all rows.
class Plain {
 public:
  Plain(Connection* connection, const std::string& sql) {
    if (sqlite3_prepare_v2(connection->database()->handle(), sql.c_str(), -1, &statement_, nullptr) !=
        SQLITE_OK)
      throw SqliteException(connection->database()->handle());
  }
  ~Plain() { sqlite3_finalize(statement_); }
  Plain(const Plain&) = delete;
  Plain& operator=(const Plain&) = delete;

  template <class... Values>
  std::vector<std::int64_t> operator()(const Values&... values) {
    int position = 0;
    (bind(++position, values), ...);
    std::vector<std::int64_t> first;
    int result;
    while ((result = sqlite3_step(statement_)) == SQLITE_ROW) {
      first.push_back(sqlite3_column_int64(statement_, 0));
      for (int i = 1; i < sqlite3_column_count(statement_); ++i) sqlite3_column_text(statement_, i);
    }
    sqlite3_reset(statement_);
    if (result != SQLITE_DONE) throw std::runtime_error("the bare engine fails");
    return first;
  }

 private:
  void bind(int position, std::int64_t value) { sqlite3_bind_int64(statement_, position, value); }
  void bind(int position, const std::string& value) {
    sqlite3_bind_text(statement_, position, value.data(), static_cast<int>(value.size()), SQLITE_STATIC);
  }

  sqlite3_stmt* statement_ = nullptr;
};

void storeEvents(Connection* connection) {
  constexpr int portion = 1000;
  std::int64_t time = 1720000000, plainTime = 1700000000, index = 0;
  addMonth(connection, 2024, 7);
  addMonth(connection, 2023, 11);
  Plain insert(connection,
               "INSERT INTO T_LG202311 (EVT, DEVLGIDX, DEVDT, SRVDT, DEVUID, USRID, DRUID, TNAKEY)"
               " VALUES (4102, ?, ?, '2023-11-14 00:00:00', 540000001, ?, 1, 0)");
  compare(
      "Store 1,000 events", [&] { upload(connection, time += portion / 10, portion); },
      [&] {
        plainTime += portion / 10;
        connection->execute("BEGIN IMMEDIATE");
        for (int i = 0; i < portion; ++i, ++index)
          insert(index, plainTime + i / 10, std::to_string(100001 + index * 7919 % 5000));
        connection->execute("COMMIT");
      });
}

// With the names of what the events name.
std::string selectEvents(const std::string& where) {
  std::string rows;
  for (int month = months - 1; month >= 0; --month)
    rows += (rows.empty() ? "" : " UNION ALL ") + ("SELECT * FROM T_LG" + monthText(month));
  return "SELECT P.*, D.NM, E.NM, U.NM, G.USRGRUID, G.NM FROM (SELECT * FROM (" + rows + ")" + where +
         " ORDER BY DEVDT DESC LIMIT 50) P LEFT JOIN T_DEV D ON D.DEVID = P.DEVUID"
         " LEFT JOIN T_EVTTYP E ON E.EVT = P.EVT LEFT JOIN T_USR U ON U.USRID = P.USRID"
         " LEFT JOIN T_USRGR G ON G.USRGRUID = U.USRGRUID ORDER BY P.DEVDT DESC";
}

// The bare engine reads the page alone; ours also knows how many there are.
void pageOfEvents(Connection* connection, const std::string& what, const std::string& where,
                  const std::string& conditions) {
  Plain page(connection, selectEvents(where));
  const auto query =
      fromJson<Query>(quorvex::parseJson(R"({"limit": 50, "conditions": [)" + conditions + "]}"));
  compare(
      what,
      [&] {
        int total = 0;
        LogHelper::getEvents(connection, query, total)();
      },
      page);
}

// The word stands in the name of one user.
void searchEvents(Connection* connection) {
  const std::string word = "% 4321";
  Plain users(connection, "SELECT USRID FROM T_USR WHERE NM LIKE ?");
  Plain page(connection, selectEvents(" WHERE USRID = ?"));
  compare(
      "Search the events for a word",
      [&] {
        int total = 0;
        LogHelper::getEvents(connection, {word}, 0, 50, total)();
      },
      [&] { page(std::to_string(users(word).at(0))); });
}

struct PlainUser {
  // Lists show how many templates a user has, but not the templates.
  explicit PlainUser(Connection* connection, const std::string& templateColumns = "*")
      : row(connection,
            "SELECT U.*, G.NM, P.*, F.IMG FROM T_USR U LEFT JOIN T_USRGR G ON G.USRGRUID = U.USRGRUID"
            " LEFT JOIN T_PERM P ON P.PERMUID = U.PERMUID LEFT JOIN T_USRPHOTO F ON F.USRUID = U.USRUID"
            " WHERE U.USRUID = ?"),
        modes(connection, "SELECT * FROM T_USROPRMD WHERE USRUID = ?"),
        fingers(connection, "SELECT " + templateColumns + " FROM T_FNGPTMPL WHERE USRUID = ?"),
        faces(connection, "SELECT " + templateColumns + " FROM T_FCTMPL WHERE USRUID = ?"),
        cards(connection,
              "SELECT * FROM T_USRCRD A JOIN T_CRD C ON C.CRDUID = A.CRDUID"
              " JOIN T_CRDTYP T ON T.CRDTYPUID = C.CRDTYPUID LEFT JOIN T_BLKL B ON B.CRDUID = C.CRDUID"
              " LEFT JOIN T_WGDFMT W ON W.WGDFMUID = C.WGDFMUID WHERE A.USRUID = ?"),
        access(connection,
               "WITH RECURSIVE L (ID, NEXT) AS (SELECT USRUID, USRGRUID FROM T_USR WHERE USRUID = ?"
               " UNION ALL SELECT USRGRUID, PARENTUSRGRUID FROM L JOIN T_USRGR ON USRGRUID = NEXT)"
               " SELECT A.ACSGRUID, A.NM, ID FROM L CROSS JOIN T_ACSGRUSS M ON M.USRUID = ID"
               " JOIN T_ACSGR A ON A.ACSGRUID = M.ACSGRUID AND A.DEL = 'N'") {}

  void read(std::int64_t uid) {
    for (Plain* part : {&row, &modes, &fingers, &faces, &cards, &access}) (*part)(uid);
  }

  Plain row, modes, fingers, faces, cards, access;
};

// The user list by name: its first page as it opens, or what is found for a word.
void pageOfUsers(Connection* connection, const std::string& what, const std::string& term) {
  const std::string where =
      " FROM T_USR WHERE DEL = 'N' AND ISUSRGR = 'N'" +
      std::string(term.empty() ? "" : " AND (NM LIKE ?1 OR USRID LIKE ?1 OR EML LIKE ?1 OR TIT LIKE ?1)");
  Plain count(connection, "SELECT COUNT(*)" + where);
  Plain ids(connection, "SELECT USRUID" + where + " ORDER BY NM LIMIT 50");
  PlainUser user(connection, "USRUID");
  SortOrder byName;
  byName.setColumn("name");
  UserHelper::Ids terms;
  if (!term.empty()) terms.push_back(term);
  const unsigned parts = UserHelper::WithCredentials | UserHelper::WithCards | UserHelper::WithGroups;
  compare(
      what,
      [&] {
        int total = 0;
        UserHelper::listUsers(connection, terms, 0, 50, 0, total, {byName}, parts)();
      },
      [&] {
        term.empty() ? count() : count(term);
        for (const std::int64_t uid : term.empty() ? ids() : ids(term)) user.read(uid);
      });
}

void oneUser(Connection* connection) {
  Plain id(connection, "SELECT USRUID FROM T_USR WHERE USRID = ? AND DEL = 'N' AND ISUSRGR = 'N'");
  PlainUser user(connection);
  compare(
      "One user whole", [&] { UserHelper::getUser(connection, "150000"); },
      [&] { user.read(id(std::string("150000")).at(0)); });
}

void usersDue(Connection* connection) {
  Plain ids(connection,
            "SELECT USRUID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N'"
            " AND LSTMOD > (SELECT USR FROM T_LSTSYNSTA WHERE DEVID = ?)");
  PlainUser user(connection);
  const auto taken = SyncHelper::getTaken(connection, SyncKind::Users, {terminal}).front();
  compare(
      "The 1,000 users that a terminal lacks",
      [&] {
        SyncHelper::Texts ids;
        for (const auto& user : SyncHelper::getUpdatedRows(connection, SyncKind::Users, taken, 0, 1000))
          ids.push_back(user.id);
        SyncHelper::getUsers(connection, ids);
      },
      [&] {
        for (const std::int64_t uid : ids(std::int64_t{terminal})) user.read(uid);
      });
}

// Each with a card and an access group, and each stored whole or not at all. All are taken back at the end.
void newUsers(Connection* connection) {
  constexpr std::int64_t number = 1000;
  Plain begin(connection, "SAVEPOINT A"), end(connection, "RELEASE A");
  Plain row(connection,
            "INSERT INTO T_USR (USRID, NM, GEN, EML, IHR, USRGRUID, DSBDUSR, LSTMOD, LSTMODDT)"
            " VALUES (?, ?, 'M', ?, 'N', 121, 'N', ?, '2024-05-06 07:08:09')");
  Plain access(connection,
               "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID, RGDDT) VALUES (?, 1, '2024-05-06 07:08:09')");
  Plain card(connection,
             "INSERT INTO T_USRCRD (CRDUID, USRUID, IDX, ISSDDT, ISSDCNT)"
             " VALUES (?, ?, 0, '2024-05-06 07:08:09', 1)");
  Plain issue(
      connection,
      "INSERT INTO T_CRDISSHIS (CRDUID, USRUID, ISSDDT, ISSDCNT) VALUES (?, ?, '2024-05-06 07:08:09', 1)");
  compare(
      "Store 1,000 new users",
      [&] {
        const Transaction transaction(connection);
        for (int i = 0; i < number; ++i) {
          const std::string id = std::to_string(400000 + i);
          User user;
          user.setValue(User::_USER_ID, id.c_str());
          user.setValue(User::_NM, ("Kim Minjun " + id).c_str());
          user.setValue(User::_GENDER, 1);
          user.setValue(User::_EMAIL, ("kim" + id + "@example.org").c_str());
          user.setValue(User::_INHERITED, 0);
          user.setValue(User::_USER_GROUP_ID, 121);
          user.setValue(User::_DISABLED, 0);
          user.getAccessGroup().emplace_back().setValue(AccessGroup::_ID, 1);
          user.getCards().emplace_back().setValue(Card::_ID, 200001 + i);
          if (!UserHelper::enrollBulkUser(connection, user)) throw std::runtime_error("not enrolled");
        }
      },
      [&] {
        const Transaction transaction(connection);
        for (std::int64_t i = 0; i < number; ++i) {
          const std::string id = std::to_string(400000 + i);
          begin();
          row(id, "Kim Minjun " + id, "kim" + id + "@example.org", 300000 + i);
          const std::int64_t uid = sqlite3_last_insert_rowid(connection->database()->handle());
          access(uid);
          card(200001 + i, uid);
          issue(200001 + i, uid);
          end();
        }
      });
}

// The people of five departments. All come back.
void leavingUsers(Connection* connection) {
  const std::string those =
      " WHERE USRUID IN (SELECT USRUID FROM T_USR WHERE ISUSRGR = 'N' AND USRGRUID IN"
      " (SELECT USRGRUID FROM T_USRGR WHERE PARENTUSRGRUID BETWEEN 101 AND 105))";
  Plain fingers(connection, "DELETE FROM T_FNGPTMPL" + those);
  Plain access(connection, "DELETE FROM T_ACSGRUSS" + those);
  Plain cards(connection, "DELETE FROM T_USRCRD" + those);
  Plain users(connection,
              "UPDATE T_USR SET DEL = 'Y', DELUSRID = USRID, USRID = NULL, LSTMOD = 300000" + those);
  compare(
      "Delete a group of 50,000 users",
      [&] {
        const Transaction transaction(connection);
        if (!UserGroupHelper::deleteUserGroups(connection, {101, 102, 103, 104, 105}, "1"))
          throw std::runtime_error("not deleted");
      },
      [&] {
        const Transaction transaction(connection);
        for (Plain* part : {&fingers, &access, &cards, &users}) (*part)();
      });
}

}  // namespace

int main() {
  const ScratchFolder folder;
  makeDatabase(folder / "site.db");
  Connection site(folder / "site.db", "");
  site.open();
  site.execute(largeSite);
  addFingers(&site);
  addEvents(&site);

  storeEvents(&site);
  pageOfEvents(&site, "The newest 50 of 1.2 million events", "", "");
  pageOfEvents(&site, "The events of one user", " WHERE USRID = '100007'",
               R"({"column": "user_id.user_id", "operator": 0, "values": ["100007"]})");
  pageOfEvents(&site, "The events of one door", " WHERE DRUID = 7",
               R"({"column": "door_id.id", "operator": 0, "values": ["7"]})");
  searchEvents(&site);
  pageOfUsers(&site, "The first 50 of 200,000 users", "");
  pageOfUsers(&site, "Search these users", "%minjun 12%");
  oneUser(&site);
  usersDue(&site);
  newUsers(&site);
  leavingUsers(&site);
}
