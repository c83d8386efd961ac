#include "rest/web_session.h"

#include <algorithm>
#include <vector>

#include "common/configuration.h"
#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "database/user_helper.h"

void WebSession::generateId() {
  id_ = quorvex::crypto::base64_encode(quorvex::crypto::randomBytes(32));
}

void WebSession::setOperator(std::int64_t uid, const std::string& userId, const std::string& loginId,
                             const std::string& password) {
  userId_ = userId;
  operator_ = {uid, loginId, password};
}

bool WebSession::hasOperator(quorvex::database::Connection* connection) const {
  const auto& [uid, loginId, password] = operator_;
  return quorvex::database::UserHelper::isLoggedOn(connection, uid, loginId, password);
}

bool WebSession::hasExpired() const {
  const std::chrono::seconds timeout(quorvex::Configuration::instance().sessionTimeout());
  return timeout.count() != 0 && Clock::now() - lastAccess_.load() > timeout;  // 0: sessions last for ever
}

void WebSession::start() {
  status_ = LoggedIn;
  WebSessionManager::get()->registerSession(shared_from_this());
}

void WebSession::stop() {
  status_ = Stopped;
  WebSessionManager::get()->unregisterSession(id_);
}

std::string WebSession::str() const {
  return "[WebSession] id=" + id_.substr(0, 8) + ",status=" + std::to_string(status_) + ",user=" + userId_;
}

WebSessionPtr WebSessionManager::getSession(const std::string& id) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = sessions_.find(id);
  if (found == sessions_.end()) return nullptr;
  if (found->second->hasExpired()) found->second->setStatus(WebSession::Expired);
  return found->second;
}

WebSessionPtr WebSessionManager::getSessionAt(const std::string& address) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (const auto& [id, session] : sessions_)
    if (!address.empty() && session->address() == address && !session->hasExpired()) return session;
  return nullptr;
}

void WebSessionManager::registerSession(const WebSessionPtr& session) {
  const std::lock_guard<std::mutex> lock(mutex_);
  sessions_[session->id()] = session;
}

void WebSessionManager::unregisterSession(const std::string& id) {
  const std::lock_guard<std::mutex> lock(mutex_);
  sessions_.erase(id);
}

int WebSessionManager::removeExpiredSession() {
  const std::lock_guard<std::mutex> lock(mutex_);
  int removed = 0;
  for (auto session = sessions_.begin(); session != sessions_.end();) {
    if (session->second->hasExpired()) {
      log(Info, "SYS") << "remove web session : " << session->second->str();
      session = sessions_.erase(session);
      ++removed;
    } else {
      ++session;
    }
  }
  return removed;
}

// Comes every second, and one operator may have thousands of sessions: the database is asked once for him.
void WebSessionManager::endSessionsWithoutOperator(quorvex::database::Connection* connection) {
  std::map<WebSession::Operator, std::vector<WebSessionPtr>> operators;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    for (const auto& [id, session] : sessions_) operators[session->loggedIn()].push_back(session);
  }
  for (const auto& [who, sessions] : operators) {
    if (sessions.front()->hasOperator(connection)) continue;
    for (const WebSessionPtr& session : sessions) {
      log(Info, "SYS") << "no operator any more : " << session->str();
      session->stop();
    }
  }
}

int WebSessionManager::getActiveSessionCount() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return static_cast<int>(std::count_if(sessions_.begin(), sessions_.end(),
                                        [](const auto& entry) { return !entry.second->hasExpired(); }));
}

std::string WebSessionManager::str() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::string text = "[WebSession]";
  for (const auto& [id, session] : sessions_) text += "\n " + session->str();
  return text;
}
