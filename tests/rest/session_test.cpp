#include <gtest/gtest.h>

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
  using quorvex::data::User;
  User change;
  change.setValue(User::_PASSWORD, "secret");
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
  EXPECT_NE(request.response.getHeader().find("qx-session-id: " + id + "\r\n"), std::string::npos);
  ASSERT_NE(manager.getSession(id), nullptr);
  EXPECT_EQ(manager.getSession(id)->userId(), "1");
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

}  // namespace
