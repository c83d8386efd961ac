#include "common/json_file.h"

#include <boost/property_tree/json_parser.hpp>
#include <sstream>

#include "common/file.h"

namespace quorvex {
namespace {

constexpr int maxNesting = 100;
// The longest body that a browser may send holds 150,000 when it enrols people with all their fingerprints.
// Each costs up to a kilobyte, until the request is answered.
constexpr int mostValues = 200000;

// The bytes of the character at this place. Throws when there is none: it is cut short, longer than need be,
// half of a pair, or beyond the last one. Browsers drop a connection that carries such a thing.
std::size_t characterSize(const std::string& text, std::size_t at) {
  constexpr char32_t least[] = {0, 0, 0x80, 0x800, 0x10000}, last = 0x10FFFF;
  const auto first = static_cast<unsigned char>(text[at]);
  if (first < 0x80) return 1;
  const std::size_t size = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  char32_t character = first & (0x7F >> size);
  bool valid = first >= 0xC0 && first < 0xF8 && size <= text.size() - at;
  for (std::size_t i = 1; valid && i < size; ++i) {
    valid = (text[at + i] & 0xC0) == 0x80;
    character = character << 6 | (text[at + i] & 0x3F);
  }
  if (valid && character >= least[size] && character <= last && (character < 0xD800 || character > 0xDFFF))
    return size;
  throw std::runtime_error("JSON is not UTF-8");
}

// Whether the value at this place is the list of what a group or a terminal's line holds. Who isn't in it any
// more leaves the group, or the site.
bool isMembers(const std::string& text, std::size_t at) {
  constexpr char blanks[] = " \t\r\n";
  const std::size_t colon = at == 0 ? text.npos : text.find_last_not_of(blanks, at - 1);
  if (colon == 0 || colon == text.npos || text[colon] != ':') return false;
  const std::size_t end = text.find_last_not_of(blanks, colon - 1) + 1;
  for (const std::string key : {"\"users\"", "\"user_groups\"", "\"devices\"", "\"device_groups\"",
                                "\"channels\"", "\"slave_devices\""})
    if (end >= key.size() && text.compare(end - key.size(), key.size(), key) == 0) return true;
  return false;
}

// Refuses what the reader cannot bear. It would make null the word "null", so that becomes an empty list,
// which is the same to it as the empty text.
void prepare(std::string& text) {
  int depth = 0, values = 1;
  bool inString = false;
  for (std::size_t i = 0; i < text.size(); i += characterSize(text, i)) {
    const char c = text[i];
    if (inString) {
      if (c == '\\')
        ++i;
      else if (c == '"')
        inString = false;
    } else if (c == '"') {
      inString = true;
    } else if (c == '[' || c == '{' || c == ',') {
      if (++values > mostValues) throw std::runtime_error("JSON holds too many values");
      if (c != ',' && ++depth > maxNesting) throw std::runtime_error("JSON is nested too deeply");
    } else if (c == ']' || c == '}') {
      --depth;
    } else if (text.compare(i, 4, "null") == 0) {
      if (isMembers(text, i)) throw std::runtime_error("JSON has null for a list of members");
      text.replace(i, 4, "[]  ");
      i += 3;
    }
  }
}

}  // namespace

ptree parseJson(const std::string& text) {
  std::string prepared = text;
  prepare(prepared);
  std::istringstream in(prepared);
  ptree tree;
  boost::property_tree::read_json(in, tree);
  return tree;
}

std::string writeJson(const ptree& tree, bool indented) {
  std::ostringstream out;
  boost::property_tree::write_json(out, tree, indented);
  return out.str();
}

void putObjects(const ptree& from, ptree& to) {
  for (const auto& [key, child] : from)
    if (!child.empty()) to.put_child(key, child);
}

ptree readJsonFile(const std::string& path) {
  return parseJson(readFile(path));
}

void writeJsonFile(const std::string& path, const ptree& tree) {
  writeFile(path, writeJson(tree));
}

}  // namespace quorvex
