#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "service/protocol/cards.h"
#include "service/protocol/device_packet_builder.h"
#include "service/protocol/device_packet_parser.h"
#include "service/protocol/payloads.h"

// A user travels as a header for the whole, then its parts, each behind a header of its own.

namespace {

constexpr std::size_t HEADER_SIZE = QX2PayloadHeader::SIZE;
constexpr std::size_t CARD_SIZE = 34;
constexpr std::size_t FINGERPRINT_SIZE = 772;
constexpr std::size_t PORTION_SIZE = 256 << 10;  // bytes of a message to a terminal

using Part = std::optional<std::string>;  // none: the user has no such part

Part buildData(const ptree& user) {
  QX2User data;
  data.userId = user.get("user_id", "");
  data.flag = user.get<std::uint8_t>("flag", 0);
  if (user.get("disabled", false)) data.flag |= 0x80;
  data.updateCount = user.get<std::uint32_t>("updated_count", 0);
  data.numCards = childOf(user, "cards").size();
  data.numFingerprints = childOf(user, "fingerprint_templates").size();
  data.numFaces = childOf(user, "face_templates").size();
  return data.write();
}

// For each count a list with as many empty entries, until the part with the real ones replaces it.
void putCount(ptree& user, const std::string& key, std::uint8_t count) {
  user.put(key + "_count", int{count});
  if (count == 0) return;
  ptree& entries = putEmpty(user, key.c_str());
  while (entries.size() < count) append(entries);
}

void parseData(std::string_view body, ptree& user, const StoredData& data) {
  const QX2User sent = QX2User::read(body);
  const auto stored = data.user(sent.userId);
  const bool same = stored && stored->updateCount == sent.updateCount && stored->numCards == sent.numCards &&
                    stored->numFingerprints == sent.numFingerprints;
  user.put("user_id", textOf(body, 0, 32));
  user.put("updated_count", sent.updateCount);
  user.put("disabled", (sent.flag & 0x80) != 0);
  user.put("flag", !stored ? 1 : same ? 0 : 2);
  putCount(user, "cards", sent.numCards);
  putCount(user, "fingerprint_templates", sent.numFingerprints);
  putCount(user, "face_templates", sent.numFaces);
}

const Layout settings = {{
    {"start_datetime", 0, As::Time, 0, Rule::Filled},
    {"expiry_datetime", 4, As::Time, 0, Rule::Filled},
    {"security_level", 11, As::Low8},
}};

// A user may have an operation mode of their own for each method: one byte each in the settings.
constexpr std::uint8_t NO_MODE = 0xFF;
struct Method {
  int method;
  std::size_t at;
  std::uint8_t first, last;  // its modes
};
constexpr Method methods[] = {{1, 9, 2, 6}, {0, 10, 7, 10}, {2, 8, 0, 1}};

Part buildSettings(const ptree& user) {
  std::string body(12, '\0');
  encode(settings, user, body);
  for (const Method& method : methods) {
    std::uint8_t own = NO_MODE;
    for (const auto& [key, entry] : childOf(user, "private_operation_modes")) {
      const auto mode = entry.get<std::uint8_t>("operation_mode", NO_MODE);
      if (own == NO_MODE && mode >= method.first && mode <= method.last) own = mode;
    }
    writeNumber<std::uint8_t>(body, method.at, own);
  }
  return body;
}

void parseSettings(std::string_view body, ptree& user, const StoredData&) {
  decode(settings, body, user);
  ptree& modes = putEmpty(user, "private_operation_modes");
  for (const Method& method : methods) {
    const auto own = readNumber<std::uint8_t>(body, method.at);
    if (own == NO_MODE) continue;
    const std::size_t index = modes.size();
    ptree& mode = append(modes);
    mode.put("operation_method", method.method);
    mode.put("operation_mode", int{own});
    mode.put("index", index);
  }
}

const Layout name = {{{"name", 0, As::Text, 192}}};
const Layout pin = {{{"pin", 0, As::Blob, 32}}};

template <const Layout& layout>
Part buildField(const ptree& user) {
  const Field& field = layout.fields.front();
  if (user.get(field.key, "").empty()) return {};
  std::string body(field.value, '\0');
  encode(layout, user, body);
  return body;
}

template <const Layout& layout>
void parseField(std::string_view body, ptree& user, const StoredData&) {
  decode(layout, body, user);
}

void parsePhoto(std::string_view body, ptree& user, const StoredData&) {
  const auto size = readNumber<std::uint32_t>(body, 4);
  user.put("photo", quorvex::crypto::base64_encode(fieldOf(body, 8, size)));
}

// Entries without a count: as many as the part has room for.
template <class Fill>
std::string buildEntries(const ptree& user, const char* key, std::size_t size, Fill fill) {
  const ptree& entries = childOf(user, key);
  std::string body(size * entries.size(), '\0');
  std::size_t at = 0;
  for (const auto& [entryKey, entry] : entries) {
    fill(entry, body, at);
    at += size;
  }
  return body;
}

template <class Read>
void parseEntries(std::string_view body, ptree& user, const char* key, std::size_t size, Read read) {
  ptree& entries = putEmpty(user, key);
  for (; body.size() >= size; body.remove_prefix(size)) {
    read(body.substr(0, size), append(entries));
  }
}

Part buildCards(const ptree& user) {
  if (childOf(user, "cards").empty()) return {};
  return buildEntries(user, "cards", CARD_SIZE, [](const ptree& card, std::string& body, std::size_t at) {
    writeNumber<std::uint8_t>(body, at, card.get<std::uint8_t>("card_type.type", 1));
    writeNumber<std::uint8_t>(body, at + 1, 32);
    writeBytes(body, at + 2, 32, stringToCardId(card.get("card_id", "")));
  });
}

void parseCards(std::string_view body, ptree& user, const StoredData&) {
  parseEntries(body, user, "cards", CARD_SIZE, [](std::string_view record, ptree& card) {
    const auto type = readNumber<std::uint8_t>(record, 0);
    card.put("card_id", cardIdToString(fieldOf(record, 2, 32)));
    card.put("card_type.id", cardTypeId(type));
    card.put("card_type.type", int{type});
    if (cardTypeId(type) == WIEGAND_CARD) card.put("wiegand_format_id.id", 0);
  });
}

const Layout templates = {{{"template0", 4, As::Blob, 384}, {"template1", 388, As::Blob, 384}}};

Part buildFingerprints(const ptree& user) {
  const char* key = "fingerprint_templates";
  if (childOf(user, key).empty()) return {};
  return buildEntries(user, key, FINGERPRINT_SIZE,
                      [](const ptree& finger, std::string& body, std::size_t at) {
                        writeNumber<std::uint8_t>(body, at + 1, finger.get("finger_mask", false));
                        encode(templates, finger, body, at);
                      });
}

void parseFingerprints(std::string_view body, ptree& user, const StoredData&) {
  const char* key = "fingerprint_templates";
  parseEntries(body, user, key, FINGERPRINT_SIZE, [](std::string_view record, ptree& finger) {
    finger.put("finger_mask", int{readNumber<std::uint8_t>(record, 1)});
    decode(templates, record, finger);
  });
}

const Layout group = {{{"id", 0, As::U32}}};

// A user without groups gets an empty part, which takes away those that the terminal still has.
Part buildAccessGroups(const ptree& user) {
  if (!user.get_child_optional("access_groups")) return {};
  return buildEntries(user, "access_groups", 4, [](const ptree& entry, std::string& body, std::size_t at) {
    encode(group, entry, body, at);
  });
}

void parseAccessGroups(std::string_view body, ptree& user, const StoredData&) {
  parseEntries(body, user, "access_groups", 4,
               [](std::string_view record, ptree& entry) { decode(group, record, entry); });
}

void skip(std::string_view, ptree&, const StoredData&) {}

struct PartKind {
  std::uint32_t type;
  Part (*build)(const ptree& user);  // null: terminals are not sent this one
  void (*parse)(std::string_view body, ptree& user, const StoredData&);
  const char* sizeError;
};
constexpr PartKind partKinds[] = {
    {0x001, buildData, parseData, "invalid user data size: "},
    {0x002, buildSettings, parseSettings, "invalid user setting size: "},
    {0x004, buildField<name>, parseField<name>, "invalid name size: "},
    {0x008, nullptr, parsePhoto, "invalid user photo size: "},
    {0x010, buildField<pin>, parseField<pin>, "invalid pin size: "},
    {0x020, buildCards, parseCards, "invalid user card size: "},
    {0x040, buildFingerprints, parseFingerprints, "invalid user fingerprint size: "},
    {0x080, nullptr, skip, "invalid user face size: "},
    {0x100, buildAccessGroups, parseAccessGroups, "invalid user access group size: "},
};

std::string buildUser(const ptree& user) {
  QX2PayloadHeader header;
  std::string parts;
  for (const PartKind& kind : partKinds) {
    const Part body = kind.build ? kind.build(user) : Part();
    if (!body) continue;
    header.mask |= kind.type;
    parts += QX2PayloadHeader{kind.type, static_cast<std::uint32_t>(body->size())}.write() + *body;
  }
  header.size = parts.size();
  return header.write() + parts;
}

bool parsePart(const QX2PayloadHeader& part, std::string_view rest, ptree& user, const StoredData& stored) {
  for (const PartKind& kind : partKinds) {
    if (kind.type != part.mask) continue;
    try {
      kind.parse(fieldOf(rest, 0, part.size), user, stored);
      return true;
    } catch (const std::out_of_range&) {  // longer than its record, or shorter than its fields
      log(Error, "SYS") << kind.sizeError << part.size;
      return false;
    }
  }
  log(Debug, "SYS") << "unkown user mask: " << part.mask;
  return part.size <= rest.size();
}

bool parseUser(std::uint32_t mask, std::string_view parts, ptree& user, const StoredData& stored) {
  while (!parts.empty()) {
    QX2PayloadHeader part;  // stays empty, and is in no mask, when the record ends within it
    if (parts.size() >= HEADER_SIZE) part = QX2PayloadHeader::read(parts);
    if (!(part.mask & mask)) {
      log(Error, "SYS") << "invalid user mask: " << part.mask;
      return false;
    }
    parts.remove_prefix(HEADER_SIZE);
    if (part.size == 0) {
      log(Debug, "SYS") << "no user data for mask: " << part.mask;
      continue;
    }
    if (!parsePart(part, parts, user, stored)) {
      log(Error, "SYS") << "failed to parse payload: " << part.mask;
      return false;
    }
    parts.remove_prefix(part.size);
  }
  return true;
}

}  // namespace

