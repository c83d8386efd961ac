#include "rest/permission_handler.h"

#include "people_test.h"
#include "rest/user_handler.h"

namespace {

class Permissions : public PeopleTest<PermissionHandler> {
 protected:
  std::string operators() {
    return stored("SELECT USRID || ':' || PERMUID FROM T_USR WHERE PERMUID IS NOT NULL ORDER BY USRUID");
  }
};

std::string permission(const std::string& members) {
  return R"({"Permission": {)" + members + "}}";
}

std::string operatorsOnly(const std::string& users) {
  return permission(R"("operators": [)" + users + "]");
}

TEST_F(Permissions, ArePassedBetweenOperators) {
  const std::string guards =
      permission(R"("name": "Guards", "permission_items": {"doors": "read"}, "operators": [{"user_id": 5}])");
  const char* const row =
      R"({"id":"4","name":"Guards","operators":[{"user_id":"5","name":"Kim","owner_id":"4"}],)"
      R"("permission_items":{"doors":"read"}})";
  expect({
      {"POST /api/permissions", "", "700"},
      {"POST /api/permissions", guards, R"(0 {"Permission":{"id":"4","name":"Guards"}})"},
      {"GET /api/permissions/4", "", std::string(R"(0 {"Permission":)") + row + "}"},
      {"GET /api/permissions", "", R"(0 {"PermissionCollection":{"total":"4","rows":[{"id":"1","name":"Adm)"},
      {"PUT /api/permissions/4", operatorsOnly(R"({"user_id": 6}, {"user_id": 9})"), "0"},
  });
  EXPECT_EQ(operators(), "1:1; 6:4; 7:2; 8:1; 9:4");
  expect({
      {"PUT /api/permissions/3", permission(R"("permission_items": {"doors": "open"})"), "0"},
      {"DELETE /api/permissions/4", "", "0"},
      {"DELETE /api/permissions?id=2+3", "", "0"},
      {"GET /api/permissions/2", "", "30"},
  });
  EXPECT_EQ(operators(), "1:1; 8:1");
  EXPECT_EQ(trail(), "");
}

TEST_F(Permissions, AreRefusedWhatWouldBreakThem) {
  const std::string renamed = permission(R"("name": "x")"), before = operators();
  expect({
      {"PUT /api/permissions", renamed, "103"},
      {"POST /api/permissions/2", renamed, "30"},
      {"PATCH /api/permissions/2", renamed, "103"},
      {"PUT /api/permissions/99", "", "700"},
      {"PUT /api/permissions/99", permission(""), "702"},
      {"PUT /api/permissions/2", renamed, "106"},
      {"PUT /api/permissions/99", renamed, "30"},
      {"GET /api/permissions/99", "", "30"},
      {"DELETE /api/permissions", "", "103"},
      {"DELETE /api/permissions?id=*", "", "30"},
      {"DELETE /api/permissions?id=2+99", "", "30"},
      {"DELETE /api/permissions?id=2+1", "", "106"},
      {"DELETE /api/permissions/2", "", "106"},
      {"DELETE /api/permissions/99", "", "30"},
      {"PUT /api/permissions/2", operatorsOnly(R"({"user_id": 99})"), "201"},
      {"PUT /api/permissions/2", operatorsOnly(R"({"user_id": 6}, {"user_id": 99})"), "201"},
      {"POST /api/permissions", operatorsOnly(R"({"user_id": 99})"), "201"},
  });
  expect({{"POST /api/permissions", renamed, "20"},
          {"PUT /api/permissions/3", operatorsOnly(R"({"user_id": 7})"), "20"},
          {"DELETE /api/permissions?id=2", "", "20"},
          {"GET /api/permissions/2", "", "0 {"}},
         "7");
  EXPECT_EQ(operators(), before);
  EXPECT_EQ(stored("SELECT NM FROM T_PERM"), "Administrator; Operator; Monitor");
}

// However it is asked for, somebody must be left who can give permissions.
TEST_F(Permissions, StayWithTheFirstAdministrator) {
  const std::string him = operatorsOnly(R"({"user_id": 6}, {"user_id": 1})");
  expect({{"POST /api/permissions", him, "206"}, {"PUT /api/permissions/2", him, "206"}}, "8");
  EXPECT_EQ(operators(), "1:1; 7:2; 8:1; 9:3");
  EXPECT_EQ(stored("SELECT COUNT(*) FROM T_PERM"), "3");
  expect({{"PUT /api/permissions/1", operatorsOnly(""), "0"}}, "8");
  EXPECT_EQ(operators(), "1:1; 7:2; 9:3");
}

using Operators = PeopleTest<UserHandler>;

TEST_F(Operators, LeaveTheFirstAdministratorHisPermissionAndHisLogin) {
  const auto user = [](const std::string& permission) {
    return R"({"User": {"title": "x", "permission": )" + permission + "}}";
  };
  const std::string noLogin = R"({"User": {"title": "x", "login_id": null}})";
  expect({
      {"PUT /api/users/1", user(R"({"id": 2})"), "206"},
      {"PUT /api/users/1", user(R"("")"), "206"},
      {"PUT /api/users?id=5+1", user(R"({"id": 2})"), "206"},
      {"PUT /api/users/1", noLogin, "800"},
      {"PUT /api/users?id=5+1", R"({"User": {"title": "x", "password": ""}})", "800"},
      {"PUT /api/users/1", user(R"({"id": 1})"), "0 119"},
      {"PUT /api/users/8", user(R"({"id": 2})"), "0 119"},
      {"PUT /api/users/8", noLogin, "0 119"},
  });
  EXPECT_EQ(stored("SELECT USRID || ':' || PERMUID FROM T_USR WHERE TIT = 'x'"), "1:1; 8:2");
}

}  // namespace
