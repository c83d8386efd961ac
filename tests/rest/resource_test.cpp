#include "rest/resource.h"

#include <gmock/gmock.h>

#include "data/user.h"
#include "database/user_helper.h"
#include "requests.h"
#include "support/site_test.h"

namespace {

using namespace quorvex::database;
using namespace rest;
using quorvex::data::User;

// A resource as the server's own are written, on the store of users.
class PeopleHandler : public WebRequestHandler {
 public:
  void assignMapper() override {
    assign("/api/people", {create, list, updateMany, removeMany});
    assign("/api/people/open", postTask(TASK_OPEN_DOOR));
    assign("/api/people/fail", {103, fail});
    assign("/api/people/\\d+", {102, read, update});
  }
  bool verifyPermission(const WebRequest& request) const override {
    return operatorOf(request) != "stranger";
  }

 private:
  static void create(WebRequest& request) {
    const auto people = loadEach<User>(request, "User", 702);
    require(!people.empty(), 700);
    const auto enrol = [](User& user) {
      return !UserHelper::stillExist(connection(), user.getValueString(User::_USER_ID)) &&
             UserHelper::enrollUser(connection(), user);
    };
    createEach(request, "User", people, User::_USER_ID, 800, enrol,
               [](WebRequest& request) { attach(request, TASK_SYNC_USER); });
  }

  static void list(WebRequest& request) {
    const ListQuery query = getListQuery(request);
    int total = 0;
    const auto people = UserHelper::listUsers(connection(), query.terms, query.offset, query.limit,
                                              query.group, total, query.orders);
    answerList(request, "User", total, people, inShort, hasParameter(request, "keep") ? Keep : LeaveOut);
  }

  static void read(WebRequest& request) {
    const auto user = UserHelper::getUser(connection(), getIdFromUri(request));
    require(user != nullptr, 201);
    answer(request, "User", *user);
  }

  static void update(WebRequest& request) { change(request, {getIdFromUri(request)}); }

  static void updateMany(WebRequest& request) {
    require(!getId(request).empty(), 30);
    change(request, chosen(request));
  }

  static void removeMany(WebRequest& request) {
    require(UserHelper::removeUsers(connection(), chosen(request), operatorOf(request)), 800);
    audit(request, AuditHelper::Deleted, "User", getParameter(request, "id"));
  }

  static Ids chosen(const WebRequest& request) {
    const Ids ids = getId(request);
    const ListQuery query = getListQuery(request);
    return isAll(ids) ? UserHelper::getUserIds(connection(), query.terms, query.group) : ids;
  }

  static void change(WebRequest& request, const Ids& ids) {
    const auto user = load<User>(request, "User", 702);
    for (const auto& id : ids) require(UserHelper::stillExist(connection(), id), 201);
    require(UserHelper::editUsers(connection(), ids, user, operatorOf(request)), 800);
    audit(request, AuditHelper::Updated, getParameter(request, "id"));
  }

  static void fail(WebRequest& request) {
    attach(request, TASK_SYNC_DOOR);
    const std::string how = getParameter(request, "how");
    if (how == "data") throw quorvex::data::DataException("data", 131073);
    if (how == "database") throw DatabaseException(65637, "Ann has 17.");
    if (how == "number") toNumber("5x");
    if (how == "refused") require(UserHelper::enrollBulkUser(connection(), User()), 800);
    if (how == "taken")
      require(UserHelper::enrollUser(connection(), *UserHelper::getUser(connection(), "1")), 800);
    throw std::runtime_error("broken");
  }
};

// Would take everything, but is asked after the other one.
class LastHandler : public WebRequestHandler {
 public:
  void assignMapper() override { assign("/api/.*", {1, 1, 1, 1, 1}); }
  bool verifyPermission(const WebRequest&) const override { return true; }
};

class Resources : public SiteTest {
 protected:
  Resources() {
    dispatcher.registerHandler(std::make_unique<PeopleHandler>());
    dispatcher.registerHandler(std::make_unique<LastHandler>());
  }

  WebRequest send(const std::string& line, const std::string& body = "", const std::string& user = "1") {
    WebRequest request = requestOf(line, body, user);
    EXPECT_TRUE(dispatcher.dispatch(request));
    return request;
  }
  int codeOf(const std::string& line, const std::string& body = "") {
    return send(line, body).response.errorCode();
  }

  // The reply in one line, without "Response".
  std::string contentOf(const std::string& line) {
    std::string text = quorvex::writeJson(send(line).response.json(), false);
    text.pop_back();
    return text;
  }