bool buildUsers(packet& frame, const ptree& tree, std::uint32_t) {
  const ptree* users = find(tree, "UserCollection", "no UserCollection object");
  if (!users) return false;
  log(Debug, "SYS") << "num of users: " << users->size();
  std::uint32_t count = 0;
  for (const auto& [key, user] : *users) {
    if (user.get("user_id", "").empty()) {
      log(Error, "SYS") << "no user id";
      log(Warning, "SYS") << "User has insufficient information";
      continue;
    }
    frame.write(buildUser(user));
    ++count;
  }
  frame.setUInt32(QX2_PARAM1, count);
  return true;
}

std::vector<packet_ptr> DevicePacketBuilder::portionsOfUsers(const packet_ptr& frame) {
  std::vector<packet_ptr> portions;
  std::string_view rest = frame->payload();
  while (!rest.empty()) {
    std::uint32_t count = 0;
    std::size_t size = 0;
    while (size < rest.size()) {
      const std::size_t end = size + HEADER_SIZE + QX2PayloadHeader::read(rest.substr(size)).size;
      if (count > 0 && end > PORTION_SIZE) break;
      size = end;
      ++count;
    }
    const packet_ptr portion = packet::createCommandPacket(frame->getUInt16(QX2_CMD), 0);
    portion->setUInt16(QX2_OPTION, frame->getUInt16(QX2_OPTION));
    portion->setUInt32(QX2_PARAM1, count);
    portion->write(rest.substr(0, size));
    portions.push_back(portion);
    rest.remove_prefix(size);
  }
  return portions;
}

