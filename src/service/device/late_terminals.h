#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "service/device/device_request.h"

// Terminals that lack something of what the site has, whoever noticed it, and when and how each is sent it
// next. What a terminal has stands in the database alone: all of this may be forgotten at any time, and it is
// then sent too much, never too little.
//
// Whoever fails to take a message of several records is sent these again soon, each by itself. What he then
// refuses is tried again with pauses, while everything behind it goes on.
class LateTerminals {
 public:
  using SyncKind = quorvex::database::SyncKind;

  explicit LateTerminals(std::chrono::milliseconds minute) : minute_(minute) {}

  void noticed(std::uint32_t device);
  void returned(std::uint32_t device);  // it has a new link
  // It has many users to take before it comes to anything else. Nobody need wait for that.
  bool isFilled(std::uint32_t device) const;
  // It was emptied, or somebody wants it synchronised: nothing that it refused before counts.
  void startsAnew(std::uint32_t device);

  // How a terminal is to be sent what it lacks of a kind. Those with the same plan are sent the same frames.
  struct Plan {
    bool deleteAll = false;              // first
    std::optional<std::uint32_t> taken;  // it has everything up to this version
    std::optional<std::uint32_t> from;   // or was sent it: what it refused comes again another time
    std::uint32_t alone = 0;             // rows below this version go each by itself
    std::vector<std::string> again;      // refused users whose time has come
    bool operator<(const Plan& other) const;
  };
  Plan planFor(SyncKind kind, const quorvex::database::Taken& taken);
  // All rows between the plan's version and this one are on their way.
  void sent(SyncKind kind, const quorvex::database::Taken& taken, const Plan& plan, std::uint32_t upTo);
  // These terminals are sent many users, which took so long to build.
  void sentStep(const std::vector<std::uint32_t>& devices, std::chrono::steady_clock::duration building);

  // A terminal has answered all that a request had for it.
  struct Answer {
    bool lacks = false;    // something, as the database says
    bool noted = true;     // the database knows what it has taken
    bool sentAll = false;  // that it lacked, of all kinds
    bool busy = false;     // with what other requests have sent it
  };
  struct Next {
    std::optional<std::chrono::milliseconds> wait;  // until it is sent more; none: it has all, or refuses it
    int code = 0;                                   // why it has not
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
  struct Kind {
    unsigned losses = 0;  // of the terminal: after another one nothing of this counts
    bool deleteAll = false;
    std::optional<std::uint32_t> sent{};
    std::uint32_t alone = 0;
    std::string brokeOver{};             // at which its last link ended
    std::vector<std::string> refused{};  // alone; who has waited for longest comes first
  };
  struct Terminal {
    bool late = false;
    Clock::time_point until{};  // it is left alone
    bool wantsStep = false;     // has taken them, and lacks more
    int busy = 0;               // how often it has said so
    int rounds = 0;             // in which it has taken all that it was sent, and lacked something still
    std::map<SyncKind, Kind> kinds;
    Clock::time_point again{};  // when what it refuses is tried again; zero: it refuses nothing
    Clock::duration pause{};
    bool retries = false;  // that is on its way
    bool silent = false;   // it does not refuse, but has not answered
    bool filled = false;   // is being sent many users
    int code = 0;          // with which it refuses

    bool isDue(Clock::time_point now, bool steps) const {
      return (late && until <= now && (steps || !wantsStep)) ||
             (again != Clock::time_point() && again <= now);
    }
  };

  static void goBack(const Cargo& cargo, Kind& kind);
  static void refuse(const DeviceRequest::PacketCode& frame, Terminal& terminal,
                     std::vector<std::string>& refused);
  static void take(const DeviceRequest::PacketCode& frame, bool endedTheLink, Terminal& terminal,
                   std::vector<std::string>& refused);
  void planRetry(Terminal& terminal, bool refusesAny, bool tookSome, Clock::time_point now) const;
  Clock::time_point nextStep() const;

  const std::chrono::milliseconds minute_;
  std::atomic<bool> asked_{false};  // a task is under way to them
  mutable std::mutex mutex_;        // guards terminals_
  std::map<std::uint32_t, Terminal> terminals_;
  Clock::time_point stepBuilt_{};  // the last one
  Clock::duration stepBuilding_{};
};
