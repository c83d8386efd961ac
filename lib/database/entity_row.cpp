#include "database/entity_row.h"

#include "common/crypto/encoding.h"
#include "common/crypto/symmetric.h"
#include "common/logger.h"
#include "data/common_util.h"
#include "data/date_time_util.h"

namespace quorvex::database {
namespace {

using data::CommonUtil;
using data::DateTimeUtil;
using data::Field;
using data::Value;

constexpr int invalidTemplate = 65650;
constexpr std::size_t digestLength = 44;

// Templates are enciphered as whole records; the zeros that fill them up are no part of the template.
std::string decipherTemplate(const std::string& bytes) {
  std::string record = crypto::symmetric::decryptAES(bytes, CommonUtil::_ENCRYPT_KEY);
  record.resize(record.find_last_not_of('\0') + 1);
  return crypto::base64_encode(record);
}

Cell encipherTemplate(const Field& field, const std::string& text) {
  const std::size_t size = std::get<data::Record>(field.more).bytes;
  std::string record = crypto::base64_decode(text);
  if (record.size() > size) {
    // A finger has "template0" and "template1", a face has "template".
    const std::string name =
        field.json == "template" ? "face template" : std::string("finger template ") + field.json.back();
    log(Error, "SYS") << "error : invalid " << name << " size : " << record.size();
    throw DatabaseException(invalidTemplate);
  }
  record.resize(size);
  return Blob{crypto::symmetric::encryptAES(record, CommonUtil::_ENCRYPT_KEY)};
}

Value valueOf(const Row& row, int column, const Field& field) {
  switch (field.type) {
    case data::Int16:
    case data::Int32:
    case data::UInt32:
    case data::Reference:
      return row.get<std::int64_t>(column);
    case data::Flag:
      return std::int64_t(row.get<bool>(column));
    case data::Code:
      return std::int64_t(std::get<data::Codes>(field.more).numberOf(row.get<std::string>(column)));
    case data::Time:
    case data::PlainTime:
      return row.get<ptime>(column);
    case data::Seconds:
      return DateTimeUtil::fromPosix64(row.get<std::int64_t>(column));
    case data::Base64:
      return crypto::base64_encode(row.get<std::string>(column));
    case data::Template:
      return decipherTemplate(row.get<std::string>(column));
    case data::Text:
    case data::PasswordText:
    case data::PinText:
      return row.get<std::string>(column);
    case data::Relation:
      break;
  }
  return {};
}

bool isEmptyText(const Value& value) {
  const auto* const text = std::get_if<std::string>(&value);
  return text && text->empty();
}

Cell numberCell(const Field& field, std::int64_t number) {
  if (field.type == data::Flag) return std::string(number ? "Y" : "N");
  if (field.type != data::Code) return number;
  const std::string& word = std::get<data::Codes>(field.more).wordOf(number);
  return word.empty() ? Cell() : word;
}

Cell textCell(const Field& field, const std::string& text) {
  switch (field.type) {
    case data::PasswordText:
      return crypto::keys::encryptSHA256Base64(text, CommonUtil::_HASH_KEY);
    case data::PinText:  // terminals send digests, which stay as they are
      if (text.size() >= digestLength) return text;
      return crypto::keys::encryptSHA256Base64(text, CommonUtil::_DEVICE_HASH_KEY);
    case data::Base64:
      return Blob{crypto::base64_decode(text)};
    case data::Template:
      return encipherTemplate(field, text);
    default:
      return text;
  }
}

}  // namespace

void read(const Row& row, data::Entity& entity, Missing missing) {
  const int columns = static_cast<int>(row.names().size());
  for (int i = 0; i < columns; ++i) {
    const Field* const field = entity.table().byColumn(row.names()[i]);
    if (!field) continue;
    const Value value = row.isNull(i) ? Value() : valueOf(row, i, *field);
    if (!std::holds_alternative<std::monostate>(value) && !isEmptyText(value))
      entity.setValue(field->index, value);
    else if (missing != LeaveUnset && field->type <= data::Flag)
      entity.setValue(field->index, 0);
    else if (missing == SetZero && field->type == data::Code)
      entity.setValue(field->index, std::get<data::Codes>(field->more).otherwise);
    else if (missing == SetEmpty && field->type == data::Text)
      entity.setValue(field->index, "");
  }
}

Cell cellOf(const data::Entity& entity, const Field& field) {
  const Value value = entity.getValue(field.index);
  if (const auto* number = std::get_if<std::int64_t>(&value)) return numberCell(field, *number);
  if (const auto* time = std::get_if<ptime>(&value)) {
    if (time->is_special()) return {};
    if (field.type == data::Seconds) return std::int64_t(DateTimeUtil::toPosix64(*time));
    return DateTimeUtil::toSimpleString(*time);
  }
  const auto* const text = std::get_if<std::string>(&value);
  return text && !text->empty() ? textCell(field, *text) : Cell();
}

Columns::Columns(const data::Entity& entity) {
  for (const Field* field : entity.getArguments()) set(field->column, cellOf(entity, *field));
}

Columns& Columns::set(const char* column, Cell value) {
  columns_.emplace_back(column, std::move(value));
  return *this;
}

Columns& Columns::set(const char* column, const Sql& expression) {
  columns_.emplace_back(column, expression);
  return *this;
}

Columns& Columns::nextVersion(const char* table) {
  set("LSTMOD", Sql{std::string("(SELECT IFNULL(MAX(LSTMOD), 0) + 1 FROM ") + table + ")"});
  return set("LSTMODDT", DateTimeUtil::getCurrentTimeString());
}

Columns& Columns::deletion(const char* table) {
  set("DEL", std::string("Y")).set("DELDT", DateTimeUtil::getCurrentTimeString());
  return nextVersion(table);
}

bool Columns::insert(Connection* connection, const char* table, Duplicates duplicates) const {
  Statement statement(connection);
  statement << Sql{duplicates == SkipDuplicates ? "INSERT OR IGNORE INTO " : "INSERT INTO "} << Sql{table}
            << " (";
  const char* separator = "";
  for (const auto& [name, value] : columns_) {
    statement << Sql{separator} << Sql{name};
    separator = ", ";
  }
  statement << ") VALUES (";
  separator = "";
  for (const auto& [name, value] : columns_) {
    statement << Sql{separator};
    std::visit([&](const auto& v) { statement << v; }, value);
    separator = ", ";
  }
  statement << ")";
  return statement.run();
}

Statement& operator<<(Statement& statement, const Columns& columns) {
  const char* separator = "";
  for (const auto& [name, value] : columns.columns_) {
    statement << Sql{separator} << Sql{name} << " = ";
    std::visit([&](const auto& v) { statement << v; }, value);
    separator = ", ";
  }
  return statement;
}

}  // namespace quorvex::database
