#include "database/dashboard_helper.h"

#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/search.h"

namespace quorvex::database {

using data::Notice;
using data::NoticePtr;

data::QuorvexStatistic DashboardHelper::getQuorvexStatistic(Connection* connection) {
  const LastErrorHelper errors;
  Statement counts(connection);
  counts << "SELECT (SELECT COUNT(*) FROM T_USR WHERE ISUSRGR = 'N' AND DEL = 'N') AS USER_COUNT,"
            " 0 AS USER_MAX_COUNT,"
            " (SELECT COUNT(*) FROM T_DEV WHERE DEL = 'N') AS DEVICE_COUNT, 1000 AS DEVICE_MAX_COUNT,"
            " (SELECT COUNT(*) FROM T_DR WHERE DEL = 'N') AS DOOR_COUNT, 1000 AS DOOR_MAX_COUNT,"
            " (SELECT COUNT(*) FROM T_ACSGR WHERE DEL = 'N') AS AG_COUNT, 0 AS AG_MAX_COUNT,"
            " (SELECT COUNT(*) FROM T_FNGPTMPL F JOIN T_USR U ON U.USRUID = F.USRUID AND U.DEL = 'N')"
            " AS FINGER_COUNT, 0 AS FINGER_MAX_COUNT,"
            " (SELECT COUNT(*) FROM T_CRD) AS CARD_COUNT, 0 AS CARD_MAX_COUNT";
  return entityOf<data::QuorvexStatistic>(*counts.first());
}

bool DashboardHelper::InsertNotice(Connection* connection, const std::string& name,
                                   const std::string& description) {
  Statement notice(connection);
  notice << "INSERT INTO T_NTC (NM, DSCR, REGDT) VALUES (" << name << ", " << description
         << ", datetime('now', 'localtime'))";
  return notice.run();
}

bool DashboardHelper::isNoticeDuplicated(Connection* connection, const std::string& name,
                                         const std::string& description) {
  Statement notice(connection);
  notice << "SELECT 1 FROM T_NTC WHERE NM = " << name << " AND DSCR = " << description;
  return notice.exists();
}

std::vector<NoticePtr> DashboardHelper::getNotices(Connection* connection,
                                                   const std::vector<std::string>& terms, unsigned offset,
                                                   unsigned limit, int& total) {
  const LastErrorHelper errors;
  Statement found(connection), order(connection), rows(connection);
  found << "SELECT rowid FROM T_NTC WHERE " << matches(connection, terms, {"NM", "DSCR"}, All);
  order << " ORDER BY REGDT DESC, rowid DESC";
  rows << "SELECT * FROM T_NTC WHERE rowid IN " << page(found, order, offset, limit, total) << order;
  std::vector<NoticePtr> notices;
  rows.each([&](const Row& row) { notices.push_back(std::make_shared<Notice>(entityOf<Notice>(row))); });
  return notices;
}

}  // namespace quorvex::database
