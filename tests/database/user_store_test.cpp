#include "data/access_group.h"
#include "data/credentials.h"
#include "database/last_error.h"
#include "database/transaction.h"
#include "database/user_helper.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::User;

class UserStoreTest : public StoreTest {
 protected:
  UserStoreTest() {
    con->execute(
        "INSERT INTO T_ACSGR (ACSGRUID, NM) WITH N (I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N LIMIT 17)"
        " SELECT I, 'Access ' || I FROM N;"
        "INSERT INTO T_CRD (CRDUID, CRDTYPUID, CRDCSN) VALUES (1, 0, '111'), (2, 0, '222'), (3, 0, '333');"
        "INSERT INTO T_USRGR (USRGRUID, NM, DEP, PARENTUSRGRUID) VALUES (100, 'Guards', 1, 1), (101, "
        "'Night', 2, 100);"
        "INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID, ISUSRGR) VALUES"
        " (100, '_user_group_100', 'Guards', 1, 'Y'), (101, '_user_group_101', 'Night', 100, 'Y')");
  }

  bool enroll(const std::string& json) {
    return UserHelper::enrollUser(con, data::fromJson<User>(parseJson(json)));
  }
  bool edit(const UserHelper::Ids& ids, const std::string& json, const std::string& by = "") {
    return UserHelper::editUsers(con, ids, data::fromJson<User>(parseJson(json)), by);
  }
  std::string saved(const std::string& id) {
    ptree tree;
    const data::UserPtr user = UserHelper::getUser(con, id);
    if (!user) return "none";
    user->save(tree);
    return writeJson(tree, false);
  }
  int versionOf(const std::string& id) {
    return (query() << "SELECT LSTMOD FROM T_USR WHERE USRID = " << id).value<int>();
  }
};

TEST_F(UserStoreTest, AUserComesBackWhole) {
  ASSERT_TRUE(enroll(
      R"({"user_id":"7","name":"O'Neill","gender":"2","email":"o@n.org","photo":"AQIDBAUG","pin":"1234","login_id":"on",)"
      R"("password":"secret","start_datetime":"2001-01-01T00:00:00.00Z","user_group_id":{"id":"101"},"disabled":"true",)"
      R"("private_operation_modes":[{"operation_method":"1","index":"0","operation_mode":"2"}],)"
      R"("fingerprint_templates":[{"template0":"AQID"},{"template0":"BAUG"}],"face_templates":[{"template":"CQkJ"}],)"
      R"("cards":[{"id":"2"}],"access_groups":[{"id":"4"},{"id":"999"}],"permission":{"id":"2"}})"));
  con->execute("INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (100, 5)");

  const std::string user = saved("7");
  for (
      const char* part :
      {R"("name":"O'Neill","gender":"2","email":"o@n.org","photo":"AQIDBAUG")",
       R"("start_datetime":"2001-01-01T00:00:00.00Z","security_level":"0","private_operation_modes":[{"operation_method":"1")",
       R"("permission":{"id":"2","name":"Operator"})",
       R"("user_group_id":{"id":"101","name":"Night"},"disabled":"true")",
       R"("fingerprint_templates":[{"finger_index":"0","finger_mask":"false","template0":"AQID"},{"finger_index":"1")",
       R"("face_templates":[{"face_index":"0","template_index":"0","template":"CQkJ"}])",
       R"("cards":[{"id":"2","card_id":"222","status":"1","card_type":{"id":"0","name":"CSN","type":"1"},"issue_count":"1","card_slot":"0","card_mask":"0","wiegand_format_id":{"id":"0"}}])",
       R"("access_groups":[{"id":"4","name":"Access 4"}],"access_groups_in_user_group":[{"id":"5","name":"Access 5"}])"})
    EXPECT_NE(user.find(part), std::string::npos) << part << "\nin " << user;

  EXPECT_EQ(table("SELECT GEN, SECLVL, DISDRT, DISCNT, IHR, DSBDUSR FROM T_USR WHERE USRID = '1'"),
            "- - - - - -");
  const std::string first = saved("1");
  for (const char* part :
       {R"("gender":"0")", R"("security_level":"0","display_duration":"0","display_count":"0")",
        R"("inherited":"false")", R"("disabled":"false")"})
    EXPECT_NE(first.find(part), std::string::npos) << part << "\nin " << first;
  EXPECT_EQ((query() << "SELECT COUNT(*) FROM T_USR WHERE PW IN ('secret', '') OR PIN = '1234'").value<int>(),
            0);
  EXPECT_EQ(table("SELECT LENGTH(TMPL0) FROM T_FNGPTMPL"), "384\n384");
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_FNGPTMPL WHERE SUBSTR(TMPL0, 1, 3) = X'010203'"), "0");
}

