#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <fstream>
#include <future>
#include <list>
#include <set>
#include <thread>

#include "database/transaction.h"
#include "rest/resource.h"
#include "rest/web_session.h"
#include "service/service_manager.h"
#include "service/web/fastcgi_service.h"
#include "service/web/websocket_service.h"
#include "support/browser.h"
#include "support/fastcgi_client.h"
#include "support/real_browser.h"
#include "support/site_test.h"

// The address sanitizer would keep 256 MB of what has been freed, and these tests measure memory.
extern "C" const char* __asan_default_options() {
  return "quarantine_size_mb=16";
}

namespace {

using namespace std::chrono_literals;
using quorvex::parseJson;
using quorvex::ptree;

// Takes tasks, and answers none before the test says so, or each at once.
class SilentDeviceService : public ServiceBase {
 public:
  int id() const override { return Device; }
  void request(ServiceTaskPtr task) override {
    if (prompt) return ServiceManager::instance()->postResponse(task);
    const std::lock_guard<std::mutex> lock(mutex_);
    tasks_.push_back(std::move(task));
    changed_.notify_all();
  }
  void response(ServiceTaskPtr) override {}

  void waitFor(std::size_t count) {
    std::unique_lock<std::mutex> lock(mutex_);
    if (!changed_.wait_for(lock, 30s, [&] { return tasks_.size() == count; }))
      throw std::runtime_error(std::to_string(tasks_.size()) + " requests came through");
  }

  void answer(std::size_t count, const std::string& device = "5") {
    waitFor(count);
    for (const auto& task : tasks_) {
      task->setResult(parseJson(R"({"Device": {"id": ")" + device + R"("}})"));
      ServiceManager::instance()->postResponse(task);
    }
    tasks_.clear();
  }

  std::atomic<bool> prompt{false};

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<ServiceTaskPtr> tasks_;
};

class TaskHandler : public WebRequestHandler {
 public:
  void assignMapper() override {
    assign("/api/ask_device", rest::postTask(TASK_GET_CONFIG));
    assign("/api/watch", rest::postTask(TASK_START_MONITORING));
    assign("/api/look_away", rest::postTask(TASK_STOP_MONITORING));
    assign("/api/broken_list", rest::anyMethod([](WebRequest& request) {
             request.response.setJsonContent(parseJson(R"({"Collection": {"rows": [{"id": 1}]}})"));
             request.response.setMoreRows([]() -> ptree { throw std::runtime_error("no more"); });
           }));
    assign("/api/meet", rest::anyMethod([this](WebRequest&) { meet(); }));
    assign("/api/alone", rest::anyMethod([this](WebRequest&) {
             const bool alone = ++here_ == 1;
             std::this_thread::sleep_for(20ms);
             --here_;
             rest::require(alone, 1000);
           }));
  }
  bool verifyPermission(const WebRequest&) const override { return true; }

 private:
  // Returns when five threads are here.
  void meet() {
    std::unique_lock<std::mutex> lock(mutex_);
    ++arrived_;
    changed_.notify_all();
    rest::require(changed_.wait_for(lock, 30s, [this] { return arrived_ >= 5; }), 1000);
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  int arrived_ = 0;
  std::atomic<int> here_{0};
};

class WebFront : public SiteTest {
 protected:
  WebFront() {
    ServiceManager::instance()->registerService(devices);
    websocket->start();
    fastcgi->registerHandler(std::make_unique<TaskHandler>());
    fastcgi->start();
  }
  ~WebFront() override {
    websocket->stop();
    fastcgi->stop();
  }

  static WebSessionPtr logIn(std::int64_t uid = 2) {
    const auto session = std::make_shared<WebSession>();
    session->generateId();
    session->setOperator(uid, "1", "admin");
    session->setAddress("192.0.2.1");
    session->start();
    return session;
  }

  static ptree contentOf(const std::string& answer) {
    const std::size_t end = answer.find("\r\n\r\n");
    if (end == std::string::npos) throw std::runtime_error("no answer");
    return parseJson(answer.substr(end + 4));
  }

