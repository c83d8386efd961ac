#pragma once

#include <sstream>

#include "database/statement.h"
#include "requests.h"
#include "service/service_manager.h"
#include "support/site_test.h"

// Takes the tasks that are posted for terminals, and answers none.
class PostedTasks : public ServiceBase {
 public:
  int id() const override { return Device; }
  void request(ServiceTaskPtr task) override { commands.push_back(task->command()); }
  void response(ServiceTaskPtr) override {}

  std::vector<int> commands;
};

// The resources of a handler on a site of their own.
template <class Handler>
class HandlerTest : public SiteTest {
 protected:
  // What comes of a request: its code, the tasks in the order in which they leave, with "&" when the last one
  // is not waited for, and the reply's content or how it begins.
  struct Case {
    std::string line;
    std::string body;
    std::string outcome;
  };

  HandlerTest() {
    dispatcher_.registerHandler(std::make_unique<Handler>());
    ServiceManager::instance()->registerService(posted_);
  }
  ~HandlerTest() override { ServiceManager::instance()->unregisterService(posted_->id()); }

  WebRequest send(const std::string& line, const std::string& body = "", const std::string& user = "1") {
    WebRequest request = requestOf(line, body, user);
    posted_->commands.clear();
    EXPECT_TRUE(dispatcher_.dispatch(request)) << line;
    return request;
  }

  void expect(std::initializer_list<Case> cases, const std::string& user = "1") {
    for (const auto& [line, body, outcome] : cases) {
      const std::string actual = outcomeOf(send(line, body, user));
      const bool withContent = outcome.find('{') != std::string::npos;
      EXPECT_EQ(withContent ? actual.substr(0, outcome.size()) : actual, outcome) << line << " " << body;
    }
  }

  // The first column of a query.
  template <std::size_t N>
  std::string stored(const char (&sql)[N]) {
    std::string text;
    for (const auto& value : (quorvex::database::Statement(connection()) << sql).template list<std::string>())
      text += (text.empty() ? "" : "; ") + value;
    return text;
  }
  std::string trail() { return stored("SELECT MODFLG || ' ' || TARGET || ' ' || DSCR FROM T_ADT"); }

 private:
  std::string outcomeOf(const WebRequest& request) const {
    std::ostringstream out;
    out << request.response.errorCode() << std::hex;
    for (const int command : posted_->commands) out << " " << command;
    if (request.task) {
      out << " " << request.task->command() << (request.task->sync() ? "" : "&");
      const bool synchronises = isSynchronisation(request.task->command());
      EXPECT_TRUE(!request.task->sync() ||
                  request.task->parameter() == (synchronises ? quorvex::ptree() : request.json()))
          << request.str();
    }
    if (!request.response.json().empty()) out << " " << quorvex::writeJson(request.response.json(), false);
    std::string text = out.str();
    if (text.back() == '\n') text.pop_back();
    return text;
  }

  UriDispatcher dispatcher_;
  const std::shared_ptr<PostedTasks> posted_ = std::make_shared<PostedTasks>();
};