  static std::string people(std::initializer_list<const char*> ids) {
    std::string rows;
    for (const std::string id : ids)
      rows += std::string(rows.empty() ? "" : ",") + R"({"user_id": ")" + id + R"(", "name": "P)" + id +
              R"(_x", "user_group_id": {"id": 1}})";
    return R"({"UserCollection": {"rows": [)" + rows + "]}}";
  }

  UriDispatcher dispatcher;
};

TEST_F(Resources, TakeWhatTheirRoutesSay) {
  const std::pair<const char*, int> cases[] = {
      {"PATCH /api/people", 103},    {"POST /api/people/1", 102}, {"DELETE /api/people/1", 103},
      {"GET /api/people/open", 102}, {"GET /api/people/1/x", 1},  {"GET /api/people/", 1},
      {"GET /api/people/77", 201},
  };
  for (const auto& [line, code] : cases) EXPECT_EQ(codeOf(line), code) << line;
  EXPECT_EQ(send("GET /api/people/1", "", "stranger").response.errorCode(), 20);
  EXPECT_EQ(send("GET /api/x/12abc/5").id, "12");
  WebRequest elsewhere = requestOf("GET /elsewhere");
  EXPECT_FALSE(dispatcher.dispatch(elsewhere));
}

TEST_F(Resources, TurnFailuresIntoCodes) {
  // The log also says what the store has to add to the reply's text.
  const std::tuple<const char*, int, const char*, const char*> cases[] = {
      {"data", 131073, "data", "refused with 131073: data"},
      {"database", 65637, "The max number of access groups is exceeded. ",
       "refused with 65637: .*Ann has 17"},
      {"number", 1000, "Something wrong with server", "refused with 1000: Something"},
      {"taken", 800, "UNIQUE constraint failed: T_USR.USRID", "refused with 800: .*UNIQUE"},
      {"refused", 800, "Failed to execute Database query.", "refused with 800: Failed"},
      {"", 1000, "broken", "broken"},
  };
  for (const auto& [how, code, message, reason] : cases) {
    testing::internal::CaptureStderr();
    WebRequest request = send(std::string("GET /api/people/fail?how=") + how);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::ContainsRegex(std::string("GET:/api/people/fail.*") + reason));
    EXPECT_EQ(request.response.errorCode(), code) << how;
    EXPECT_THAT(request.response.withResponse().get("Response.message", ""), testing::HasSubstr(message))
        << how;
    EXPECT_FALSE(request.task->sync()) << "its answer would hide the failure";
  }
  testing::internal::CaptureStderr();
  send("POST /api/people", R"({"User": {"email": "nowhere"}})");
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr(R"(refused "email")"));
}

TEST_F(Resources, ReadBodies) {
  const std::tuple<const char*, const char*, int> cases[] = {
      {"POST /api/people", "", 700},
      {"POST /api/people", R"({"Door": {"name": "x"}})", 700},
      {"POST /api/people", "5", 700},
      {"POST /api/people", "[5]", 700},
      {"POST /api/people", R"({"User": {}})", 702},
      {"POST /api/people", R"({"User": {"user_id": "0"}})", 131073},
      {"POST /api/people", R"({"UserCollection": {"rows": []}})", 700},
      {"POST /api/people", R"({"UserCollection": {"rows": [{"user_id": "0"}]}})", 131073},
      {"PUT /api/people", R"({"User": {"name": "x"}})", 30},
      {"PUT /api/people?id=1+9", R"({"User": {"name": "x"}})", 201},
      {"PUT /api/people/1", R"({"User": {"name": "x"}})", 0},
  };
  for (const auto& [line, body, code] : cases) EXPECT_EQ(codeOf(line, body), code) << line << body;
}

TEST_F(Resources, LogNoSecretsOfBadBodies) {
  const std::string body = R"({"Usr": {"name": "Kim", "password": "SECRET", "pin": "SECRET",
      "fingerprint_templates": [{"template0": "SECRET"}], "face_templates": [{"template": "SECRET"}],
      "alarm_smtp": {"smtp_password": "SECRET"}, "wlan": {"auth_key": "SECRET"}}, "more": ")" +
                           std::string(100000, 'x') + "\"}";
  testing::internal::CaptureStderr();
  EXPECT_EQ(codeOf("POST /api/people", body.c_str()), 700);
  const std::string logged = testing::internal::GetCapturedStderr();
  EXPECT_THAT(logged, testing::HasSubstr("Kim"));
  EXPECT_THAT(logged, testing::Not(testing::HasSubstr("SECRET")));
  EXPECT_LT(logged.size(), 5000u);
}