TEST_F(UserStoreTest, RefusedUsersLeaveNothingBehind) {
  const auto code = [&](const std::string& json) {
    try {
      return enroll(json) ? 0 : -1;
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  };
  std::string groups;
  for (int id = 1; id <= 15; ++id) groups += "{\"id\":\"" + std::to_string(id) + "\"},";
  con->execute("INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (100, 15), (100, 16), (100, 17)");
  EXPECT_EQ(code(R"({"user_id":"7"})"), -1) << "no group";
  EXPECT_EQ(code(R"({"user_id":"7","user_group_id":{"id":"555"}})"), 65717);
  EXPECT_EQ(code(R"({"user_id":"7","user_group_id":{"id":"101"},"access_groups":[)" + groups + "{}]}"), 65637)
      << "15 of his own and 2 more through his group";
  EXPECT_EQ(code(R"({"user_id":"7","user_group_id":{"id":"1"},"fingerprint_templates":[{"template0":")" +
                 std::string(516, 'A') + "\"}]}"),
            65650);
  EXPECT_EQ(code(R"({"user_id":"1","user_group_id":{"id":"1"}})"), -1) << "the id is taken";
  EXPECT_FALSE(LastError::getInstance()->message().empty());
  EXPECT_EQ(table("SELECT USRID FROM T_USR WHERE ISUSRGR = 'N'"), "1");
  EXPECT_FALSE(con->inTransaction());

  // A refused row of an import takes nothing of the others with it.
  Transaction import(con);
  EXPECT_TRUE(UserHelper::enrollBulkUser(
      con, data::fromJson<User>(parseJson(R"({"user_id":"8","user_group_id":{"id":"1"}})"))));
  EXPECT_FALSE(
      UserHelper::enrollBulkUser(con, data::fromJson<User>(parseJson(R"({"user_group_id":{"id":"1"}})"))));
  import.finish();
  EXPECT_EQ(table("SELECT USRID FROM T_USR WHERE ISUSRGR = 'N'"), "1\n8");
}

TEST_F(UserStoreTest, FingersAreStoredOrRefused) {
  const auto finger = [](const char* index) {
    return std::string(R"({"user_group_id":{"id":"1"},"fingerprint_templates":[{"id":"5","finger_index":")") +
           index + R"(","template0":"AQID"}])";
  };
  ASSERT_TRUE(enroll(finger("10") + R"(,"user_id":"7"})") && enroll(finger("255") + R"(,"user_id":"8"})"));
  EXPECT_TRUE(edit({"7", "8"}, finger("0") + "}"));
  EXPECT_EQ(table("SELECT FNGPIDX FROM T_FNGPTMPL"), "0\n0");
  for (const char* index : {"11", "-1", "254"}) {
    EXPECT_THROW(edit({"7", "8"}, finger(index) + "}"), DatabaseException) << index;
    EXPECT_THROW(enroll(finger(index) + R"(,"user_id":"9"})"), DatabaseException) << index;
  }
  EXPECT_EQ(table("SELECT FNGPIDX FROM T_FNGPTMPL"), "0\n0");

  testing::internal::CaptureStderr();
  EXPECT_THROW(edit({"7"}, R"({"fingerprint_templates":[{"template1":")" + std::string(516, 'A') + "\"}]}"),
               DatabaseException);
  EXPECT_THROW(edit({"7"}, R"({"face_templates":[{"template":")" + std::string(2732, 'A') + "\"}]}"),
               DatabaseException);
  const std::string logged = testing::internal::GetCapturedStderr();
  EXPECT_NE(logged.find("error : invalid finger template 1 size : 387"), std::string::npos) << logged;
  EXPECT_NE(logged.find("error : invalid face template size : 2049"), std::string::npos) << logged;
}

