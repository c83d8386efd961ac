#include <gtest/gtest.h>

#include <functional>

#include "common/crypto/encoding.h"
#include "data/user.h"
#include "database/statement.h"
#include "database/user_helper.h"
#include "requests.h"
#include "rest/session_handler.h"
#include "support/site_test.h"

namespace {

using namespace std::chrono_literals;
using namespace quorvex::database;
using quorvex::data::User;

WebSessionPtr sessionIdleFor(std::chrono::seconds idle) {
  const auto session = std::make_shared<WebSession>();
  session->generateId();
  session->start();
  session->updateTimestamp(WebSession::Clock::now() - idle);
  return session;
}

class Sessions : public SiteTest {
 protected:
  WebSessionManager& manager = *WebSessionManager::get();
};

TEST_F(Sessions, EndWhenNobodyUsesThem) {
  const auto live = sessionIdleFor(3590s), old = sessionIdleFor(3601s);
  EXPECT_EQ(quorvex::crypto::base64_decode(live->id()).size(), 32u);
  EXPECT_EQ(live->str(), "[WebSession] id=" + live->id().substr(0, 8) + ",status=1,user=");
  EXPECT_EQ(manager.getSession(""), nullptr);
  EXPECT_EQ(manager.getSession(live->id())->status(), WebSession::LoggedIn);
  EXPECT_EQ(manager.getSession(old->id())->status(), WebSession::Expired);
  EXPECT_EQ(manager.getActiveSessionCount(), 1);

  quorvex::Configuration::instance().setSessionTimeout(0);  // they last for ever
  EXPECT_EQ(manager.removeExpiredSession(), 0);
  quorvex::Configuration::instance().setSessionTimeout(3600);
  EXPECT_EQ(manager.removeExpiredSession(), 1);
  EXPECT_EQ(manager.getSession(old->id()), nullptr);
  live->stop();
  EXPECT_EQ(manager.str(), "[WebSession]");
}

TEST_F(Sessions, BeginAndEndWithTheOperator) {
  User change;
  change.setValue(User::_PASSWORD, "secret");
  change.setValue(User::_PIN, "1234");
  ASSERT_TRUE(UserHelper::editUsers(connection(), {"1"}, change, ""));
  UriDispatcher dispatcher;
  dispatcher.registerHandler(std::make_unique<SessionHandler>());
  const std::string right = R"({"User": {"login_id": "admin", "password": "secret"}})";

  const std::tuple<const char*, std::string, int> refused[] = {
      {"GET /api/login", right, 102},
      {"POST /api/login", "", 101},
      {"POST /api/login", R"({"User": {"login_id": "admin", "password": "Secret"}})", 101},
      {"POST /api/login", R"({"User": {"login_id": "admin"}})", 101},
      {"POST /api/login", R"({"User": {"login_id": "admin", "password": "secret", "user_id": "x"}})", 101},
      {"POST /api/logout", "", 10},
  };
  for (const auto& [line, body, code] : refused) {
    WebRequest request = requestOf(line, body, "");
    EXPECT_TRUE(dispatcher.dispatch(request));
    EXPECT_EQ(request.response.errorCode(), code) << line << body;
    EXPECT_EQ(request.session == nullptr, code == 101) << line << body;
  }
  EXPECT_EQ(manager.getActiveSessionCount(), 0);

  WebRequest request = requestOf("POST /api/login", right, "");
  const std::string id = request.session->id();
  dispatcher.dispatch(request);
  EXPECT_EQ(request.response.errorCode(), 0);
  EXPECT_EQ(request.response.json().get("User.login_id", ""), "admin");
  EXPECT_EQ(request.response.json().get("User.pin_exists", ""), "true");
  EXPECT_EQ(request.response.json().get("User.pin", "none"), "none");
  EXPECT_NE(request.response.getHeader().find("qx-session-id: " + id + "\r\n"), std::string::npos);
  ASSERT_NE(manager.getSession(id), nullptr);
  EXPECT_EQ(manager.getSession(id)->userId(), "1");
  EXPECT_TRUE(manager.getSession(id)->hasOperator(connection()));
  dispatcher.dispatch(request);
  EXPECT_EQ(request.response.errorCode(), 2);

  WebRequest end = requestOf("POST /api/logout");
  end.session = request.session;
  dispatcher.dispatch(end);
  EXPECT_EQ(end.response.errorCode(), 0);
  EXPECT_EQ(manager.getSession(id), nullptr);
  Statement trail(connection());
  EXPECT_EQ((trail << "SELECT group_concat(MODFLG) FROM T_ADT").value<std::string>(), "I,O");
}

TEST_F(Sessions, EndWithTheirOperator) {
  const auto personOf = [](const char* members) {
    return quorvex::data::fromJson<User>(quorvex::parseJson(members));
  };
  const auto ann =
      personOf(R"({"user_id": 7, "login_id": "ann", "user_group_id": {"id": 1}, "permission": {"id": 2}})");
  const std::pair<const char*, std::function<bool()>> ends[] = {
      {"he is deleted, and another has his id and name",
       [&] {
         return UserHelper::removeUsers(connection(), {"7"}, "") && UserHelper::enrollUser(connection(), ann);
       }},
      {"he logs in under another name",
       [&] { return UserHelper::editUsers(connection(), {"7"}, personOf(R"({"login_id": "eve"})"), ""); }},
      {"he has another password",
       [&] { return UserHelper::editUsers(connection(), {"7"}, personOf(R"({"password": "new"})"), ""); }},
      {"he may not log in any more",
       [&] { return UserHelper::editUsers(connection(), {"7"}, personOf(R"({"login_id": null})"), ""); }},
      {"he is no operator any more",
       [&] { return UserHelper::editUsers(connection(), {"7"}, personOf(R"({"permission": {}})"), ""); }},
  };
  ASSERT_TRUE(UserHelper::enrollUser(connection(), ann));
  for (const auto& [reason, end] : ends) {
    ASSERT_TRUE(UserHelper::editUsers(connection(), {"7"}, ann, "")) << reason;
    const auto user = UserHelper::getUser(connection(), "7");
    const auto session = std::make_shared<WebSession>();
    session->generateId();
    session->setOperator(user->getValueInt(User::_ID), "7", user->getValueString(User::_LOGIN_ID),
                         user->getValueString(User::_PASSWORD));
    session->start();
    manager.endSessionsWithoutOperator(connection());
    EXPECT_EQ(manager.getSession(session->id()), session) << reason;
    ASSERT_TRUE(end()) << reason;
    manager.endSessionsWithoutOperator(connection());
    EXPECT_EQ(manager.getSession(session->id()), nullptr) << reason;
  }
}

}  // namespace
