#include "rest/user_handler.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "data/user.h"
#include "people_test.h"

namespace {

using Users = PeopleTest<UserHandler>;

const std::string renamed = R"({"User": {"name": "New"}})";

std::string user(const std::string& members, const std::string& group = "1") {
  return R"({"User": {"name": "New", "user_group_id": {"id": ")" + group + "\"}, " + members + "}}";
}

std::string users(const std::string& rows) {
  return R"({"UserCollection": {"rows": [)" + rows + "]}}";
}

TEST_F(Users, AreCreated) {
  const std::string ann = R"({"user_id": "7", "name": "x", "user_group_id": {"id": 1}})",
                    eve = R"({"user_id": "11", "name": "Eve", "user_group_id": {"id": 1}})",
                    nobody = R"({"user_id": "12", "name": "x"})";
  expect({
      {"POST /api/users", "", "700"},
      {"POST /api/users", R"({"User": {}})", "702"},
      {"POST /api/users", R"({"User": {"user_id": "7"}})", "600"},
      {"POST /api/users", user(R"("user_id": "7", "login_id": "ann")"), "202"},
      {"POST /api/users", user(R"("user_id": "10", "login_id": "ann")"), "208"},
      {"POST /api/users", user(R"("user_id": "10")", "999"), "65717"},
      {"POST /api/users", user(R"("user_id": "x")"), "131073"},
      {"POST /api/users", user(R"("login_id": "eve")"), R"(800 {"UserCollection":{"total":"0"}})"},
      {"POST /api/users", users(""), "700"},
      {"POST /api/users", users(eve + "," + nobody), "600"},
      {"POST /api/users", users(ann + "," + ann), R"(800 {"UserCollection":{"total":"0"}})"},
  });
  EXPECT_EQ(stored("SELECT COUNT(*) FROM T_USR") + trail(), "8");
  expect({
      {"POST /api/users", user(R"("user_id": "10", "login_id": "new")"),
       R"(0 119 {"UserCollection":{"total":"1","rows":[{"user_id":"10","name":"New"}]}})"},
      {"POST /api/users", users(ann + "," + eve),
       R"(1 119 {"UserCollection":{"total":"1","rows":[{"user_id":"11","name":"Eve"}]}})"},
      {"POST /api/users/10", renamed, "102"},
      {"PATCH /api/users", renamed, "103"},
  });
  EXPECT_EQ(trail(),
            "C User ids:{10},columns{name,user_group_id,user_id,login_id}; "
            "C UserCollection ids:{11},columns{rows}");
}

TEST_F(Users, AreFoundAndRead) {
  const char* const kim =
      R"({"user_id":"5","name":"Kim","gender":"0","updated_count":"0","security_level":"0",)";
  expect({
      {"GET /api/users?order_by=user_id:false&limit=1&offset=1", "",
       std::string(R"(0 {"UserCollection":{"total":"6","rows":[)") + kim},
      {"GET /api/users?group_id=100&query=lee+nobody", "",
       R"(0 {"UserCollection":{"total":"1","rows":[{"user_id":"6")"},
      {"GET /api/users?query=nobody", "", R"(0 {"UserCollection":{"total":"0","rows":""}})"},
      {"GET /api/users?group_id=0", "", R"(0 {"UserCollection":{"total":"0","rows":""}})"},
      {"GET /api/users/5", "", std::string(R"(0 {"User":)") + kim},
      {"GET /api/users/55", "", "201"},
      {"GET /api/users/_user_group_100", "", "201"},
      {"GET /api/users/search",
       R"({"Query": {"limit": 1, "orders": [{"column": "user_id", "descending": true}]}})",
       R"(0 {"UserCollection":{"total":"6","rows":[{"user_id":"9")"},
      {"POST /api/users/search", renamed, "103"},
      {"POST /api/users/search", R"({"Query": {"conditions": [{"column": "name"}]}})", "65640"},
      {"GET /api/users/5/card_issue_history", "",
       R"(0 {"CardIssueHistoryCollection":{"total":"1","rows":[{"id":"1")"},
      {"GET /api/users/55/card_issue_history", "",
       R"(0 {"CardIssueHistoryCollection":{"total":"0","rows":""}})"},
  });
}