TEST_F(UserStoreTest, EditsChangeWhatTheyCarryAndRaiseTheVersionOnce) {
  ASSERT_TRUE(enroll(
      R"({"user_id":"7","name":"Kim","title":"Guard","user_group_id":{"id":"1"},"cards":[{"id":"1"},{"id":"2"}],)"
      R"("access_groups":[{"id":"1"}]})"));
  const int before = versionOf("7");
  ASSERT_TRUE(edit({"7"}, R"({"id":"55","name":"Lee","cards":[{"id":"2"},{"id":"3"}]})"));
  EXPECT_EQ(versionOf("7"), before + 1);
  EXPECT_EQ(table("SELECT NM, TIT, UDTCNT FROM T_USR WHERE USRID = '7' AND USRUID <> 55"), "Lee Guard 1");
  EXPECT_EQ(table("SELECT CRDUID, IDX, ISSDCNT FROM T_USRCRD ORDER BY CRDUID"), "2 1 2\n3 0 3");
  EXPECT_EQ(table("SELECT CRDUID, CNC FROM T_CRDISSHIS ORDER BY CRDUID"), "1 Y\n2 N\n3 N");
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_ACSGRUSS"), "1");

  ASSERT_TRUE(edit({"7"}, R"({"access_groups":[]})"));
  EXPECT_EQ(versionOf("7"), before + 2);
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_ACSGRUSS"), "0");
  ASSERT_TRUE(edit({"7"}, "{}"));
  EXPECT_EQ(versionOf("7"), before + 2);
  for (const char* card : {R"({"id":"99"})", R"({"card_id":"222"})"}) {
    EXPECT_FALSE(edit({"7"}, R"({"cards":[{"id":"2"},)" + std::string(card) + "]}")) << card;
    EXPECT_EQ(LastError::getInstance()->message(), "There is no such card.");
  }
  EXPECT_EQ(table("SELECT CRDUID FROM T_USRCRD ORDER BY CRDUID"), "2\n3");
  EXPECT_THROW(edit({"7"}, R"({"name":"Moe","user_group_id":{"id":"555"}})"), DatabaseException);
  EXPECT_EQ(table("SELECT NM, USRGRUID FROM T_USR WHERE USRID = '7'"), "Lee 1");
  EXPECT_TRUE(edit({"7' OR '1'='1", "1000"}, R"({"name":"x"})"));
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_USR WHERE NM = 'x'"), "0");
}

