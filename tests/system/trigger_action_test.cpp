#include <set>
#include <sstream>

#include "database/alarm_helper.h"
#include "service/service_manager.h"
#include "service/system/quorvex_task_handler.h"
#include "support/mail_server.h"
#include "support/site_test.h"

using namespace quorvex;
using namespace std::chrono_literals;

namespace {

// Notes what the device service is asked to do.
struct Relays : ServiceBase {
  int id() const override { return Device; }
  void request(ServiceTaskPtr task) override {
    asked += std::to_string(task->command()) + writeJson(task->parameter(), false);
  }
  void response(ServiceTaskPtr) override {}
  std::string asked;
};

class TriggerActionTest : public SiteTest {
 protected:
  TriggerActionTest() { ServiceManager::instance()->registerService(relays_); }
  ~TriggerActionTest() override { ServiceManager::instance()->unregisterService(ServiceBase::Device); }

  // The relays that are switched for the action.
  std::string execute(QuorvexTaskHandler& handler, const std::string& action) {
    const auto task = ServiceTask::createTask(TASK_EXECUTE_TRIGGER_ACTION);
    task->setParameter(parseJson(action));
    relays_->asked.clear();
    handler.handleRequest(task);
    return relays_->asked;
  }

  // The mail server of a setting.
  void addServer(int port, int security = 0) {
    data::AlarmSmtp smtp = data::fromJson<data::AlarmSmtp>(parseJson(
        R"({"smtp_server_addr": "localhost", "smtp_username": "u", "smtp_password": "p", "smtp_sender": "door@site"})"));
    smtp.setValue(data::AlarmSmtp::_SMTPSRVPT, port);
    smtp.setValue(data::AlarmSmtp::_SMTPSEC, security);
    ASSERT_TRUE(database::AlarmSettings<data::AlarmSmtp>::insert(connection(), smtp));
  }

  const std::shared_ptr<Relays> relays_ = std::make_shared<Relays>();
};

// An action with one relay, or with none when the signal has no id, and two recipients.
std::string action(int smtp, const std::string& signal) {
  return R"({"smtp_id": {"id": )" + std::to_string(smtp) +
         R"(}, "device_action_id": {"device_id": {"id": "1001"}, "relay_index": "1", "relay_signal_id": )" +
         signal +
         R"(}, "email_action_id": {"receipients": ["nobody@site", "ann@site"]},)"
         R"( "alarm_display_message": {"name": "Night", "message": "Forced open"}})";
}
const std::string pulse = R"({"id":"3","name":"pulse","count":"2"})";
const std::string switched =
    R"(328{"ActionCollection":{"total":"1","rows":[{"output_type":"1","output_device_id":{"id":"1001"},"output_relay":"1","output_signal_id":)" +
    pulse + "}]}}\n";

TEST_F(TriggerActionTest, SwitchesTheRelayAndMailsTheMessage) {
  QuorvexTaskHandler handler;
  for (const auto security :
       {MailServer::Security::Plain, MailServer::Security::Tls, MailServer::Security::StartTls}) {
    MailServer server(security);
    addServer(server.port(), security);
    EXPECT_EQ(execute(handler, action(security + 1, pulse)), switched);
    const std::string heard = server.heard();
    for (const char* const line : {"RCPT TO:<nobody@site>\n", "RCPT TO:<ann@site>\nDATA\n", "B?TmlnaHQ=?=\n",
                                   "\nRm9yY2VkIG9wZW4=\n.\n"})
      EXPECT_NE(heard.find(line), std::string::npos) << line << heard;
  }
}

TEST_F(TriggerActionTest, AMissingMailServerIsReplacedByTheFirst) {
  QuorvexTaskHandler handler;
  MailServer server(MailServer::Security::Plain);
  addServer(server.port());
  addServer(1);
  EXPECT_EQ(execute(handler, action(7, "{}")), "") << "no signal, no relay";
  EXPECT_NE(server.heard().find("RCPT TO:<ann@site>\nDATA\n"), std::string::npos);
}

// A server may put off a mail at any step. Who may have it already gets no second one.
TEST_F(TriggerActionTest, TriesAgainWhomTheServerPutsOff) {
  using Answers = std::vector<std::pair<std::string, std::string>>;
  const struct {
    Answers answers;  // besides that nobody is refused for good
    int sessions, texts;
  } cases[] = {{{{"greeting", "554 not you"}}, 1, 0},
               {{{"MAIL", ""}}, 2, 1},  // the next one gets a new link
               {{{".", ""}}, 1, 1},
               {{{"greeting", "421 busy"}}, 2, 1},
               {{{"AUTH", "454 busy"}}, 2, 1},
               {{{"MAIL", "451 busy"}}, 2, 1},
               {{{"RCPT TO:<ann", "450 who are you?"}}, 2, 1},
               {{{".", "451 busy"}}, 2, 2},
               {{{"RCPT TO:<ann", "450 no"}, {"RCPT TO:<ann", "450 no"}, {"RCPT TO:<ann", "450 no"}}, 3, 0},
               {{}, 1, 1}};
  MailServer server(MailServer::Security::Plain);
  addServer(server.port());
  AlarmMails mails({1ms, 1ms});
  auto alarm = data::fromJson<data::AlarmAction>(parseJson(action(1, "{}")));
  int sessions = 0;
  std::size_t before = 0;
  for (const auto& [answers, more, texts] : cases) {
    for (const auto& [line, answer] : answers) server.answerNext(line, answer);
    mails.send(alarm);
    const std::string heard = server.heard(sessions += more), fresh = heard.substr(before);
    before = heard.size();
    std::set<std::string> ids;
    int count = 0;
    std::istringstream lines(fresh);
    for (std::string line; std::getline(lines, line);)
      if (line.rfind("Message-ID", 0) == 0) ids.insert(line), ++count;
    EXPECT_EQ(count, texts) << fresh;
    EXPECT_LE(ids.size(), 1) << fresh;
  }
}

TEST_F(TriggerActionTest, ADeadMailServerHoldsUpNothing) {
  boost::asio::io_context context;
  boost::asio::ip::tcp::acceptor dead(context, {boost::asio::ip::address_v4::loopback(), 0});
  addServer(dead.local_endpoint().port());
  auto handler = std::make_unique<QuorvexTaskHandler>();
  EXPECT_EQ(execute(*handler, action(1, pulse)), switched);
  const auto link = dead.accept();
  EXPECT_EQ(execute(*handler, action(1, pulse)), switched);

  Configuration::stopServer(true);
  const auto start = std::chrono::steady_clock::now();
  handler.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
  Configuration::stopServer(false);
}

}  // namespace