TEST_F(Users, AreListedWithTheNumberOfTheirCredentials) {
  connection()->execute("INSERT INTO T_FNGPTMPL (FNGPUID, USRUID, FNGPIDX, TMPL0) VALUES (1, 105, 0, X'00')");
  const quorvex::ptree reply = send("GET /api/users?query=kim").response.json();
  const quorvex::ptree& row = reply.get_child("UserCollection.rows").front().second;
  EXPECT_EQ(row.get("fingerprint_template_count", ""), "1");
  EXPECT_EQ(row.get("card_count", ""), "1");
  EXPECT_EQ(row.count("cards") + row.count("fingerprint_templates"), 0u);
}

TEST_F(Users, AreReadWhileALongListIsWritten) {
  connection()->execute(
      "WITH C (I) AS (VALUES (1000) UNION ALL SELECT I + 1 FROM C WHERE I < 1999)"
      " INSERT INTO T_USR (USRUID, USRID, NM, ISUSRGR, USRGRUID) SELECT I, I, 'Long \"/\n', 'N', 1 FROM C");
  WebRequest request = send("GET /api/users?query=long&order_by=user_id:false");
  connection()->execute("DELETE FROM T_USR WHERE USRUID BETWEEN 1300 AND 1899");
  const std::string text = request.response.getContent();
  const quorvex::ptree reply = quorvex::parseJson(text);
  EXPECT_EQ(quorvex::writeJson(reply), text);
  int next = 1000;
  for (const auto& [key, row] : reply.get_child("UserCollection.rows")) {
    EXPECT_EQ(row.get("user_id", 0), next++);
    if (next == 1300) next = 1900;
  }
  EXPECT_EQ(next, 2000);
  EXPECT_EQ(reply.get("Response.code", -1), 0);
}

TEST_F(Users, KeepTheirPins) {
  expect({{"PUT /api/users/5", R"({"User": {"pin": "1234"}})", "0 119"}});
  for (const char* line : {"GET /api/users/5", "GET /api/users?query=kim", "GET /api/users/search"}) {
    const std::string reply = quorvex::writeJson(send(line, R"({"Query": {}})").response.json(), false);
    EXPECT_NE(reply.find(R"("pin_exists":"true")"), std::string::npos) << line;
    EXPECT_EQ(reply.find(R"("pin":)"), std::string::npos) << line;
  }
}

TEST_F(Users, AreChanged) {
  expect({
      {"PUT /api/users", renamed, "30"},
      {"PUT /api/users?id=", renamed, "30"},
      {"PUT /api/users?id=*&query=nobody", "", "30"},
      {"PUT /api/users?id=*&group_id=0", renamed, "30"},
      {"PUT /api/users?id=55", "", "700"},
      {"PUT /api/users?id=55", R"({"User": {}})", "702"},
      {"PUT /api/users/5", R"({"User": {}})", "201"},
      {"PUT /api/users?id=5+55", user(R"("user_id": "5")"), "207"},
      {"PUT /api/users/5", user(R"("user_id": "6")"), "207"},
      {"PUT /api/users?id=5+55", renamed, "201"},
      {"PUT /api/users/_user_group_100", renamed, "201"},
  });
  EXPECT_EQ(stored("SELECT COUNT(*) FROM T_USR WHERE NM = 'New'") + trail(), "0");
  expect({
      {"PUT /api/users/5", user(R"("user_id": "5")"), "0 119"},
      {"PUT /api/users?id=*&group_id=100", renamed, "0 119"},
  });
  EXPECT_EQ(stored("SELECT USRID FROM T_USR WHERE NM = 'New'"), "5; 6");
  expect({{"PUT /api/users?id=7+5+7", R"({"User": {"title": "Guard"}})", "0 119"}});
  EXPECT_EQ(stored("SELECT USRID FROM T_USR WHERE TIT = 'Guard'"), "5; 7");
  EXPECT_EQ(trail(),
            "U User ids:{5},columns{name,user_group_id,user_id}; U User ids:{*},columns{name}; "
            "U User ids:{7 5 7},columns{title}");
}

// A browser sends back all that it has read.
TEST_F(Users, GoOnInheritingWhenAFormComesBack) {
  connection()->execute(
      "UPDATE T_USR SET EXPDT = '2027-01-01 00:00:00', IHR = 'Y' WHERE USRUID IN (100, 106)");
  const std::string form = quorvex::writeJson(send("GET /api/users/6").response.json());
  expect({{"PUT /api/users/6", form, "0 119"}});
  EXPECT_EQ(stored("SELECT IHR || EXPDT FROM T_USR WHERE USRID = '6'"), "Y2027-01-01 00:00:00") << form;
}

