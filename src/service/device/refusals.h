#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "service/device/device_request.h"

// What one terminal refuses, and how it is sent the rest all the same. Lock and clock are with LateTerminals,
// which has one of these for each terminal.
//
// Whoever fails to take a message of several records is sent these again soon, each by itself. What he then
// refuses is put aside until it is tried again, while everything behind it goes on.
class Refusals {
 public:
  using SyncKind = quorvex::database::SyncKind;
  using Taken = quorvex::database::Taken;

  // How a terminal is to be sent what it lacks of a kind. Those with the same plan are sent the same frames.
  struct Plan {
    bool deleteAll = false;              // first
    std::optional<std::uint32_t> taken;  // it has everything up to this version
    std::optional<std::uint32_t> from;   // or was sent it: what it refused comes again another time
    std::uint32_t aloneBelow = 0;        // rows below this version go each by itself
    std::vector<std::string> retried;    // refused users whose time has come
    bool operator<(const Plan& other) const;
  };
  Plan planFor(SyncKind kind, const Taken& taken, bool retries);
  // All rows between the plan's version and this one are on their way.
  void sent(SyncKind kind, const Taken& taken, const Plan& plan, std::uint32_t upTo);

  // What came of all that a request had for it.
  struct Outcome {
    bool away = false;
    bool busy = false;
    bool divided = false;  // it failed to take many at once: each comes by itself
    bool tookSome = false;
    bool caughtUp = false;               // it refuses less than before
    std::vector<std::string> refused{};  // alone
  };
  Outcome answered(const DeviceRequest::Leaver& leaver, bool moreOnTheWay);
  // It has been emptied, or is to be sent everything: it may take now what it refused before.
  void forget();

  bool any() const { return count() > 0; }
  int code() const { return code_; }
  bool silent() const { return silent_; }

 private:
  struct Kind {
    unsigned losses = 0;                      // of the terminal: after another one nothing of this counts
    bool deleteAll = false;                   // it was too busy for that
    std::optional<std::uint32_t> sentUpTo{};  // rows up to this version are on their way, taken or refused
    std::uint32_t aloneBelow = 0;             // see Plan
    std::string brokeOver{};                  // the first record of what its last link ended over
    std::vector<std::string> refused{};       // alone; who has waited for longest comes first

    void goBack(const Cargo& cargo);
  };

  std::size_t count() const;
  void fail(const DeviceRequest::PacketCode& frame, bool endedTheLink, Outcome& outcome);
  void refuse(const DeviceRequest::PacketCode& frame, Kind& kind, Outcome& outcome);

  std::map<SyncKind, Kind> kinds_;
  int code_ = 0;         // with which it refuses
  bool silent_ = false;  // it does not refuse, but has not answered
};
