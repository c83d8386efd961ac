#pragma once

#include <string>

#include "common/json_file.h"

// Makes the page of one report from the engine's template. What the template lacks is left out.
class CReportTemplateHandler {
 public:
  explicit CReportTemplateHandler(const std::string& path);
  void write(const std::string& path) const;

  void setTitle(const std::string& text);
  void setShowTitleEveryPage();
  void setPageFooter(const std::string& text);
  void setPageFooterPage(bool keep);  // the number of the page
  void setPageFooterDate(bool keep);

  // Begins anew wherever the value in this column of the data changes; columns count from 0.
  void setGroup(const std::string& title, std::size_t column, bool onNewPage);
  void deleteGroup();

  // Shows the next column of the data right of the last one, unless the page ends there.
  void addColumn(const std::string& title, double percent);

 private:
  quorvex::ptree page_;
  double width_ = 0;  // that can be printed on
  double end_ = 0;    // of the last column
  int columns_ = 0;
};
