#include "database/user_group_helper.h"

#include "database/user_helper.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::UserGroup;
using Ids = UserGroupHelper::Ids;

// All Users (1): Guards (100): Night (101): Gate (102)
//                Kitchen (200)
// with the users 11, 12 in Guards, 13 in Night, 14 in Gate, 21 in Kitchen.
class UserGroupStoreTest : public StoreTest {
 protected:
  UserGroupStoreTest() {
    EXPECT_TRUE(
        create(R"({"id":"100","name":"Guards","parent_id":{"id":"1"}})") &&
        create(R"({"id":"101","name":"Night","parent_id":{"id":"100"}})") &&
        create(R"({"id":"102","name":"Gate","parent_id":{"id":"101"}})") &&
        create(R"({"id":"200","name":"Kitchen","description":"cooks, 100%","parent_id":{"id":"1"}})"));
    con->execute(
        "INSERT INTO T_USR (USRID, NM, USRGRUID, IHR, PERMUID, LSTMOD) VALUES ('11', 'Ann', 100, 'Y', NULL, "
        "1),"
        " ('12', 'Bob', 100, 'N', 2, 1), ('13', 'Cid', 101, 'Y', NULL, 1), ('14', 'Dan', 102, 'Y', NULL, 1),"
        " ('21', 'Eve', 200, 'Y', 1, 1);"
        "INSERT INTO T_ACSGR (ACSGRUID, NM) VALUES (5, 'Doors'), (6, 'Stores');"
        "INSERT INTO T_DEVGR (DEVGRUID, NM, DEP, PARENTDEVGRUID) VALUES (7, 'Hall', 1, 1), (8, 'Yard', 1, 1);"
        "INSERT INTO T_DEV (DEVID, NM, DEVTYPUID) VALUES (4000000000, 'Front', 1);");
  }

