#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <string_view>

#include "common/qx2_records.h"

// One frame: 36 bytes of header and its payload. A message longer than the terminal takes at once travels as
// several frames, its parts, whose headers differ only in index, payload size and the continued bit.
constexpr std::size_t QX2_PACKET_HEADER_LEN = 36;

// Offsets in the header; those left out are zero.
enum QX2HeaderField : std::size_t {
  QX2_START_CODE = 0,  // "{{<<"
  QX2_DEVICE = 8,      // u32
  QX2_FLAG = 12,       // u8, the bits below
  QX2_SEQ = 14,        // u16, a response has that of its request
  QX2_INDEX = 16,      // u16, of this part
  QX2_TOTAL = 18,      // u16, index of the last part
  QX2_PAYLOAD = 20,    // u32, bytes after this header; from here on the header is enciphered
  QX2_OPTION = 24,     // u16, in a response the terminal's result, signed
  QX2_CMD = 26,        // u16
  QX2_PARAM1 = 28,     // u32
  QX2_PARAM2 = 32,     // u32
};
enum QX2Flag : std::uint8_t { QX2_ENCRYPTED = 1, QX2_RESPONSE = 2, QX2_CONTINUED = 4 };

class packet;
using packet_ptr = std::shared_ptr<packet>;

class packet {
 public:
  explicit packet(std::size_t size);

  static packet_ptr createPacket(std::size_t size);
  static packet_ptr createCommandPacket(std::uint16_t cmd, std::uint32_t device);
  static packet_ptr createResponsePacket(const packet_ptr& request);
  // A header of its own over the payload of the source, which nobody may write to from now on.
  static packet_ptr createSharedPacket(const packet_ptr& source);
  // A response with the first bytes of the source's payload.
  static packet_ptr createPartialPacket(const packet_ptr& source, std::size_t size);

  std::uint8_t getUInt8(std::size_t offset) const { return readNumber<std::uint8_t>(bytes_, offset); }
  std::uint16_t getUInt16(std::size_t offset) const { return readNumber<std::uint16_t>(bytes_, offset); }
  std::uint32_t getUInt32(std::size_t offset) const { return readNumber<std::uint32_t>(bytes_, offset); }
  void setUInt8(std::size_t offset, std::uint8_t value) { writeNumber<std::uint8_t>(bytes_, offset, value); }
  void setUInt16(std::size_t offset, std::uint16_t value) {
    writeNumber<std::uint16_t>(bytes_, offset, value);
  }
  void setUInt32(std::size_t offset, std::uint32_t value) {
    writeNumber<std::uint32_t>(bytes_, offset, value);
  }

  bool isEncrypted() const { return getUInt8(QX2_FLAG) & QX2_ENCRYPTED; }
  bool isResponse() const { return getUInt8(QX2_FLAG) & QX2_RESPONSE; }
  bool isContinuous() const { return getUInt8(QX2_FLAG) & QX2_CONTINUED; }
  bool isComplete() const { return getUInt16(QX2_INDEX) == getUInt16(QX2_TOTAL); }
  bool isValid() const;  // has the start code

  std::string_view header() const { return std::string_view(bytes_).substr(0, QX2_PACKET_HEADER_LEN); }
  std::string_view payload() const;  // the bytes that are really there, whatever the header says
  std::size_t packetSize() const { return QX2_PACKET_HEADER_LEN + payload().size(); }

  // The next bytes of the payload; empty when there are fewer.
  std::string_view read(std::size_t size);
  std::size_t seek() const { return payload().size() - position_; }  // bytes not read yet

  // Appends to the payload and returns how much.
  std::size_t write(std::string_view bytes);
  std::size_t writeContinuousPacket(const packet_ptr& part) { return write(part->payload()); }
  // Drops the first bytes of the payload; false when there are fewer.
  bool consume(std::size_t size);

  // For a receiver: place for the header, then for a payload that may be longer on the wire than the header
  // says, then the payload cut to its true size.
  char* packetBuffer() { return bytes_.data(); }
  void reservePayloadBuffer(std::size_t size);
  char* payloadBuffer();
  void reservePayload(std::size_t size);

  // For a sender: splitPacket once, false when the message cannot travel in parts of that size. Then, until
  // the header is empty, readNextHeader and read as much as its payload field says. Without splitPacket there
  // is one part. A frame is sent once; for another terminal there are shared ones.
  bool splitPacket(std::size_t maxPacketSize);
  std::string_view readNextHeader();

  std::string str() const;

 private:
  std::string bytes_;
  std::size_t payloadSize_;  // of bytes_ behind the header, which can be more after reservePayloadBuffer
  packet_ptr source_;        // of a shared frame, else null
  std::size_t position_ = 0;
  std::size_t partSize_ = std::numeric_limits<std::size_t>::max();
  std::uint32_t lastPart_ = 0;
  std::uint32_t nextPart_ = 0;
};
