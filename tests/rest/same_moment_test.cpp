#include <boost/algorithm/string/replace.hpp>
#include <future>

#include "database/statement.h"
#include "requests.h"
#include "rest/device_group_handler.h"
#include "rest/device_handler.h"
#include "rest/permission_handler.h"
#include "rest/user_group_handler.h"
#include "support/site_test.h"

namespace {

class SameMoment : public SiteTest {};

// One operator deletes something while another puts somebody or something into it.
TEST_F(SameMoment, NothingEndsUpInWhatIsDeleted) {
  UriDispatcher dispatcher;
  dispatcher.registerHandler(std::make_unique<UserGroupHandler>());
  dispatcher.registerHandler(std::make_unique<PermissionHandler>());
  dispatcher.registerHandler(std::make_unique<DeviceHandler>());
  dispatcher.registerHandler(std::make_unique<DeviceGroupHandler>());

  // Each round has its own of everything: for round 100 there are group 100, user 100, and devices 1100 to
  // 3100.
  for (const char* rows :
       {"T_PERM (PERMUID, NM) SELECT I, I FROM N",
        "T_USRGR (USRGRUID, NM, DEP, PARENTUSRGRUID) SELECT I, I, 1, 1 FROM N",
        "T_USR (USRUID, USRID, NM, USRGRUID, ISUSRGR, LSTMOD) SELECT I, 'group' || I, I, 1, 'Y', 0 FROM N",
        "T_USR (USRUID, USRID, NM, USRGRUID, ISUSRGR, LSTMOD) SELECT I + 1000, I, I, 1, 'N', I FROM N",
        "T_DEVGR (DEVGRUID, NM, DEP, PARENTDEVGRUID) SELECT I, I, 1, 1 FROM N",
        "T_DEV (DEVID, NM, DEVTYPUID, DEVGRUID) SELECT I + K.value, I + K.value, 1, 1 FROM N, "
        "(SELECT 1000 AS value UNION SELECT 2000 UNION SELECT 3000) K"})
    connection()->execute(
        "WITH RECURSIVE N (I) AS (VALUES (100) UNION ALL SELECT I + 1 FROM N WHERE I < 119) INSERT INTO " +
        std::string(rows));

  const auto send = [&](std::string line, std::string body, int round) {
    for (std::string* text : {&line, &body}) boost::replace_all(*text, "#", std::to_string(round));
    return std::async(std::launch::async, [&dispatcher, line, body] {
      WebRequest request = requestOf(line, body);
      dispatcher.dispatch(request);
      return request.response.errorCode();
    });
  };
  const struct {
    std::string path, body;
    quorvex::database::Sql lost;
  } cases[] = {
      {"/api/permissions/#",
       R"({"Permission": {"operators": [{"user_id": "#"}]}})",
       {"T_USR WHERE PERMUID NOT IN (SELECT PERMUID FROM T_PERM)"}},
      {"/api/user_groups/#",
       R"({"UserGroup": {"users": [{"user_id": "#"}]}})",
       {"T_USR U JOIN T_USR G ON G.USRUID = U.USRGRUID WHERE U.DEL = 'N' AND G.DEL = 'Y'"}},
      {"/api/device_groups/#",
       R"({"DeviceGroup": {"devices": [{"id": "1#"}]}})",
       {"T_DEV D JOIN T_DEVGR G USING (DEVGRUID) WHERE D.DEL = 'N' AND G.DEL = 'Y'"}},
      {"/api/devices/2#",
       R"({"Device": {"rs485": {"channels": [{"baudrate": 9600, "slave_devices": [{"id": "3#"}]}]}}})",
       {"T_DEV D JOIN T_DEV M ON M.DEVID = D.PARENTDEVID WHERE D.DEL = 'N' AND M.DEL = 'Y'"}},
  };
  for (const auto& [path, body, lost] : cases) {
    for (int round = 100; round < 120; ++round) {
      auto removal = send("DELETE " + path, "", round), change = send("PUT " + path, body, round);
      EXPECT_EQ(removal.get(), 0) << path;
      change.get();
    }
    quorvex::database::Statement count(connection());
    EXPECT_EQ((count << "SELECT COUNT(*) FROM " << lost).value<int>(), 0) << path;
  }
}

}  // namespace
