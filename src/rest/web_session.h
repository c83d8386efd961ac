#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <tuple>

#include "common/singleton.h"

namespace quorvex::database {
class Connection;
}

// A browser that has logged in, or is about to. Its id is the browser's proof and the key of enciphered
// bodies, so the log shows no more than the beginning of it.
class WebSession : public std::enable_shared_from_this<WebSession> {
 public:
  enum Status { Stopped, LoggedIn, Expired };
  using Clock = std::chrono::steady_clock;

  void generateId();
  const std::string& id() const { return id_; }  // base64 of 32 random bytes

  // Who has logged in, under which name and with which password, as it is stored. Set before the session
  // starts.
  using Operator = std::tuple<std::int64_t, std::string, std::string>;  // uid, log-in id and password
  const Operator& loggedIn() const { return operator_; }
  const std::string& userId() const { return userId_; }
  void setOperator(std::int64_t uid, const std::string& userId, const std::string& loginId,
                   const std::string& password = "");
  // False once he is deleted, has lost his permission or logs in with another name or password: whoever has
  // stolen the session loses it then. His row tells, since its number is never given again: his user id and
  // his name may be somebody else's by now.
  bool hasOperator(quorvex::database::Connection* connection) const;

  // From where he has logged in. Set before the session starts.
  const std::string& address() const { return address_; }
  void setAddress(const std::string& address) { address_ = address; }

  int status() const { return status_; }
  void setStatus(Status status) { status_ = status; }
  bool startMonitoring() const { return startMonitoring_; }  // the browser wants live events
  void setStartMonitoring(bool on) { startMonitoring_ = on; }

  void updateTimestamp(Clock::time_point now = Clock::now()) { lastAccess_ = now; }
  bool hasExpired() const;

  // Make the id known to the server, and forget it.
  void start();
  void stop();

  std::string str() const;  // for the log

 private:
  std::string id_;
  std::string userId_;
  std::string address_;
  Operator operator_{};
  std::atomic<int> status_{Stopped};
  std::atomic<Clock::time_point> lastAccess_{Clock::now()};
  std::atomic<bool> startMonitoring_{false};
};
using WebSessionPtr = std::shared_ptr<WebSession>;

// The sessions that are logged in.
class WebSessionManager : public quorvex::common::Singleton<WebSessionManager> {
 public:
  WebSessionPtr getSession(
      const std::string& id);  // null for an unknown id; one that is over gets status Expired
  WebSessionPtr getSessionAt(const std::string& address);  // a live one, or null
  void registerSession(const WebSessionPtr& session);
  void unregisterSession(const std::string& id);
  int removeExpiredSession();
  void endSessionsWithoutOperator(quorvex::database::Connection* connection);
  int getActiveSessionCount() const;

  std::string str() const;

 private:
  mutable std::mutex mutex_;  // guards the map
  std::map<std::string, WebSessionPtr> sessions_;
};