TEST_F(Users, AreDeleted) {
  expect({
      {"DELETE /api/users/55", "", "201"},
      {"DELETE /api/users?id=", "", "30"},
      {"DELETE /api/users?id=*&query=nobody", "", "30"},
      {"DELETE /api/users?id=*&group_id=0", "", "30"},
      {"DELETE /api/users?query=nobody", "", "30"},
      {"DELETE /api/users?id[]=5&id[]=6", "", "30"},
      {"DELETE /api/users?id=5+55", "", "201"},
      {"DELETE /api/users?id=1", "", "0 119"},
      {"DELETE /api/users/5", "", "0 119"},
  });
  connection()->execute(
      "INSERT INTO T_DEV (DEVID, NM, DEVTYPUID) VALUES (20, 'Gate', 1); INSERT INTO T_DEVOPRT (USRUID, "
      "DEVUID)"
      " VALUES (106, 20)");
  expect({
      {"DELETE /api/users?id=*&group_id=100", "", "0 117 119"},  // Lee could open the menus of the gate
      {"GET /api/users/6", "", "201"},
  });
  EXPECT_EQ(stored("SELECT USRID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N'"), "1; 7; 8; 9");
  connection()->execute(
      "INSERT INTO T_ACSGR (ACSGRUID, NM) VALUES (1, 'Staff'); INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) "
      "VALUES (109, 1)");
  quorvex::Configuration::instance().setUserSyncMethod(0);
  expect({{"DELETE /api/users", "", "0 117 11a"}}, "8");
  EXPECT_EQ(stored("SELECT LSTMOD FROM T_ACSGR"), "1")
      << "terminals that know no users learn it with the group";
  EXPECT_EQ(stored("SELECT USRID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N'"), "1");
  EXPECT_EQ(trail(), "D User ids:{1}; D User ids:{5}; D User ids:{*}; D User ids:{all}")
      << "also by those who are gone";
}

