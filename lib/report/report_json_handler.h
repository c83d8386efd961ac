#pragma once

#include <map>
#include <string>
#include <vector>

#include "common/json_file.h"

// Writes the rows of a list as the report engine reads them.
class CReportJsonHandler {
 public:
  struct Field {
    std::string name;  // path of the value in a row
    std::string displayName;
    std::string type;  // "objects", "enum", "mask", "datetime", or any other for the value as it is
    double width = 0;  // in percent of the page
    std::map<long, std::string> texts;  // of the values of an "enum" or the bits of a "mask"
    int timeZone = 0;                   // in seconds
    std::string timeFormat;             // as strftime takes it
  };

  explicit CReportJsonHandler(const quorvex::ptree& view);

  // One line for each row, with a comma behind each value, and at the end the value that the rows are grouped
  // by. Without rows the file is empty.
  void loadData(const std::string& data, const std::string& path, const std::string& collection);

  const std::vector<Field>& fields() const { return fields_; }
  bool isGrouped() const { return grouped_; }  // there are rows, and a field that groups them
  const std::string& groupTitle() const { return groupTitle_; }

 private:
  std::vector<Field> fields_;
  std::string groupField_, groupTitle_;
  bool grouped_ = false;
};
