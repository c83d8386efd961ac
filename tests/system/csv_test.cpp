#include <gmock/gmock.h>

#include <future>

#include "common/charset.h"
#include "common/file.h"
#include "database/statement.h"
#include "service/service_manager.h"
#include "service/system/quorvex_service.h"
#include "support/site_test.h"

namespace {

namespace fs = std::filesystem;
using namespace quorvex;
using quorvex::database::Statement;

const std::string folder = "nginx/html/download/";
const std::string columns = R"("columns": [{"json_column_name": "user_id"}, {"json_column_name": "name"},
    {"json_column_name": "title"}, {"json_column_name": "user_group_id"}])";

// Counts what the device service is asked to do, and waits for answers.
struct Others : ServiceBase {
  explicit Others(int id) : id_(id) {}
  int id() const override { return id_; }
  void request(ServiceTaskPtr task) override { synchronisations += task->command() == TASK_SYNC_USER; }
  void response(ServiceTaskPtr task) override { answered.set_value(task->responseCode()); }

  const int id_;
  std::atomic<int> synchronisations{0};
  std::promise<int> answered;
};

// A site with Kim, who is nobody's operator, the operators Ann and, above her, Chief, and the group 100.
class CsvTasks : public SiteTest {
 protected:
  CsvTasks() {
    connection()->execute(
        "INSERT INTO T_USRGR (USRGRUID, NM, DEP, PARENTUSRGRUID) VALUES (100, 'Guards', 1, 1);"
        "INSERT INTO T_USR (USRUID, USRID, LGNID, NM, TIT, USRGRUID, PERMUID, ISUSRGR) VALUES"
        " (100, '_user_group_100', '_user_group_100', 'Guards', NULL, 1, NULL, 'Y'),"
        " (105, '5', NULL, 'Kim', 'Guard', 100, NULL, 'N'), (107, '7', 'ann', 'Ann', NULL, 1, 2, 'N'),"
        " (108, '8', 'chief', 'Chief', NULL, 1, 1, 'N')");
    fs::create_directories(folder);
    service->start();
    for (const auto& other : {devices, web}) ServiceManager::instance()->registerService(other);
  }
  ~CsvTasks() override {
    service->stop();
    for (const auto& other : {devices, web}) ServiceManager::instance()->unregisterService(other->id());
  }

  int run(int command, const std::string& json) {
    task = ServiceTask::createTask(command);
    task->setParameter(parseJson("{" + json + ", " + columns + "}"));
    task->setRequester(ServiceBase::Fastcgi);
    task->setSync(true);
    web->answered = {};
    ServiceManager::instance()->postRequest(task);
    return web->answered.get_future().get();
  }
  int import(const std::string& text, const std::string& by = "7") {
    writeFile(folder + "in.csv", text);
    return run(TASK_IMPORT_USERS_FROM_CSV, R"("csv_filename": "in.csv", "operator_id": ")" + by + '"');
  }
  int exportAll() {
    return run(TASK_EXPORT_USERS_TO_CSV,
               R"("csv_filename": "out.csv", "Query": {"query": [], "group_id": ""})");
  }

  static void useCharset(const std::string& name) {
    writeFile("user_csv_option.conf", R"({"charset": ")" + name + "\"}");
    Configuration::instance().load();
  }

  static std::string people() {
    Statement users(connection());
    users << "SELECT USRID || ' ' || NM || ' ' || IFNULL(TIT, '-') || ' ' || USRGRUID || '\n' FROM T_USR"
             " WHERE ISUSRGR = 'N' ORDER BY USRUID";
    std::string text;
    for (const std::string& user : users.list<std::string>()) text += user;
    return text;
  }

  const std::shared_ptr<Others> devices = std::make_shared<Others>(ServiceBase::Device),
                                web = std::make_shared<Others>(ServiceBase::Fastcgi);
  const std::shared_ptr<QuorvexService> service = std::make_shared<QuorvexService>();
  ServiceTaskPtr task;
};

TEST_F(CsvTasks, StoresEveryGoodRowOfAFile) {
  useCharset("UTF-8");
  EXPECT_EQ(import("\xEF\xBB\xBFtitle,floor,user_id,name,user_group_id\r\n"
                   "\"Cook, \"\"chef\"\"\",3,20,Lee,100\r\n"  // who is new starts in the root
                   ",3,5,Kim Jr.,1\r\n"
                   ",3,1,Nobody,\r\n"  // neither taken nor refused
                   ",3,20,Lee II,\r\n"),
            0);
  const std::string stored = "1 Administrator - 1\n5 Kim Jr. Guard 1\n7 Ann - 1\n8 Chief - 1\n";
  EXPECT_EQ(people(), stored + "20 Lee II Cook, \"chef\" 1\n");
  EXPECT_FALSE(fs::exists(folder + "in.csv"));

  EXPECT_EQ(import("user_id,name,title,user_group_id\n"
                   "21,short\n"
                   "22,Andr\xe9,,\n"  // in another character set
                   "007,Bond,,\n"
                   ",Nobody,,\n"
                   "5,Kim,,99\n"   // there is no such group
                   "8,Nobody,,\n"  // above Ann
                   "23,Last,,"),
            1);
  EXPECT_EQ(people(), stored + "20 Lee II Cook, \"chef\" 1\n23 Last - 1\n");
  EXPECT_EQ(devices->synchronisations, 2);
  EXPECT_EQ((Statement(connection()) << "SELECT GROUP_CONCAT(USRUID || MODFLG || TARGET || DSCR) FROM T_ADT")
                .value<std::string>(),
            "107CUserids:{20,5,20},107CUserids:{23}");
}

