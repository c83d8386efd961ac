#include "rest/preference_handler.h"

#include "people_test.h"

namespace {

using Preferences = PeopleTest<PreferenceHandler>;

TEST_F(Preferences, BelongToUsers) {
  const auto preference = [](const std::string& user, const std::string& language) {
    return R"({"Preference": {"user_id": {"user_id": ")" + user + R"("}, "language": ")" + language + "\"}}";
  };
  const char* const kims = R"({"user_id":{"user_id":"5","name":"Kim"},"language":"ko"})";
  expect(
      {
          {"GET /api/preferences/5", "",
           R"(0 {"Preference":{"language":"en","date_format":"yyyy\/MM\/dd","time_format":"HH:mm",)"
           R"("depend_on_os":"false","default":"true","time_zone":"26"}})"},
          {"PUT /api/preferences/5", preference("5", "ko"), "608"},
          {"POST /api/preferences", "", "700"},
          {"POST /api/preferences", preference("5", "korean"), "700"},
          {"POST /api/preferences", preference("55", "ko"), "201"},
          {"POST /api/preferences", preference("_user_group_100", "ko"), "201"},
          {"POST /api/preferences", preference("5", "en"), R"(0 {"Preference":{"user_id":{"user_id":"5"}}})"},
          {"POST /api/preferences", preference("5", "ko"), R"(0 {"Preference":{"user_id":{"user_id":"5"}}})"},
          {"GET /api/preferences/5", "", std::string(R"(0 {"Preference":)") + kims + "}"},
          {"GET /api/preferences?id=5+6", "",
           std::string(R"(0 {"PreferenceCollection":{"total":"1","rows":[)") + kims + "]}}"},
          {"GET /api/preferences?id=*", "", R"(0 {"PreferenceCollection":{"total":"0"}})"},
          {"GET /api/preferences", "", "103"},

          {"POST /api/preferences/5", preference("5", "en"), "400"},
          {"PUT /api/preferences", preference("5", "en"), "103"},
          {"PUT /api/preferences?id=5", R"({"Preference": {}})", "702"},
          {"PUT /api/preferences?id=5+6", preference("5", "en"), "608"},
          {"PUT /api/preferences/5", R"({"Preference": {"user_id": {"user_id": "5"}}})", "800"},
          {"PUT /api/preferences/5", preference("6", "de"), "0"},
          {"DELETE /api/preferences", "", "103"},
          {"DELETE /api/preferences?id=*", "", "608"},
          {"DELETE /api/preferences?id=5+6", "", "608"},
      },
      "9");
  EXPECT_EQ(stored("SELECT USRUID || LNG FROM T_PRF"), "105de");
  expect({{"DELETE /api/preferences/5", "", "0"}, {"DELETE /api/preferences/5", "", "608"}});
}

}  // namespace
