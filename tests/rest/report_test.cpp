#include "rest/report.h"

#include <filesystem>
#include <fstream>

#include "handler_test.h"

namespace {

using quorvex::ptree;
using quorvex::data::Query;

// Shows what a list and a search are asked for.
class Reports : public WebRequestHandler {
 public:
  void assignMapper() override {
    assign("/api/list", {rest::reportOf(list, "view.json")});
    assign("/api/search", {rest::reportOf(search, "view.json")});
    assign("/api/view", {rest::reportOf(search)});
  }
  bool verifyPermission(const WebRequest&) const override { return true; }

 private:
  static void list(WebRequest& request, const rest::ListQuery& query) {
    std::string text = std::to_string(query.offset) + " " + std::to_string(query.limit);
    for (const std::string& term : query.terms) text += " " + term;
    for (const auto& order : query.orders) text += " by " + order.getColumn();
    show(request, text);
  }
  static void search(WebRequest& request, const Query& query) {
    show(request, std::to_string(query.getLimit()));
  }
  static void show(WebRequest& request, const std::string& text) {
    ptree reply;
    reply.put("Query", text);
    request.response.setJsonContent(std::move(reply));
  }
};

using Report = HandlerTest<Reports>;

TEST_F(Report, PrintsWhatAPageWouldShow) {
  const auto printed = [this](const std::string& uri, const std::string& body = "") {
    const WebRequest request = send("POST /api/" + uri, body);
    if (!request.task) return std::to_string(request.response.errorCode());
    EXPECT_EQ(request.task->command(), TASK_GENERATE_REPORT);
    EXPECT_TRUE(request.task->sync() && request.response.json().empty());
    const ptree& parameter = request.task->parameter();
    const std::string view = parameter.get("view", "");
    return quorvex::parseJson(parameter.get("data", "")).get("Query", "") + " as " +
           (view.empty() ? "none" : quorvex::parseJson(view).get("name", ""));
  };
  const std::string query = R"("Query": {"offset": 3, "limit": 2, "search_text": "a_b c",
                                         "orders": [{"column": "name"}]})",
                    view = R"({"View": {"name": "Own", )" + query + "}}";
  EXPECT_EQ(printed("list"), "0 20000 as none");
  std::ofstream("view.json") << R"({"name": "File"})";
  EXPECT_EQ(printed("list?query=a_b&limit=5&offset=1&order_by=id"), "1 5 %a/_b% by id as File");
  EXPECT_EQ(printed("list", "{" + query + "}"), "3 2 %a_b% %c% by name as File");
  EXPECT_EQ(printed("list", view), "3 2 %a_b% %c% by name as Own");
  EXPECT_EQ(printed("list?limit=5", R"({"View": {"name": "Own"}})"), "0 5 as File");

  EXPECT_EQ(printed("search"), "103");
  EXPECT_EQ(printed("search", R"({"Query": {}})"), "20000 as File");
  EXPECT_EQ(printed("search", view), "2 as Own");
  EXPECT_EQ(printed("view", "{" + query + "}"), "103");
  EXPECT_EQ(printed("view", view), "2 as Own");
  expect({{"GET /api/list", "", "103"}});
}

}  // namespace
