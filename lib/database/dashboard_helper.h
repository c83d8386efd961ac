#pragma once

#include "data/dashboard.h"
#include "database/statement.h"

namespace quorvex::database {

// What the dashboard shows: how full the site is, and notices.
class DashboardHelper {
 public:
  static data::QuorvexStatistic getQuorvexStatistic(Connection* connection);

  [[nodiscard]] static bool InsertNotice(Connection* connection, const std::string& name,
                                         const std::string& description);
  static bool isNoticeDuplicated(Connection* connection, const std::string& name,
                                 const std::string& description);
  // The newest first. Terms are LIKE patterns, which must all be found. A limit of 0 asks for all notices.
  static std::vector<data::NoticePtr> getNotices(Connection* connection,
                                                 const std::vector<std::string>& terms, unsigned offset,
                                                 unsigned limit, int& total);
};

}  // namespace quorvex::database