  static UserGroup group(const std::string& json) { return data::fromJson<UserGroup>(parseJson(json)); }
  bool create(const std::string& json) {
    UserGroup created = group(json);
    return UserGroupHelper::createUserGroup(con, created, "");
  }
  bool update(const Ids& ids, const std::string& json, const std::string& operatorId = "") {
    return UserGroupHelper::updateUserGroups(con, ids, group(json), operatorId);
  }
  std::string saved(std::int64_t id, bool recursive = false) {
    ptree tree;
    const data::UserGroupPtr group = UserGroupHelper::getUserGroup(con, id, recursive);
    if (!group) return "none";
    group->save(tree, recursive, false);
    return writeJson(tree, false);
  }
  std::string tree() {
    return table(
        "SELECT G.USRGRUID, G.PARENTUSRGRUID, G.DEP FROM T_USRGR G JOIN T_USR U ON U.USRUID = G.USRGRUID"
        " AND U.DEL = 'N' AND U.USRGRUID = G.PARENTUSRGRUID ORDER BY 1");
  }
  // "user group version" of all live users
  std::string users() {
    return table(
        "SELECT USRID || ':' || USRGRUID || ':' || LSTMOD FROM T_USR WHERE DEL = 'N' AND ISUSRGR = 'N'"
        " ORDER BY USRUID");
  }
  template <class Change>
  static int codeOf(Change&& change) {
    try {
      return change() ? 0 : -1;
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  }
};

// Showing a deep tree took as much memory as the square of its depth.
TEST_F(UserGroupStoreTest, GroupsAreAtMostAHundredDeepButForThoseThatAreThere) {
  con->execute(  // 1100 is 100 deep
      "WITH RECURSIVE N (I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N WHERE I < 120)"
      "INSERT INTO T_USRGR (USRGRUID, NM, DEP, PARENTUSRGRUID) SELECT 1000 + I, 'x' || I, I,"
      " CASE I WHEN 1 THEN 1 ELSE 999 + I END FROM N;"
      "INSERT INTO T_USR (USRUID, USRID, NM, ISUSRGR, USRGRUID)"
      " SELECT USRGRUID, 'g' || USRGRUID, NM, 'Y', PARENTUSRGRUID FROM T_USRGR WHERE USRGRUID > 1000");
  EXPECT_TRUE(create(R"({"id":"301","name":"new","parent_id":{"id":"1099"}})"));
  EXPECT_FALSE(create(R"({"id":"302","name":"new","parent_id":{"id":"1100"}})"));
  EXPECT_FALSE(update({100}, R"({"parent_id":{"id":"1098"}})")) << "Gate, below it, would be too deep";
  EXPECT_TRUE(update({1115}, R"({"name":"Kept"})"));
  EXPECT_TRUE(update({1003}, R"({"parent_id":{"id":"1"}})")) << "those below are still too deep, but less so";
}

TEST_F(UserGroupStoreTest, GroupsAreCreatedUnderAParentOrNotAtAll) {
  UserGroup created = group(R"({"name":"Gate","parent_id":{"id":"200"}})");
  ASSERT_TRUE(UserGroupHelper::createUserGroup(con, created, "")) << "the name is free under another parent";
  EXPECT_EQ(created.getValueInt(UserGroup::_ID), 206);
  EXPECT_EQ(table("SELECT USRID, LGNID, NM, IHR, ISUSRGR, USRGRUID FROM T_USR WHERE USRUID = 206"),
            "_user_group_206 _user_group_206 Gate Y Y 200");
  EXPECT_EQ(tree(), "100 1 1\n101 100 2\n102 101 3\n200 1 1\n206 200 2");

  con->execute("UPDATE T_USR SET EXPDT = '2020-01-01 00:00:00' WHERE USRUID = 200");
  const std::string before = table("SELECT COUNT(*) FROM T_USR");
  const std::pair<const char*, int> refused[] = {
      {R"({"name":"x"})", 65648},
      {R"({"name":"x","parent_id":{"id":"999"}})", 65647},
      {R"({"parent_id":{"id":"200"}})", 65676},
      {R"({"id":"100","name":"x","parent_id":{"id":"200"}})", 65676},
      {R"({"id":"0","name":"x","parent_id":{"id":"200"}})", 65676},
      {R"({"id":"1000000001","name":"x","parent_id":{"id":"200"}})", 65676},
      {R"({"name":"Gate","parent_id":{"id":"200"}})", 65646},
      {R"({"name":"x","expiry_datetime":"2021-01-01T00:00:00.00Z","parent_id":{"id":"200"}})", 65667}};
  for (const auto& [json, code] : refused)
    EXPECT_EQ(codeOf([&, j = json] { return create(j); }), code) << json;
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_USR"), before);
  EXPECT_FALSE(con->inTransaction());

  // As an earlier server took it.
  con->execute("INSERT INTO T_USR (USRUID, USRID) VALUES (2147483647, '2147483647')");
  EXPECT_TRUE(create(R"({"name":"Next","parent_id":{"id":"200"}})"));
  EXPECT_EQ(table("SELECT USRGRUID FROM T_USRGR WHERE NM = 'Next'"), "207");
}

TEST_F(UserGroupStoreTest, GroupsAreReadWithWhatBelongsToThem) {
  ASSERT_TRUE(update(
      {100}, R"({"sync_devices":[{"id":"4000000000"}],"sync_device_groups":[{"id":"7"},{"id":"8"}]})"));
  EXPECT_EQ(
      saved(100),
      R"({"id":"100","name":"Guards","parent_id":{"id":"1","name":"All Users"},"depth":"1","inherited":"true",)"
      R"("users":[{"id":"201","user_id":"11","name":"Ann","owner_id":"100"},)"
      R"({"id":"202","user_id":"12","name":"Bob","owner_id":"100"}],"user_count":"2","user_groups":[{"id":"101","name":"Night"}],)"
      R"("sync_devices":[{"id":"4000000000","name":"Front"}],)"
      R"("sync_device_groups":[{"id":"7","name":"Hall"},{"id":"8","name":"Yard"}]})"
      "\n");
  const std::string whole = saved(100, true);
  EXPECT_NE(whole.find(R"("user_id":"14","name":"Dan","owner_id":"102")"), std::string::npos) << whole;
  EXPECT_NE(whole.find(R"("user_groups":[{"id":"101","name":"Night","depth":"2","user_groups":[{"id":"102",)"
                       R"("name":"Gate","depth":"3"}]}])"),
            std::string::npos)
      << whole;
  EXPECT_EQ(saved(999), "none");

  const auto list = [&](const std::vector<std::string>& terms, unsigned offset, unsigned limit) {
    int total = 0;
    std::string text;
    for (const auto& group : UserGroupHelper::getUserGroups(con, terms, offset, limit, total))
      text += group->getValueString(UserGroup::_NAME) + ":" +
              std::to_string(group->getValueInt(UserGroup::_USER_COUNT)) + " ";
    return text + "of " + std::to_string(total);
  };
  EXPECT_EQ(list({}, 0, 0), "All Users:1 Guards:2 Night:1 Gate:1 Kitchen:1 of 5");
  EXPECT_EQ(list({}, 3, 1), "Gate:1 of 5");
  EXPECT_EQ(list({"%/%%"}, 0, 10), "Kitchen:1 of 1");
  ASSERT_TRUE(UserGroupHelper::deleteUserGroups(con, {101}, ""));
  EXPECT_EQ(list({}, 0, 3), "All Users:1 Guards:2 Kitchen:1 of 3");
  EXPECT_EQ(saved(101), "none");
  EXPECT_EQ(UserGroupHelper::getAllUserGroupIds(con), (Ids{1, 100, 200}));

  con->execute(
      "WITH N (I) AS (VALUES (30000) UNION ALL SELECT I + 1 FROM N WHERE I < 50000)"
      " INSERT INTO T_USR (USRID, USRGRUID) SELECT I, 200 FROM N");
  EXPECT_NE(saved(200).find(R"("inherited":"true","user_count":"20002"})"), std::string::npos);
}

TEST_F(UserGroupStoreTest, UpdatesThatWouldBreakTheTreeAreRefused) {
  const std::string before = tree();
  const struct {
    Ids ids;
    const char* json;
    int code;
  } refused[] = {{{}, R"({"name":"x"})", -1},
                 {{100}, R"({"parent_id":{"id":"102"}})", 65677},
                 {{100}, R"({"parent_id":{"id":"100"}})", 65677},
                 {{1}, R"({"parent_id":{"id":"100"}})", 65677},
                 {{102}, R"({"user_groups":[{"id":"100"}]})", 65678},
                 {{200}, R"({"parent_id":{"id":"101"},"user_groups":[{"id":"100"}]})", 65678},
                 {{100}, R"({"parent_id":{"id":"999"}})", 65647},
                 {{100, 200}, R"({"parent_id":{"id":"102"}})", 65643},
                 {{100, 200}, R"({"user_groups":[]})", 65643},
                 {{100}, R"({"user_groups":[{"id":"101"},{"id":"9999"}]})", -1},
                 {{100}, R"({"user_groups":[{"name":"Night"}]})", -1},
                 {{100}, R"({"name":"Kitchen"})", 65646},
                 {{100, 200}, R"({"name":"x"})", 65646}};
  for (const auto& [ids, json, code] : refused)
    EXPECT_EQ(codeOf([&, i = ids, j = json] { return update(i, j); }), code) << json;
  EXPECT_EQ(tree(), before);
  EXPECT_FALSE(con->inTransaction());

  ASSERT_TRUE(update({102}, R"({"name":"Kitchen"})"));
  EXPECT_EQ(codeOf([&] { return update({102}, R"({"parent_id":{"id":"1"}})"); }), 65646);
  EXPECT_TRUE(update({102}, R"({"name":"O'Hara's","parent_id":{"id":"1"}})"));
  EXPECT_EQ(tree(), "100 1 1\n101 100 2\n102 1 1\n200 1 1");
}

TEST_F(UserGroupStoreTest, ListsInAnUpdateReplaceUsersAndChildren) {
  ASSERT_TRUE(update({100}, R"({"name":"Watch","description":"all"})"));
  EXPECT_EQ(users(), "1:1:1\n11:100:1\n12:100:1\n13:101:1\n14:102:1\n21:200:1")
      << "a new name concerns no terminal";
  ASSERT_TRUE(update({100}, R"({"users":[{"user_id":"12"},{"user_id":"21"}]})"));
  const std::string moved = "1:1:1\n11:1:2\n12:100:1\n13:101:1\n14:102:1\n21:100:3";
  EXPECT_EQ(users(), moved);
  for (const char* slip : {R"({"users":[{"id":"201"}]})", R"({"users":[{"user_id":"12"},{"user_id":"99"}]})"})
    EXPECT_FALSE(update({100}, slip)) << slip;
  ASSERT_TRUE(update({100}, saved(100, true))) << "the whole tree, with everybody below the group";
  EXPECT_EQ(users(), moved);

  // Gate moves up, so it outlives Night. So does Kitchen, in whatever way Guards is deleted later.
  ASSERT_TRUE(update({100}, R"({"user_groups":[{"id":"102"},{"id":"200"}]})"));
  EXPECT_EQ(tree(), "100 1 1\n102 100 2\n200 100 2");
  EXPECT_EQ(table("SELECT DELUSRID, LSTMOD FROM T_USR WHERE DEL = 'Y' ORDER BY DELUSRID"),
            "13 4\n_user_group_101 -");
  ASSERT_TRUE(update({1}, R"({"user_groups":[{"id":"200"}]})"));
  EXPECT_EQ(tree(), "200 1 1");
  EXPECT_EQ(users(), "1:1:1\n11:1:2");
}

// Bob is an operator. Eve ranks above him.
TEST_F(UserGroupStoreTest, ListsLeaveUsersOutOfReachWhereTheyAre) {
  ASSERT_TRUE(update({100}, R"({"users":[{"user_id":"12"},{"user_id":"21"},{"user_id":"13"}]})", "12"));
  EXPECT_EQ(users(), "1:1:1\n11:1:2\n12:100:1\n13:100:3\n14:102:1\n21:200:1");
  ASSERT_TRUE(update({200}, R"({"users":[]})", "12"));
  ASSERT_TRUE(update({1}, R"({"user_groups":[]})", "12"));
  EXPECT_EQ(users(), "1:1:1\n11:1:2\n12:100:1\n21:200:1");
  EXPECT_EQ(tree(), "100 1 1\n200 1 1");
}

TEST_F(UserGroupStoreTest, MembersAndInheritingGroupsFollowThePeriod) {
  ASSERT_TRUE(create(R"({"id":"103","name":"Day","inherited":"false","parent_id":{"id":"100"}})"));
  const auto periods = [&] {
    return table(
        "SELECT IFNULL(USRID, DELUSRID) || ':' || IFNULL(SUBSTR(EXPDT, 1, 4), '') FROM T_USR"
        " WHERE LSTMOD > 1 OR (ISUSRGR = 'Y' AND EXPDT IS NOT NULL) ORDER BY USRUID");
  };
  ASSERT_TRUE(update({100}, R"({"expiry_datetime":"2021-01-01T00:00:00.00Z"})"));
  EXPECT_EQ(periods(),
            "_user_group_100:2021\n_user_group_101:2021\n_user_group_102:2021\n11:2021\n13:2021\n14:2021")
      << "not 12 and Day, who have their own";
  const std::string before = users();
  ASSERT_TRUE(update(UserGroupHelper::getAllUserGroupIds(con), R"({"description":"x"})"));
  EXPECT_EQ(users(), before);

  // A group that stops inheriting keeps its period from then on.
  ASSERT_TRUE(update({102}, R"({"inherited":"false"})"));
  ASSERT_TRUE(update({100}, R"({"expiry_datetime":"2022-01-01T00:00:00.00Z"})"));
  EXPECT_EQ(periods(),
            "_user_group_100:2022\n_user_group_101:2022\n_user_group_102:2021\n11:2022\n13:2022\n14:2021");
  ASSERT_TRUE(update({101}, R"({"parent_id":{"id":"200"}})"));
  EXPECT_EQ(periods(), "_user_group_100:2022\n_user_group_102:2021\n11:2022\n13:\n14:2021");
}

TEST_F(UserGroupStoreTest, WhoInheritsHasThePeriodAsSoonAsHeJoins) {
  const std::string period = R"("expiry_datetime":"2021-01-01T00:00:00.00Z")",
                    inGuards = R"("user_group_id":{"id":"100"})";
  const auto user = [](const std::string& json) { return data::fromJson<data::User>(parseJson(json)); };
  const auto periods = [&] {
    return table(
        "SELECT GROUP_CONCAT(USRID || ':' || IHR || IFNULL(SUBSTR(EXPDT, 1, 4), ''), ' ') FROM T_USR"
        " WHERE ISUSRGR = 'N' AND USRGRUID <> 1");
  };
  ASSERT_TRUE(update({100}, "{" + period + "}"));
  ASSERT_TRUE(UserHelper::enrollUser(con, user(R"({"user_id":"15","inherited":"true",)" + inGuards + "}")));
  ASSERT_TRUE(UserHelper::editUsers(con, {"21"}, user("{" + inGuards + "}"), ""));
  EXPECT_EQ(periods(), "11:Y2021 12:N 13:Y2021 14:Y2021 21:Y2021 15:Y2021");
  ASSERT_TRUE(update({200}, R"({"users":[{"user_id":"21"}]})"));
  ASSERT_TRUE(update({101}, R"({"users":[]})"));
  EXPECT_EQ(table("SELECT EXPDT FROM T_USR WHERE USRID IN ('13', '21')"), "-\n-");

  // A period of one's own is not lost when the group is edited next.
  ASSERT_TRUE(
      UserHelper::editUsers(con, {"11"}, user(R"({"expiry_datetime":"2020-01-01T00:00:00.00Z"})"), ""));
  ASSERT_TRUE(create(R"({"name":"Cooks","parent_id":{"id":"200"},)" + period + "}"));
  ASSERT_TRUE(update({100, 200}, R"({"description":"x"})"));
  EXPECT_EQ(periods(), "11:N2020 12:N 14:Y2021 21:Y 15:Y2021");
  EXPECT_EQ(table("SELECT SUBSTR(EXPDT, 1, 4) FROM T_USR WHERE USRID LIKE '_user%' AND NM = 'Cooks'"),
            "2021");

  // Eve ranks above Bob, who can end her period neither here nor there.
  ASSERT_TRUE(update({200}, R"({"expiry_datetime":"2001-01-01T00:00:00.00Z"})", "12"));
  EXPECT_EQ(table("SELECT EXPDT FROM T_USR WHERE USRID = '21'"), "-");
}

TEST_F(UserGroupStoreTest, AMoveThatChangesAccessTellsTheTerminals) {
  con->execute("INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (1, 5), (100, 6), (101, 6), (102, 5)");
  EXPECT_EQ(UserGroupHelper::getRelatedAccessGroup(con, {102}), (Ids{5, 6}));
  EXPECT_EQ(UserGroupHelper::getRelatedAccessGroup(con, {1}), Ids{});
  ASSERT_TRUE(update({102}, R"({"parent_id":{"id":"100"}})"));
  EXPECT_EQ(users(), "1:1:1\n11:100:1\n12:100:1\n13:101:1\n14:102:1\n21:200:1");
  ASSERT_TRUE(update({101}, R"({"parent_id":{"id":"200"}})"));
  EXPECT_EQ(users(), "1:1:1\n11:100:1\n12:100:1\n13:101:2\n14:102:1\n21:200:1");

  const auto members = UserGroupHelper::getUserGroupsByAccessGroup(con, 6);
  ASSERT_EQ(members.size(), 2u);
  EXPECT_EQ(members[0]->getValueInt(UserGroup::_USER_COUNT), 3) << "Guards with Gate";
}

TEST_F(UserGroupStoreTest, NobodyMovesIntoMoreThan16AccessGroups) {
  con->execute(
      "INSERT INTO T_ACSGR (ACSGRUID) WITH N (I) AS (SELECT 7 UNION ALL SELECT I + 1 FROM N LIMIT 15) SELECT "
      "I"
      " FROM N;"
      "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) SELECT 200, ACSGRUID FROM T_ACSGR WHERE ACSGRUID > 5;"
      "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (100, 5)");
  EXPECT_TRUE(update({200}, R"({"users":[{"user_id":"11"},{"user_id":"21"}]})"));
  const std::string before = tree();
  EXPECT_EQ(codeOf([&] { return update({100}, R"({"parent_id":{"id":"200"}})"); }), 65637);
  EXPECT_EQ(tree(), before);
}

TEST_F(UserGroupStoreTest, DeletionStopsAtUsersOutOfReach) {
  con->execute(
      "INSERT INTO T_CRD (CRDUID, CRDTYPUID, CRDCSN) VALUES (1, 0, '111');"
      "INSERT INTO T_USRCRD (CRDUID, USRUID) SELECT 1, USRUID FROM T_USR WHERE USRID = '13';"
      "INSERT INTO T_CRDISSHIS (CRDUID, USRUID) SELECT 1, USRUID FROM T_USR WHERE USRID = '13';"
      "INSERT INTO T_ATMSYNDEVGRS (DEVGRUID, USRUID) VALUES (7, 100), (7, 102)");
  // Bob, an operator, deletes all: he stays, and so do Eve, who ranks above him, and the administrator.
  ASSERT_TRUE(UserGroupHelper::deleteAllUserGroups(con, "12"));
  EXPECT_EQ(users(), "1:1:1\n12:100:1\n21:200:1");
  EXPECT_EQ(tree(), "100 1 1\n200 1 1");
  EXPECT_EQ(table("SELECT USRUID FROM T_ATMSYNDEVGRS"), "100");
  EXPECT_EQ(table("SELECT (SELECT COUNT(*) FROM T_USRCRD), CNC, ISSDDSCR FROM T_CRDISSHIS"),
            "0 Y Deleted User");
  EXPECT_EQ(table("SELECT DELUSRID, LSTMOD FROM T_USR WHERE DEL = 'Y' AND ISUSRGR = 'N'"),
            "11 2\n13 2\n14 2");

  con->execute("UPDATE T_USR SET USRGRUID = 200 WHERE USRID = '1'");
  ASSERT_TRUE(UserGroupHelper::deleteUserGroups(con, {1}, ""));
  EXPECT_EQ(users(), "1:200:1");
  EXPECT_EQ(tree(), "200 1 1");
  EXPECT_TRUE(UserGroupHelper::stillExist(con, 1));
  EXPECT_FALSE(UserGroupHelper::deleteUserGroups(con, {}, ""));
  EXPECT_EQ(UserGroupHelper::getDefaultUserGroupId(con), 1);
}

}  // namespace quorvex::database
