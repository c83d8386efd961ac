#pragma once

#include "common/qx2_records.h"
#include "data/date_time_util.h"
#include "database/log_helper.h"
#include "support/store_test.h"

// An event as a terminal sends it: its number in the terminal's log, when, what, and who.
inline std::string record(std::uint32_t index, const std::string& time, std::uint16_t code,
                          const std::string& user = "", std::uint32_t device = 0) {
  QX2Event event;
  event.logIndex = index;
  event.dateTime = static_cast<std::uint32_t>(quorvex::data::DateTimeUtil::toPosix64(time + "Z"));
  event.deviceId = device;
  event.userId = user;
  event.code = code;
  return event.write();
}

// Tests of what terminals report, with the terminal 1001, its slave 1002 and the user 7 of a group. The log
// has March and April 2015.
class LogTest : public StoreTest {
 protected:
  LogTest() {
    con->execute(
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, PARENTDEVID) VALUES (1001, 1, 'Gate', NULL),"
        " (1002, 1, 'Lab', 1001);"
        "INSERT INTO T_USR (USRID, NM, USRGRUID) VALUES ('7', 'Ann', 1)");
    for (const int month : {3, 4}) addMonth(con, 2015, month);
  }

  bool upload(const std::string& records, std::uint32_t device = 1001) {
    return quorvex::database::LogHelper::insertBulkEventLog(con, device, records);
  }
  bool live(const std::string& record, std::uint32_t device = 1001, quorvex::data::LogEvent event = {}) {
    using quorvex::database::LogHelper;
    return LogHelper::insertEvent(con, device, LogHelper::readRecord(con, device, record), event);
  }
};
