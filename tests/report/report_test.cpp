#include "report/report.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <boost/property_tree/xml_parser.hpp>

#include "common/configuration.h"
#include "common/file.h"
#include "common/in_scratch_folder.h"
#include "common/json_file.h"
#include "common/logger.h"
#include "data/device.h"
#include "data/door.h"
#include "data/event.h"
#include "data/user.h"

namespace {

namespace fs = std::filesystem;
using quorvex::ptree;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using Texts = std::vector<std::string>;

// The site's own report folder, with a shell script in the engine's place.
class Report : public InScratchFolder {
 protected:
  Report() {
    fs::copy(SITE_DIR "/report", "report");
    fs::create_directories("nginx/html");
    write("log.conf", R"({"file": {"enable": "true", "level": "3"}})");
    quorvex::Logger::initLog();
    setEngine("echo p1.svg; echo '##OUTPUT-END##'");
  }
  ~Report() override {
    write("log.conf", "{}");
    quorvex::Logger::initLog();
  }

  // It leaves its arguments in "arguments".
  static void setEngine(const std::string& script) {
    write("report/engine", "#!/bin/sh\nprintf '%s\\n' \"$@\" >arguments\n" + script);
    chmod("report/engine", 0755);
  }

  static Texts print(const std::string& view, const std::string& data = R"({"C": {"rows": [{"a": "1"}]}})") {
    int count = 7;
    char** const names = generate_report("list", view, data, count, "report/report_config.ini", "svg");
    const Texts result(names, names + count);
    free_result(names, count);
    return result;
  }

  static Texts arguments() {
    std::istringstream lines(read("arguments"));
    Texts arguments;
    for (std::string line; std::getline(lines, line);) arguments.push_back(line);
    return arguments;
  }

  static std::string rows() { return read(arguments().at(1)); }

  static ptree page() {
    ptree tree;
    read_xml(arguments().at(0), tree);
    return tree.get_child("NCReport");
  }

