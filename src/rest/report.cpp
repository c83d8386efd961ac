#include "rest/report.h"

#include "common/file.h"
#include "common/logger.h"

using quorvex::data::Query;

namespace rest {
namespace {

ListQuery toListQuery(const Query& query) {
  ListQuery list;
  for (const std::string& word : query.getSearchText()) list.terms.push_back("%" + word + "%");
  list.offset = std::max(query.getOffset(), 0);
  list.limit = query.getLimit();
  list.orders = query.getOrders();
  return list;
}

std::string viewIn(const std::string& file) {
  try {
    return quorvex::readFile(file);
  } catch (const std::exception& e) {
    log(Warning, "SYS") << "a report has no view: " << e.what();
    return "";
  }
}

// The list that the reply holds now goes to the report engine, which takes its time.
void print(WebRequest& request, const std::string& view) {
  std::string data;
  bool indented = true;  // half of a long list is indentation
  request.response.writeContent([&](const std::string& text) {
    for (const char c : text) {
      indented = c == '\n' || (indented && c == ' ');
      if (!indented) data += c;
    }
  });
  request.response.setJsonContent({});
  ptree parameter;
  parameter.put("view", view);
  parameter.put_child("data", ptree()).data().swap(data);  // too long to be copied, here and below
  attach(request, TASK_GENERATE_REPORT, {}).setParameter(std::move(parameter));
}

}  // namespace

Operation reportOf(ListOperation list, const std::string& viewFile) {
  return [=](WebRequest& request) {
    const auto viewed = findQuery(request, "View.Query");
    const auto query = viewed ? viewed : findQuery(request);
    list(request, query ? toListQuery(*query) : getListQuery(request));
    print(request, viewed ? quorvex::writeJson(request.json().get_child("View")) : viewIn(viewFile));
  };
}

Operation reportOf(SearchOperation search, const std::string& viewFile) {
  return [=](WebRequest& request) {
    const auto viewed = findQuery(request, "View.Query");
    const auto query = viewed || viewFile.empty() ? viewed : findQuery(request);
    require(query.has_value(), 103);
    search(request, *query);
    print(request, viewed ? quorvex::writeJson(request.json().get_child("View")) : viewIn(viewFile));
  };
}

}  // namespace rest
