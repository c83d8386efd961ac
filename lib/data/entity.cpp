#include "data/entity.h"

#include <algorithm>
#include <boost/algorithm/string/predicate.hpp>
#include <cerrno>
#include <cstdlib>
#include <limits>
#include <sstream>

#include "common/logger.h"
#include "data/date_time_util.h"
#include "data/utf8.h"

namespace quorvex::data {
namespace {

std::optional<std::int64_t> toInteger(const std::string& text, std::int64_t least, std::int64_t most) {
  char* end = nullptr;
  errno = 0;
  const std::int64_t number = std::strtoll(text.c_str(), &end, 10);
  if (end == text.c_str() || errno != 0) return std::nullopt;
  if (text.find_first_not_of(" \t\r\n", end - text.c_str()) != std::string::npos) return std::nullopt;
  if (number < least || number > most) return std::nullopt;
  return number;
}

template <class Number>
std::optional<std::int64_t> toInteger(const std::string& text) {
  return toInteger(text, std::numeric_limits<Number>::min(), std::numeric_limits<Number>::max());
}

void checkLength(std::string& text, const Limit& limit) {
  if (text.size() > limit.bytes || utf8length(text) > limit.characters) {
    if (limit.code) throw DataException(limit.code);
    throw std::runtime_error(limit.message);
  }
  text.resize(std::min(text.size(), text.find('\0')));
}

// Nothing for a text that does not convert: the key then counts as absent.
std::optional<Value> parse(const Field& field, const std::string& text) {
  switch (field.type) {
    case Int16:
      return toInteger<std::int16_t>(text);
    case Int32:
      return toInteger<std::int32_t>(text);
    case UInt32:
      return toInteger<std::uint32_t>(text);
    case Flag:
      if (text == "true" || text == "1") return std::int64_t(1);
      if (text == "false" || text == "0") return std::int64_t(0);
      return std::nullopt;
    case Code: {
      const std::optional<std::int64_t> number = toInteger<std::int32_t>(text);
      if (!number) return std::nullopt;
      const Codes& codes = std::get<Codes>(field.more);
      return *number >= 0 && *number < std::int64_t(codes.words.size()) ? *number : codes.otherwise;
    }
    case Time:
    case Seconds:
      return DateTimeUtil::fromRfc3339String(text);
    case PlainTime:
      return DateTimeUtil::fromSimpleString(text);
    default: {
      std::string value = text;
      if (const Limit* limit = std::get_if<Limit>(&field.more)) checkLength(value, *limit);
      return value;
    }
  }
}

void requireListOfObjects(const ptree& node) {
  const auto isWrong = [](const ptree::value_type& element) {
    return !element.first.empty() || !element.second.data().empty();
  };
  if (!node.data().empty() || std::any_of(node.begin(), node.end(), isWrong))
    throw std::runtime_error("no list of objects");
}

bool isNoTime(const Value& value) {
  const auto* const time = std::get_if<ptime>(&value);
  return time && time->is_special();
}

std::string render(const Field& field, Value value) {
  if (const auto* number = std::get_if<std::int64_t>(&value))
    return field.type == Flag ? (*number ? "true" : "false") : std::to_string(*number);
  if (auto* text = std::get_if<std::string>(&value)) return std::move(*text);
  if (const auto* time = std::get_if<ptime>(&value))
    return field.type == PlainTime ? DateTimeUtil::toSimpleString(*time)
                                   : DateTimeUtil::toRfc3339String(*time);
  return field.type <= UInt32 || field.type == Code ? "0" : field.type == Flag ? "false" : "";
}

using Path = std::vector<ptree::value_type>;

const ptree* find(const ptree* tree, const Path& path) {
  for (const auto& step : path) {
    const auto child = tree->find(step.first);
    if (child == tree->not_found()) return nullptr;
    tree = &child->second;
  }
  return tree;
}

// A new node, in the objects that are there already.
ptree& append(ptree* tree, const Path& path) {
  for (const auto& step : path) {
    const auto child = &step == &path.back() ? tree->not_found() : tree->find(step.first);
    tree = child == tree->not_found() ? &tree->push_back(step)->second : &child->second;
  }
  return *tree;
}

}  // namespace

int Codes::numberOf(const std::string& word) const {
  const auto found = std::find_if(words.begin(), words.end(), [&](const std::string& known) {
    return known == word || (anyCase && boost::iequals(known, word));
  });
  return found == words.end() ? otherwise : static_cast<int>(found - words.begin());
}

const std::string& Codes::wordOf(std::int64_t number) const {
  return words.at(number >= 0 && number < std::int64_t(words.size()) ? number : otherwise);
}

Fields::Fields(std::initializer_list<Field> rows) : rows_(rows) {
  for (std::size_t i = 0; i < rows_.size(); ++i) {
    std::istringstream json(rows_[i].json);
    for (std::string key; std::getline(json, key, '.');) rows_[i].path.push_back({key, ptree()});

    const std::size_t index = rows_[i].index;
    if (index >= positions_.size()) positions_.resize(index + 1, -1);
    positions_[index] = static_cast<int>(i);
    int& latest = columns_.emplace(rows_[i].column, rows_[i].index).first->second;
    latest = std::max(latest, rows_[i].index);
  }
}

const Field* Fields::at(int index) const {
  if (index < 0 || index >= static_cast<int>(positions_.size()) || positions_[index] < 0) return nullptr;
  return &rows_[positions_[index]];
}

const Field* Fields::byColumn(const std::string& column) const {
  const auto found = columns_.find(column);
  return found == columns_.end() ? nullptr : at(found->second);
}

std::string Fields::toDBColumnName(const std::string& json) const {
  if (json.empty()) return "";  // as is the key of fields that browsers don't see
  for (std::size_t index = 0; index < positions_.size(); ++index) {
    const Field* const field = at(static_cast<int>(index));
    if (field && (field->json == json || (field->type == Reference && field->json + ".id" == json)))
      return field->column;
  }
  return "";
}

void Entity::load(const ptree& tree) {
  reset();
  auto next = tree.begin();  // most texts have the table's order, which spares the search
  for (const Field& field : table().rows()) {
    if (field.rules & NoLoad) continue;
    if (next != tree.end() && next->first == field.json)
      loadField(field, next++->second);
    else if (const ptree* const node = find(&tree, field.path))
      loadField(field, *node);
  }
}

void Entity::loadField(const Field& field, const ptree& node) try {
  if (const Part* part = field.part()) {
    if (field.rules & Strict) requireListOfObjects(node);
    part->load(*this, node, *part);
    store(field.index, std::int64_t(1));
  } else {
    std::optional<Value> value;
    if (node.empty()) value = parse(field, node.data());  // else an object where a plain value belongs
    const bool isRead = value && !isNoTime(*value), isEmpty = node.empty() && node.data().empty();
    if ((field.rules & Strict) && !isRead && !isEmpty) throw std::runtime_error("cannot read " + field.json);
    if (!value) return;
    store(field.index, std::move(*value));
  }
  check(field.index);
} catch (const DataException&) {
  log(Error, "SYS") << "refused \"" << field.json << '"';  // the reply has no more than a code
  throw;
}

void Entity::save(ptree& tree) const {
  write(tree, [](const Field&) { return true; });
}

void Entity::saveMandatory(ptree& tree) const {
  write(tree, [](const Field& field) { return (field.rules & Short) != 0; });
}

void Entity::save(ptree& tree, const std::vector<std::string>& keys) const {
  write(tree, [&](const Field& field) {
    return (field.rules & Short) || std::find(keys.begin(), keys.end(), field.json) != keys.end();
  });
}

void Entity::write(ptree& tree, const Wanted& wanted) const {
  for (const Field& field : table().rows())
    if (!(field.rules & NoSave) && wanted(field) && written(field.index)) saveField(field, tree);
}

void Entity::saveField(const Field& field, ptree& tree) const {
  const bool set = isSet(field.index) || (field.rules & Always);
  if (const Part* part = field.part()) {
    ptree child;
    if ((set || !part->always) && part->save(*this, child, *part)) append(&tree, field.path).swap(child);
  } else if (set) {
    Value value = getValue(field.index);
    if (!isNoTime(value)) append(&tree, field.path).data() = render(field, std::move(value));
  }
}

void Entity::store(int index, Value value) {
  if (index >= static_cast<int>(values_.size())) values_.resize(index + 1);
  values_[index] = std::move(value);
}

void Entity::setValue(int index, const Value& value) {
  const Field* const field = table().at(index);
  if (!field) return;
  if (const Part* part = field->part()) {
    if (field->type == Reference) part->setId(*this, value);
    return store(index, std::int64_t(1));
  }
  const auto* const text = std::get_if<std::string>(&value);
  const auto* const number = std::get_if<std::int64_t>(&value);
  if (text && (field->type == Time || field->type == PlainTime)) {
    store(index, DateTimeUtil::fromSimpleString(*text));
  } else if (number && field->type == Seconds) {
    store(index, DateTimeUtil::fromPosix64(*number));
  } else if (const Limit* limit = std::get_if<Limit>(&field->more); text && limit) {
    std::string cut = *text;
    cutUtf8(cut, limit->bytes);
    store(index, std::move(cut));
  } else {
    store(index, value);
  }
}

bool Entity::isSet(int index) const {
  return index >= 0 && index < static_cast<int>(values_.size()) &&
         !std::holds_alternative<std::monostate>(values_[index]);
}

Value Entity::getValue(int index) const {
  const Field* const field = table().at(index);
  if (!field) return {};
  if (const Part* part = field->part()) return part->getId(*this);
  return isSet(index) ? values_[index] : Value();
}

std::int64_t Entity::getValueInt(int index, std::int64_t otherwise) const {
  const Value value = getValue(index);
  const auto* const number = std::get_if<std::int64_t>(&value);
  return number ? *number : otherwise;
}

std::string Entity::getValueString(int index) const {
  const Value value = getValue(index);
  const auto* const text = std::get_if<std::string>(&value);
  return text ? *text : "";
}

ptime Entity::getValueDateTime(int index) const {
  const Value value = getValue(index);
  const auto* const time = std::get_if<ptime>(&value);
  return time ? *time : ptime();
}

void Entity::reset() {
  values_.clear();
  for (const Field& field : table().rows())
    if (const Part* part = field.part()) part->clear(*this);
}

void Entity::reset(int index) {
  const Field* const field = table().at(index);
  if (const Part* part = field ? field->part() : nullptr) part->clear(*this);
  if (isSet(index)) values_[index] = Value();
}

std::vector<const Field*> Entity::getArguments() const {
  std::vector<const Field*> fields;
  for (const Field& field : table().rows())
    if (*field.column && !(field.rules & Joined) && isSet(field.index)) fields.push_back(&field);
  return fields;
}

}  // namespace quorvex::data