  static std::string log() {
    std::string text;
    for (const auto& file : fs::directory_iterator("logs")) text += read(file.path());
    return text;
  }
};

TEST_F(Report, AnswersWithWhatTheEngineHasMade) {
  const std::string view = R"({"query": {"collection_name": "C"}, "display_fields": [{"name": "a"}])";
  const struct {
    const char *view, *script;
    Texts names;
  } cases[] = {
      {"", R"(printf 'pages/p1.svg\r\np2.svg\n##OUTPUT-END##\np3.svg\n')", {"p1.svg", "p2.svg"}},
      {"", R"(printf 'pages\\p1.svg\n\np2.svg')", {"p1.svg", "", "p2.svg"}},
      {R"(, "content_type": "html")", "echo p1.svg", {"p1.svg"}},
      {"", "echo '##OUTPUT-END##'", {}},
      {"", "", {}},
      {"", "echo p1.svg; exit 1", {}},
      {"", "echo p1.svg; echo '##OUTPUT-END##'; exit 1", {"p1.svg"}},
  };
  for (const auto& [more, script, names] : cases) {
    setEngine(script);
    EXPECT_EQ(print(view + more + "}"), names) << script;
  }

  setEngine("echo 1; echo 2");
  EXPECT_THAT(print(view + R"(, "content_type": "Pdf", "filters": ["door 1", "a=b"]})"),
              ElementsAre(MatchesRegex("list_[0-9]{14}_[0-9]{4}\\.pdf")));
  const Texts got = arguments();
  const std::string base = "nginx/html/report/" + fs::path(got.at(0)).stem().string();
  EXPECT_THAT(got, ElementsAre(base + ".xml", base + ".txt", base, "datasource", "pdf", "door 1", "a=b"));
  EXPECT_EQ(read(base + ".txt"), "1,\n");
  for (const char* file : {".xml", ".txt"})  // people's data
    EXPECT_EQ(fs::status(base + file).permissions(), fs::perms(0600));
}

TEST_F(Report, SaysOnceWhatIsMissing) {
  fs::remove("report/engine");
  EXPECT_THAT(print("{}"), IsEmpty());
  const std::string text = log();
  const std::size_t at = text.find("report/engine: No such file");
  EXPECT_NE(at, text.npos) << text;
  EXPECT_EQ(text.find("report/engine", at + 1), text.npos);

  fs::remove("report/list.xml");
  EXPECT_THAT(print("{}"), IsEmpty());
  EXPECT_THAT(log(), HasSubstr("[list] not found file : report/list.xml\n"));
  fs::remove("report/report_config.ini");
  EXPECT_THAT(print("{}"), IsEmpty());
  EXPECT_THAT(log(), HasSubstr("cannot read report/report_config.ini"));
}

TEST_F(Report, ReadsItsSettings) {
  write("report/report_config.ini",
        "[listx]\ntemplate_file=none.xml\n\n[LIST]\r\ntemplate_file =none.xml\n;template_file=none.xml\n"
        "Template_File=report/list.xml \r\nDATASOURCE_NAME=a b\n[common_setting]\nreport_exe=report/engine\n"
        "output_path=out\nlog_path=logs\nlog_level=1\n[list]\ndatasource_name=none\n");
  EXPECT_THAT(print("{}"), ElementsAre("p1.svg"));
  EXPECT_EQ(arguments().at(3), "a b");
  EXPECT_THAT(log(), HasSubstr(" [list] output file: p1.svg\n"));
}

TEST_F(Report, TheEngineGetsNothingOfTheServersAndIsNotWaitedForForEver) {
  int pipe[2];  // as a careless library leaves it
  ASSERT_EQ(::pipe(pipe), 0);
  setEngine("cat; ls /proc/$$/fd; echo '##OUTPUT-END##'");
  EXPECT_THAT(print("{}"), ElementsAre("0", "1", "10", "2"));  // 10 is the shell's own
  close(pipe[0]);
  close(pipe[1]);

  ASSERT_TRUE(quorvex::Configuration::instance().setWebRequestTimeout(1));
  for (const char* hangs : {"echo p1.svg; sleep 100; echo", "echo p1.svg; exec >&-; sleep 100; echo",
                            "while echo p1.svg; do :; done"}) {
    setEngine(std::string("echo $$ >engine; ") + hangs);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THAT(print("{}"), IsEmpty());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10)) << hangs;
    EXPECT_EQ(kill(std::stoi(read("engine")), 0), -1) << hangs;
  }

  quorvex::Configuration::instance().setWebRequestTimeout(60);
  setEngine("echo p1.svg; echo '##OUTPUT-END##'; sleep 100");
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THAT(print("{}"), ElementsAre("p1.svg"));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));

  setEngine("sleep 100");
  quorvex::Configuration::stopServer(true);
  EXPECT_THAT(print("{}"), IsEmpty());
  quorvex::Configuration::stopServer(false);
}

TEST_F(Report, ShowsValuesByTheirType) {
  const struct {
    const char *field, *row, *shown;
  } cases[] = {
      {R"("name": "a")", R"("a": "Ann, B.\r\nC")", "Ann. B.  C"},
      {R"("name": "a")", R"x("a": "}],\"{", "b": [{}])x", "}].\"{"},
      {R"("name": "a.b")", R"("a": {"b": "1"})", "1"},
      {R"("name": "b")", R"("a": "1")", ""},
      {R"("name": "doors.count")", R"("doors": [{"id": "1"}, {"id": "2"}, {"id": "3"}])", "3"},
      {R"("name": "doors.count")", R"("a": "1")", ""},
      {R"("name": "a", "display_type": "objects")", R"("a": [{"id": "1", "name": "G1"}, {"name": "G2"}])",
       "G1(2)"},
      {R"("name": "a", "display_type": "objects")", R"("a": [{"id": "7"}])", "7"},
      {R"("name": "a", "display_type": "objects")", R"("a": "")", ""},
      {R"("name": "a", "display_type": "enum", "enum": ["0=Off", " 1= On=No", "10=Ten", "1=No"])",
       R"("a": "true")", "On"},
      {R"("name": "a", "display_type": "enum", "enum": ["false=Off", "true=On"])", R"("a": "false")", "Off"},
      {R"("name": "a", "display_type": "enum", "enum": ["10=Ten"])", R"("a": "16")", "Ten"},
      {R"("name": "a", "display_type": "enum", "enum": ["10=Ten"])", R"("a": "10")", ""},
      {R"("name": "a", "display_type": "mask", "enum": ["1=A", "2=B", "4=C"])", R"("a": "3")", "B"},
      {R"("name": "a", "display_type": "mask", "enum": ["1=A", "2=B", "4=C"])", R"("a": "5")", "C"},
      {R"("name": "a", "display_type": "mask", "enum": ["0=None", "2=B"])", R"("a": "0")", "None"},
      {R"("name": "a", "display_type": "datetime", "time_format": "yyyy/MM/dd HH:mm", "time_zone": 3600)",
       R"("a": "2026-12-31T23:10:00.00Z")", "2027/01/01 00:10"},
      {R"("name": "a", "display_type": "datetime", "time_format": "hh:mm:ss a")",
       R"("a": "2026-01-02T15:04:05.00Z")", "03:04:05 PM"},
  };
  for (const auto& [field, row, shown] : cases) {
    print(R"({"Query": {"collection_name": "C"}, "display_fields": [{)" + std::string(field) + "}]}",
          R"({"C": {"rows": [{)" + std::string(row) + "}]}}");
    EXPECT_EQ(rows(), std::string(shown) + ",\n") << field << row;
  }
}

