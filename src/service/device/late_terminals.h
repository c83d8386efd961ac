#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "service/device/refusals.h"

// Terminals that lack something of what the site has, whoever noticed it, and whose turn it is to be sent it.
// What a terminal has stands in the database alone: all of this may be forgotten at any time, and it is then
// sent too much, never too little.
class LateTerminals {
 public:
  using SyncKind = Refusals::SyncKind;
  using Taken = Refusals::Taken;
  using Plan = Refusals::Plan;

  explicit LateTerminals(std::chrono::milliseconds minute) : minute_(minute * 9 / 10) {}

  void noticed(std::uint32_t device);
  void returned(std::uint32_t device);  // it has a new link
  // It has many users to take before it comes to anything else. Nobody need wait for that.
  bool isFilled(std::uint32_t device) const;
  // It was emptied, or somebody wants it synchronised: nothing that it refused before counts.
  void startsAnew(std::uint32_t device);

  // How it is sent the rest: see Refusals. Nobody who makes a change waits for what it refuses besides.
  Plan planFor(SyncKind kind, const Taken& taken, bool change);
  void sent(SyncKind kind, const Taken& taken, const Plan& plan, std::uint32_t upTo);
  // These terminals are sent many users, which took so long to build.
  void sentStep(const std::vector<std::uint32_t>& devices, std::chrono::steady_clock::duration building);

  // A terminal has answered all that a request had for it.
  struct Answer {
    bool lacks = false;         // something, as the database says
    bool noted = true;          // the database knows what it has taken
    bool sentAll = false;       // that it lacked, of all kinds
    bool moreOnTheWay = false;  // that other requests have sent it
  };
  struct Next {
    std::optional<std::chrono::milliseconds> wait;  // until it is sent more; none: nobody need wait for that
    int code = 0;                                   // why it has not all
  };
  Next left(const DeviceRequest::Leaver& leaver, const Answer& answer);

  bool anyDue() const;
  // Has those that are due sent what they lack, by one task for all of them, which they share with those that
  // come until its turn.
  void bringUpToDate();
  void bringUpToDate(std::uint32_t device);  // the same once it is noticed, perhaps after an absence
  void taskBegins() { asked_ = false; }      // whoever comes later needs another one
  // But for those that are busy, they are late no more, until somebody says so again.
  std::vector<std::uint32_t> takeDue(const std::set<std::uint32_t>& busy);

 private:
  using Clock = std::chrono::steady_clock;
  struct Terminal {
    Refusals refusals;
    std::optional<Clock::time_point> retryAt{};  // what it refuses; none: it refuses nothing
    bool retries = false;                        // that is on its way again

    bool late = false;          // lacks something, and waits for its turn
    Clock::time_point until{};  // it is left alone
    bool wantsStep = false;     // has taken one, and lacks more
    bool filled = false;        // is being sent many users
    int timesBusy = 0;          // in a row
    int rounds = 0;             // in which it has taken all that it was sent, and lacked something still

    bool retryIsDue(Clock::time_point now) const { return retryAt && *retryAt <= now; }
    bool isDue(Clock::time_point now, bool steps) const {
      return (late && until <= now && (steps || !wantsStep)) || retryIsDue(now);
    }
  };

  Terminal& at(std::uint32_t device);  // with the lock held
  Clock::time_point nextStep() const;

  const std::chrono::milliseconds minute_;  // a bit less: who waits for one is due with the next round
  std::atomic<bool> asked_{false};          // a task is under way to them
  mutable std::mutex mutex_;                // guards terminals_
  std::map<std::uint32_t, Terminal> terminals_;
  Clock::time_point stepBuilt_{};  // the last one
  Clock::duration stepBuilding_{};
};