TEST_F(CsvTasks, TakesPeopleWithoutWhatAFormWouldRefuse) {
  useCharset("UTF-8");
  connection()->execute(
      "UPDATE T_USR SET EXPDT = '2025-01-01 00:00:00' WHERE USRUID IN (100, 105);"
      "UPDATE T_USR SET IHR = 'Y' WHERE USRUID = 105");
  const auto import = [&](const std::string& rows) {
    writeFile(folder + "in.csv", "user_id,name,phone,expiry_datetime\n" + rows);
    return run(TASK_IMPORT_USERS_FROM_CSV,
               R"("columns": [{"json_column_name": "user_id"}, {"json_column_name": "name"},)"
               R"( {"json_column_name": "phone"}, {"json_column_name": "expiry_datetime"}],)"
               R"("csv_filename": "in.csv", "operator_id": "8")");
  };
  const auto stored =
      [] {
        return (Statement(connection())
                << "SELECT GROUP_CONCAT(NM || IFNULL(PH, '-') || EXPDT || IFNULL(IHR, ''))"
                   " FROM T_USR WHERE USRID IN ('5', '20')")
            .value<std::string>();
      };
  EXPECT_EQ(import("5,Kim,555,2025-01-01 00:00:00\n"), 0);
  EXPECT_EQ(stored(), "Kim5552025-01-01 00:00:00Y") << "the list of the day before ends no inheritance";
  EXPECT_EQ(import("5,Kim,call me,2027-01-01 00:00:00\n20,Lee,?,2099-01-01 00:00:00\n"), 1);
  EXPECT_EQ(stored(), "Lee-2031-01-01 23:59:59,Kim5552025-01-01 00:00:00Y");
}

TEST_F(CsvTasks, ChangesNothingWithoutASoundFile) {
  const std::string before = people();
  writeFile("nginx/html/secret.csv", "user_id\n20\n");
  for (const int command : {TASK_IMPORT_USERS_FROM_CSV, TASK_EXPORT_USERS_TO_CSV})
    for (const std::string name : {"../secret.csv", "", ".."})
      EXPECT_EQ(run(command, R"("csv_filename": ")" + name + '"'), 105) << name;
  EXPECT_EQ(readFile("nginx/html/secret.csv"), "user_id\n20\n");
  EXPECT_EQ(run(TASK_IMPORT_USERS_FROM_CSV, R"("csv_filename": "missing.csv")"), 211);
  EXPECT_EQ(import(""), 211);
  EXPECT_EQ(import(std::string(2000, ',')), 211);
  for (const char* set : {"UTF-16", "KLINGON"}) {  // a comma is two bytes there
    useCharset(set);
    EXPECT_EQ(import("user_id\n20\n"), 1000);
    EXPECT_EQ(exportAll(), 1000);
  }
  EXPECT_FALSE(fs::exists(folder + "out.csv"));
  EXPECT_EQ(devices->synchronisations, 0);

  useCharset("UTF-8");
  Configuration::stopServer(true);
  EXPECT_EQ(import("user_id,name,title,user_group_id\n20,Lee,,\n"), 1000);
  Configuration::stopServer(false);
  EXPECT_TRUE(fs::exists(folder + "in.csv")) << "he may try again";
  EXPECT_EQ(people(), before);
}

TEST_F(CsvTasks, UsersComeBackAsTheyWent) {
  const struct {
    const char *set, *name;
  } cases[] = {{"UTF-8", "\xed\x99\x8d \xf0\x9f\x9a\xaa"},
               {"EUC-KR", "\xed\x99\x8d\xea\xb8\xb8\xeb\x8f\x99"},
               {"ISO-2022-JP", "\xe5\xb1\xb1\xe7\x94\xb0"},  // other bytes mean other letters after a switch
               {"WINDOWS-1258", "Ti\xe1\xba\xbfn"}};         // a letter and its tone are two bytes
  for (const auto& row : cases) {
    SCOPED_TRACE(row.set);
    useCharset(row.set);
    EXPECT_TRUE((Statement(connection()) << "UPDATE T_USR SET TIT = 'a, \"b\"', NM = "
                                         << std::string(row.name) << " WHERE USRID = '5'")
                    .run());
    const std::string before = people();
    ASSERT_EQ(exportAll(), 0);
    EXPECT_EQ(task->result().get("CsvOption.filename", ""), "out.csv");
    EXPECT_EQ(fs::status(folder + "out.csv").permissions(), fs::perms(0644));
    const std::string text = readFile(folder + "out.csv");
    EXPECT_EQ(charset::converter("UTF-8", row.set).convert(text),
              "user_id,name,title,user_group_id\n5," + std::string(row.name) +
                  ",\"a, \"\"b\"\"\",100\n7,Ann,,1\n8,Chief,,1\n");
    connection()->execute("UPDATE T_USR SET NM = 'x', TIT = 'x' WHERE USRID = '5'");
    EXPECT_EQ(import(text, ""), 0);
    EXPECT_EQ(people(), before);
  }

  useCharset("EUC-KR");  // which lacks the last one's letters
  fs::remove(folder + "out.csv");
  EXPECT_EQ(exportAll(), 1000);
  EXPECT_TRUE(fs::is_empty(folder));
  EXPECT_EQ(run(TASK_EXPORT_USERS_TO_CSV,
                R"("csv_filename": "out.csv", "UserCollection": [{"user_id": "8"}, {"user_id": "1"}])"),
            0);
  EXPECT_EQ(readFile(folder + "out.csv"), "user_id,name,title,user_group_id\n8,Chief,,1\n");
}

}  // namespace
