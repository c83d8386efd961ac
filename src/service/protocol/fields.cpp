#include "service/protocol/fields.h"

#include "common/charset.h"
#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "data/date_time_util.h"

using quorvex::data::DateTimeUtil;

namespace {

template <class T>
T numberOf(const ptree& tree, const Field& field) {
  return field.rule == Rule::Required ? tree.get<T>(field.key)
                                      : tree.get<T>(field.key, static_cast<T>(field.value));
}

void encodeField(const Field& field, const ptree& tree, std::string& record, std::size_t at) {
  switch (field.as) {
    case As::U8:
      return writeNumber<std::uint8_t>(record, at, numberOf<std::uint8_t>(tree, field));
    case As::U16:
      return writeNumber<std::uint16_t>(record, at, numberOf<std::uint16_t>(tree, field));
    case As::U32:
      return writeNumber<std::uint32_t>(record, at, numberOf<std::uint32_t>(tree, field));
    case As::I16:
      return writeNumber<std::int16_t>(record, at, numberOf<std::int16_t>(tree, field));
    case As::I32:
      return writeNumber<std::int32_t>(record, at, numberOf<std::int32_t>(tree, field));
    case As::Low8:
      return writeNumber<std::uint8_t>(record, at, numberOf<std::uint32_t>(tree, field));
    case As::Low16:
      return writeNumber<std::uint16_t>(record, at, numberOf<std::uint32_t>(tree, field));
    case As::Flag:
      return writeNumber<std::uint8_t>(record, at, numberOf<bool>(tree, field));
    case As::Time:
      return writeNumber<std::uint32_t>(record, at, secondsOf(tree.get(field.key, "")).value_or(0));
    case As::Text:
      return writeBytes(record, at, field.value, tree.get(field.key, ""));
    case As::Blob:
      return writeBytes(record, at, field.value,
                        quorvex::crypto::base64_decode_fixed_len(tree.get(field.key, ""), field.value));
  }
}

std::string decodeField(const Field& field, std::string_view record, std::size_t at) {
  switch (field.as) {
    case As::U8:
    case As::Low8:
      return std::to_string(readNumber<std::uint8_t>(record, at));
    case As::U16:
    case As::Low16:
      return std::to_string(readNumber<std::uint16_t>(record, at));
    case As::U32:
      return std::to_string(readNumber<std::uint32_t>(record, at));
    case As::I16:
      return std::to_string(readNumber<std::int16_t>(record, at));
    case As::I32:
      return std::to_string(readNumber<std::int32_t>(record, at));
    case As::Flag:
      return readNumber<std::uint8_t>(record, at) ? "true" : "false";
    case As::Time: {
      const auto seconds = readNumber<std::uint32_t>(record, at);
      if (seconds == 0 && field.rule == Rule::Filled) return "";
      return DateTimeUtil::toRfc3339String(DateTimeUtil::fromPosix64(seconds));
    }
    case As::Text:
      return textOf(record, at, field.value);
    case As::Blob:
      return quorvex::crypto::base64_encode(fieldOf(record, at, field.value));
  }
  return "";
}

}  // namespace

void encode(const Layout& layout, const ptree& tree, std::string& record, std::size_t at) {
  for (const Field& field : layout.fields) {
    if (field.rule != Rule::ReadOnly) encodeField(field, tree, record, at + field.at);
  }
  for (const List& list : layout.lists) {
    const auto count = forEach(tree, list.key, list.most, [&](const ptree& entry, std::size_t i) {
      encode(list.entry, entry, record, at + list.at + list.size * i);
    });
    if (list.countAt != ALWAYS_FULL) writeNumber<std::uint8_t>(record, at + list.countAt, count);
  }
}

void decode(const Layout& layout, std::string_view record, ptree& tree, std::size_t at) {
  for (const Field& field : layout.fields) {
    if (field.rule == Rule::SendOnly) continue;
    const std::string value = decodeField(field, record, at + field.at);
    if (field.rule == Rule::Filled && (value.empty() || value == "0")) continue;
    tree.put(field.key, value);
  }
  for (const List& list : layout.lists) {
    std::size_t count = list.most;
    if (list.countAt != ALWAYS_FULL) {
      count = std::min<std::size_t>(count, readNumber<std::uint8_t>(record, at + list.countAt));
    }
    ptree& entries = putEmpty(tree, list.key);
    for (std::size_t i = 0; i < count; ++i) {
      decode(list.entry, record, append(entries), at + list.at + list.size * i);
    }
  }
}

std::optional<std::uint32_t> secondsOf(const std::string& text) {
  try {
    const auto time = DateTimeUtil::fromRfc3339String(text);
    if (time.is_special()) return {};
    const long long seconds = DateTimeUtil::toPosix64(time);
    return seconds < 0 ? 1 : std::min<long long>(seconds, std::numeric_limits<std::uint32_t>::max());
  } catch (const std::exception& e) {
    log(Warning, "SYS") << "no time: " << text << ": " << e.what();
    return {};
  }
}

std::string textOf(std::string_view record, std::size_t at, std::size_t width) {
  thread_local const quorvex::charset::converter utf8("UTF-8", "UTF-8");
  std::string text = readText(record, at, width);
  try {
    return utf8.convert(text);
  } catch (const std::runtime_error&) {  // in the character set of its country
    text.erase(std::remove_if(text.begin(), text.end(), [](char c) { return c & 0x80; }), text.end());
    return text;
  }
}

const ptree* find(const ptree& tree, const char* key, const char* missing) {
  const auto child = tree.get_child_optional(key);
  if (!child) log(Error, "SYS") << missing;
  return child.get_ptr();
}

const ptree& childOf(const ptree& tree, const char* key) {
  static const ptree none;
  const auto child = tree.get_child_optional(key);
  return child ? *child : none;
}

std::size_t forEach(const ptree& tree, const char* key, std::size_t most,
                    const std::function<void(const ptree&, std::size_t)>& take) {
  const ptree& array = childOf(tree, key);
  std::size_t count = 0;
  for (const auto& [name, element] : array) {
    if (count == most) {
      log(Warning, "SYS") << "too many " << key << ": " << array.size();
      break;
    }
    take(element, count++);
  }
  return count;
}

ptree& putEmpty(ptree& tree, const char* key) {
  return tree.put_child(key, ptree());
}

ptree& append(ptree& array) {
  if (ElementLimit::left == 0) throw std::length_error("too many elements");
  --ElementLimit::left;
  return array.push_back({"", ptree()})->second;
}
