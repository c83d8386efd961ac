#include <gtest/gtest.h>

#include "data/date_time_util.h"
#include "database/transaction.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::User;
using data::UserGroup;

// All Users (1), who have no period: Guards (100) until 2025
//                                    Cooks (200) from 2010
// with Ann (11) and Bob (12) in Guards, and Cid (13) in All Users until 2020. All but Bob inherit.
class ValidityPeriodTest : public StoreTest {
 protected:
  ValidityPeriodTest() {
    EXPECT_EQ(create(R"("id":"100","name":"Guards",)" + below(1) + "," + end(2025)), 0);
    EXPECT_EQ(create(R"("id":"200","name":"Cooks",)" + below(1) + "," + start(2010)), 0);
    EXPECT_EQ(enroll(R"("user_id":"11","inherited":"true",)" + in(100)), 0);
    EXPECT_EQ(enroll(R"("user_id":"12","inherited":"false",)" + in(100) + "," + end(2020)), 0);
    EXPECT_EQ(enroll(R"("user_id":"13","inherited":"true",)" + in(1) + "," + end(2020)), 0);
  }

  static std::string in(int group) { return R"("user_group_id":{"id":")" + std::to_string(group) + "\"}"; }
  static std::string below(int group) { return R"("parent_id":{"id":")" + std::to_string(group) + "\"}"; }
  static std::string start(int year) { return date("start", year); }
  static std::string end(int year) { return date("expiry", year); }
  static std::string date(const std::string& key, int year) {
    return '"' + key + R"(_datetime":")" + std::to_string(year) + R"(-01-01T00:00:00.00Z")";
  }

  template <class Change>
  static int codeOf(Change change) {
    try {
      return change() ? 0 : -1;
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  }
  int enroll(const std::string& user) {
    return codeOf(
        [&] { return UserHelper::enrollUser(con, data::fromJson<User>(parseJson("{" + user + "}"))); });
  }
  int edit(const UserHelper::Ids& ids, const std::string& user) {
    return codeOf([&] {
      return UserHelper::editUsers(con, ids, data::fromJson<User>(parseJson("{" + user + "}")), "");
    });
  }
  int create(const std::string& group) {
    auto created = data::fromJson<UserGroup>(parseJson("{" + group + "}"));
    return codeOf([&] { return UserGroupHelper::createUserGroup(con, created, ""); });
  }
  int update(std::int64_t id, const std::string& group) {
    return codeOf([&] {
      return UserGroupHelper::updateUserGroups(con, {id},
                                               data::fromJson<UserGroup>(parseJson("{" + group + "}")), "");
    });
  }

  // "11:Y2010-2020" for who inherits and may pass between these years.
  std::string periods(const std::string& condition) {
    return (query() << "SELECT GROUP_CONCAT(REPLACE(USRID, '_user_group_', '') || ':' || IHR ||"
                       " IFNULL(SUBSTR(STTDT, 1, 4), '') || '-' || IFNULL(SUBSTR(EXPDT, 1, 4), ''), ' ')"
                       " FROM (SELECT * FROM T_USR WHERE DEL = 'N' AND "
                    << Sql{condition} << " ORDER BY USRUID)")
        .value<std::string>();
  }
  std::string people() { return periods("ISUSRGR = 'N' AND USRID <> '1'"); }
  std::string groups() { return periods("ISUSRGR = 'Y' AND USRUID <> 1"); }

  // Each case starts from the same site.
  template <class Run>
  void undo(Run run) {
    Transaction transaction(con);
    run();
  }
};

TEST_F(ValidityPeriodTest, ADateOfOnesOwnEndsTheInheritance) {
  EXPECT_EQ(people(), "11:Y-2025 12:N-2020 13:Y-2020");
  const struct {
    UserHelper::Ids ids;
    std::string user;
    std::string after;
  } cases[] = {
      // A form brings back everything.
      {{"11"}, in(100) + R"(,"inherited":"true",)" + end(2021), "11:N-2021 12:N-2020 13:Y-2020"},
      {{"11"}, in(100) + R"(,"inherited":"true","name":"Eve",)" + end(2025), "11:Y-2025 12:N-2020 13:Y-2020"},
      {{"11", "12", "13"}, end(2020), "11:N-2020 12:N-2020 13:Y-2020"},
      // Who comes into another group, or begins to inherit, has its period.
      {{"11", "12"}, in(200) + "," + end(2025), "11:Y2010- 12:N-2025 13:Y-2020"},
      {{"11", "13"}, in(200) + "," + end(2020), "11:N2010-2020 12:N-2020 13:N2010-2020"},
      {{"11", "12", "13"}, R"("inherited":"true")", "11:Y-2025 12:Y-2025 13:Y-2020"},
      {{"12"}, R"("inherited":"true",)" + end(2021), "11:Y-2025 12:N-2021 13:Y-2020"},
      {{"11", "12"}, in(1), "11:Y- 12:N-2020 13:Y-2020"},
      {{"13"}, in(1) + R"(,"inherited":"true")", "11:Y-2025 12:N-2020 13:Y-2020"},
  };
  for (const auto& [ids, user, after] : cases)
    undo([&, i = ids, u = user, a = after] {
      EXPECT_EQ(edit(i, u), 0) << u;
      EXPECT_EQ(people(), a) << u;
    });
  EXPECT_EQ(edit({"11"}, start(2026)), 131086);
  EXPECT_EQ(edit({"11"}, in(200) + "," + end(2009)), 131086);
  EXPECT_EQ(people(), "11:Y-2025 12:N-2020 13:Y-2020");
}

