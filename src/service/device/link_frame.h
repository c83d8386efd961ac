#pragma once

#include <chrono>

#include "common/crypto/crypto.h"
#include "service/protocol/packet.h"

// What all links to terminals have in common.
struct LinkSettings {
  quorvex::Crypto::KeyArray key =
      quorvex::Crypto::DEFAULT_COMMUNICATION_ENC_KEY;  // that each link begins with
  bool encrypt = true;
  std::chrono::milliseconds second{1000};  // tests let the time of terminals run faster
};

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