TEST_F(Resources, CreateListAndDelete) {
  const WebRequest created = send("POST /api/people", people({"21", "1", "22", "23"}));
  EXPECT_EQ(created.response.errorCode(), 1);  // user 1 is there already
  EXPECT_EQ(created.response.json().get("UserCollection.total", 0), 3);
  EXPECT_EQ(created.response.json().get_child("UserCollection.rows").size(), 3u);
  EXPECT_EQ(created.task->command(), TASK_SYNC_USER);
  EXPECT_TRUE(created.task->sync());
  EXPECT_TRUE(created.task->parameter().empty()) << "the body lives as long as the task waits";
  const WebRequest refused = send("POST /api/people", people({"21", "22"}));
  EXPECT_EQ(refused.response.errorCode(), 800);
  EXPECT_EQ(refused.task, nullptr);

  const auto row = [](const std::string& id) {
    return R"({"user_id":")" + id + R"(","name":"P)" + id + R"(_x"})";
  };
  const auto list = [](const std::string& rows) {
    return R"({"UserCollection":{"total":"3","rows":[)" + rows + "]}}";
  };
  const std::pair<const char*, std::string> cases[] = {
      {"query=P2+nobody&order_by=user_id:false&offset=1&limit=1", list(row("22"))},
      {"query=_x&order_by=user_id&limit=2&offset=-5", list(row("23") + "," + row("22"))},
      {"query=_x&group_id=1&order_by=user_id:TRUE&limit=1&offset=x", list(row("23"))},
      {"query=2_x_", R"({"UserCollection":{"total":"0"}})"},  // "_" stands for itself
      {"group_id=x&keep", R"({"UserCollection":{"total":"0"}})"},
      {"group_id=x&keep=1", R"({"UserCollection":{"total":"0","rows":""}})"},
  };
  for (const auto& [query, content] : cases)
    EXPECT_EQ(contentOf(std::string("GET /api/people?") + query), content) << query;
  for (const char* query : {"offset=5", "offset=5&limit=0", "limit=99999"}) {
    const rest::ListQuery asked = rest::getListQuery(requestOf(std::string("GET /api/people?") + query));
    EXPECT_EQ(std::pair(asked.offset, asked.limit), std::pair(0u, 20000u)) << query;
  }

  EXPECT_EQ(codeOf("DELETE /api/people?id=*&query=P21"), 0);
  EXPECT_EQ(codeOf("GET /api/people/21"), 201);
  EXPECT_EQ(codeOf("GET /api/people/22"), 0);
  Statement trail(connection());
  EXPECT_EQ((trail << "SELECT group_concat(MODFLG || ' ' || TARGET || ' ' || DSCR, '; ') FROM T_ADT")
                .value<std::string>(),
            "C UserCollection ids:{21,22,23},columns{rows}; D User ids:{*}");
}

// Many are stored in several transactions.
TEST_F(Resources, TellOfEachThingThatIsStoredThoughLaterOnesFail) {
  const auto create = [&](const std::string& title, int unknownGroup) {
    std::string rows;
    for (int i = 0; i < 250; ++i)
      rows += std::string(i ? "," : "") + R"({"title": ")" + title + R"(", "user_id": ")" + title +
              std::to_string(1000 + i) + R"(", "user_group_id": {"id": )" + (i == unknownGroup ? "9" : "1") +
              "}}";
    return send("POST /api/people", R"({"UserCollection": {"rows": [)" + rows + "]}}");
  };
  const auto count = [&](const std::string& title) {
    return (Statement(connection()) << "SELECT COUNT(*) FROM T_USR WHERE TIT = " << title).value<int>();
  };
  const WebRequest broken = create("1", 230);
  EXPECT_EQ(broken.response.errorCode(), 65717);
  EXPECT_EQ(broken.task->command(), TASK_SYNC_USER);
  EXPECT_EQ(count("1"), 230);
  EXPECT_THAT((Statement(connection()) << "SELECT DSCR FROM T_ADT").value<std::string>(),
              testing::AllOf(testing::StartsWith("ids:{11000,"), testing::HasSubstr(",11229}")));

  const int pages = (Statement(connection()) << "PRAGMA page_count").value<int>();
  connection()->execute("PRAGMA max_page_count = " + std::to_string(pages + 10));  // the disk is full
  const WebRequest full = create("2", -1);
  EXPECT_EQ(full.response.errorCode(), 1);
  EXPECT_EQ(full.response.json().get("UserCollection.total", 0), count("2"));
  EXPECT_GT(count("2"), 0);
  EXPECT_LT(count("2"), 250);
}

}  // namespace