TEST_F(Users, AreTakenFromTerminalsThoughNotAllAreDeleted) {
  connection()->execute(
      "CREATE TRIGGER FULL BEFORE UPDATE ON T_USR BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  expect({{"DELETE /api/users/5", "", "800 119&"}, {"DELETE /api/users", "", "800 119&"}});
}

TEST_F(Users, AboveAnOperatorAreOutOfHisReach) {
  const std::string administrator = R"("permission": {"id": 1})";
  const char* const password =
      R"({"User": {"password": "mine", "login_id": "x", "cards": [], "disabled": true}})";
  const auto above = [&] {
    return stored(
               "SELECT USRID || LGNID || DEL || IFNULL(DSBDUSR, '') || LSTMOD || IFNULL(PW, '') FROM T_USR "
               "WHERE PERMUID = 1") +
           stored("SELECT CRDUID FROM T_USRCRD WHERE USRUID = 108");
  };
  const std::string before = above();
  expect(
      {
          {"POST /api/users", user("\"user_id\": \"10\", " + administrator), "20"},
          {"POST /api/users",
           users(R"({"user_id": "10", "user_group_id": {"id": 1}, )" + administrator + "}"), "20"},
          {"PUT /api/users/7", user(administrator), "20"},
          {"PUT /api/users?id=5+7", user(administrator), "20"},
          {"PUT /api/users?id=*", user(administrator), "20"},
          {"PUT /api/users/8", user(R"("permission": "")"), "20"},
          {"PUT /api/users/8", password, "20"},
          {"PUT /api/users?id=1+8", password, "20"},
          {"PUT /api/users?id=*&query=chief", password, "20"},
          {"PUT /api/users?id=1+7+8", R"({"User": {"title": "x"}})", "0 119"},
          {"DELETE /api/users/8", "", "20"},
          {"DELETE /api/users?id=1+8", "", "20"},
          {"DELETE /api/users?id=*", "", "0 119"},
          {"POST /api/users", user(R"("user_id": "10", "cards": [{"id": 1}])"),
           R"(800 {"UserCollection":{"total":"0"}})"},
          {"DELETE /api/users", "", "0 119"},
      },
      "7");
  EXPECT_EQ(above(), before);
  EXPECT_EQ(stored("SELECT USRID FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N'"), "1; 7; 8");
}

TEST_F(Users, GetNamesThatAreFree) {
  expect({
      {"GET /api/users/generate", "", "102"},
      {"GET /api/users/verify", renamed, "102"},
      {"POST /api/users/verify", "", "103"},
      {"POST /api/users/verify", "{", "103"},
      {"POST /api/users/verify", "{}", "0"},
      {"POST /api/users/verify", renamed, "0"},
      {"POST /api/users/verify", R"({"User": {"user_id": "7", "login_id": "ann"}})", "202"},
      {"POST /api/users/verify", R"({"User": {"user_id": "10", "login_id": "ann"}})", "208"},
      {"POST /api/users/verify", R"({"User": {"user_id": "10", "login_id": "new"}})", "0"},
  });
  for (int i = 0; i < 20; ++i) {
    const std::string id = send("POST /api/users/generate").response.json().get("User.user_id", "");
    EXPECT_EQ(std::set<char>(id.begin(), id.end()).size(), 10u) << id;
    EXPECT_NO_THROW(quorvex::data::User::checkUserId(id));
  }
}

// What the service is told, or the code of a refusal.
TEST_F(Users, GoToFilesAndTerminalsAndComeFromThere) {
  std::filesystem::create_directories("nginx/html/download");
  for (const char* file : {"nginx/html/download/users.txt", "nginx/html/kept"}) std::ofstream(file) << "x";
  const std::string columns = R"("columns":[{"json_column_name":"name","csv_column_name":"Name"}])";
  const auto file = [](const std::string& name, const std::string& more = "") {
    return R"({"CsvOption":{"filename":")" + name + "\"" + more + "}}";
  };
  const std::string both = R"("UserCollection":[{"user_id":"5"},{"user_id":"7"}],)",
                    found = R"("Query":{"query":["%a\/_b%"],"group_id":"100"},)";
  const std::tuple<const char*, std::string, std::string> cases[] = {
      {"POST /api/users/csv_import", "", "105"},
      {"POST /api/users/csv_import", R"({"CsvOption": {}})", "105"},
      {"POST /api/users/csv_import", file("../kept"), "105"},
      {"POST /api/users/csv_import", file("a.csv\\u0000"), "105"},
      {"GET /api/users/csv_import", file("users.txt"), "211"},
      {"GET /api/users/csv_import", file("a.csv"), "102"},
      {"POST /api/users/csv_import", file("a.csv.txt", "," + columns),
       R"(40a+ {"filename":"a.csv.txt",)" + columns + R"(,"operator_id":"7","csv_filename":"a.csv.txt"})"},
      {"POST /api/users/csv_import", file("a.csv", R"(,"columns":[])"), R"(40a+ {"filename":"user.csv",)"},

      {"GET /api/users/csv_export?id=5", "", "102"},
      {"POST /api/users/csv_export", "", "105"},
      {"POST /api/users/csv_export?id=5", file("../x.csv"), "105"},
      {"POST /api/users/csv_export?id=5+7", "",
       "40b+ {" + both + R"("columns":[{"json_column_name":"user_id")"},
      {"POST /api/users/csv_export?id=*&query=a_b&group_id=100", R"({"CsvOption":{"filename":"x.csv"}})",
       R"(40b+ {"CsvOption":{"filename":"x.csv"},)" + found + R"("columns":[{"json_column_name":"user_id")"},

      {"GET /api/users/export?id=5", "", "102"},
      {"POST /api/users/export?overwrite=true", "", "105"},
      {"POST /api/users/export?id=5+7&overwrite=true", "",
       "145+ {" + both + R"("ExportOption":{"overwrite":"true"}})"},
      {"POST /api/users/export?id=*&query=a_b&group_id=100&overwrite=TRUE", "",
       "145+ {" + found + R"("ExportOption":{"overwrite":"false"}})"},
  };
  for (const auto& [line, body, expected] : cases) {
    const WebRequest request = send(line, body, "7");
    const int code = request.response.errorCode();
    EXPECT_EQ((code ? std::to_string(code) : textOf(request.task)).substr(0, expected.size()), expected)
        << line << body;
  }
  EXPECT_FALSE(std::filesystem::exists("nginx/html/download/users.txt"));
  EXPECT_TRUE(std::filesystem::exists("nginx/html/kept"));

  const WebRequest request = send("POST /api/users/csv_export?id=5",
                                  R"({"CsvOption": {"columns": [{"json_column_name": "name"}]}})");
  EXPECT_EQ(request.task->parameter().get_child("columns").size(), 1u);
  std::set<std::string> names;
  for (int i = 0; i < 3; ++i) {
    const auto name = send("POST /api/users/csv_export?id=5").task->parameter().get("csv_filename", "");
    EXPECT_THAT(name, testing::MatchesRegex("user_20[0-9]{6}_[0-9]{6}(_[0-9]+)?\\.csv"));
    names.insert(name);
  }
  EXPECT_EQ(names.size(), 3u);
}

}  // namespace
