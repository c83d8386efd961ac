#include <gtest/gtest.h>

#include "data/alert.h"
#include "data/query.h"

namespace quorvex::data {
namespace {

struct ClauseCase {
  std::string condition;  // "column", "operator" and "values" without their braces
  std::string clause;     // or the failure
  std::vector<std::string> bound = {};
};

template <class T>
void expectClauses(std::initializer_list<ClauseCase> cases) {
  for (const ClauseCase& c : cases) {
    std::vector<std::string> bound;
    std::string clause;
    try {
      clause = T::getQueryFromCondition(fromJson<Condition>(parseJson("{" + c.condition + "}")), bound);
    } catch (const std::runtime_error& e) {
      clause = e.what();
    }
    EXPECT_EQ(clause, c.clause) << c.condition;
    EXPECT_EQ(bound, c.bound) << c.condition;
  }
}

std::string orderOfEvents(const char* column, bool descending) {
  SortOrder order;
  order.setColumn(column);
  order.setDescending(descending);
  return LogEvent::getQueryFromSortOrder(order);
}

}  // namespace

TEST(SearchClause, OfEvents) {
  expectClauses<LogEvent>({
      {R"("column":"device_id.id","operator":0,"values":["10", "11"])", "DEVUID = ?", {"10"}},
      {R"("column":"device_id","operator":1,"values":["10"])", "DEVUID <> ?", {"10"}},
      {R"("column":"user_id.name","operator":2,"values":["Kim", "Lee", "x' OR 1"])",
       "USRNM IN ?",
       {"Kim", "Lee", "x' OR 1"}},
      {R"("column":"index","operator":5,"values":[])", "DEVLGIDX"},
      {R"("column":"door","operator":0,"values":["1"])", "not supported field name : door"},
      {R"("column":"index","operator":2,"values":[])", "can't find condition values"},
      {R"("column":"index","operator":3,"values":["1"])", "can't find condition values"},
      {R"("column":"datetime","operator":3,"values":["1970-01-01T00:01:40.00Z", "never"])",
       "DEVDT BETWEEN ? AND ?",
       {"100", "9223372036854"}},
      {R"("column":"server_datetime","operator":3,"values":["2015-03-04T05:06:07.00Z", "2015-03-05"])",
       "SRVDT BETWEEN ? AND ?",
       {"2015-03-04 05:06:07", "2015-03-05"}},
  });
  EXPECT_EQ(orderOfEvents("datetime", true), "DEVDT DESC");
  EXPECT_EQ(orderOfEvents("datetime", false), "DEVDT");
  EXPECT_EQ(orderOfEvents("door", false), "");
}

TEST(SearchClause, OfAlerts) {
  expectClauses<Alert>({
      {R"("column":"status","operator":0,"values":["1"])", "ACKACT = ?", {"1"}},
      {R"("column":"ack_user_id","operator":0,"values":["2"])", "ACKUSRID = ?", {"2"}},
      {R"("column":"event_id","operator":0,"values":["17"])", "EVTLGUID = ?", {"17"}},
      {R"("column":"event_id.datetime","operator":0,"values":["1970-01-02T00:00:00.00Z"])",
       "DEVDT = ?",
       {"86400"}},
      {R"("column":"event_id.zone_id.name","operator":0,"values":["x"])", "ZNNM = ?", {"x"}},
      {R"("column":"index","operator":0,"values":["1"])", "not supported field name : index"},
  });
}

}  // namespace quorvex::data
