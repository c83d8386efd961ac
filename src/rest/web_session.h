#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/singleton.h"

// A browser that has logged in, or is about to. Its id is the browser's proof and the key of enciphered
// bodies, so the log shows no more than the beginning of it.
class WebSession : public std::enable_shared_from_this<WebSession> {
 public:
  enum Status { Stopped, LoggedIn, Expired };
  using Clock = std::chrono::steady_clock;

  void generateId();
  const std::string& id() const { return id_; }  // base64 of 32 random bytes

  const std::string& userId() const { return userId_; }
  void setUserId(const std::string& id) { userId_ = id; }

  int status() const { return status_; }
  void setStatus(Status status) { status_ = status; }
  bool startMonitoring() const { return startMonitoring_; }  // the browser wants live events
  void setStartMonitoring(bool on) { startMonitoring_ = on; }

  void updateTimestamp(Clock::time_point now = Clock::now()) { lastAccess_ = now; }
  bool hasExpired() const;

  // Make the id known to the server, and forget it. The ids are set before.
  void start();
  void stop();

  std::string str() const;  // for the log

 private:
  std::string id_;
  std::string userId_;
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
  void registerSession(const WebSessionPtr& session);
  void unregisterSession(const std::string& id);
  int removeExpiredSession();
  // Who is no operator any more, or deleted, is logged out.
  void endSessionsBut(const std::vector<std::string>& operators);
  int getActiveSessionCount() const;

  std::string str() const;

 private:
  mutable std::mutex mutex_;  // guards the map
  std::map<std::string, WebSessionPtr> sessions_;
};
