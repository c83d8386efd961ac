#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>

// Records of the terminal protocol, as bytes. Numbers are little-endian and may stand at any address, so they
// are put together byte by byte. A text that fills its field has no zero byte behind it. Bytes that no field
// names are zero when sent and ignored when received.

// A field of received bytes. All reading of records goes through here: throws std::out_of_range for a field
// that is not wholly there.
inline std::string_view fieldOf(std::string_view record, std::size_t at, std::size_t size) {
  if (at > record.size() || size > record.size() - at) throw std::out_of_range("field outside of its record");
  return record.substr(at, size);
}

template <class T>
T readNumber(std::string_view record, std::size_t at) {
  std::uint32_t value = 0;
  int shift = 0;
  for (const char byte : fieldOf(record, at, sizeof(T))) {
    value |= std::uint32_t{static_cast<unsigned char>(byte)} << shift;
    shift += 8;
  }
  return static_cast<T>(value);
}

inline std::string readText(std::string_view record, std::size_t at, std::size_t width) {
  const std::string_view field = fieldOf(record, at, width);
  return std::string(field.substr(0, field.find('\0')));
}

// The other way round, into a record that has its full size and is zero so far.
inline void writeBytes(std::string& record, std::size_t at, std::size_t width, std::string_view bytes) {
  fieldOf(record, at, width);
  bytes.copy(&record[at], width);
}

// T is the field's type and always named, never that of the value.
template <class T>
void writeNumber(std::string& record, std::size_t at, std::common_type_t<T> value) {
  char bytes[sizeof(T)];
  for (std::size_t i = 0; i < sizeof(T); ++i) {
    bytes[i] = static_cast<char>(static_cast<std::uint32_t>(value) >> (8 * i));
  }
  writeBytes(record, at, sizeof(T), {bytes, sizeof(T)});
}

// Before the parts of a payload, and before each part.
struct QX2PayloadHeader {
  static constexpr std::size_t SIZE = 8;

  std::uint32_t mask = 0;  // 0, a bit for each part; of a part its own
  std::uint32_t size = 0;  // 4, of all that follows; of a part without its header

  static QX2PayloadHeader read(std::string_view record) {
    return {readNumber<std::uint32_t>(record, 0), readNumber<std::uint32_t>(record, 4)};
  }
  std::string write() const {
    std::string record(SIZE, '\0');
    writeNumber<std::uint32_t>(record, 0, mask);
    writeNumber<std::uint32_t>(record, 4, size);
    return record;
  }
};

// What a terminal and the server compare to see whether they hold the same user.
struct QX2User {
  static constexpr std::size_t SIZE = 48;

  std::string userId;             // 0, 32 bytes
  std::uint8_t flag = 0;          // 33, bit 7: disabled
  std::uint16_t updateCount = 0;  // 34
  std::uint8_t numCards = 0;      // 36
  std::uint8_t numFingerprints = 0;
  std::uint8_t numFaces = 0;

  static QX2User read(std::string_view record) {
    return {readText(record, 0, 32),
            readNumber<std::uint8_t>(record, 33),
            readNumber<std::uint16_t>(record, 34),
            readNumber<std::uint8_t>(record, 36),
            readNumber<std::uint8_t>(record, 37),
            readNumber<std::uint8_t>(record, 38)};
  }
  std::string write() const {
    std::string record(SIZE, '\0');
    writeBytes(record, 0, 32, userId);
    writeNumber<std::uint8_t>(record, 33, flag);
    writeNumber<std::uint16_t>(record, 34, updateCount);
    writeNumber<std::uint8_t>(record, 36, numCards);
    writeNumber<std::uint8_t>(record, 37, numFingerprints);
    writeNumber<std::uint8_t>(record, 38, numFaces);
    return record;
  }
};

// One line of a terminal's own log.
struct QX2Event {
  static constexpr std::size_t SIZE = 48;

  std::uint32_t logIndex = 0;  // 0, counts up in the terminal's log
  std::uint32_t dateTime = 0;  // 4, seconds since 1970
  std::uint32_t deviceId = 0;  // 8, the terminal that saw it: a slave's own id
  std::string userId;          // 12, 32 bytes
  std::uint16_t code = 0;      // 44
  std::uint8_t tnaKey = 0;     // 46

  static QX2Event read(std::string_view record) {
    return {readNumber<std::uint32_t>(record, 0),  readNumber<std::uint32_t>(record, 4),
            readNumber<std::uint32_t>(record, 8),  readText(record, 12, 32),
            readNumber<std::uint16_t>(record, 44), readNumber<std::uint8_t>(record, 46)};
  }
  std::string write() const {
    std::string record(SIZE, '\0');
    writeNumber<std::uint32_t>(record, 0, logIndex);
    writeNumber<std::uint32_t>(record, 4, dateTime);
    writeNumber<std::uint32_t>(record, 8, deviceId);
    writeBytes(record, 12, 32, userId);
    writeNumber<std::uint16_t>(record, 44, code);
    writeNumber<std::uint8_t>(record, 46, tnaKey);
    return record;
  }
};

// The end of a firmware or resource file: its kind, and which terminals it is for.
struct QX2FileTrailer {
  static constexpr std::size_t SIZE = 48;
  static constexpr const char *FIRMWARE = "FmTg", *RESOURCE = "RsRc";

  std::string tag;                    // 0, 4 bytes
  std::uint16_t deviceType = 0;       // 4
  std::uint8_t major = 0, minor = 0;  // 8, 9
  std::uint8_t patch = 0;             // 10
  std::string revision;               // 12, 32 bytes

  static QX2FileTrailer read(std::string_view record) {
    return {readText(record, 0, 4),
            readNumber<std::uint16_t>(record, 4),
            readNumber<std::uint8_t>(record, 8),
            readNumber<std::uint8_t>(record, 9),
            readNumber<std::uint8_t>(record, 10),
            readText(record, 12, 32)};
  }
};
