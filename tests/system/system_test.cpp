#include <gtest/gtest.h>

#include "common/file.h"
#include "data/common_util.h"
#include "data/user.h"
#include "database/sys_helper.h"
#include "database/user_helper.h"
#include "rest/web_session.h"
#include "service/service_manager.h"
#include "service/system/quorvex_service.h"
#include "support/inbox.h"
#include "support/site_test.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using quorvex::data::CommonUtil;
using quorvex::data::User;
using quorvex::database::SysHelper;
using quorvex::database::UserHelper;

class SystemService : public SiteTest {
 protected:
  void start() {
    service = std::make_shared<QuorvexService>();
    service->start();
  }
  ~SystemService() override {
    if (service) service->stop();
  }

  bool canLogIn(const std::string& line) {
    User user;
    user.setValue(User::_LOGIN_ID, line.substr(0, line.find(' ')).c_str());
    user.setValue(User::_PASSWORD, line.substr(line.find(' ') + 1, 16).c_str());
    return UserHelper::logon(connection(), user) != nullptr;
  }

  std::shared_ptr<QuorvexService> service;
};

TEST_F(SystemService, GivesANewSiteItsKeysAndItsFirstLogIn) {
  start();
  const auto encryptKey = CommonUtil::_ENCRYPT_KEY, hashKey = CommonUtil::_HASH_KEY;
  EXPECT_NE(encryptKey, quorvex::crypto::keys::KeyArray{});
  EXPECT_NE(encryptKey, hashKey);
  EXPECT_EQ(CommonUtil::_DEVICE_HASH_KEY, quorvex::Configuration::instance().terminalPinKey());

  const std::string login = quorvex::readFile("first_login");
  EXPECT_EQ(login.size(), std::string("admin 16characterslong\n").size());
  EXPECT_EQ(fs::status("first_login").permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_TRUE(canLogIn(login));
  service->stop();

  fs::remove("first_login");
  CommonUtil::_ENCRYPT_KEY = CommonUtil::_HASH_KEY = {};
  start();
  EXPECT_EQ(CommonUtil::_ENCRYPT_KEY, encryptKey);
  EXPECT_EQ(CommonUtil::_HASH_KEY, hashKey);
  EXPECT_FALSE(fs::exists("first_login"));
  EXPECT_TRUE(canLogIn(login));
}

// A start that was killed leaves the file alone, and so does a site whose database has gone.
TEST_F(SystemService, KeepsAFirstLogInThatIsThere) {
  const std::string login = "admin 16characterslong\n";
  quorvex::writeFile("first_login", login);
  start();
  EXPECT_EQ(quorvex::readFile("first_login"), login);
  EXPECT_TRUE(canLogIn(login));
}

TEST_F(SystemService, DoesNotStartWithoutItsKeys) {
  ASSERT_TRUE(SysHelper::createEncryptionToken(connection(), 3000, "no token"));
  EXPECT_THROW(start(), std::runtime_error);
  EXPECT_EQ(ServiceManager::instance()->findService(ServiceBase::System), nullptr);
  EXPECT_FALSE(fs::exists("first_login"));
}

TEST_F(SystemService, DoesOtherThingsWhileEveryReportHangs) {
  fs::copy(SITE_DIR "/report", "report");
  fs::create_directories("nginx/html");
  quorvex::writeFile("report/engine", "#!/bin/sh\nexec sleep 100\n", 0755);
  const auto web = std::make_shared<Inbox>(ServiceBase::Fastcgi);
  ServiceManager::instance()->registerService(web);
  start();
  const auto ask = [](int command, const std::string& parameter) {
    const auto task = ServiceTask::createTask(command, quorvex::parseJson(parameter));
    task->setRequester(ServiceBase::Fastcgi);
    task->setSync(true);
    ServiceManager::instance()->postRequest(task);
    return task;
  };
  const std::string rows = R"({"view": "{\"query\": {\"collection_name\": \"C\"}}", "data": "{\"C\": {}}"})";
  for (int i = 0; i < 20; ++i) ask(TASK_GENERATE_REPORT, rows);  // four at work, eight that wait
  for (int i = 0; i < 8; ++i) EXPECT_EQ(web->next()->responseCode(), 1020);
  const ServiceTaskPtr other = ask(TASK_EXPORT_USERS_TO_CSV, R"({"csv_filename": ""})");
  ServiceTaskPtr answered;
  while (answered != other) answered = web->next();
  EXPECT_EQ(other->responseCode(), 105);
  quorvex::Configuration::stopServer(true);
  service->stop();
  quorvex::Configuration::stopServer(false);
}

TEST_F(SystemService, DoesWhatComesAgainAndAgain) {
  const auto devices = std::make_shared<Inbox>(ServiceBase::Device),
             web = std::make_shared<Inbox>(ServiceBase::Fastcgi);
  ServiceManager::instance()->registerService(devices);
  ServiceManager::instance()->registerService(web);
  const auto logIn = [](std::int64_t uid) {
    const auto session = std::make_shared<WebSession>();
    session->generateId();
    session->setOperator(uid, "1", "admin", "digest");
    session->start();
    return session;
  };
  connection()->execute("UPDATE T_USR SET PW = 'digest' WHERE USRID = '1'");
  const auto idle = logIn(2), working = logIn(2), deleted = logIn(77);
  idle->updateTimestamp(WebSession::Clock::now() - 2h);
  for (const char* folder : {"html/report/kept", "html/download", "temp/client_body"})
    fs::create_directories(std::string("nginx/") + folder);
  const auto now = fs::file_time_type::clock::now();
  const std::pair<const char*, std::chrono::minutes> pages[] = {
      {"html/report/old.svg", 61min},         {"html/report/new.svg", 59min},
      {"html/report/kept/old.svg", 61min},    {"html/download/old.csv", 61min},
      {"temp/client_body/0000000001", 61min}, {"temp/client_body/0000000002", 59min}};
  for (const auto& [page, age] : pages) {
    quorvex::writeFile(std::string("nginx/") + page, "");
    fs::last_write_time(std::string("nginx/") + page, now - age);
  }
  start();

  for (const auto& [command, code] : {std::pair(0x408, 103), {TASK_GENERATE_REPORT, 0}}) {  // no such command
    const auto task = ServiceTask::createTask(command);
    task->setRequester(ServiceBase::Fastcgi);
    task->setSync(true);
    ServiceManager::instance()->postRequest(task);
    EXPECT_EQ(web->next(), task);
    EXPECT_EQ(task->responseCode(), code);
  }

  EXPECT_EQ(devices->next()->command(), TASK_RESTORE_CONNECTION);  // five seconds after the start
  std::string left;
  for (const auto& [page, age] : pages)
    if (fs::exists(std::string("nginx/") + page)) left += std::string(page) + " ";
  EXPECT_EQ(left, "html/report/new.svg html/report/kept/old.svg temp/client_body/0000000002 ");
  EXPECT_EQ(WebSessionManager::get()->getSession(idle->id()), nullptr);
  EXPECT_EQ(WebSessionManager::get()->getSession(deleted->id()), nullptr) << "another has his id now";
  EXPECT_EQ(WebSessionManager::get()->getSession(working->id()), working);
}

}  // namespace