TEST_F(UserStoreTest, NobodyTakesTheCardOfAnother) {
  const std::string cards = R"(,"user_group_id":{"id":"1"},"cards":[{"id":"1"},{"id":"2"}]})";
  ASSERT_TRUE(enroll(R"({"user_id":"7","user_group_id":{"id":"1"},"cards":[{"id":"1"}]})"));
  EXPECT_FALSE(enroll(R"({"user_id":"8")" + cards));
  EXPECT_EQ(LastError::getInstance()->message(), "Another user holds the card.");
  EXPECT_FALSE(edit({"1"}, R"({"cards":[{"id":"1"}]})"));

  const auto taken = [](const char* id, const std::string& rest) {
    return data::fromJson<User>(parseJson(R"({"user_id":")" + std::string(id) + '"' + rest));
  };
  EXPECT_TRUE(UserHelper::enrollBulkUser(con, taken("8", cards)));
  EXPECT_TRUE(UserHelper::editBulkUser(con, taken("8", cards)));
  EXPECT_EQ(table("SELECT USRID, CRDUID FROM T_USRCRD C JOIN T_USR U ON U.USRUID = C.USRUID ORDER BY CRDUID"),
            "7 1\n8 2");
}

TEST_F(UserStoreTest, OperatorsReachOnlyThoseBelowThem) {
  for (const char* id : {"3", "4", "7", "9"})
    ASSERT_TRUE(enroll("{\"user_id\":\"" + std::string(id) + "\",\"user_group_id\":{\"id\":\"1\"}}"));
  con->execute(
      "UPDATE T_USR SET PERMUID = 1 WHERE USRID = '3'; UPDATE T_USR SET PERMUID = 2 WHERE USRID IN ('4', "
      "'9')");
  const UserHelper::Ids all{"1", "3", "4", "7", "9"};
  EXPECT_EQ(UserHelper::getEditableUserIds(con, all, "9"), (UserHelper::Ids{"4", "7", "9"}));
  EXPECT_EQ(UserHelper::getEditableUserIds(con, all, "1"), all);
  EXPECT_TRUE(UserHelper::getEditableUserIds(con, all, "555").empty());
  EXPECT_TRUE(UserHelper::removeUsers(con, all, "9"));
  EXPECT_EQ(UserHelper::getUserIds(con, {}, 0), (UserHelper::Ids{"1", "3", "9"}));
  EXPECT_TRUE(UserHelper::removeAllUsers(con));
  EXPECT_EQ(UserHelper::getUserIds(con, {}, 0), UserHelper::Ids{"1"}) << "the administrator stays";
}

TEST_F(UserStoreTest, DeletedUsersFreeTheirIdsAndTellTheTerminals) {
  const char* const json =
      R"({"user_id":"7","login_id":"kim","user_group_id":{"id":"1"},"cards":[{"id":"1"}],)"
      R"("fingerprint_templates":[{"template0":"AQID"}],"access_groups":[{"id":"1"}]})";
  ASSERT_TRUE(enroll(json));
  con->execute("INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (100, 5)");
  ASSERT_TRUE(UserHelper::removeUsers(con, {"7"}, ""));
  EXPECT_EQ(table("SELECT DELUSRID, USRID, LGNID, LSTMOD FROM T_USR WHERE DEL = 'Y'"), "7 - - 3");
  EXPECT_EQ(table("SELECT (SELECT COUNT(*) FROM T_FNGPTMPL), (SELECT COUNT(*) FROM T_USRCRD), USRUID FROM "
                  "T_ACSGRUSS"),
            "0 0 100")
      << "user groups keep their rights";
  EXPECT_EQ(saved("7"), "none");
  EXPECT_TRUE(enroll(json));
  EXPECT_THROW((void)UserHelper::removeUsers(con, {}, ""), DatabaseException);
}

// So that others can write in between.
TEST_F(UserStoreTest, ManyUsersAreDeletedInPortions) {
  con->execute(
      "WITH N (I) AS (VALUES (1001) UNION ALL SELECT I + 1 FROM N WHERE I < 2200)"
      " INSERT INTO T_USR (USRUID, USRID, USRGRUID) SELECT I, I, 101 FROM N;"
      "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) SELECT USRUID, 1 FROM T_USR WHERE USRUID > 1000;"
      "CREATE TRIGGER FULL BEFORE UPDATE ON T_USR WHEN NEW.DEL = 'Y' AND OLD.USRID = '2100'"
      " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  const auto left = [&] {
    return table(
        "SELECT COUNT(*), (SELECT COUNT(*) FROM T_ACSGRUSS) FROM T_USR WHERE USRUID > 1000 AND "
        "DEL = 'N'");
  };
  {
    Transaction transaction(con);
    EXPECT_FALSE(UserHelper::removeAllUsers(con));
  }
  EXPECT_EQ(left(), "1200 1200") << "a part of another change";
  EXPECT_FALSE(UserHelper::removeAllUsers(con));
  EXPECT_EQ(left(), "201 201");
  con->execute("DROP TRIGGER FULL");
  EXPECT_TRUE(UserHelper::removeAllUsers(con));
  EXPECT_EQ(left(), "0 0");
}

TEST_F(UserStoreTest, ListsSearchSortAndPage) {
  for (int id = 10; id < 40; ++id) {
    const std::string text = std::to_string(id);
    ASSERT_TRUE(enroll("{\"user_id\":\"" + text + "\",\"name\":\"N" + std::to_string(99 - id) +
                       "\",\"title\":\"" + (id % 2 ? "odd" : "100%") + "\",\"user_group_id\":{\"id\":\"" +
                       (id < 20 ? "101" : "1") + "\"}}"));
  }
  const auto ids = [&](const UserHelper::Ids& terms, unsigned offset, unsigned limit, int group,
                       const char* key) {
    UserHelper::Orders orders(1);
    orders[0].setColumn(key);
    int total = 0;
    std::string list;
    for (const auto& user :
         inOnePiece(UserHelper::listUsers(con, terms, offset, limit, group, total, orders, 0)))
      list += user->getValueString(User::_USER_ID) + " ";
    return list + "of " + std::to_string(total);
  };
  EXPECT_EQ(ids({}, 0, 3, 0, "name"), "1 39 38 of 31");
  EXPECT_EQ(ids({}, 29, 3, 0, "name"), "11 10 of 31");
  EXPECT_EQ(ids({}, 40, 3, 0, "name"), "of 31");
  EXPECT_EQ(ids({"%odd%"}, 0, 2, 100, "user_id"), "11 13 of 5") << "with the groups below";
  EXPECT_EQ(ids({"%/%%"}, 1, 2, 1, "user_id"), "12 14 of 15");
  EXPECT_EQ(ids({"%N89%", "%N88%"}, 0, 0, 0, "user_id"), "10 11 of 2");
  EXPECT_EQ(ids({}, 0, 10, 555, "name"), "of 0");
  EXPECT_THROW(ids({}, 0, 10, 0, "cards"), DatabaseException);
  EXPECT_THROW(ids({}, 0, 10, 0, "pin"), DatabaseException);
  EXPECT_EQ(UserHelper::getUserIds(con, {"%N89%"}, 0), UserHelper::Ids{"10"});
  EXPECT_EQ(UserHelper::getCountOfUsers(con, "%odd%"), 0) << "the count looks at names and ids only";
  con->execute(
      "WITH N (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM N WHERE I < 2000)"
      " INSERT INTO T_USR (USRID, NM, TIT, USRGRUID) SELECT 1000 + I, 'Z', 'odd', 1 FROM N");
  EXPECT_EQ(ids({}, 29, 3, 0, "name"), "11 10 1001 of 2031");
  EXPECT_EQ(ids({"%odd%"}, 1014, 2, 1, "user_id"), "2010 2011 of 2015");
}

TEST_F(UserStoreTest, OnlyOperatorsLogOn) {
  ASSERT_TRUE(enroll(R"({"user_id":"7","login_id":"kim","password":"secret","user_group_id":{"id":"1"}})"));
  const auto logon = [&](const std::string& json) {
    return UserHelper::logon(con, data::fromJson<User>(parseJson(json))) != nullptr;
  };
  EXPECT_FALSE(logon(R"({"login_id":"kim","password":"secret"})"));
  ASSERT_TRUE(edit({"7"}, R"({"permission":{"id":"2"}})"));
  EXPECT_TRUE(logon(R"({"login_id":"kim","password":"secret"})"));
  EXPECT_FALSE(logon(R"({"login_id":"kim","password":"Secret"})"));
  EXPECT_FALSE(logon(R"({"login_id":"admin","password":""})"));
  ASSERT_TRUE(edit({"7"}, R"({"permission":{"id":"0"}})"));
  EXPECT_FALSE(logon(R"({"login_id":"kim","password":"secret"})"));
  EXPECT_THROW(logon(R"({"login_id":"kim"})"), DatabaseException);
  for (const char* unknown : {"-5", "99"})
    EXPECT_THROW(edit({"7"}, R"({"permission":{"id":")" + std::string(unknown) + "\"}}"), DatabaseException);

  ASSERT_TRUE(edit({"7"}, R"({"permission":{"id":"2"},"password":null})"));
  for (const char* password : {"null", "\"null\"", "\"\"", "\"secret\""})
    EXPECT_FALSE(logon(R"({"login_id":"kim","password":)" + std::string(password) + "}")) << password;
}

