#include "data/user_csv.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "data/date_time_util.h"
#include "support/scratch.h"

namespace quorvex::data {
namespace {

ptree columns(std::initializer_list<const char*> keys) {
  ptree list;
  for (const char* key : keys) {
    ptree column;
    column.put("json_column_name", key);
    list.push_back({"", column});
  }
  return list;
}

std::string written(const UserCsv& csv, const User& user) {
  const ScratchFolder folder;
  csv::ofstream out(folder / "users.csv");
  csv.writeHeader(out);
  csv.write(user, out);
  EXPECT_TRUE(out.close());
  std::stringstream text;
  text << std::ifstream(folder / "users.csv").rdbuf();
  return text.str();
}

}  // namespace

TEST(UserCsv, WritesACellForEveryColumn) {
  const auto user = fromJson<User>(parseJson(
      R"({"user_id":"15","name":"Kim \"Joe\" Lee","title":"a,\"b\"","email":"k@x.org","pin":"1234",)"
      R"("password":"secret","disabled":"true","security_level":"3","birthday":"1980-02-29T00:00:00.00Z",)"
      R"("display_message":"one\r\ntwo \n","photo":"AAAA","user_group_id":{"id":"4"}})"));
  const UserCsv csv(columns({"user_id", "name", "title", "nmae", "photo", "cards", "pin", "password",
                             "disabled", "inherited", "security_level", "display_count", "birthday",
                             "start_datetime", "display_message", "user_group_id"}));
  EXPECT_EQ(
      written(csv, user),
      "user_id,name,title,nmae,photo,cards,pin,password,disabled,inherited,security_level,display_count,"
      "birthday,start_datetime,display_message,user_group_id\n"
      "15,\"Kim \"\"Joe\"\" Lee\",\"a,\"\"b\"\"\",,,,,,1,0,3,0,1980-02-29 00:00:00,,one two  ,4\n");
  EXPECT_EQ(written(UserCsv(ptree()), user), "");
}

TEST(UserCsv, ConvertsWhatItWrites) {
  User user;
  user.setValue(User::_NM, "\xed\x99\x8d");
  EXPECT_EQ(written(UserCsv(columns({"name"}), "EUC-KR"), user), "name\n\xc8\xab\n");
  EXPECT_THROW(UserCsv(columns({"name"}), "KLINGON"), std::runtime_error);
  EXPECT_THROW(UserCsv(parseJson(R"([{"csv_column_name":"Name"}])")), std::exception);
}

TEST(UserCsv, ReadsTheColumnsThatTheFileHas) {
  UserCsv csv(
      columns({"user_id", "name", "email", "disabled", "birthday", "user_group_id", "cards", "nmae"}));
  csv.readHeader({"phone", "name", "user_id", "disabled", "birthday", "user_group_id", "cards"});
  std::string leftOut;
  const User user = csv.read({"123", "Kim", "42", "1", "1980-02-29 00:00:00", "4", "5"}, leftOut);
  EXPECT_EQ(user.getValueString(User::_USER_ID), "42");
  EXPECT_EQ(user.getValueString(User::_NM), "Kim");
  EXPECT_TRUE(user.getValueBool(User::_DISABLED));
  EXPECT_EQ(user.getValueDateTime(User::_BIRTHDAY), DateTimeUtil::fromSimpleString("1980-02-29 00:00:00"));
  EXPECT_EQ(user.getValueInt(User::_USER_GROUP_ID), 4);
  EXPECT_FALSE(user.isSet(User::_CARDS)) << "an update would take the user's cards";
  EXPECT_FALSE(csv.read({"", "", "42"}, leftOut).isSet(User::_NM)) << "an empty cell changes nothing";
}

TEST(UserCsv, RefusesWhatIsNoUser) {
  UserCsv csv(columns({"user_id", "display_count", "start_datetime", "expiry_datetime"}));
  csv.readHeader({"user_id", "display_count", "start_datetime", "expiry_datetime"});
  std::string leftOut;
  for (const std::vector<std::string>& row : std::initializer_list<std::vector<std::string>>{
           {"007"},
           {"1' OR '1'='1"},
           {std::string(40, '1')},
           {"7", "often"},
           {"7", "-1"},
           {"7", "", "tomorrow"},
           {"7", "", "2026-01-02 00:00:00", "2026-01-01 00:00:00"}})
    EXPECT_THROW(csv.read(row, leftOut), std::exception) << testing::PrintToString(row);
}

// Who comes in can be saved afterwards.
TEST(UserCsv, TakesNothingThatAFormWouldRefuse) {
  const auto keys = {"user_id",  "name",           "phone",          "email",           "title",
                     "login_id", "security_level", "start_datetime", "expiry_datetime", "display_message"};
  UserCsv csv(columns(keys));
  csv.readHeader({keys.begin(), keys.end()});
  std::string leftOut;
  ptree saved;
  csv.read({"7", "Ann", "call me", "ann", std::string(33, 't'), std::string(33, 'a'), "high",
            "1900-01-01 00:00:00", "2099-12-31 00:00:00", std::string(65, 'm')},
           leftOut)
      .save(saved, {keys.begin(), keys.end()});
  EXPECT_EQ(leftOut, "phone, email, title, login_id, security_level, display_message");
  EXPECT_EQ(writeJson(saved, false),
            R"({"user_id":"7","name":"Ann","start_datetime":"1999-12-31T00:00:00.00Z",)"
            R"("expiry_datetime":"2031-01-01T23:59:59.00Z","pin_exists":"false","password_exists":"false"})"
            "\n");
  EXPECT_NO_THROW(fromJson<User>(saved));
  leftOut.clear();
  EXPECT_EQ(csv.read({"7", "Ann", "555-12", "ann@site.org", "Dr", "ann", "5"}, leftOut)
                .getValueString(User::_LOGIN_ID),
            "ann");
  EXPECT_EQ(leftOut, "");
}

TEST(UserCsv, CutsNamesToWhatAFormTakes) {
  UserCsv csv(columns({"user_id", "name"}));
  csv.readHeader({"user_id", "name"});
  for (const std::string character : {"a", "\xc3\xa9", "\xed\x99\x8d", "\xf0\x9f\x9a\xaa"}) {
    std::string name, leftOut;
    for (int i = 0; i < 48; ++i) name += character;
    EXPECT_EQ(csv.read({"7", name}, leftOut).getValueString(User::_NM), name);
    EXPECT_EQ(leftOut, "");
    EXPECT_EQ(csv.read({"7", name + character + "a"}, leftOut).getValueString(User::_NM), name);
    EXPECT_EQ(leftOut, "name");
  }
}

}  // namespace quorvex::data
