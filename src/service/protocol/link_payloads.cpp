#include "common/bitmap.h"
#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "service/protocol/cards.h"
#include "service/protocol/payloads.h"

namespace {

constexpr std::size_t TEMPLATE_SIZE = 384;

const Layout discovered = {{
    {"id", 0, As::U32},
    {"device_type_id.id", 4, As::U16},
    {"lan.enable_dhcp", 6, As::Flag},
    {"lan.ip", 8, As::Text, 16},
    {"lan.device_port", 24, As::U16},
    {"rs485.mode", 26, As::U8},
}};

constexpr std::size_t SLAVE_SIZE = 8;
const Layout slave = {{{"id", 0, As::U32}, {"device_type_id.id", 4, As::U16, 255}}};

// Behind the template: u16 width, u16 height, u32 size, then a grey byte for each pixel. Empty when it is
// none.
std::string rawImage(std::string_view image) {
  const auto width = readNumber<std::uint16_t>(image, 0);
  const auto height = readNumber<std::uint16_t>(image, 2);
  const auto size = readNumber<std::uint32_t>(image, 4);
  log(Debug, "SYS") << "scaned raw image: width=" << width << ",height=" << height << ",size=" << size;
  if (size != image.size() - 8) {
    log(Warning, "SYS") << "invalid raw image";
    return "";
  }
  return quorvex::saveBmpToBuffer(image.substr(8), width, height);
}

}  // namespace

bool parseHandshake(packet& frame, ptree& result, const StoredData& stored) {
  if (frame.payload().size() != 68) {
    log(Error, "SYS") << "invalid handshake size: " << frame.payload().size();
    return false;
  }
  return parseDeviceInfo(frame, result, stored);
}

bool parseDeviceInfo(packet& frame, ptree& result, const StoredData&) {
  result.put("id", frame.getUInt32(QX2_PARAM1));
  result.put("device_type_id.id", frame.getUInt32(QX2_PARAM2));
  return true;
}

bool parseDeviceTime(packet& frame, ptree& result, const StoredData&) {
  result.put("DeviceTime.datetime", frame.getUInt32(QX2_PARAM1));
  return true;
}

bool parseUdpDiscover(packet& frame, ptree& result, const StoredData& stored) {
  const std::string_view payload = frame.payload();
  if (payload.size() != 32) {
    log(Error, "SYS") << "invalid udp discover payload size: " << payload.size();
    return false;
  }
  ptree& device = append(putEmpty(result, "rows"));
  decode(discovered, payload, device);
  device.put("device_type_id.name", stored.deviceTypeName(readNumber<std::uint16_t>(payload, 4)));
  if (device.get<std::string>("lan.ip") == "0.0.0.0") {
    log(Warning, "SYS") << "replace dhcp-failed ip: device=" << device.get<std::string>("id");
    device.put("lan.ip", "169.254.0.1");
  }
  return true;
}

bool buildSetSlaveDevice(packet& frame, const ptree& tree, std::uint32_t) {
  const ptree* rows = find(tree, "DeviceCollection.rows", "json has no device collection object");
  if (!rows) return false;
  for (const auto& [key, row] : *rows) {
    std::string record(SLAVE_SIZE, '\0');
    encode(slave, row, record);
    record[6] = 1;
    frame.write(record);
  }
  frame.setUInt32(QX2_PARAM1, rows->size());
  return true;
}

bool parseDiscoverSlaves(packet& frame, ptree& result, const StoredData&) {
  const std::uint32_t count = frame.getUInt32(QX2_PARAM1);
  if (count > frame.seek() / SLAVE_SIZE) {
    log(Error, "SYS") << "invalid discover slave payload size: " << frame.seek();
    return false;
  }
  result.put("DeviceCollection.total", count);
  ptree& rows = putEmpty(result, "DeviceCollection.rows");
  for (std::uint32_t i = 0; i < count; ++i) decode(slave, frame.read(SLAVE_SIZE), append(rows));
  return true;
}

bool parseScanCard(packet& frame, ptree& result, const StoredData&) {
  const std::string_view payload = frame.payload();
  if (payload.size() < 34) {
    log(Error, "SYS") << "invalid scan card size" << payload.size();
    return false;
  }
  const auto type = readNumber<std::uint8_t>(payload, 0);
  result.put("Card.card_type.id", cardTypeId(type));
  result.put("Card.card_type.type", int{type});
  result.put("Card.card_id", cardIdToString(fieldOf(payload, 2, 32)));
  return true;
}

bool parseScanFingerprint(packet& frame, ptree& result, const StoredData&) {
  const std::string_view payload = frame.payload();
  if (payload.size() < TEMPLATE_SIZE) {
    log(Error, "SYS") << "invalid scan fingerprint size: " << payload.size();
    return false;
  }
  ptree& scanned = putEmpty(result, "FingerprintTemplate");
  scanned.put("enroll_quality", frame.getUInt32(QX2_PARAM1));
  scanned.put("template0", quorvex::crypto::base64_encode(payload.substr(0, TEMPLATE_SIZE)));
  scanned.put("template_image0", "");  // nothing renders templates
  if (payload.size() >= TEMPLATE_SIZE + 12) {
    const std::string image = rawImage(payload.substr(TEMPLATE_SIZE));
    if (!image.empty()) scanned.put("raw_image0", quorvex::crypto::base64_encode(image));
  }
  return true;
}

bool buildVerifyFingerprint(packet& frame, const ptree& tree, std::uint32_t) {
  const ptree* templates = find(tree, "FingerprintTemplate", "json has no Fingerprint Template");
  if (!templates) return false;
  for (const char* key : {"template0", "template1"}) {
    const std::string bytes = quorvex::crypto::base64_decode(templates->get(key, ""));
    if (bytes.size() != TEMPLATE_SIZE) {
      log(Error, "SYS") << "invalid template size: " << bytes.size();
      return false;
    }
    frame.write(bytes);
  }
  return true;
}
