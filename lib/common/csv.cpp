#include "common/csv.h"

#include <algorithm>
#include <boost/algorithm/string/replace.hpp>
#include <stdexcept>

#include "common/logger.h"

namespace quorvex {

bool CsvParser::init(const std::string& path) {
  columnNames_.clear();
  converter_.reset();
  file_ = std::ifstream(path, std::ios::binary);
  std::string mark(3, '\0');
  file_.read(mark.data(), 3);
  if (!file_.is_open() || file_.bad()) {  // a folder opens, but does not read
    log(Error, "SYS") << "Fatal error : unable to open input file " << path;
    return false;
  }
  file_.clear();
  marked_ = mark == "\xEF\xBB\xBF";
  if (!marked_) file_.seekg(0);

  try {
    for (int i = 0; i < linesToSkip && hasMore(); ++i) {
      std::vector<std::string> names = get_row();
      if (std::string& last = names.back(); !last.empty() && last.back() == '\r') last.pop_back();
      columnNames_.insert(columnNames_.end(), names.begin(), names.end());
    }
    return true;
  } catch (const std::length_error& e) {
    log(Error, "SYS") << path << " has no column names: " << e.what();
    return false;
  }
}

// A file from a browser may be a single line.
std::string CsvParser::readLine() {
  constexpr std::size_t longest = 1 << 20;
  std::string line;
  std::size_t size = 0;
  for (int c; (c = file_.rdbuf()->sbumpc()) != std::ifstream::traits_type::eof(); ++size) {
    if (static_cast<char>(c) == terminator_) break;
    if (size < longest) line += static_cast<char>(c);
  }
  if (size > longest) throw std::length_error("a line is too long");
  return line;
}

std::vector<std::string> CsvParser::get_row() {
  constexpr std::size_t mostFields = 1000;
  std::string line = readLine();
  line.erase(std::find(line.begin(), line.end(), '\0'), line.end());
  // UTF-8 is converted, too: the file may be none.
  if (!converter_) converter_ = std::make_unique<charset::converter>("UTF-8", marked_ ? "UTF-8" : charset);
  line = converter_->convert(line);
  if (quote_ && !line.empty() && line.back() == '\r') line.pop_back();

  std::vector<std::string> fields;
  std::size_t start = 0;
  bool enclosed = false;
  for (std::size_t i = 0; i < line.size(); ++i) {
    if (quote_ && line[i] == quote_) enclosed = !enclosed;
    if (line[i] != separator_ || enclosed) continue;
    if (fields.size() + 1 == mostFields) throw std::length_error("a line has too many fields");
    fields.push_back(field(line.substr(start, i - start)));
    start = i + 1;
  }
  fields.push_back(field(line.substr(start)));
  return fields;
}

std::string CsvParser::field(std::string text) const {
  if (!quote_) return text;
  if (text.size() >= 2 && text.front() == quote_ && text.back() == quote_)
    text = text.substr(1, text.size() - 2);
  boost::replace_all(text, "\"\"", "\"");
  return text;
}

namespace csv {

void requireCharset(const std::string& charset) {
  const std::string signs = "\"0,a\n";
  if (charset::converter(charset, "UTF-8").convert(signs) != signs)
    throw std::runtime_error("no character set for CSV files: " + charset);
}

bool ofstream::close() {
  file_.close();
  return !file_.fail();
}

}  // namespace csv
}  // namespace quorvex