TEST_F(ValidityPeriodTest, NewPeopleKeepOnlyWhatIsNarrowerThanTheirGroup) {
  ASSERT_EQ(create(R"("id":"300","name":"Summer",)" + below(1) + "," + start(2030) +
                   R"(,"expiry_datetime":"2031-01-01T00:00:00.00Z")"),
            0);
  const std::string lastDay = R"(,"expiry_datetime":"2030-12-31T23:59:00.00Z",)",
                    form = start(2001) + lastDay;
  const struct {
    std::string user, after;
  } cases[] = {{form + in(100), "Y-2025"},
               {form + in(200), "Y2010-"},
               {form + in(1), "Y2001-2030"},
               {form + in(300), "Y2030-2031"},
               // A start counts while it is to come.
               {start(2015) + lastDay + in(200), "Y2010-"},
               {start(2030) + lastDay + in(200), "N2030-"},
               {start(2029) + lastDay + in(300), "Y2030-2031"},
               // With an end of one's own goes the later start.
               {start(2001) + "," + end(2024) + "," + in(100), "N2001-2024"},
               {start(2001) + "," + end(2024) + "," + in(200), "N2010-2024"},
               {start(2011) + "," + end(2030) + "," + in(200), "N2011-2030"},
               {end(2030) + "," + in(200), "N2010-2030"}};
  for (const auto& [user, after] : cases)
    undo([&, u = user, a = after] {
      EXPECT_EQ(enroll(R"("user_id":"7","inherited":"true",)" + u), 0);
      EXPECT_EQ(periods("USRID = '7'"), "7:" + a) << u;
    });
  EXPECT_EQ(enroll(R"("user_id":"7","inherited":"true",)" + start(2028) + "," + in(100)), 131086);
}

TEST_F(ValidityPeriodTest, WhoCameYearsAgoLosesHisRightWithHisGroup) {
  ASSERT_EQ(enroll(R"("user_id":"14","inherited":"true",)" + start(2015) +
                   R"(,"expiry_datetime":"2030-12-31T23:59:00.00Z",)" + in(1)),
            0);
  EXPECT_EQ(update(1, start(2010) + "," + end(2028)), 0);
  EXPECT_EQ(periods("USRID = '14'"), "14:Y2010-2028");
  EXPECT_EQ(update(1, end(2025)), 0);
  EXPECT_EQ(periods("USRID = '14'"), "14:Y2010-2025");
}

TEST_F(ValidityPeriodTest, AStartHasPassedByUtcWhereverTheBoardIs) {
  const auto startIn = [](int minutes) {
    const auto time = boost::posix_time::second_clock::universal_time() + boost::posix_time::minutes(minutes);
    return R"("start_datetime":")" + data::DateTimeUtil::toRfc3339String(time) + '"';
  };
  for (const char* zone : {"KST-9", "EST5"}) {
    setenv("TZ", zone, 1);
    tzset();
    undo([&] {
      EXPECT_EQ(update(1, end(2030)), 0);
      EXPECT_EQ(enroll(R"("user_id":"21","inherited":"true",)" + startIn(60) + "," + in(1)), 0);
      EXPECT_EQ(enroll(R"("user_id":"22","inherited":"true",)" + startIn(-60) + "," + in(1)), 0);
      EXPECT_EQ(table("SELECT IHR, STTDT IS NULL FROM T_USR WHERE USRID IN ('21', '22') ORDER BY USRID"),
                "N 0\nY 1")
          << zone;
    });
  }
  unsetenv("TZ");
  tzset();
}

