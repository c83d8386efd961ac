#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <vector>

// Terminals that lack something of what the site has, whoever noticed it, and when each is sent it next. One
// that fails is left alone for a minute, and each time after for twice as long, up to an hour. But what is
// new may take somebody's rights away: it is sent again after a minute, or with the next link.
class LateTerminals {
 public:
  explicit LateTerminals(std::chrono::milliseconds minute) : minute_(minute) {}

  // It has a new link. That ends its time alone, unless it had refused what it was sent.
  void returned(std::uint32_t device);
  void noticed(std::uint32_t device);
  // `again`: it had been left alone for this, and not only been sent something new.
  void failed(std::uint32_t device, bool refused, bool again);
  // It was away when there was something new for it.
  void missed(std::uint32_t device);
  void tookSome(std::uint32_t device);  // and lacks more
  void succeeded(std::uint32_t device);
  bool hasRefused(std::uint32_t device) const;  // something, since it last had all

  bool anyDue() const;
  // Has those that are due sent what they lack, by one task for all of them, which they share with those that
  // come until its turn.
  void bringUpToDate();
  void bringUpToDate(std::uint32_t device);  // the same once it is noticed
  void taskBegins() { asked_ = false; }      // whoever comes later needs another one
  // But for those that are busy, they are late no more, until somebody says so again.
  std::vector<std::uint32_t> takeDue(const std::set<std::uint32_t>& busy);

 private:
  using Clock = std::chrono::steady_clock;
  struct Terminal {
    bool late = false;
    bool refused = false;
    Clock::duration alone{};  // for how long it was left alone last; zero: its last synchronisation succeeded
    Clock::time_point until{};
  };

  const std::chrono::milliseconds minute_;
  std::atomic<bool> asked_{false};  // a task is under way to them
  mutable std::mutex mutex_;        // guards terminals_
  std::map<std::uint32_t, Terminal> terminals_;
};
