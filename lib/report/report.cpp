#include "report/report.h"

#include <atomic>
#include <boost/algorithm/string/predicate.hpp>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <memory>
#include <optional>
#include <random>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "common/file.h"
#include "common/json_file.h"
#include "common/logger.h"
#include "report/report_engine.h"
#include "report/report_json_handler.h"
#include "report/report_template_handler.h"

namespace fs = std::filesystem;
using quorvex::ptree;

namespace {

// Reads values like "log_level=0" below a line like "[common_setting]".
class CSysParam {
 public:
  explicit CSysParam(const std::string& path) : path_(path), text_(quorvex::readFile(path)) {}

  std::string getParam(const std::string& section, const std::string& key) const {
    std::istringstream lines(text_);
    bool inside = false;
    for (std::string line; std::getline(lines, line);) {
      if (line[0] == '[') {
        if (inside) break;
        inside = boost::istarts_with(line, "[" + section + "]");
      } else if (inside && boost::istarts_with(line, key + "=")) {
        return line.substr(key.size() + 1, line.find_last_not_of(" \t\r") - key.size());
      }
    }
    throw std::runtime_error(path_ + " has no " + key + " in [" + section + "]");
  }

 private:
  const std::string path_, text_;
};

std::string localTime(const char* format) {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  char text[32];
  return std::string(text, std::strftime(text, sizeof text, format, localtime_r(&now, &local)));
}

// The log of the reports alone, one file a day. Has what is not above its level.
class CLog {
 public:
  CLog(std::string folder, int level) : folder_(std::move(folder)), level_(level) {}

  void write(int level, const std::string& text) const {
    if (level > level_) return;
    std::ofstream file(folder_ + localTime("/report_%Y%m%d.log"), std::ios::app);
    (file ? file : std::cerr) << localTime("%Y/%m/%d %H:%M:%S ") + text + "\n" << std::flush;
  }

 private:
  const std::string folder_;
  const int level_;
};

struct Settings {
  std::string templateFile, dataSource, engine, outputFolder, logFolder;
  int logLevel = 0;

  Settings(const std::string& type, const std::string& path) {
    const CSysParam file(path);
    templateFile = file.getParam(type, "template_file");
    dataSource = file.getParam(type, "datasource_name");
    engine = file.getParam("common_setting", "report_exe");
    outputFolder = file.getParam("common_setting", "output_path");
    logFolder = file.getParam("common_setting", "log_path");
    logLevel = std::atoi(file.getParam("common_setting", "log_level").c_str());
  }
};

// What the files of a report begin with. Two reports of one second must not share them.
std::string outputBase(const std::string& folder, const std::string& type) {
  static std::atomic<unsigned> next{std::random_device()()};
  const std::string number = std::to_string(next++ % 9999 + 1);
  return folder + "/" + type + localTime("_%Y%m%d%H%M%S_") + std::string(4 - number.size(), '0') + number;
}

// Of "list.xml" that is "list_letter_landscape.xml" on wide paper of American size.
std::string variantOf(const std::string& templateFile, const ptree& view) {
  std::string name = fs::path(templateFile).replace_extension();
  if (boost::iequals(view.get("page_size", ""), "LETTER")) name += "_letter";
  if (!view.get("page_portrait", false)) name += "_landscape";
  return name + ".xml";
}

void writeTemplate(const std::string& from, const std::string& to, const ptree& view,
                   const CReportJsonHandler& rows) {
  CReportTemplateHandler page(from);
  page.setTitle(view.get("name", ""));
  page.setPageFooter(view.get("footer_comment", ""));
  page.setPageFooterPage(view.get("footer_display_page_number", false));
  page.setPageFooterDate(view.get("footer_report_date", false));
  if (view.get("show_title_every_page", false)) page.setShowTitleEveryPage();
  if (rows.isGrouped())
    page.setGroup(rows.groupTitle(), rows.fields().size(), view.get("group_by_page_break", false));
  else
    page.deleteGroup();
  for (const auto& field : rows.fields()) page.addColumn(field.displayName, field.width);
  page.write(to);
}

ptree parseView(const std::string& text) {
  try {
    return quorvex::parseJson(text);
  } catch (const std::exception& e) {
    log(Warning, "SYS") << "a report without a view: " << e.what();
    return {};
  }
}

std::vector<std::string> print(const std::string& type, const Settings& settings, const std::string& viewText,
                               const std::string& data, const std::string& defaultFormat) {
  for (const std::string& folder : {settings.outputFolder, settings.logFolder}) fs::create_directory(folder);
  const CLog reportLog(settings.logFolder, settings.logLevel);
  if (!fs::exists(settings.templateFile)) {
    log(Error, "SYS") << "no report without its template: " << settings.templateFile;
    reportLog.write(0, "[" + type + "] not found file : " + settings.templateFile);
    reportLog.write(1, "[report.cpp] error on line: " + std::to_string(__LINE__));
    return {};
  }

  const ptree view = parseView(viewText);
  const std::string base = outputBase(settings.outputFolder, type);
  std::string collection = view.get("query.collection_name", "");
  if (collection.empty()) collection = view.get("Query.collection_name", "");
  CReportJsonHandler rows(view);
  rows.loadData(data, base + ".txt", collection);
  writeTemplate(variantOf(settings.templateFile, view), base + ".xml", view, rows);

  const std::string wanted = view.get("content_type", "");
  const std::string format = wanted.empty() ? defaultFormat : boost::iequals(wanted, "PDF") ? "pdf" : "svg";
  std::vector<std::string> command{settings.engine,     base + ".xml", base + ".txt", base,
                                   settings.dataSource, format};
  const ptree none;
  for (const auto& [index, filter] : view.get_child("filters", none)) command.push_back(filter.data());
  std::vector<std::string> names = run_ncreport(command);
  if (!names.empty() && format != "svg") names = {base + ".pdf"};
  for (std::string& name : names) {
    name.erase(0, name.find_last_of("/\\") + 1);
    reportLog.write(1, "[" + type + "] output file: " + name);
  }
  return names;
}

}  // namespace

char** generate_report(const char* type, const std::string& view, const std::string& data, int& count,
                       const char* configuration, const char* format) {
  count = 0;
  std::optional<Settings> settings;
  try {
    settings.emplace(type, configuration);
  } catch (const std::exception& e) {
    log(Error, "SYS") << "no report without its settings: " << e.what();
    return nullptr;
  }
  const std::vector<std::string> names = print(type, *settings, view, data, format);
  if (names.empty()) return nullptr;
  auto result = std::make_unique<char*[]>(names.size());
  for (const std::string& name : names) {
    auto text = std::make_unique<char[]>(name.size() + 1);
    name.copy(text.get(), name.size());
    result[count++] = text.release();
  }
  return result.release();
}

void free_result(char** names, int count) {
  for (int i = 0; names && i < count; ++i) std::default_delete<char[]>()(names[i]);
  std::default_delete<char*[]>()(names);
}
