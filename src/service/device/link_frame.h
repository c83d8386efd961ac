#pragma once

#include <atomic>
#include <chrono>
#include <optional>

#include "common/crypto/crypto.h"
#include "service/device/turns.h"
#include "service/protocol/packet.h"

// With what a message to a terminal ends when it has not done what it was for. Whoever asked gets the same
// code.
enum LinkCode : int { NotConnected = 1001, NotAccepted = 1002, TimedOut = 1003, Busy = 1017 };

// What all links to terminals have in common.
struct LinkSettings {
  quorvex::Crypto::KeyArray key =
      quorvex::Crypto::DEFAULT_COMMUNICATION_ENC_KEY;  // that each link begins with
  bool encrypt = true;
  std::chrono::milliseconds second{1000};                    // tests let the time of terminals run faster
  std::shared_ptr<Turns> turns = std::make_shared<Turns>();  // with long messages
};

// A message between its request, which may give it up, and the link that takes it to the terminal. Whichever
// of them is first has its way: what was given up never leaves.
class Sending {
 public:
  using Clock = std::chrono::steady_clock;

  // Whether it is of no use, or even harmful, when it comes late.
  explicit Sending(bool expires = false) : expires(expires) {}

  bool begin() { return change(Waiting, Begun); }
  bool giveUp() { return change(Waiting, GivenUp); }
  void end();                                      // all of it is on its way
  std::optional<Clock::time_point> ended() const;  // none: it is not

  const bool expires;
  // For the link alone: where in all that it sends the message ends.
  std::uint64_t position = 0;

 private:
  enum State { Waiting, Begun, Ended, GivenUp };
  bool change(State from, State to) { return state_.compare_exchange_strong(from, to); }

  std::atomic<State> state_{Waiting};
  Clock::time_point ended_;  // written before the state says so
};
using SendingPtr = std::shared_ptr<Sending>;

// How a frame travels: its first 20 bytes in clear, the other 16 of the header as one cipher block, then the
// payload as a text of its own, filled up with zeros to whole blocks. The header names the payload's true
// length. An unencrypted frame travels as it is.

constexpr std::size_t MAX_PART_SIZE = 1 << 20;      // of a part's payload
constexpr std::size_t MAX_MESSAGE_SIZE = 16 << 20;  // of a received message's payload

// Without a cipher in clear.
std::string sealPart(std::string_view header, std::string_view payload, const quorvex::Crypto* cipher);

// For a frame of which only the header has arrived: makes it readable and returns how many bytes follow,
// which may be more than there is memory.
std::uint64_t openHeader(packet& frame, const quorvex::Crypto& cipher);
// For the same frame with those bytes behind it.
void openPayload(packet& frame, const quorvex::Crypto& cipher);

// Puts the parts of a message together: begins with null, and is true for the last part. Throws
// std::length_error when the message grows too long.
bool appendPart(packet_ptr& message, const packet_ptr& part);