TEST_F(Report, RefusesAViewWhoseRowsFillTheMemory) {
  const std::string field =
      R"({"name": "a", "display_type": "enum", "enum": ["1=)" + std::string(1 << 20, 'x') + "\"]}";
  std::string rows = R"({"a": "1"})";
  for (int i = 0; i < 60; ++i) rows += R"(, {"a": "1"})";
  EXPECT_THROW(print(R"({"query": {"collection_name": "C"}, "display_fields": [)" + field + "]}",
                     R"({"C": {"rows": [)" + rows + "]}}"),
               std::runtime_error);
}

TEST_F(Report, GroupsItsRows) {
  const std::string view =
      R"({"query": {"collection_name": "C"}, "group_field": "g", "group_by_page_break": true,
      "display_fields": [{"name": "a", "width": 50}, {"name": "g", "display_name": "Group", "width": 50}]})";
  print(view, R"({"C": {"rows": [{"a": "1", "g": "x,y"}, {"a": "2"}]}})");
  EXPECT_EQ(rows(), "1,x.y,x.y\n2,,\n");
  const ptree group = page().get_child("details.detail.groups.group");
  EXPECT_EQ(group.get<std::string>("<xmlattr>.groupExp"), "2");
  EXPECT_EQ(group.get<std::string>("<xmlattr>.startsOnNewPage"), "true");
  EXPECT_EQ(group.get<std::string>("groupheader.label"), "Group");
  EXPECT_EQ(group.get<std::string>("groupheader.field"), "\"$D{2}\"");

  for (const char* nothing : {R"({"C": {"rows": ""}})", R"({"D": {"rows": [{"a": "1"}]}})", "nonsense"}) {
    print(view, nothing);
    EXPECT_EQ(rows(), "") << nothing;
    EXPECT_EQ(page().get<std::string>("details.detail.groups.group.<xmlattr>.groupExp"), "");
    EXPECT_FALSE(page().get_child_optional("details.detail.groups.group.groupheader.label"));
  }
}

// A row as the resource lists it.
template <class T>
std::string listed(const std::string& json) {
  ptree tree;
  quorvex::data::fromJson<T>(quorvex::parseJson(json))
      .save(tree.put_child("rows", ptree()).push_back({"", ptree()})->second);
  return quorvex::writeJson(tree);
}

