#include "rest/session_handler.h"

#include "common/logger.h"
#include "data/user.h"
#include "database/audit_helper.h"
#include "database/user_helper.h"
#include "rest/resource.h"
#include "rest/web_session.h"

using namespace rest;
using namespace quorvex::database;
using quorvex::data::User;
using quorvex::data::UserPtr;

namespace {

// Null also for a body that names nobody: a stranger learns nothing from the answer.
UserPtr findOperator(const WebRequest& request) {
  try {
    return UserHelper::logon(connection(), load<User>(request, "User"));
  } catch (const std::exception& e) {
    log(Error, "SYS") << "failed to log in: " << e.what();
    return nullptr;
  }
}

void handleLogin(WebRequest& request) {
  const WebSessionPtr session = request.session;
  require(session->status() != WebSession::LoggedIn, 2);
  const UserPtr user = findOperator(request);
  if (!user) {
    log(Warning, "SYS") << "a log-in from " << request.address() << " is refused";
    request.session = nullptr;
    request.sessionId.clear();  // nor is it the key of the reply
    throw Refusal(101);
  }
  session->setOperator(user->getValueInt(User::_ID), user->getValueString(User::_USER_ID),
                       user->getValueString(User::_LOGIN_ID), user->getValueString(User::_PASSWORD));
  noteAudit(AuditHelper::createLogOn(connection(), session->userId(), session->id()));
  session->start();
  request.response.setHeaderItem("qx-session-id", session->id());
  answer(request, "User", *user, withoutPin(true));
}

void handleLogout(WebRequest& request) {
  WebSession& session = *request.session;
  require(session.status() == WebSession::LoggedIn, 10);
  noteAudit(AuditHelper::createLogOff(connection(), session.userId(), session.id()));
  session.stop();
}

// The front web server asks this before it gives out a file or takes one.
void confirm(WebRequest&) {}

}  // namespace

void SessionHandler::assignMapper() {
  assign("/api/login", postOnly(handleLogin));
  assign("/api/logout", postOnly(handleLogout));
  assign("/api/session", {103, confirm});
}
