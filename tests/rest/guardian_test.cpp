#include "rest/guardian.h"

#include <gtest/gtest.h>

#include "requests.h"
#include "support/site_test.h"

namespace {

class Guard : public SiteTest {};

TEST_F(Guard, KeepsSomeChangesForAdministrators) {
  connection()->execute("INSERT INTO T_USR (USRID, NM, PERMUID) VALUES ('7', 'Operator', 2)");
  const std::string plain = R"({"User": {"name": "Kim"}})";
  const std::tuple<const char*, std::string, bool> cases[] = {
      {"GET /api/setting/quorvex", "", true},
      {"PUT /api/setting/log_config", "", false},
      {"POST /api/setting/log_config", "", true},
      {"POST /api/setting/quorvex/db_backup", "", false},
      {"POST /api/setting/alarm_smtps", "", false},
      {"GET /api/permissions", "", true},
      {"DELETE /api/permissions/5", "", false},
      {"PUT /api/doors/5", "", true},
      {"GET /api/new_things", "", true},
      {"POST /api/new_things", "", false},
      {"POST /api/setting/new_things", "", false},
      {"DELETE /api/users", "", true},
      {"POST /api/users", plain, true},
      {"PUT /api/users/8", R"({"User": {"permission": {"id": "1"}}})", false},
      {"PUT /api/users/8", R"({"User": {"permission": ""}})", false},
      {"POST /api/users", R"({"UserCollection": {"rows": [{"name": "Kim"}]}})", true},
      {"POST /api/users", R"({"UserCollection": {"rows": [{"name": "Kim"}, {"permission": {"id": "1"}}]}})",
       false},
  };
  for (const auto& [line, body, allowed] : cases) {
    EXPECT_EQ(Guardian::permit(requestOf(line, body, "7")), allowed) << line << body;
    EXPECT_TRUE(Guardian::permit(requestOf(line, body, "1"))) << line << body;
    EXPECT_FALSE(Guardian::permit(requestOf(line, body, ""))) << line << body;
  }
}

}  // namespace
