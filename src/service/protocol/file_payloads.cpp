#include <filesystem>
#include <fstream>

#include "common/configuration.h"
#include "common/crypto/encoding.h"
#include "common/file.h"
#include "common/logger.h"
#include "service/protocol/payloads.h"

namespace {

struct FileKind {
  const char* name;
  const char* tag;
};
constexpr FileKind firmware = {"firmware", QX2FileTrailer::FIRMWARE};
constexpr FileKind resource = {"resource", QX2FileTrailer::RESOURCE};

bool writeFile(packet& frame, const FileKind& kind, const std::string& directory, const ptree& tree) {
  const auto name = tree.get<std::string>("filename", "");
  const std::string path = directory + "/" + name;
  std::error_code error;
  if (!quorvex::isPlainName(name) || !std::filesystem::is_regular_file(path, error)) {
    log(Error, "SYS") << "no such " << kind.name << " file: " << path;
    return false;
  }
  std::string bytes(std::filesystem::file_size(path), '\0');
  if (!std::ifstream(path, std::ios::binary).read(bytes.data(), bytes.size())) {
    log(Error, "SYS") << "failed to read " << kind.name << " file: " << path;
    return false;
  }
  QX2FileTrailer trailer;
  if (bytes.size() >= QX2FileTrailer::SIZE)
    trailer = QX2FileTrailer::read(std::string_view(bytes).substr(bytes.size() - QX2FileTrailer::SIZE));
  if (trailer.tag != kind.tag ||
      trailer.deviceType != static_cast<std::uint16_t>(tree.get("device_type", 0))) {
    log(Error, "SYS") << "invalid " << kind.name << " tag: " << path;
    return false;
  }
  frame.setUInt32(QX2_PARAM1, bytes.size());
  frame.write(bytes);
  return true;
}

// What a browser sends along for a terminal's display and speaker, by type. Each goes to one of some slots.
struct ItemKind {
  const char* tag;
  std::uint32_t slots;
};
constexpr std::uint8_t TEXT = 1;
constexpr ItemKind itemKinds[] = {{"BIN", 1}, {"TEXT", 1}, {"PNG", 1}, {"PNG", 10}, {"WAVE", 3}};

}  // namespace

bool buildUpdateFirmware(packet& frame, const ptree& tree, std::uint32_t) {
  frame.setUInt16(QX2_OPTION, 1);
  return writeFile(frame, firmware, quorvex::Configuration::instance().firmwareDirectory(), tree);
}

bool buildUpdateResource(packet& frame, const ptree& tree, std::uint32_t) {
  const auto rows = tree.get_child_optional("rows");
  if (!rows || tree.get("total", 0) < 1) {
    return writeFile(frame, resource, quorvex::Configuration::instance().resourceDirectory(), tree);
  }
  // Each item: u32 slot, the kind's tag, u32 length, its bytes.
  const auto type = tree.get<std::uint8_t>("type", 0);
  std::string items;
  std::uint32_t count = 0;
  for (const auto& [key, row] : *rows) {
    std::string bytes = quorvex::crypto::base64_decode(row.get<std::string>("data"));
    if (type >= std::size(itemKinds)) {
      log(Error, "SYS") << "invalid type of update resource ";
      continue;
    }
    const ItemKind& kind = itemKinds[type];
    const std::uint32_t slot = kind.slots == 1 ? 0 : row.get<std::uint32_t>("slot", 0);
    if (slot >= kind.slots) {
      log(Error, "SYS") << "invalid index of update resource ";
      continue;
    }
    if (type == TEXT) bytes += '\0';
    std::string header(12, '\0');
    writeNumber<std::uint32_t>(header, 0, slot);
    writeBytes(header, 4, 4, kind.tag);
    writeNumber<std::uint32_t>(header, 8, bytes.size());
    items += header + bytes;
    ++count;
  }
  frame.write(items);
  frame.setUInt16(QX2_OPTION, type);
  frame.setUInt32(QX2_PARAM1, items.size());
  frame.setUInt32(QX2_PARAM2, count);
  return true;
}