TEST_F(Report, TheSitesOwnViewsShowWhatTheListsHold) {
  using namespace quorvex::data;
  const struct {
    std::string kind, list, shown;
  } cases[] = {
      {"User",
       listed<User>(
           R"({"user_id": "7", "name": "Ann", "user_group_id": {"id": 1, "name": "All"}, "disabled": true,
                        "access_groups": [{"id": 1, "name": "Staff"}, {"id": 2, "name": "Garage"}],
                        "start_datetime": "2026-01-01T00:00:00.00Z", "expiry_datetime": "2030-12-31T23:59:00.00Z"})"),
       "7,Ann,All,Staff(2),2026-01-01,2030-12-31,0,0,disabled,"},
      {"Door",
       listed<Door>(
           R"({"id": 1, "name": "Front", "door_group_id": {"id": 1, "name": "All"}, "open_duration": 3,
                        "entry_device_id": {"id": 2, "name": "In"}, "exit_device_id": {"id": 3, "name": "Out"}})"),
       "1,Front,All,In,Out,3,"},
      {"Device", listed<Device>(R"({"id": 2, "name": "In", "device_type_id": {"id": 1, "name": "T1"},
                          "device_group_id": {"id": 1, "name": "All"}, "lan": {"ip": "10.0.0.2"},
                          "version": {"firmware": "1.2"}})"),
       "2,In,T1,All,10.0.0.2,1.2,,"},
      {"Event",
       listed<LogEvent>(
           R"({"id": 1, "datetime": "2026-01-02T03:04:05.00Z", "device_id": {"id": 2, "name": "In"},
                            "event_type_id": {"code": 4096, "name": "OK"}, "user_id": {"user_id": "7", "name": "Ann"}})"),
       "2026-01-02 03:04:05,In,OK,7,Ann,"}};
  for (const auto& [kind, list, shown] : cases) {
    std::string file = kind;
    file[0] = std::tolower(file[0]);
    print(read("report/" + file + "_report_view.json"), "{\"" + kind + "Collection\": " + list + "}");
    EXPECT_EQ(rows(), shown + "\n") << list;
    const std::size_t columns = std::count(shown.begin(), shown.end(), ',');
    EXPECT_EQ(page().get_child("details.detail.items").size(), columns) << kind;
  }
}

// Where the columns of these widths, in percent, begin and how wide they are.
TEST_F(Report, LaysOutItsColumnsFromLeftToRight) {
  std::string file = read("report/list.xml");
  file.replace(file.find("210"), 3, "220");
  write("report/list.xml", file);
  const struct {
    Texts widths, places;
  } cases[] = {{{"30", "30", "30"}, {"1 0 57", "2 60 57", "3 120 57"}},
               {{"60", "50", "30"}, {"1 0 117", "3 120 57"}},
               {{"14.3", "14.2", "14.3", "14.3", "14.3", "14.3", "14.3"},
                {"1 0 25.6", "2 28.6 25.4", "3 57 25.6", "4 85.6 25.6", "5 114.2 25.6", "6 142.8 25.6",
                 "7 171.4 25.6"}},
               {{"wide"}, {"1 0 -3"}}};
  for (const auto& [widths, places] : cases) {
    std::string fields;
    for (const std::string& width : widths)
      fields += (fields.empty() ? "" : ",") + (R"({"width": ")" + width + "\"}");
    print(R"({"page_portrait": true, "display_fields": [)" + fields + "]}");
    const ptree tree = page();
    for (const char* path : {"details.detail.items", "details.detail.groups.group.groupheader"}) {
      Texts found;
      for (const auto& [name, graph] : tree.get_child(path)) {
        if (name != "graph") continue;
        const ptree& look = graph.get_child("<xmlattr>");
        found.push_back(look.get("id", "") + " " + look.get("posX", "") + " " + look.get("width", ""));
      }
      EXPECT_EQ(found, places) << path;
    }
  }
}

TEST_F(Report, ChangesItsTemplateAsTheViewSays) {
  print(R"({"name": "Doors <1>", "footer_comment": "secret"})");
  EXPECT_EQ(page().get<std::string>("options.pagesize.<xmlattr>.width"), "297");
  EXPECT_EQ(page().get<std::string>("pageheader.label"), "Doors <1>");
  EXPECT_EQ(page().get<std::string>("pageheader.<xmlattr>.printWhen"), "first");
  EXPECT_EQ(page().get<std::string>("pagefooter.label"), "secret");
  EXPECT_EQ(page().get_child("pagefooter").count("field"), 0u);
  EXPECT_THAT(read(arguments().at(0)),
              testing::StartsWith("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<NCReport><"));

  print(R"({"page_size": "letter", "page_portrait": "1", "footer_display_page_number": true,
            "footer_report_date": true, "show_title_every_page": true})");
  EXPECT_EQ(page().get<std::string>("options.pagesize.<xmlattr>.width"), "216");
  EXPECT_EQ(page().get<std::string>("pageheader.<xmlattr>.printWhen"), "");
  EXPECT_EQ(page().get_child("pagefooter").count("field"), 2u);
  print(R"({"page_size": "Letter"})");
  EXPECT_EQ(page().get<std::string>("options.pagesize.<xmlattr>.width"), "279");
}

}  // namespace