TEST_F(ValidityPeriodTest, ListsAndTerminalsGiveNoRightBack) {
  ASSERT_EQ(enroll(R"("user_id":"14","inherited":"true",)" + in(1)), 0);
  const auto one = [](int id, const std::string& dates) {
    return data::fromJson<User>(parseJson(R"({"user_id":")" + std::to_string(id) + "\"," + dates + "}"));
  };
  const auto list = [&](int id, const std::string& dates) {
    return UserHelper::editUsers(con, {std::to_string(id)}, one(id, dates), "", UserHelper::Listed);
  };
  EXPECT_TRUE(list(11, end(2025)) && list(14, end(2028)));
  EXPECT_TRUE(list(11, end(2028)) && list(12, end(2021)));
  EXPECT_EQ(people(), "11:Y-2025 12:N-2021 13:Y-2020 14:Y-2028");
  EXPECT_TRUE(list(11, end(2019)));
  EXPECT_TRUE(UserHelper::editBulkUser(con, one(14, end(2030))) &&
              UserHelper::editBulkUser(con, one(12, start(2001))));
  EXPECT_EQ(people(), "11:N-2019 12:N2001-2021 13:Y-2020 14:Y-2028");
}

TEST_F(ValidityPeriodTest, GroupsPassOnWhatHasChanged) {
  ASSERT_EQ(create(R"("id":"101","name":"Night",)" + below(100)), 0);
  ASSERT_EQ(enroll(R"("user_id":"14","inherited":"true",)" + in(101)), 0);
  EXPECT_EQ(groups(), "100:N-2025 101:Y-2025 200:N2010-");
  const std::string before = people() + groups();
  const struct {
    int group;
    std::string change, people, groups;
  } cases[] = {
      {1, R"("name":"All")", "11:Y-2025 12:N-2020 13:Y-2020 14:Y-2025", "100:N-2025 101:Y-2025 200:N2010-"},
      {1, end(2022), "11:Y-2025 12:N-2020 13:N-2020 14:Y-2025", "100:N-2025 101:Y-2025 200:N2010-"},
      {1, end(2019), "11:Y-2025 12:N-2020 13:Y-2019 14:Y-2025", "100:N-2025 101:Y-2025 200:N2010-"},
      {100, end(2021), "11:Y-2021 12:N-2020 13:Y-2020 14:Y-2021", "100:N-2021 101:Y-2021 200:N2010-"},
      {100, R"("expiry_datetime":"")", "11:Y- 12:N-2020 13:Y-2020 14:Y-", "100:N- 101:Y- 200:N2010-"},
      {100, R"("inherited":"true")", "11:Y-2025 12:N-2020 13:Y-2020 14:Y-2025",
       "100:Y-2025 101:Y-2025 200:N2010-"},
      {101, R"("name":"Dawn",)" + end(2025), "11:Y-2025 12:N-2020 13:Y-2020 14:Y-2025",
       "100:N-2025 101:Y-2025 200:N2010-"},
      {101, end(2021), "11:Y-2025 12:N-2020 13:Y-2020 14:Y-2021", "100:N-2025 101:N-2021 200:N2010-"},
      {101, below(200) + "," + end(2025), "11:Y-2025 12:N-2020 13:Y-2020 14:Y2010-",
       "100:N-2025 101:Y2010- 200:N2010-"},
      {200, R"("user_groups":[{"id":"101"}],"users":[{"user_id":"13"}])",
       "11:Y-2025 12:N-2020 13:N2010-2020 14:Y2010-", "100:N-2025 101:Y2010- 200:N2010-"},
      {1, R"("user_groups":[{"id":"100"},{"id":"200"},{"id":"101"}])", "11:Y-2025 12:N-2020 13:Y-2020 14:Y-",
       "100:N-2025 101:Y- 200:N2010-"}};
  for (const auto& [group, change, thePeople, theGroups] : cases)
    undo([&, g = group, c = change, p = thePeople, t = theGroups] {
      EXPECT_EQ(update(g, c), 0) << c;
      EXPECT_EQ(people(), p) << g << c;
      EXPECT_EQ(groups(), t) << g << c;
      EXPECT_EQ(
          table("SELECT COUNT(*) FROM T_USRGR G JOIN T_USR U ON U.USRUID = G.USRGRUID AND U.IHR <> G.IHR"),
          "0");
    });

  EXPECT_EQ(update(101, R"("inherited":"true",)" + end(2021)), 65667);
  EXPECT_EQ(update(101, below(100) + "," + start(2001)), 65667);
  EXPECT_EQ(update(100, start(2026)), 700);
  EXPECT_EQ(people() + groups(), before);
}

}  // namespace quorvex::database
