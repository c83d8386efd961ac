#pragma once

#include <memory>

#include "common/charset.h"
#include "common/csv.h"
#include "data/user.h"

namespace quorvex::data {

// Users as rows of a CSV file. Its columns are keys of a user's JSON. Each import and export has an object of
// its own.
class UserCsv {
 public:
  static constexpr char directory[] = "nginx/html/download/";  // where browsers put and find the files

  // The columns come as the settings and the browser name them: objects with a "json_column_name". Throws a
  // std::exception for others, and for a character set that is not known. Only what is written is converted.
  explicit UserCsv(const ptree& columns, const std::string& charset = "UTF-8");

  void writeHeader(csv::ofstream& out) const;
  void write(const User& user, csv::ofstream& out) const;  // never password or PIN

  // Which cell of a row belongs to which column, by the file's own header.
  void readHeader(const std::vector<std::string>& names);
  // Throws a std::exception for what is no user. Some cells are left out when a form would refuse them, and
  // names are cut, since he could not be saved afterwards: then `leftOut` gets their columns.
  User read(const std::vector<std::string>& cells, std::string& leftOut) const;

 private:
  struct Column {
    std::string key;
    const Field* field;  // null when users have no such cell
    std::size_t cell = -1;
  };

  std::string cellOf(const User& user, const Field& field) const;
  std::string convert(const std::string& text) const;

  std::vector<Column> columns_;
  std::unique_ptr<charset::converter> converter_;  // null for UTF-8
};

}  // namespace quorvex::data