// A header {0, size} and user ids of 32 bytes; no payload at all stands for all users.
bool buildUserIDs(packet& frame, const ptree& tree, std::uint32_t) {
  const ptree* users = find(tree, "UserCollection", "no user collection object. get all users");
  if (!users) return true;
  log(Debug, "SYS") << "num of users: " << users->size();
  frame.setUInt32(QX2_PARAM1, users->size());
  frame.write(QX2PayloadHeader{0, static_cast<std::uint32_t>(32 * users->size())}.write());
  for (const auto& [key, user] : *users) {
    auto userId = user.get<std::string>("user_id", "");
    if (userId.empty()) {
      log(Warning, "SYS") << "no user id";
      return false;
    }
    userId.resize(32);
    frame.write(userId);
  }
  return true;
}

bool parseUsers(packet& frame, ptree& result, const StoredData& stored) {
  ptree rows;
  while (frame.seek() > HEADER_SIZE) {
    const auto header = QX2PayloadHeader::read(frame.read(HEADER_SIZE));
    if (header.size > frame.seek()) {
      log(Warning, "SYS") << "insufficient payload for one user";
      return false;
    }
    ptree& user = append(rows);
    if (!parseUser(header.mask, frame.read(header.size), user, stored)) return false;
    if (user.empty()) {
      log(Debug, "SYS") << "user is empty";
      rows.pop_back();
    }
  }
  result.put("UserCollection.total", frame.getUInt32(QX2_PARAM2));
  putEmpty(result, "UserCollection.rows").swap(rows);
  return true;
}

std::size_t DevicePacketParser::parsableSizeForUser(const packet_ptr& frame) {
  std::string_view rest = frame->payload();
  while (rest.size() > HEADER_SIZE) {
    const std::size_t size = QX2PayloadHeader::read(rest).size;
    if (size > rest.size() - HEADER_SIZE) break;
    rest.remove_prefix(HEADER_SIZE + size);
  }
  return frame->payload().size() - rest.size();
}
