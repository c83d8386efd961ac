#pragma once

#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "common/charset.h"

namespace quorvex {

// Reads a delimited file row by row. Whatever the file's character set, the fields are UTF-8.
class CsvParser {
 public:
  // Set both before init.
  std::string charset = "EUC-KR";  // a file with a byte-order mark of UTF-8 is UTF-8 all the same
  int linesToSkip = 0;             // leading lines whose fields are the column names

  bool init(const std::string& path);  // false when the file, or its line of names, cannot be read
  const std::vector<std::string>& get_column_names() const { return columnNames_; }

  bool hasMore() { return file_.peek() != std::ifstream::traits_type::eof(); }
  // Throws std::runtime_error for a line that does not convert, and std::length_error for one that is too
  // long or has too many fields. The next call goes on behind it.
  std::vector<std::string> get_row();

  // From here on fields may be enclosed in c. Until then every character stands for itself.
  void set_enclosed_char(char c) { quote_ = c; }
  void set_field_term_char(char c) { separator_ = c; }
  void set_line_term_char(char c) { terminator_ = c; }
  void close() { file_.close(); }

 private:
  std::string readLine();
  std::string field(std::string text) const;

  std::ifstream file_;
  bool marked_ = false;                            // as UTF-8
  std::unique_ptr<charset::converter> converter_;  // made for the first row
  std::vector<std::string> columnNames_;
  char quote_ = 0;
  char separator_ = ',';
  char terminator_ = '\n';
};

namespace csv {

// Throws std::runtime_error for a character set that is not known, and for one like UTF-16 in which commas
// and line ends are other bytes than in ASCII.
void requireCharset(const std::string& charset);

// Writes values with commas between them. It quotes nothing: that is up to who knows the values.
class ofstream {
 public:
  explicit ofstream(const std::string& path) : file_(path, std::ios::binary) {}

  template <class T>
  ofstream& operator<<(const T& value) {
    if (!atRowStart_) file_ << ',';
    file_ << value;
    atRowStart_ = false;
    return *this;
  }
  void endRow() {
    file_ << '\n';
    atRowStart_ = true;
  }

  bool close();  // false when anything could not be written

 private:
  std::ofstream file_;
  bool atRowStart_ = true;
};

}  // namespace csv
}  // namespace quorvex
