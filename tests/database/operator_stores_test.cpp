#include "data/user.h"
#include "database/audit_helper.h"
#include "database/last_error.h"
#include "database/permission_helper.h"
#include "database/preference_helper.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::Permission;

// What the server keeps about its operators.
class OperatorStoresTest : public StoreTest {
 protected:
  OperatorStoresTest() {
    con->execute(
        "INSERT INTO T_USR (USRID, NM, USRGRUID, PERMUID) VALUES ('7', 'Ann', 1, 2), ('8', 'Bob', 1, NULL), "
        "('9', "
        "'Cid', 1, 0)");
  }

  static Permission permission(const std::string& json) {
    return data::fromJson<Permission>(parseJson(json));
  }
  std::string holders() {
    return table("SELECT GROUP_CONCAT(USRID || ':' || PERMUID, ' ') FROM T_USR WHERE PERMUID > 0");
  }
};

TEST_F(OperatorStoresTest, PermissionsPassBetweenUsers) {
  Permission guards = permission(
      R"({"id":"2","name":"Guards","permission_items":{"a":"1"},"operators":[{"user_id":"7"},{"user_id":"8"}]})");
  ASSERT_TRUE(PermissionHelper::createPermission(con, guards));
  EXPECT_EQ(guards.getValueInt(Permission::_ID), 4) << "whatever the browser says";
  EXPECT_EQ(holders(), "1:1 7:4 8:4");

  ptree tree;
  ASSERT_EQ(PermissionHelper::getPermissions(con).size(), 4u);
  PermissionHelper::getPermission(con, 4)->save(tree);
  EXPECT_EQ(writeJson(tree, false),
            R"({"id":"4","name":"Guards","operators":[{"user_id":"7","name":"Ann","owner_id":"4"},)"
            R"({"user_id":"8","name":"Bob","owner_id":"4"}],)"
            R"("permission_items":{"a":"1"}})"
            "\n");

  ASSERT_TRUE(PermissionHelper::updatePermission(con, 4, permission(R"({"description":"at night"})")));
  EXPECT_EQ(holders(), "1:1 7:4 8:4");
  ASSERT_TRUE(PermissionHelper::updatePermission(con, 4, permission(R"({"operators":[{"user_id":"8"}]})")));
  EXPECT_EQ(holders(), "1:1 8:4");
  EXPECT_EQ(table("SELECT NM, DSCR FROM T_PERM WHERE PERMUID = 4"), "Guards at night");

  EXPECT_FALSE(PermissionHelper::deletePermission(con, {4, 1}));
  EXPECT_EQ(LastError::getInstance()->message(), "Impossible to update or delete predefined items.");
  EXPECT_EQ(holders(), "1:1 8:4");
  ASSERT_TRUE(PermissionHelper::deletePermission(con, {4}));
  EXPECT_EQ(holders(), "1:1");
  EXPECT_FALSE(PermissionHelper::stillExist(con, 4));
  EXPECT_FALSE(PermissionHelper::getPermission(con, 4));
  ASSERT_TRUE(PermissionHelper::createPermission(con, guards = permission("{}")));
  EXPECT_EQ(guards.getValueInt(Permission::_ID), 5) << "an id is never given again";
}

TEST_F(OperatorStoresTest, AnEmptyPermissionIdMatchesNobody) {
  EXPECT_TRUE(PermissionHelper::havePermissionId(con, "7", {1, 2, 0}));
  EXPECT_FALSE(PermissionHelper::havePermissionId(con, "7", {1, 0, 0}));
  EXPECT_FALSE(PermissionHelper::havePermissionId(con, "8", {1, 2, 3, 0}));
  EXPECT_FALSE(PermissionHelper::havePermissionId(con, "9", {1, 2, 3, 0}));
  EXPECT_FALSE(PermissionHelper::havePermissionId(con, "x' OR '1'='1", {1}));
}

