#include "report/report_template_handler.h"

#include <boost/property_tree/xml_parser.hpp>
#include <sstream>

#include "common/file.h"
#include "common/logger.h"

using quorvex::ptree;
namespace xml = boost::property_tree::xml_parser;

namespace {

const std::string group = "NCReport.details.detail.groups.group";
const std::string groupHeader = group + ".groupheader";

// What a column's cells and its header look like. The empty ones differ from column to column.
constexpr struct {
  const char *name, *inCell, *inHeader;  // null: it has none
} looks[] = {{"id", "", ""},
             {"zValue", "", ""},
             {"posX", "", ""},
             {"posY", "1.587", "10"},
             {"width", "", ""},
             {"height", "5.027", "5.027"},
             {"resource", "datasource", nullptr},
             {"autoHeight", "false", nullptr},
             {"fontName", "Arial", "Arial"},
             {"fontSize", "8", "9"},
             {"fontWeight", nullptr, "bold"},
             {"alignment", "129", "132"},
             {"wordbreak", "false", nullptr},
             {"forecolor", nullptr, "#8b6434"},
             {"bgMode", "fb", "fb"},
             {"backcolor", "#ffffff", "#ffffff"},
             {"type", "txt", nullptr},
             {"ftype", "ds", nullptr},
             {"arg", "", nullptr},
             {"classID", "QXText", "QXTextHeader"}};

std::string idOf(const ptree& element) {
  return element.get("<xmlattr>.id", "");
}

void remove(ptree& page, const std::string& path, const std::string& id) {
  const auto parent = page.get_child_optional(path);
  if (!parent) return;
  for (auto element = parent->begin(); element != parent->end();)
    element = idOf(element->second) == id ? parent->erase(element) : std::next(element);
}

std::string decimal(double number) {
  std::ostringstream text;
  text << number;
  return text.str();
}

}  // namespace

CReportTemplateHandler::CReportTemplateHandler(const std::string& path) {
  try {
    xml::read_xml(path, page_, xml::trim_whitespace);
  } catch (const xml::xml_parser_error& e) {
    log(Warning, "SYS") << "a report without its template: " << e.what();
  }
  const std::string options = "NCReport.options.";
  width_ = page_.get(options + "pagesize.<xmlattr>.width", 210.0) - page_.get(options + "leftmargin", 10) -
           page_.get(options + "rightmargin", 10);
}

void CReportTemplateHandler::write(const std::string& path) const {
  std::ostringstream text;
  xml::write_xml(text, page_);
  quorvex::writeFile(path, text.str(), 0600);
}

void CReportTemplateHandler::setTitle(const std::string& text) {
  page_.put("NCReport.pageheader.label", text);
}

// The template names the pages that have it.
void CReportTemplateHandler::setShowTitleEveryPage() {
  page_.put("NCReport.pageheader.<xmlattr>.printWhen", "");
}

void CReportTemplateHandler::setPageFooter(const std::string& text) {
  page_.put("NCReport.pagefooter.label", text);
}

void CReportTemplateHandler::setPageFooterPage(bool keep) {
  if (!keep) remove(page_, "NCReport.pagefooter", "pages");
}

void CReportTemplateHandler::setPageFooterDate(bool keep) {
  if (!keep) remove(page_, "NCReport.pagefooter", "date");
}

void CReportTemplateHandler::setGroup(const std::string& title, std::size_t column, bool onNewPage) {
  page_.put(group + ".<xmlattr>.groupExp", column);
  page_.put(group + ".<xmlattr>.startsOnNewPage", onNewPage);
  const auto header = page_.get_child_optional(groupHeader);
  if (!header) return;
  for (auto& [name, element] : *header) {
    if (idOf(element) == "group_title") element.data() = title;
    if (idOf(element) == "group_value") element.data() = "\"$D{" + std::to_string(column) + "}\"";
  }
}

void CReportTemplateHandler::deleteGroup() {
  page_.put(group + ".<xmlattr>.groupExp", "");
  for (const char* id : {"group_title", "group_value"}) remove(page_, groupHeader, id);
}

void CReportTemplateHandler::addColumn(const std::string& title, double percent) {
  constexpr double gap = 3, rounding = 0.001;  // columns of 100 percent together fit
  ++columns_;
  const double start = end_ == 0 ? 0 : end_ + gap;
  const double share = width_ * percent / 100;
  if (start + share > width_ + rounding) return;
  end_ = start + share - gap;

  ptree cell(std::to_string(columns_ - 1)), header(title);
  for (ptree* const element : {&cell, &header}) {
    ptree& attributes = element->put_child("<xmlattr>", ptree());
    for (const auto& look : looks)
      if (const char* const value = element == &cell ? look.inCell : look.inHeader)
        attributes.put(look.name, value);
    attributes.put("id", columns_);
    attributes.put("zValue", columns_);
    attributes.put("posX", decimal(start));
    attributes.put("width", decimal(share - gap));
  }
  if (const auto cells = page_.get_child_optional("NCReport.details.detail.items"))
    cells->push_back({"graph", cell});
  if (const auto headers = page_.get_child_optional(groupHeader)) headers->push_back({"graph", header});
}
