#include "common/logger.h"
#include "data/device.h"
#include "service/protocol/config_blocks.h"
#include "service/protocol/payloads.h"

// The payload: a header for the whole, then the blocks, each behind a header of its own.

namespace {

constexpr std::size_t HEADER_SIZE = QX2PayloadHeader::SIZE;
constexpr int FACTORY_DATA_ONLY = 6;  // the device type whose terminals fill no other block

// Empty when the section cannot be sent.
std::string buildBlock(const ConfigBlock& block, const ptree& device) {
  std::string body(block.size, '\0');
  if (const auto section = device.get_child_optional(block.key)) {
    if (block.build && !block.build(*section, body)) return "";
    encode(block.layout, *section, body);
  } else {
    log(block.severity, "SYS") << block.missing;
    if (!block.clears) return "";
  }
  return QX2PayloadHeader{block.type, static_cast<std::uint32_t>(block.size)}.write() + body;
}

void parseBlock(std::uint32_t type, std::string_view body, ptree& device, const StoredData& stored) {
  for (const ConfigBlock& block : configBlocks) {
    if (block.type != type) continue;
    if (body.size() != block.size) {
      log(Error, "SYS") << block.sizeError << body.size();
      return;
    }
    ptree& section = putEmpty(device, block.key);
    decode(block.layout, body, section);
    if (block.parse) block.parse(body, section, stored);
    return;
  }
  log(Warning, "SYS") << "not support config type: " << type;
}

}  // namespace

bool buildSetConfig(packet& frame, const ptree& tree, std::uint32_t mask) {
  const ptree* device = find(tree, "Device", "no device object");
  if (!device) return false;
  mask &= ~quorvex::data::Device::ReadOnlyBlocks;
  std::size_t wanted = 0;
  std::string blocks;
  for (const ConfigBlock& block : configBlocks) {
    if (!(mask & block.type)) continue;
    wanted += HEADER_SIZE + block.size;
    const std::string built = buildBlock(block, *device);
    if (built.empty()) mask &= ~block.type;
    blocks += built;
  }
  if (blocks.size() != wanted) {
    log(Error, "SYS") << "payload size mismatch:header=" << wanted << "total=" << blocks.size();
  }
  frame.write(QX2PayloadHeader{mask, static_cast<std::uint32_t>(blocks.size())}.write() + blocks);
  return wanted == 0 || !blocks.empty();
}

bool parseDeviceConfig(packet& frame, ptree& result, const StoredData& stored) {
  QX2PayloadHeader header;
  if (frame.seek() >= HEADER_SIZE) header = QX2PayloadHeader::read(frame.read(HEADER_SIZE));
  if (frame.payload().size() < HEADER_SIZE || header.size > frame.seek()) {
    log(Warning, "SYS") << "insufficient payload for device config: " << frame.str();
    return false;
  }
  const std::uint32_t id = frame.getUInt32(QX2_DEVICE);
  if (stored.deviceType(id) == FACTORY_DATA_ONLY) header.mask = FACTORY_BLOCK;
  ptree& device = putEmpty(result, "Device");
  device.put("id", id);
  int left = 32;  // one for each bit of the mask
  for (std::string_view rest = frame.read(header.size); rest.size() >= HEADER_SIZE && left-- > 0;) {
    const auto block = QX2PayloadHeader::read(rest);
    rest.remove_prefix(HEADER_SIZE);
    if (block.size > rest.size()) break;  // the sections before it are sound
    if (block.mask & header.mask) {
      parseBlock(block.mask, rest.substr(0, block.size), device, stored);
    } else {
      log(Warning, "SYS") << "invalid config mask: " << block.mask;
    }
    rest.remove_prefix(block.size);
  }
  return true;
}