TEST_F(OperatorStoresTest, EachUserHasHisOwnPreference) {
  const auto preference = [](const std::string& json) {
    return data::fromJson<data::Preference>(parseJson(json));
  };
  const auto saved = [&](const char* userId) {
    ptree tree;
    const data::PreferencePtr preference = PreferenceHelper::getPreference(con, userId);
    if (!preference) return std::string("none");
    preference->save(tree);
    return writeJson(tree, false);
  };
  ASSERT_TRUE(PreferenceHelper::createPreference(
      con,
      preference(R"({"user_id":{"user_id":"7"},"language":"en","time_zone":"26","depend_on_os":"false"})")));
  ASSERT_TRUE(PreferenceHelper::createPreference(con, preference(R"({"user_id":{"user_id":"8"}})")));
  ASSERT_TRUE(PreferenceHelper::createPreference(
      con, preference(R"({"user_id":{"user_id":"7"},"time_format":"HH:mm"})")));
  EXPECT_FALSE(
      PreferenceHelper::createPreference(con, preference(R"({"user_id":{"user_id":"99"},"language":"en"})")));
  EXPECT_EQ(
      saved("7"),
      R"({"user_id":{"user_id":"7","name":"Ann"},"language":"en","time_zone":"26","depend_on_os":"false",)"
      R"("time_format":"HH:mm"})"
      "\n");

  EXPECT_FALSE(PreferenceHelper::updatePreference(con, {"8"}, preference(R"({"user_id":{"user_id":"7"}})")));
  ASSERT_TRUE(PreferenceHelper::updatePreference(
      con, {"7", "8"}, preference(R"({"user_id":{"user_id":"1"},"language":"ko"})")));
  EXPECT_EQ(table("SELECT LNG, TMFM FROM T_PRF ORDER BY USRUID"), "ko HH:mm\nko -");
  EXPECT_EQ(PreferenceHelper::getPreferences(con, {"7", "8", "9", "1"}).size(), 2u);

  ASSERT_TRUE(PreferenceHelper::deletePreference(con, {"7", "9"}));
  EXPECT_FALSE(PreferenceHelper::stillExist(con, "7"));
  EXPECT_TRUE(PreferenceHelper::stillExist(con, "8"));
}

TEST_F(OperatorStoresTest, TheAuditTellsWhoChangedWhat) {
  ASSERT_TRUE(AuditHelper::createLogOn(con, "7", "secret"));
  ASSERT_TRUE(AuditHelper::create(con, "7", AuditHelper::Deleted, "User", "3,4"));
  ASSERT_TRUE(AuditHelper::create(con, "7", AuditHelper::Updated, "12",
                                  parseJson(R"({"Device":{"name":"x","lan":{"ip":""}}})")));
  ASSERT_TRUE(AuditHelper::create(con, "nobody", AuditHelper::Deleted, "User", "3"));
  ASSERT_TRUE(AuditHelper::createLogOff(con, "7", "secret"));
  EXPECT_EQ(
      table("SELECT MODFLG, TARGET, DSCR FROM T_ADT JOIN T_USR ON T_USR.USRUID = T_ADT.USRUID AND USRID = '7'"
            " WHERE MODFLG NOT IN ('I', 'O')"),
      "D User ids:{3,4}\nU Device ids:{12},columns{name,lan}");
  EXPECT_EQ(table("SELECT COUNT(*), COUNT(DISTINCT DSCR), SUM(DSCR LIKE '%secret%') FROM T_ADT"
                  " WHERE DSCR LIKE 'session-id:{%}'"),
            "2 1 0");

  // Whoever deletes himself is recorded too.
  const std::string rows = table("SELECT COUNT(*) FROM T_ADT");
  con->execute("UPDATE T_USR SET DEL = 'Y', DELUSRID = USRID, USRID = NULL WHERE USRID = '7'");
  ASSERT_TRUE(AuditHelper::create(con, "7", AuditHelper::Deleted, "User", "all"));
  EXPECT_NE(table("SELECT COUNT(*) FROM T_ADT"), rows);
}

}  // namespace quorvex::database
