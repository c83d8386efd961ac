#include "rest/user_group_handler.h"

#include "people_test.h"
#include "rest/user_handler.h"

namespace {

std::string group(const std::string& members) {
  return R"({"UserGroup": {)" + members + "}}";
}

const std::string renamed = group(R"("name": "Watch")");

// Guards may pass with the access group Gates, and hold the group Night with Ida.
class UserGroups : public PeopleTest<UserGroupHandler> {
 protected:
  UserGroups() {
    connection()->execute(
        "INSERT INTO T_USRGR (USRGRUID, NM, DEP, PARENTUSRGRUID, IHR) VALUES (101, 'Night', 2, 100, 'Y');"
        "INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID, ISUSRGR, LSTMOD) VALUES"
        " (101, '_user_group_101', 'Night', 100, 'Y', 0), (110, '10', 'Ida', 101, 'N', 7);"
        "INSERT INTO T_ACSGR (ACSGRUID, NM, LSTMOD) VALUES (1, 'Gates', 1), (2, 'Kitchen', 2);"
        "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (100, 1)");
  }
  std::string people() {
    return stored("SELECT USRID || ':' || USRGRUID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N'");
  }
  std::string groups() {
    return stored(
        "SELECT G.NM || ':' || U.USRGRUID FROM T_USRGR G JOIN T_USR U ON U.USRUID = G.USRGRUID AND DEL = "
        "'N'");
  }
};

TEST_F(UserGroups, AreReadAloneAndWithAllBelowThem) {
  expect({
      {"GET /api/user_groups", "",
       R"(0 {"UserGroupCollection":{"total":"3","rows":[{"id":"1","name":"All Users","depth":"0",)"
       R"("inherited":"false","user_count":"5","user_groups":[{"id":"100","name":"Guards"}]})"},
      {"GET /api/user_groups?query=night", "",
       R"(0 {"UserGroupCollection":{"total":"1","rows":[{"id":"101")"},
      {"GET /api/user_groups?query=x", "", R"(0 {"UserGroupCollection":{"total":"0"}})"},
      {"GET /api/user_groups/100", "",
       R"(0 {"UserGroup":{"id":"100","name":"Guards","parent_id":{"id":"1","name":"All Users"},"depth":"1",)"
       R"("users":[{"id":"106","user_id":"6","name":"Lee","owner_id":"100"}],"user_count":"1",)"
       R"("user_groups":[{"id":"101","name":"Night"}]}})"},
      {"GET /api/user_groups/100?recursive=true", "",
       R"(0 {"UserGroup":{"id":"100","name":"Guards","parent_id":{"id":"1","name":"All Users"},"depth":"1",)"
       R"("users":[{"id":"106","user_id":"6","name":"Lee","owner_id":"100"},)"
       R"({"id":"110","user_id":"10","name":"Ida","owner_id":"101"}],"user_count":"2",)"
       R"("user_groups":[{"id":"101","name":"Night","depth":"2"}]}})"},
      {"GET /api/user_groups/99", "", "600"},
      {"GET /api/user_groups/99999999999", "", "1000"},
  });
}

TEST_F(UserGroups, AreCheckedBeforeAnythingChanges) {
  const std::string before = people() + groups();
  expect({
      {"POST /api/user_groups", "", "700"},
      {"POST /api/user_groups", group(""), "702"},
      {"POST /api/user_groups", renamed, "65648"},
      {"POST /api/user_groups/100", renamed, "103"},
      {"PUT /api/user_groups", renamed, "30"},
      {"PUT /api/user_groups?id=99", "", "700"},
      {"PUT /api/user_groups?id=99", group(""), "702"},
      {"PUT /api/user_groups?id=", renamed, "800"},
      {"PUT /api/user_groups?id=99+x", renamed, "1000"},
      {"PUT /api/user_groups?id=100)+OR+(1", group(R"("parent_id": {"id": 1})"), "1000"},
      {"PUT /api/user_groups?id=100+99", renamed, "600"},
      {"PUT /api/user_groups?id=*", group(R"("parent_id": {"id": 1})"), "65643"},
      {"PUT /api/user_groups/100", group(R"("parent_id": {"id": 101})"), "65677"},
      {"DELETE /api/user_groups?id=", "", "800"},
      {"DELETE /api/user_groups?id=all", "", "1000"},
      {"DELETE /api/user_groups?id=100+99", "", "600"},
      {"DELETE /api/user_groups/99", "", "600"},
  });
  EXPECT_EQ(people() + groups(), before);
  EXPECT_EQ(trail(), "");
}

// A browser sends back all that it has read.
TEST_F(UserGroups, StayAsTheyAreWhenAFormComesBack) {
  connection()->execute("UPDATE T_USR SET IHR = 'Y' WHERE USRID = '10'");
  expect({{"PUT /api/user_groups/100", group(R"("expiry_datetime": "2027-01-01T00:00:00.00Z")"), "0 119"},
          {"PUT /api/user_groups/101", group(R"("inherited": true)"), "0"}});
  const auto periods = [&] {
    return stored(
        "SELECT USRID || IFNULL(IHR, '') || SUBSTR(EXPDT, 1, 4) || LSTMOD FROM T_USR WHERE EXPDT IS NOT "
        "NULL");
  };
  const std::string before = periods();
  EXPECT_EQ(before, "_user_group_10020270; _user_group_101Y20270; 10Y20278");
  for (const std::string path : {"/api/user_groups/100", "/api/user_groups/101", "/api/user_groups/1"}) {
    const std::string form = quorvex::writeJson(send("GET " + path).response.json());
    EXPECT_EQ(send("PUT " + path, form).response.errorCode(), 0) << form;
    EXPECT_EQ(periods(), before) << form;
  }
}

TEST_F(UserGroups, TellTerminalsWhomTheyConcern) {
  const char* const kitchen = R"("name": "Kitchen", "parent_id": {"id": 1})";
  expect({
      {"POST /api/user_groups", group(kitchen), R"(0 {"UserGroup":{"id":"111","name":"Kitchen"}})"},
      {"PUT /api/user_groups/100", renamed, "0"},
      {"PUT /api/user_groups/100", group(R"("name": "Guards", "parent_id": {"id": 1})"), "0"},
      {"PUT /api/user_groups?id=*", group(R"("description": "x")"), "0"},
      // Kim comes, Lee leaves, and Ida loses what Guards may pass.
      {"PUT /api/user_groups/100", group(R"("users": [{"user_id": 5}])"), "0 119"},
      {"PUT /api/user_groups/101", group(R"("parent_id": {"id": 111})"), "0 11b"},
      {"PUT /api/user_groups/111", group(R"("user_groups": [])"), "0 119"},
      {"POST /api/user_groups", group(R"("name": "Gate", "parent_id": {"id": 1}, "users": [{"user_id": 6}])"),
       R"(0 119 {"UserGroup":{"id":"112","name":"Gate"}})"},
  });
  EXPECT_EQ(people(), "1:1; 5:100; 6:112; 7:1; 8:1; 9:1");
  EXPECT_EQ(stored("SELECT ACSGRUID FROM T_ACSGR WHERE LSTMOD > 2"), "1");

  quorvex::Configuration::instance().setUserSyncMethod(0);
  expect({{"PUT /api/user_groups/112", group(R"("users": [])"), "0"},
          {"PUT /api/user_groups/111", group(R"("parent_id": {"id": 100})"), "0 11a"},
          {"DELETE /api/user_groups/100", "", "0 11a"}});
  EXPECT_EQ(
      trail(),
      "C UserGroup ids:{111},columns{name,parent_id}; U UserGroup ids:{100},columns{name}; "
      "U UserGroup ids:{100},columns{name,parent_id}; U UserGroup ids:{*},columns{description}; "
      "U UserGroup ids:{100},columns{users}; U UserGroup ids:{101},columns{parent_id}; "
      "U UserGroup ids:{111},columns{user_groups}; C UserGroup ids:{112},columns{name,parent_id,users}; "
      "U UserGroup ids:{112},columns{users}; U UserGroup ids:{111},columns{parent_id}; "
      "D UserGroup ids:{100}");
}

TEST_F(UserGroups, GoWithTheirPeopleButNotWithAdministrators) {
  connection()->execute(
      "UPDATE T_USR SET USRGRUID = 101 WHERE USRID IN ('1', '8'); UPDATE T_USR SET USRGRUID = 100 WHERE "
      "USRID "
      "= '7'");
  expect({{"DELETE /api/user_groups", "", "0 119"}, {"DELETE /api/user_groups?id=100", "", "0 119"}}, "7");
  EXPECT_EQ(people(), "1:101; 5:1; 7:100; 8:101; 9:1");
  expect({{"DELETE /api/user_groups/101", "", "0 119"}}, "8");
  EXPECT_EQ(people(), "1:101; 5:1; 7:100; 8:101; 9:1");
  expect({{"DELETE /api/user_groups?id=*", "", "0 119"}}, "8");
  EXPECT_EQ(people(), "1:101; 5:1; 9:1");
  EXPECT_EQ(groups(), "Guards:1; Night:100");
  EXPECT_EQ(trail(),
            "D UserGroup ids:{all}; D UserGroup ids:{100}; D UserGroup ids:{101}; D UserGroup ids:{*}");
}

}  // namespace
