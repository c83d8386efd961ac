#include "common/json_file.h"

#include <boost/property_tree/json_parser.hpp>
#include <sstream>

#include "common/file.h"

namespace quorvex {
namespace {

constexpr int maxNesting = 100;

void checkNesting(const std::string& text) {
  int depth = 0;
  bool inString = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (inString) {
      if (c == '\\')
        ++i;
      else if (c == '"')
        inString = false;
    } else if (c == '"') {
      inString = true;
    } else if (c == '[' || c == '{') {
      if (++depth > maxNesting) throw std::runtime_error("JSON is nested too deeply");
    } else if (c == ']' || c == '}') {
      --depth;
    }
  }
}

}  // namespace

ptree parseJson(const std::string& text) {
  checkNesting(text);
  std::istringstream in(text);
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
