#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "service/device/device_request.h"

// What one terminal refuses, and how it is sent the rest all the same. Lock and clock are with LateTerminals,
// which has one of these for each terminal.
//
// Whoever fails to take a message of several records is sent these again soon, each by itself. What he then
// refuses is put aside, while everything behind it goes on. Each such record is tried again at its own time,
// after 1, 2, 4 … 60 minutes, and anew when there is news of it: what he refuses for good holds up no right
// that somebody has just lost.
class Refusals {
 public:
  using SyncKind = quorvex::database::SyncKind;
  using Taken = quorvex::database::Taken;
  using Clock = std::chrono::steady_clock;
  using Time = Clock::time_point;

  explicit Refusals(Clock::duration minute) : minute_(minute) {}

  // How a terminal is to be sent what it lacks of a kind. Those with the same plan are sent the same frames.
  struct Plan {
    bool deleteAll = false;              // first
    std::optional<std::uint32_t> taken;  // it has everything up to this version
    std::optional<std::uint32_t> from;   // or was sent it: what it refused comes again another time
    std::uint32_t aloneBelow = 0;        // rows below this version go each by itself
    std::vector<std::string> retried;    // refused users whose time has come
    bool operator<(const Plan& other) const;
  };
  // Tries again what was to wait until `due` at most: with a time of zero nothing.
  Plan planFor(SyncKind kind, const Taken& taken, Time due);
  // All rows between the plan's version and this one are on their way.
  void sent(SyncKind kind, const Taken& taken, const Plan& plan, std::uint32_t upTo);

  // What came of all that a request had for it.
  struct Outcome {
    bool away = false;
    bool busy = false;
    bool divided = false;                // it failed to take many at once: each comes by itself
    bool tookSome = false;               // of what it is sent in the order of versions
    std::vector<std::string> refused{};  // alone
  };
  Outcome answered(const DeviceRequest::Leaver& leaver, bool moreOnTheWay, Time now);
  // It has been emptied, or is to be sent everything: it may take now what it refused before.
  void forget();

  bool any() const { return retryAt().has_value(); }
  std::optional<Time> retryAt() const;  // the first of them
  int code() const { return code_; }
  bool silent() const;         // some it does not refuse, but has not answered
  void retrySilent(Time now);  // these, since it speaks again

 private:
  // A record that it has failed to take by itself. There may be millions of them.
  struct Refused {
    std::string id;
    Time retryAt;
    std::uint32_t version;
    std::uint8_t pause;  // before that, in minutes; 0: it was only silent, and is tried each minute

    bool silent() const { return pause == 0; }
    std::pair<int, Clock::duration> turn(Time now) const;
  };
  // What one request says of the records of a kind.
  struct News {
    std::map<std::string, std::uint32_t> taken{};  // with their versions, or later ones
    std::map<std::string, Refused> refused{};
  };
  struct Kind {
    unsigned losses = 0;                      // of the terminal: after another one nothing of this counts
    bool deleteAll = false;                   // it was too busy for that
    std::optional<std::uint32_t> sentUpTo{};  // rows up to this version are on their way, taken or refused
    std::uint32_t aloneBelow = 0;             // see Plan
    std::string brokeOver{};                  // the first record of what its last link ended over
    std::vector<Refused> refused{};
    std::map<std::string, int> retried{};  // what is on its way again, with its pauses
    Time nextRetry{};                      // until then only what was not answered is tried again

    Time retryAt(const Refused& record) const;
    void note(News& news, Time now);
    void goBack(const Cargo& cargo);
  };
  struct Answers {
    Time now;
    Outcome outcome{};
    std::map<SyncKind, News> news{};
  };

  void take(const Cargo& cargo, Answers& answers) const;
  void fail(const DeviceRequest::PacketCode& frame, bool endedTheLink, Answers& answers);
  void refuse(const DeviceRequest::PacketCode& frame, bool silent, Answers& answers);

  Clock::duration minute_;
  std::map<SyncKind, Kind> kinds_;
  int code_ = 0;  // with which it refuses
};