  ptree ask(const std::string& method, const std::string& uri, const std::string& body = "") const {
    return contentOf(fastcgi::request({{"REQUEST_METHOD", method},
                                       {"DOCUMENT_URI", uri},
                                       {"HTTPS", "on"},
                                       {"HTTP_QX_SESSION_ID", session->id()},
                                       {"CONTENT_LENGTH", std::to_string(body.size())}},
                                      body));
  }
  int codeOf(const std::string& method, const std::string& uri, const std::string& body = "") const {
    return ask(method, uri, body).get("Response.code", -1);
  }

  std::vector<std::future<int>> askAtOnce(int times, const std::string& uri,
                                          const std::string& body = "") const {
    std::vector<std::future<int>> codes;
    for (int i = 0; i < times; ++i)
      codes.push_back(std::async(std::launch::async, [=] { return codeOf("POST", uri, body); }));
    return codes;
  }
  void expectFiveThreads() const {
    for (auto& code : askAtOnce(5, "/api/meet")) EXPECT_EQ(code.get(), 0);
  }

  // A front web server that asks and never reads.
  int askInVain() const {
    return fastcgi::ask({{"REQUEST_METHOD", "POST"},
                         {"DOCUMENT_URI", "/api/ask_device"},
                         {"HTTPS", "on"},
                         {"HTTP_QX_SESSION_ID", session->id()}});
  }

  static void push(int command, const ptree& tree) {
    ServiceManager::instance()->postRequest(ServiceTask::createTask(command, tree));
  }

  void waitUntilBound(const WebSessionPtr& whose) const {
    const std::string body = R"({"Session": {"id": ")" + whose->id() + R"("}})";
    const auto deadline = std::chrono::steady_clock::now() + 30s;
    while (codeOf("POST", "/api/watch", body) != 0) {
      if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("no connection was bound");
      std::this_thread::sleep_for(10ms);
    }
  }

