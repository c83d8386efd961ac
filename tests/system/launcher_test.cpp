#include <gmock/gmock.h>

#include <fstream>
#include <utility>

#include "data/dashboard.h"
#include "database/dashboard_helper.h"
#include "rest/web_session.h"
#include "service/service_manager.h"
#include "service/system/launcher_link.h"
#include "support/inbox.h"
#include "support/site_test.h"

using namespace std::chrono_literals;
using quorvex::Configuration;
using quorvex::database::DashboardHelper;

namespace {

// The test is the launcher: it writes lines to a pipe, and finds what it is told on standard output.
class LauncherTest : public SiteTest {
 protected:
  LauncherTest() {
    EXPECT_EQ(pipe(pipe_), 0);
    for (const auto& service : {web, system}) ServiceManager::instance()->registerService(service);
    testing::internal::CaptureStdout();
    link = std::make_unique<LauncherLink>(pipe_[0]);
    link->start();
  }
  ~LauncherTest() override {
    link.reset();
    for (const int end : pipe_)
      if (end >= 0) close(end);
    for (const auto& service : {web, system}) ServiceManager::instance()->unregisterService(service->id());
    Configuration::stopServer(false);
  }

  void say(const std::string& lines) { ASSERT_EQ(write(pipe_[1], lines.data(), lines.size()), lines.size()); }

  ServiceTaskPtr ask(int command) {
    const auto task = ServiceTask::createTask(command);
    task->setRequester(ServiceBase::Fastcgi);
    link->ask(task);
    return task;
  }

  static void waitForStop() {
    for (int i = 0; i < 1000 && !Configuration::stopServer(); ++i) std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(Configuration::stopServer());
  }

  std::string told() {
    link->stop();
    return testing::internal::GetCapturedStdout();
  }

  const std::shared_ptr<Inbox> web = std::make_shared<Inbox>(ServiceBase::Fastcgi),
                               system = std::make_shared<Inbox>(ServiceBase::System);
  std::unique_ptr<LauncherLink> link;
  int pipe_[2];
};

TEST_F(LauncherTest, AnswersTheOldestQuestionWithEachLine) {
  const struct {
    int command;
    const char* line;
    int code;
  } cases[] = {{TASK_CHECK_UPDATE, "res_check_quorvex_update_true", 0},
               {TASK_CHECK_AUTO_UPDATE, "res_check_quorvex_update_true", 0},
               {TASK_CHECK_AUTO_UPDATE, "res_check_quorvex_auto_update_false", 1021},
               {TASK_START_UPDATE, "res_check_quorvex_update", 1021},
               {TASK_CHECK_UPDATE, "hello", 1020},
               {TASK_START_UPDATE, "res_check_quorvex_update_true", 0}};
  std::vector<ServiceTaskPtr> tasks;
  for (const auto& question : cases) tasks.push_back(ask(question.command));
  for (std::size_t i = 0; i < tasks.size(); ++i) {
    say(std::string(cases[i].line).substr(0, 5));
    say(std::string(cases[i].line).substr(5) + "\n");
    EXPECT_EQ(web->next(), tasks[i]);
    EXPECT_EQ(tasks[i]->responseCode(), cases[i].code) << cases[i].line;
  }
  EXPECT_EQ(system->next()->command(), TASK_ACCEPT_UPDATE);

  close(std::exchange(pipe_[1], -1));  // the launcher has gone, and the server goes on
  const auto before = std::chrono::steady_clock::now();
  ask(TASK_CHECK_UPDATE);
  EXPECT_EQ(web->next()->responseCode(), 1022);
  EXPECT_GE(std::chrono::steady_clock::now() - before, 3s);

  const std::string check = "req_check_quorvex_update\n", automatic = "req_check_quorvex_auto_update\n";
  EXPECT_EQ(told(), check + automatic + automatic + check + check + check + check);
}

TEST_F(LauncherTest, UpgradesOnceNobodyIsLoggedIn) {
  const auto session = std::make_shared<WebSession>();
  session->generateId();
  session->start();
  std::ofstream("notice.txt") << "Doors open faster.";
  say("req_update_quorvex_1.2.3\nreq_update_quorvex_1.2.3\nreq_update_quorvex_1.2.4,notice.txt\n");
  ask(TASK_CHECK_UPDATE);
  say("hello\n");
  web->next();
  EXPECT_FALSE(Configuration::stopServer());

  int total = 0;
  const auto notices = DashboardHelper::getNotices(connection(), {}, 0, 0, total);
  ASSERT_EQ(notices.size(), 2);
  using quorvex::data::Notice;
  EXPECT_EQ(notices[0]->getValueString(Notice::_NM), "Quorvex Ver 1.2.4 Released.");
  EXPECT_EQ(notices[0]->getValueString(Notice::_DSCR), "Doors open faster.");
  EXPECT_EQ(notices[1]->getValueString(Notice::_NM), "Quorvex Ver 1.2.3 Released.");
  EXPECT_EQ(notices[1]->getValueString(Notice::_DSCR),
            "A newer version of Quorvex is available. update in the setting menu");

  session->stop();
  waitForStop();
  EXPECT_EQ(told(), "req_check_quorvex_update\nres_update_quorvex_accept\n");
}

TEST_F(LauncherTest, StopsTheServer) {
  say("req_set_quorvex_stop\n");
  waitForStop();
  EXPECT_EQ(told(), "");
}

}  // namespace
