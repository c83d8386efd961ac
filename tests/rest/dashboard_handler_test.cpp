#include "rest/dashboard_handler.h"

#include <ctime>

#include "database/dashboard_helper.h"
#include "handler_test.h"
#include "support/log_test.h"

namespace {

using Dashboard = HandlerTest<DashboardHandler>;

TEST_F(Dashboard, CountsAlerts) {
  const std::string line = "GET /api/dashboard/alert_statistic";
  expect({{line, "", R"(0 {"AlertStatisticCollection":{"total":"0","rows":""}})"}});
  QX2Event event;
  event.dateTime = static_cast<std::uint32_t>(std::time(nullptr));
  event.code = 0x5600;
  ASSERT_TRUE(quorvex::database::LogHelper::insertBulkEventLog(connection(), 1001, event.write()));
  for (const auto& [period, format] :
       {std::pair("", "%Y%m%d"), {"?group_id=1", "%Y%W"}, {"?group_id=2", "%Y%m"}}) {
    char group[9];
    const std::time_t time = event.dateTime;
    std::strftime(group, sizeof group, format, std::gmtime(&time));
    expect(
        {{line + period, "",
          R"(0 {"AlertStatisticCollection":{"total":"1","rows":[{"id":")" + std::string(group) +
              R"(","count":"1","top3_event":[{"event_type_id":{"code":"22016","name":"FORCED_OPEN_ALARM"},)"
              R"("count":"1"}]}]}})"}});
  }
}

TEST_F(Dashboard, ShowsHowFullTheSiteIs) {
  for (const char* const name : {"First", "Second", "Third"})
    ASSERT_TRUE(quorvex::database::DashboardHelper::InsertNotice(connection(), name, "News"));
  expect({
      {"GET /api/quorvex/status", "",
       R"(0 {"QuorvexStatus":{"users":{"count":"1","max_count":"0"},"devices":{"count":"0","max_count":"1000"})"},
      {"GET /api/notices?query=nobody", "", R"(0 {"NoticeCollection":{"total":"0"}})"},
      {"GET /api/notices?query=news&limit=1&offset=2", "",
       R"(0 {"NoticeCollection":{"total":"3","rows":[{"reg)"},
      {"POST /api/notices", "", "102"},
  });
}

}  // namespace
