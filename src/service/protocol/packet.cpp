#include "service/protocol/packet.h"

#include <sstream>

#include "common/logger.h"

namespace {

constexpr char START_CODE[] = "{{<<";

}  // namespace

packet::packet(std::size_t size) : bytes_(size, '\0'), payloadSize_(size - QX2_PACKET_HEADER_LEN) {
  writeBytes(bytes_, QX2_START_CODE, 4, START_CODE);
  setUInt32(QX2_PAYLOAD, payloadSize_);
}

packet_ptr packet::createPacket(std::size_t size) {
  return std::make_shared<packet>(std::max(size, QX2_PACKET_HEADER_LEN));
}

packet_ptr packet::createCommandPacket(std::uint16_t cmd, std::uint32_t device) {
  const auto frame = createPacket(QX2_PACKET_HEADER_LEN);
  frame->setUInt16(QX2_CMD, cmd);
  frame->setUInt32(QX2_DEVICE, device);
  return frame;
}

packet_ptr packet::createResponsePacket(const packet_ptr& request) {
  return createPartialPacket(request, 0);
}

packet_ptr packet::createSharedPacket(const packet_ptr& source) {
  const auto frame = createPacket(QX2_PACKET_HEADER_LEN);
  frame->bytes_ = source->header();
  frame->source_ = source;
  return frame;
}

packet_ptr packet::createPartialPacket(const packet_ptr& source, std::size_t size) {
  const auto frame = createPacket(QX2_PACKET_HEADER_LEN);
  frame->bytes_ = source->header();
  frame->setUInt8(QX2_FLAG, source->getUInt8(QX2_FLAG) | QX2_RESPONSE);
  frame->write(source->payload().substr(0, size));
  return frame;
}

bool packet::isValid() const {
  if (header().substr(0, 4) == START_CODE) return true;
  log(Warning, "SYS") << "wrong start-code: " << str();
  return false;
}

std::string_view packet::payload() const {
  return source_ ? source_->payload() : std::string_view(bytes_).substr(QX2_PACKET_HEADER_LEN, payloadSize_);
}

std::string_view packet::read(std::size_t size) {
  if (size > seek()) {
    log(Error, "SYS") << "insufficeint buffer";
    return {};
  }
  position_ += size;
  return payload().substr(position_ - size, size);
}

std::size_t packet::write(std::string_view bytes) {
  if (source_) {
    log(Error, "NET") << "can not write for shared packet";
    return 0;
  }
  reservePayload(payloadSize_);
  bytes_.append(bytes);
  reservePayload(payloadSize_ + bytes.size());
  return bytes.size();
}

bool packet::consume(std::size_t size) {
  if (source_ || size > payloadSize_) return false;
  bytes_.erase(QX2_PACKET_HEADER_LEN, size);
  reservePayload(payloadSize_ - size);
  return true;
}

void packet::reservePayloadBuffer(std::size_t size) {
  bytes_.resize(QX2_PACKET_HEADER_LEN + size);
  payloadSize_ = std::min<std::size_t>(getUInt32(QX2_PAYLOAD), size);
  position_ = std::min(position_, payloadSize_);
}

char* packet::payloadBuffer() {
  if (!source_) return bytes_.data() + QX2_PACKET_HEADER_LEN;
  log(Warning, "SYS") << "no buffer for shared packet";
  return nullptr;
}

void packet::reservePayload(std::size_t size) {
  setUInt32(QX2_PAYLOAD, size);
  reservePayloadBuffer(size);
}

bool packet::splitPacket(std::size_t maxPacketSize) {
  if (maxPacketSize <= QX2_PACKET_HEADER_LEN) return false;
  const std::size_t partSize = maxPacketSize - QX2_PACKET_HEADER_LEN;
  // A payload that fills its last part is followed by an empty one.
  const std::size_t lastPart = payload().size() / partSize;
  if (lastPart > std::numeric_limits<std::uint16_t>::max()) return false;
  partSize_ = partSize;
  lastPart_ = lastPart;
  return true;
}

std::string_view packet::readNextHeader() {
  if (nextPart_ > lastPart_) return {};
  const std::uint8_t flag = getUInt8(QX2_FLAG) & ~QX2_CONTINUED;
  setUInt8(QX2_FLAG, nextPart_ == lastPart_ ? flag : flag | QX2_CONTINUED);
  setUInt16(QX2_INDEX, nextPart_);
  setUInt16(QX2_TOTAL, lastPart_);
  setUInt32(QX2_PAYLOAD, std::min(seek(), partSize_));
  ++nextPart_;
  return header();
}

std::string packet::str() const {
  std::ostringstream text;
  text << "[packet] device=" << getUInt32(QX2_DEVICE) << ",cmd=0x" << std::hex << getUInt16(QX2_CMD)
       << std::dec << ",seq=" << getUInt16(QX2_SEQ) << ",payload=" << getUInt32(QX2_PAYLOAD)
       << ",param1=" << getUInt32(QX2_PARAM1) << ",param2=" << getUInt32(QX2_PARAM2)
       << ",flag=" << int{getUInt8(QX2_FLAG)} << ",option=" << getUInt16(QX2_OPTION)
       << ",index=" << getUInt16(QX2_INDEX) << ",total=" << getUInt16(QX2_TOTAL);
  return text.str();
}