  const std::shared_ptr<SilentDeviceService> devices = std::make_shared<SilentDeviceService>();
  const std::shared_ptr<WebsocketService> websocket = std::make_shared<WebsocketService>();
  const std::shared_ptr<FastcgiService> fastcgi = std::make_shared<FastcgiService>();
  const WebSessionPtr session = logIn();
};

// Or a browser would take what it has for the whole list.
TEST_F(WebFront, BreaksTheConnectionWhenAListFails) {
  const int front = fastcgi::ask(
      {{"DOCUMENT_URI", "/api/broken_list"}, {"HTTPS", "on"}, {"HTTP_QX_SESSION_ID", session->id()}});
  char bytes[1000];
  ssize_t size;
  while ((size = read(front, bytes, sizeof bytes)) > 0) {
  }
  EXPECT_TRUE(size < 0 && errno == ECONNRESET);
  close(front);
}

TEST_F(WebFront, GivesFilesToWhoeverIsStillAnOperatorAtTheAddress) {
  constexpr int nobody = 77;
  for (int i = 0; i < 20; ++i) logIn(nobody);
  session->updateTimestamp(WebSession::Clock::now() - 30min);
  const std::string answer = fastcgi::request({{"REQUEST_METHOD", "GET"},
                                               {"DOCUMENT_URI", "/api/session"},
                                               {"HTTPS", "on"},
                                               {"QUERY_STRING", "method=GET"},
                                               {"REMOTE_ADDR", "192.0.2.1"}});
  EXPECT_EQ(contentOf(answer).get("Response.code", -1), 0);
  quorvex::Configuration::instance().setSessionTimeout(600);
  EXPECT_TRUE(session->hasExpired()) << "it may have been somebody else";
}

// Each may take hundreds of megabytes.
TEST_F(WebFront, WorksOnOneLargeBodyAfterTheOther) {
  auto large = askAtOnce(5, "/api/alone", '"' + std::string(100000, 'x') + '"');
  expectFiveThreads();
  for (auto& code : large) EXPECT_EQ(code.get(), 0);
}

TEST_F(WebFront, AnswersWhateverAStrangerSends) {
  const std::string key = session->id();
  const std::string brackets(1000000, '[');
  const std::tuple<fastcgi::Parameters, std::string, int> cases[] = {
      {{}, "", 10},
      {{{"DOCUMENT_URI", "/api/users"}, {"HTTPS", "on"}}, "", 10},
      {{{"DOCUMENT_URI", "/api/devices/" + std::string(60000, '5')}, {"HTTPS", "on"}}, "", 10},
      {{{"DOCUMENT_URI", "/api/login"},
        {"HTTPS", "on"},
        {"REQUEST_METHOD", "POST"},
        {"CONTENT_LENGTH", "1000000"}},
       brackets,
       101},
      {{{"DOCUMENT_URI", "/api/login"},
        {"HTTPS", "on"},
        {"REQUEST_METHOD", "POST"},
        {"CONTENT_LENGTH", "1000000"}},
       "{}",
       101},
      {{{"DOCUMENT_URI", "/api/login"},
        {"REQUEST_METHOD", "POST"},
        {"HTTP_QX_SESSION_KEY", key},
        {"CONTENT_LENGTH", "4"}},
       "AAAA",
       101},
      {{{"DOCUMENT_URI", "/api/login"}, {"CONTENT_LENGTH", "x"}}, "", 104},
      {{{"DOCUMENT_URI", "/api/login"}, {"CONTENT_LENGTH", "10485760"}}, std::string(10485760, 'x'), 104},
      {{{"DOCUMENT_URI", std::string(60000, '/')}, {"HTTPS", "on"}, {"HTTP_QX_SESSION_ID", key}}, "", 103},
  };
  for (const auto& [parameters, body, code] : cases) {
    const std::string answer = fastcgi::request(parameters, body);
    const std::string name = testing::PrintToString(parameters).substr(0, 300);
    if (parameters.count("HTTP_QX_SESSION_KEY"))
      EXPECT_THAT(answer, testing::MatchesRegex("Status: 400 Bad Request\r\n.*\r\n\r\n[A-Za-z0-9+/=]+"))
          << name;
    else
      EXPECT_EQ(contentOf(answer).get("Response.code", -1), code) << name;
  }
  const int garbage = fastcgi::connect();
  EXPECT_EQ(write(garbage, "GET / HTTP/1.0\r\n\r\n", 18), 18);
  close(garbage);
  const int stranger = fastcgi::connect("127.0.0.2");
  char byte;
  EXPECT_EQ(read(stranger, &byte, 1), 0);
  close(stranger);
  expectFiveThreads();
}

TEST_F(WebFront, KeepsItsMemoryFromStrangers) {
  std::string numbers = "[0";
  while (numbers.size() < 10000000) numbers += ",0";
  numbers += "]";
  for (const auto& [path, code] : {std::pair("/api/login", 101), {"/api/users", 10}})
    EXPECT_EQ(contentOf(fastcgi::request({{"DOCUMENT_URI", path},
                                          {"HTTPS", "on"},
                                          {"REQUEST_METHOD", "POST"},
                                          {"CONTENT_LENGTH", std::to_string(numbers.size())}},
                                         numbers))
                  .get("Response.code", -1),
              code);
  rusage before{}, after{};
  getrusage(RUSAGE_SELF, &before);
  EXPECT_LT(before.ru_maxrss, 800 * 1024) << "kilobytes; its tree would take twice as much";

  WebSocketClient stranger, silent;
  stranger.ping(300000);
  silent.ping(3000000, 0);
  getrusage(RUSAGE_SELF, &after);
  EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 50 * 1024) << "kilobytes; the pongs would take 500,000";
  for (WebSocketClient* late : {&stranger, &silent}) EXPECT_EQ(late->readBytes(1), "\x8a");
}

TEST_F(WebFront, AnswersWhileAHundredRequestsWaitForTerminals) {
  auto waiting = askAtOnce(100, "/api/ask_device");
  for (int i = 0; i < 10; ++i) close(askInVain());  // browsers that have gone
  devices->waitFor(110);
  expectFiveThreads();
  devices->answer(110);
  for (auto& code : waiting) EXPECT_EQ(code.get(), 0);
}

TEST_F(WebFront, OpensDoorsWhileManyWaitForTheDatabase) {
  devices->prompt = true;
  quorvex::database::Transaction writing(connection());
  auto waiting = askAtOnce(10, "/api/sync/reset_ac");
  for (int i = 0; i < 50; ++i) EXPECT_EQ(codeOf("POST", "/api/doors/open"), 0);
  writing.finish();
  for (auto& code : waiting) EXPECT_EQ(code.get(), 0);
}

TEST_F(WebFront, LosesNoAnswerThatComesWithTheTimeOut) {
  WebSocketClient browser;
  EXPECT_EQ(browser.bind(session->id()), 0);
  quorvex::Configuration::instance().setWebRequestTimeout(0);
  devices->prompt = true;
  std::multiset<std::string> late, told;
  for (int i = 0; i < 300; ++i) {
    const ptree reply = ask("POST", "/api/ask_device");
    if (reply.get("Response.code", -1) == 4) late.insert(reply.get("Response.task_id", ""));
  }
  for (std::size_t i = 0; i < late.size(); ++i) told.insert(browser.receive().get("Response.task_id", ""));
  EXPECT_EQ(told, late);
}

TEST_F(WebFront, KnowsAtOnceWhoIsNoOperatorAnyMore) {
  EXPECT_EQ(codeOf("GET", "/api/users/1"), 0);
  connection()->execute("UPDATE T_USR SET PERMUID = NULL");
  EXPECT_EQ(codeOf("GET", "/api/users/1"), 10);
  EXPECT_EQ(WebSessionManager::get()->getSession(session->id()), nullptr);
}

TEST_F(WebFront, TellsALateAnswerOverTheWebSocket) {
  WebSocketClient browser;
  EXPECT_EQ(browser.bind(session->id()), 0);
  const ptree reply = ask("POST", "/api/devices/5/set_fire_alarm");  // which has little patience
  EXPECT_EQ(reply.get("Response.code", -1), 4);
  const std::string task = reply.get("Response.task_id", "");
  EXPECT_EQ(codeOf("GET", "/api/pending_request/" + task), 0);

  devices->answer(1);
  const ptree late = browser.receive();
  EXPECT_EQ(late.get("Response.code", -1), 0);
  EXPECT_EQ(late.get("Response.task_id", ""), task);
  EXPECT_EQ(late.get("Device.id", ""), "5");
  EXPECT_EQ(late.get("uri", "") + ' ' + late.get("method", ""), "/api/devices/5/set_fire_alarm POST");
  EXPECT_EQ(late.get("qx-session-id", ""), session->id());

  EXPECT_EQ(codeOf("GET", "/api/pending_request/" + task), 1024);
  EXPECT_EQ(codeOf("GET", "/api/pending_request/x"), 30);
  EXPECT_EQ(codeOf("GET", "/api/pending_request/0"), 103);
}

TEST_F(WebFront, PushesToTheConnectionsOfLiveSessions) {
  WebSocketClient browser, stranger, watcher;
  EXPECT_EQ(stranger.bind("unknown"), 1101);
  browser.send("hello");  // no answer
  browser.send("qx-session-id=" + session->id());
  EXPECT_EQ(browser.receive().get("Response.code", -1), 0);
  const WebSessionPtr watching = logIn();
  const std::string itself = R"({"Session": {"id": ")" + watching->id() + R"("}})";
  EXPECT_EQ(codeOf("POST", "/api/watch", itself), 1100);  // without a connection
  EXPECT_EQ(watcher.bind(watching->id()), 0);
  EXPECT_EQ(codeOf("POST", "/api/watch", itself), 0);

  const ptree event = parseJson(R"({"Event": {"id": "1"}})"),
              status = parseJson(R"({"Device": {"id": "5", "status": "1"}})");
  push(TASK_NOTIFY_EVENT, event);
  push(TASK_NOTIFY_DEVICE_STATUS, status);
  EXPECT_EQ(watcher.receive(), event);
  EXPECT_EQ(watcher.receive(), status);
  EXPECT_EQ(browser.receive(), status);
  EXPECT_EQ(codeOf("POST", "/api/look_away", itself), 0);
  EXPECT_FALSE(watching->startMonitoring());

  session->stop();
  watching->updateTimestamp(WebSession::Clock::now() - 2h);
  push(TASK_NOTIFY_DEVICE_STATUS, status);
  for (WebSocketClient* closed : {&browser, &watcher})
    EXPECT_EQ(parseJson(closed->waitForClose()).get("Response.code", -1), 1101);
}

TEST_F(WebFront, HangsUpOnTheOldestOfTooManyStrangers) {
  WebSocketClient browser, oldest;
  EXPECT_EQ(browser.bind(session->id()), 0);
  std::list<WebSocketClient> others(256);
  EXPECT_THROW(oldest.receive(), std::exception);
  EXPECT_EQ(others.back().bind("unknown"), 1101);
  EXPECT_EQ(browser.bind(session->id()), 0);
}

TEST_F(WebFront, LetsABrowserTakeItsTime) {
  WebSocketClient slow, stuck;
  const WebSessionPtr watching = logIn();
  EXPECT_EQ(slow.bind(session->id()), 0);
  EXPECT_EQ(stuck.bind(watching->id()), 0);
  const ptree alarm = parseJson(R"({"TriggerAction": {"sound": ")" + std::string(1000000, 'x') + R"("}})");
  for (int i = 0; i < 20; ++i) push(TASK_NOTIFY_TRIGGER_ACTION, alarm);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(slow.receive(), alarm);

  const std::string it = R"({"Session": {"id": ")" + watching->id() + R"("}})";
  const auto connected = [&] {
    return codeOf("POST", "/api/watch", it) == 0 && codeOf("POST", "/api/look_away", it) == 0;
  };
  const auto deadline = std::chrono::steady_clock::now() + 30s;
  while (connected() && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(100ms);
  EXPECT_FALSE(connected()) << "it has taken nothing";
}

TEST_F(WebFront, SpeaksToARealBrowser) {
  // The page can tell the test something only by binding one more connection.
  const WebSessionPtr shown = logIn(), noticed = logIn(), closed = logIn();
  std::ofstream("page.html") << R"(<script>
    const connect = session => {
      const socket = new WebSocket('ws://localhost:9002/');
      socket.onopen = () => socket.send('QX-SESSION-ID=' + session);
      return socket;
    };
    const socket = connect(')" + shown->id() +
                                    R"(');
    socket.onmessage = message => {
      const device = JSON.parse(message.data).Device;
      if (device && device.status === '1') connect(')" +
                                    noticed->id() + R"(');
    };
    socket.onclose = event => {
      if (event.code === 1000 && JSON.parse(event.reason).Response.code === '1101') connect(')" +
                                    closed->id() + R"(');
    };
  </script>)";
  const RealBrowser browser("file://" + std::filesystem::current_path().string() + "/page.html");
  const ptree status = parseJson(R"({"Device": {"id": "5", "status": "1"}})");
  waitUntilBound(shown);
  push(TASK_NOTIFY_DEVICE_STATUS, status);
  waitUntilBound(noticed);
  shown->stop();
  push(TASK_NOTIFY_DEVICE_STATUS, status);
  waitUntilBound(closed);
}

TEST_F(WebFront, StopsWhileRequestsWait) {
  auto waiting = std::async(std::launch::async, [this] { return codeOf("POST", "/api/ask_device"); });
  const int silent = fastcgi::connect();
  devices->waitFor(1);
  const auto start = std::chrono::steady_clock::now();
  fastcgi->stop();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
  EXPECT_EQ(waiting.get(), 4);
  close(silent);
}

TEST_F(WebFront, StopsWhileNobodyReadsItsReplies) {
  std::vector<int> stuck;
  for (int i = 0; i < 10; ++i) stuck.push_back(askInVain());
  devices->answer(10, std::string(5000000, '5'));
  const auto start = std::chrono::steady_clock::now();
  fastcgi->stop();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 9s) << "sending alone gives up after 10";
  for (const int socket : stuck) close(socket);
}

TEST_F(WebFront, DoesNotStartOnAPortThatIsTaken) {
  const auto second = std::make_shared<FastcgiService>();
  EXPECT_THROW(second->start(), std::system_error);
  second->stop();
}

}  // namespace
