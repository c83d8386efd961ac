#include "data/user_csv.h"

#include <algorithm>
#include <charconv>

#include "data/date_time_util.h"
#include "data/utf8.h"

namespace quorvex::data {
namespace {

const Field* fieldOf(const std::string& key) {
  for (const Field& field : User::fields().rows()) {
    const bool inCells = !field.part() || field.index == User::_USER_GROUP_ID;
    if (field.json == key && inCells && field.index < User::_PIN_EXISTS) return &field;
  }
  return nullptr;
}

std::uint32_t toNumber(const std::string& cell) {
  std::uint32_t number = 0;
  const auto [end, error] = std::from_chars(cell.data(), cell.data() + cell.size(), number);
  if (error != std::errc() || end != cell.data() + cell.size())
    throw std::runtime_error("no number: " + cell);
  return number;
}

// A cell keeps to its line, and is enclosed in quotes where it would end too early or has quotes itself.
std::string quoted(const std::string& text) {
  std::string cell;
  bool lineEnd = false;
  for (const char c : text) {
    const bool follows = lineEnd;
    lineEnd = c == '\r' || c == '\n';
    if (!lineEnd)
      cell += c;
    else if (!follows)
      cell += ' ';
    if (c == '"') cell += c;
  }
  return cell.find_first_of(",\"") == std::string::npos ? cell : '"' + cell + '"';
}

void setField(User& user, const Field& field, const std::string& cell) {
  switch (field.type) {
    case Text:
    case PinText:
    case PasswordText:
    case Time:
      return user.setValue(field.index, Value(cell));
    case Flag:
      return user.setValue(field.index, static_cast<std::uint8_t>(toNumber(cell)) != 0);
    case Int16:
    case Code:
      return user.setValue(field.index, static_cast<std::int16_t>(toNumber(cell)));
    default:
      return user.setValue(field.index, toNumber(cell));
  }
}

// Whether a form would take the cell too.
bool setChecked(User& user, const Field& field, const std::string& cell) {
  try {
    setField(user, field, cell);
    user.check(field.index);
    const Limit* const limit = std::get_if<Limit>(&field.more);
    if (!limit || (cell.size() <= limit->bytes && utf8length(cell) <= limit->characters)) return true;
  } catch (const std::exception&) {
  }
  user.reset(field.index);
  return false;
}

std::string cutTo(const Limit& limit, std::string text) {
  cutUtf8(text, limit.bytes);
  while (utf8length(text) > limit.characters) cutUtf8(text, text.size() - 1);
  return text;
}

}  // namespace

UserCsv::UserCsv(const ptree& columns, const std::string& charset) {
  for (const auto& [name, column] : columns) {
    const std::string key = column.get<std::string>("json_column_name");
    columns_.push_back({key, fieldOf(key)});
  }
  if (charset != "UTF-8") converter_ = std::make_unique<charset::converter>(charset, "UTF-8");
}

std::string UserCsv::convert(const std::string& text) const {
  return converter_ ? converter_->convert(text) : text;
}

void UserCsv::writeHeader(csv::ofstream& out) const {
  if (columns_.empty()) return;
  for (const Column& column : columns_) out << convert(column.key);
  out.endRow();
}

void UserCsv::write(const User& user, csv::ofstream& out) const {
  if (columns_.empty()) return;
  for (const Column& column : columns_) out << (column.field ? cellOf(user, *column.field) : "");
  out.endRow();
}

std::string UserCsv::cellOf(const User& user, const Field& field) const {
  switch (field.type) {
    case Text:
      return field.index == User::_PHOTO ? "" : convert(quoted(user.getValueString(field.index)));
    case PinText:
    case PasswordText:  // a digest, which is nobody's business
      return "";
    case Time:
      return DateTimeUtil::toSimpleString(user.getValueDateTime(field.index));
    default:
      return std::to_string(user.getValueInt(field.index));
  }
}

void UserCsv::readHeader(const std::vector<std::string>& names) {
  for (Column& column : columns_) {
    const auto found = std::find(names.rbegin(), names.rend(), column.key);
    column.cell = names.rend() - found - 1;  // beyond every row when the file lacks it
  }
}

User UserCsv::read(const std::vector<std::string>& cells, std::string& leftOut) const {
  User user;
  for (const Column& column : columns_) {
    if (!column.field || column.cell >= cells.size() || cells[column.cell].empty()) continue;
    const std::string& cell = cells[column.cell];
    switch (const int index = column.field->index) {
      case User::_NM:
      case User::_TITLE:
      case User::_PHONE:
      case User::_EMAIL:
      case User::_LOGIN_ID:
      case User::_SECURITY_LEVEL:
      case User::_DISPLAY_MESSAGE:
        if (setChecked(user, *column.field, cell)) break;
        leftOut += (leftOut.empty() ? "" : ", ") + column.key;
        if (index == User::_NM) user.setValue(index, cutTo(std::get<Limit>(column.field->more), cell));
        break;
      case User::_START_DATETIME:
      case User::_EXPIRY_DATETIME:
        user.setValue(index, User::nearestPeriodTime(DateTimeUtil::fromSimpleString(cell)));
        break;
      case User::_USER_ID:
        User::checkUserId(cell);
        [[fallthrough]];
      default:
        setField(user, *column.field, cell);
    }
  }
  if (user.isSet(User::_EXPIRY_DATETIME)) user.check(User::_EXPIRY_DATETIME);
  return user;
}

}  // namespace quorvex::data
