#include "service/device/link_frame.h"

#include <stdexcept>

namespace {

constexpr std::size_t BLOCK = 16;

}  // namespace

void Sending::end() {
  ended_ = Clock::now();
  state_ = Ended;
}

std::optional<Sending::Clock::time_point> Sending::ended() const {
  return state_ == Ended ? std::optional(ended_) : std::nullopt;
}

std::string sealPart(std::string_view header, std::string_view payload, const quorvex::Crypto* cipher) {
  std::string wire(header);
  if (!cipher) return wire.append(payload);
  wire[QX2_FLAG] |= QX2_ENCRYPTED;
  wire.replace(QX2_PAYLOAD, BLOCK, cipher->encrypt(header.substr(QX2_PAYLOAD)));
  return wire += cipher->encrypt(payload);
}

std::uint64_t openHeader(packet& frame, const quorvex::Crypto& cipher) {
  if (!frame.isEncrypted()) return frame.getUInt32(QX2_PAYLOAD);
  cipher.decrypt(frame.header().substr(QX2_PAYLOAD)).copy(frame.packetBuffer() + QX2_PAYLOAD, BLOCK);
  return (std::uint64_t{frame.getUInt32(QX2_PAYLOAD)} + BLOCK - 1) / BLOCK * BLOCK;
}

void openPayload(packet& frame, const quorvex::Crypto& cipher) {
  const std::size_t size = frame.getUInt32(QX2_PAYLOAD);
  if (frame.isEncrypted()) {
    const std::string_view wire(frame.payloadBuffer(), (size + BLOCK - 1) / BLOCK * BLOCK);
    cipher.decrypt(wire).copy(frame.payloadBuffer(), size);
    frame.setUInt8(QX2_FLAG, frame.getUInt8(QX2_FLAG) & ~QX2_ENCRYPTED);  // a response copies the flags
  }
  frame.reservePayload(size);
}

bool appendPart(packet_ptr& message, const packet_ptr& part) {
  if (!message)
    message = part;
  else if (part->payload().size() > MAX_MESSAGE_SIZE - message->payload().size())
    throw std::length_error("too long a message: " + message->str());
  else
    message->writeContinuousPacket(part);
  if (part->isContinuous()) return false;
  message->setUInt8(QX2_FLAG, part->getUInt8(QX2_FLAG));
  return true;
}