TEST_F(UserStoreTest, NobodyTakesTheLogInNameOfAnother) {
  ASSERT_TRUE(enroll(R"({"user_id":"7","login_id":"kim","user_group_id":{"id":"1"}})"));
  EXPECT_FALSE(enroll(R"({"user_id":"8","login_id":"kim","user_group_id":{"id":"1"}})"));
  EXPECT_EQ(LastError::getInstance()->message(), "Login Id already exists.");
  EXPECT_TRUE(enroll(R"({"user_id":"8","user_group_id":{"id":"1"}})"));
  EXPECT_FALSE(edit({"8"}, R"({"login_id":"kim"})"));
  EXPECT_FALSE(edit({"7", "8"}, R"({"login_id":"lee"})"));
  EXPECT_TRUE(edit({"7"}, R"({"login_id":"kim","name":"Kim"})"));
  EXPECT_TRUE(edit({"7", "8"}, R"({"login_id":""})"));
  EXPECT_EQ(table("SELECT COUNT(LGNID) FROM T_USR WHERE USRID IN ('7', '8')"), "0");
}

TEST_F(UserStoreTest, AccessGroupsReachUsersThroughLiveGroups) {
  ASSERT_TRUE(enroll(R"({"user_id":"7","user_group_id":{"id":"101"},"access_groups":[{"id":"1"}]})"));
  con->execute("INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (100, 5), (101, 5), (1, 6)");
  EXPECT_EQ(UserHelper::getAllUsersByAccessGroup(con, 5).size(), 1u);
  EXPECT_EQ(UserHelper::getAllUsersByAccessGroup(con, 6).size(), 2u);
  EXPECT_TRUE(UserHelper::getUsersByAccessGroup(con, 5).empty());
  EXPECT_NO_THROW(UserHelper::validateNumberOfAccessGroups(con));
  con->execute(
      "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) SELECT 101, ACSGRUID FROM T_ACSGR WHERE ACSGRUID > 2");
  EXPECT_NO_THROW(UserHelper::validateNumberOfAccessGroups(con)) << "16, although 5 and 6 come twice";
  con->execute("INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (1, 2)");
  EXPECT_THROW(UserHelper::validateNumberOfAccessGroups(con), DatabaseException);
  con->execute("UPDATE T_ACSGR SET DEL = 'Y' WHERE ACSGRUID = 2");
  EXPECT_NO_THROW(UserHelper::validateNumberOfAccessGroups(con));
}

}  // namespace quorvex::database
