#include "report/report_json_handler.h"

#include <boost/algorithm/string/replace.hpp>
#include <boost/date_time/posix_time/posix_time.hpp>
#include <cstdlib>
#include <iomanip>
#include <sstream>
#include <stdexcept>

#include "common/file.h"
#include "common/logger.h"
#include "data/date_time_util.h"

using quorvex::ptree;
using quorvex::data::DateTimeUtil;
using Field = CReportJsonHandler::Field;

namespace {

// "yyyy/MM/dd hh:mm a" is "%Y/%m/%d %I:%M %p".
std::string toStrftime(std::string format) {
  constexpr const char* parts[][2] = {{"yyyy", "%Y"}, {"MM", "%m"}, {"dd", "%d"}, {"HH", "%H"},
                                      {"hh", "%I"},   {"mm", "%M"}, {"ss", "%S"}, {"a", "%p"}};
  for (const auto& [from, to] : parts) boost::replace_all(format, from, to);
  return format;
}

long numberIn(const std::string& text, int base = 10) {
  if (text == "true" || text == "false") return text == "true";
  return std::strtol(text.c_str(), nullptr, base);
}

// Entries like "1=On" and "true=On"; the numbers are hexadecimal. The first text of a number counts.
std::map<long, std::string> textsOf(const ptree& entries) {
  std::map<long, std::string> texts;
  for (const auto& [index, entry] : entries) {
    std::vector<std::string> words;
    std::istringstream in(entry.data());
    for (std::string word; std::getline(in, word, '=');)
      if (!word.empty()) words.push_back(word.erase(0, word.find_first_not_of(' ')));
    if (words.size() > 1) texts.emplace(numberIn(words[0], 16), words[1]);
  }
  return texts;
}

// "Staff(2)": the first name, or without names the first id, and how many there are.
std::string summaryOf(const Field&, const ptree& objects) {
  const std::string number = objects.size() > 1 ? "(" + std::to_string(objects.size()) + ")" : "";
  for (const char* key : {"name", "id"})
    for (const auto& [index, object] : objects)
      if (const auto text = object.get_optional<std::string>(key)) return *text + number;
  return number;
}

std::string textOf(const Field& field, const ptree& value) {
  const auto text = field.texts.find(numberIn(value.data()));
  return text == field.texts.end() ? "" : text->second;
}

std::string highestBitOf(const Field& field, const ptree& value) {
  std::string highest;
  for (const auto& [bits, text] : field.texts)
    if ((bits & numberIn(value.data())) == bits) highest = text;
  return highest;
}

std::string timeOf(const Field& field, const ptree& value) {
  const auto time =
      DateTimeUtil::fromRfc3339String(value.data()) + boost::posix_time::seconds(field.timeZone);
  if (time.is_special()) return "not-a-date-time";
  const std::tm parts = to_tm(time);
  std::ostringstream text;
  text << std::put_time(&parts, field.timeFormat.c_str());
  return text.str();
}

// Lists may be counted: "doors.count".
std::string countOf(const std::string& name, const ptree& row) {
  const std::size_t dot = name.rfind('.');
  if (dot == std::string::npos || name.substr(dot) != ".count") return "";
  const auto list = row.get_child_optional(name.substr(0, dot));
  return list ? std::to_string(list->size()) : "";
}

std::string valueOf(const Field& field, const ptree& row) {
  using Show = std::string(const Field&, const ptree& value);
  static const std::map<std::string, Show*> types{
      {"objects", summaryOf}, {"enum", textOf}, {"mask", highestBitOf}, {"datetime", timeOf}};
  const auto value = row.get_child_optional(field.name);
  if (const auto type = types.find(field.type); type != types.end())
    return value ? type->second(field, *value) : "";
  return value ? value->data() : countOf(field.name, row);
}

// The engine knows no quotes.
std::string cell(std::string text) {
  for (char& c : text)
    if (c == ',')
      c = '.';
    else if (c == '\n' || c == '\r')
      c = ' ';
  return text;
}

// Of {"DoorCollection": {"total": ..., "rows": [{...}, ...]}}, as this server writes it. Parsed all at once,
// a long list would take ten times the memory of its text.
template <class Use>
void forEachRow(const std::string& data, const std::string& collection, Use use) {
  std::size_t at = data.find("\"" + collection + "\"");
  if (at != data.npos) at = data.find("\"rows\"", at);
  if (at == data.npos) {
    log(Warning, "SYS") << "a report without rows: the view asks for \"" << collection << "\"";
    return;
  }
  int depth = 0;
  bool inString = false;
  for (std::size_t i = at + 6, start = i; i < data.size(); ++i) {
    const char c = data[i];
    if (c == '"') inString = !inString;
    if (inString) {
      if (c == '\\') ++i;
    } else if (c == '{') {
      if (depth++ == 0) start = i;
    } else if (c == '}' || c == ']') {
      if (depth == 0) return;
      if (c == '}' && --depth == 0) use(quorvex::parseJson(data.substr(start, i + 1 - start)));
    }
  }
}

}  // namespace

CReportJsonHandler::CReportJsonHandler(const ptree& view) {
  groupField_ = groupTitle_ = view.get("group_field", "");
  const ptree none;
  for (const auto& [index, shown] : view.get_child("display_fields", none)) {
    Field field;
    field.name = shown.get("name", "");
    field.displayName = shown.get("display_name", "");
    field.type = shown.get("display_type", "");
    std::istringstream(shown.get("width", "0")) >> field.width;
    if (field.name == groupField_) groupTitle_ = field.displayName;
    field.timeZone = shown.get("time_zone", 0);
    field.timeFormat = toStrftime(shown.get("time_format", ""));
    const auto texts = shown.get_child_optional("enum");
    if (texts)
      field.texts = textsOf(*texts);
    else if (field.type == "enum" || field.type == "mask")
      break;  // a view is read as far as it is sound
    fields_.push_back(field);
  }
}

void CReportJsonHandler::loadData(const std::string& data, const std::string& path,
                                  const std::string& collection) {
  constexpr std::size_t longest = 50 << 20;  // the view comes from a browser, and decides how long a row is
  std::string lines;
  forEachRow(data, collection, [&](const ptree& row) {
    for (const Field& field : fields_) lines += cell(valueOf(field, row)) + ",";
    if (!groupField_.empty()) lines += cell(row.get(groupField_, ""));
    lines += "\n";
    grouped_ = !groupField_.empty();
    if (lines.size() > longest) throw std::runtime_error("a report is too long");
  });
  quorvex::writeFile(path, lines, 0600);
}
