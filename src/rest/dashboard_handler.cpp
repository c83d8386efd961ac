#include "rest/dashboard_handler.h"

#include "common/logger.h"
#include "database/dashboard_helper.h"
#include "database/log_helper.h"
#include "rest/resource.h"

using namespace rest;
using namespace quorvex::database;

namespace {

// "group_id" says whether they are counted by week, month or day. A log that has nothing of that time yet is
// no failure.
void countAlerts(WebRequest& request) {
  std::vector<quorvex::data::AlertStatisticSummaryPtr> summaries;
  try {
    summaries = LogHelper::getAlertStatistic(connection(), getParameter(request, "group_id"));
  } catch (const std::exception& e) {
    log(Trace, "SYS") << "alert statistic : " << e.what();
  }
  answerList(request, "AlertStatistic", summaries.size(), summaries, inFull, Keep);
}

void countAll(WebRequest& request) {
  answer(request, "QuorvexStatus", DashboardHelper::getQuorvexStatistic(connection()));
}

void listNotices(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto notices =
      DashboardHelper::getNotices(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "Notice", total, notices);
}

}  // namespace

void DashboardHandler::assignMapper() {
  assign("/api/dashboard/alert_statistic", getOnly(countAlerts));
  assign("/api/quorvex/status", getOnly(countAll));
  assign("/api/notices", getOnly(listNotices));
}
