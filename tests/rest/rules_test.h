#pragma once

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

// A resource that tells the terminals of its changes, on a site with two doors: Front of terminal 10 in the
// group of all doors, and Safe of terminal 20, which lets everybody pass, in the group Cellar. Terminal 30
// has none. The access levels Day and Night open one door each, Night by its group. 7 is a user.
template <class Handler>
class RulesTest : public SiteTest {
 protected:
  // What came of a request: its code, the tasks in the order in which they leave, and the reply's content or
  // how it begins.
  struct Case {
    const char* line;
    const char* body;
    const char* outcome;
  };

  RulesTest() {
    dispatcher_.registerHandler(std::make_unique<Handler>());
    ServiceManager::instance()->registerService(posted_);
    connection()->execute(
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, ENBFLLACS) VALUES (10, 1, 'A', 'N'), (20, 1, 'B', 'Y'),"
        " (30, 1, 'C', 'N');"
        "INSERT INTO T_DRGR (DRGRUID, NM, DEP, PARENTDRGRUID) VALUES (2, 'Cellar', 1, 1);"
        "INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID, LSTMOD) VALUES (1, 'Front', 1, 10, 1),"
        " (2, 'Safe', 2, 20, 2);"
        "INSERT INTO T_ACSLVL (ACSLVLUID, NM, LSTMOD) VALUES (1, 'Day', 1), (2, 'Night', 2);"
        "INSERT INTO T_ACSLVLITM (ACSLVLITMUID, DRGRUID, SCHUID) VALUES (1, NULL, 1), (2, 2, 1);"
        "INSERT INTO T_ACSLVLITMS (ACSLVLUID, ACSLVLITMUID) VALUES (1, 1), (2, 2);"
        "INSERT INTO T_ACSLVLITMDRS (ACSLVLITMUID, DRUID) VALUES (1, 1);"
        "INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID) VALUES (7, '7', 'Ann', 1)");
  }
  ~RulesTest() override { ServiceManager::instance()->unregisterService(posted_->id()); }

  void expect(std::initializer_list<Case> cases) {
    for (const auto& [line, body, outcome] : cases) {
      const std::string expected = outcome, actual = outcomeOf(line, body);
      const bool withContent = expected.back() == '}' || expected.back() == ',';
      EXPECT_EQ(withContent ? actual.substr(0, expected.size()) : actual, expected) << line << body;
    }
  }

  // The one value of a query.
  template <std::size_t N>
  std::string stored(const char (&sql)[N]) {
    return (quorvex::database::Statement(connection()) << sql).template value<std::string>();
  }

 private:
  std::string outcomeOf(const std::string& line, const std::string& body) {
    WebRequest request = requestOf(line, body);
    posted_->commands.clear();
    if (!dispatcher_.dispatch(request)) return "unknown";
    std::ostringstream out;
    out << request.response.errorCode() << std::hex;
    for (const int command : posted_->commands) out << " " << command;
    if (request.task) {
      out << " " << request.task->command();
      EXPECT_TRUE(request.task->sync()) << line;
      EXPECT_EQ(request.task->parameter(), request.json()) << line;
    }
    if (!request.response.json().empty()) out << " " << quorvex::writeJson(request.response.json(), false);
    std::string text = out.str();
    if (text.back() == '\n') text.pop_back();
    return text;
  }

  UriDispatcher dispatcher_;
  const std::shared_ptr<PostedTasks> posted_ = std::make_shared<PostedTasks>();
};
