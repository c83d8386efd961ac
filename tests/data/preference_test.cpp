#include "data/preference.h"

#include "support/entity_cases.h"

namespace quorvex::data {

TEST(Preference, LimitsCountBytes) {
  expectCases<Preference>({
      {"{}", R"({"user_id":{"user_id":""}})"},
      {R"({"user_id":{"user_id":"7","name":"Kim"},"language":"en-GB","time_zone":"26","depend_on_os":"false",)"
       R"("date_format":"dd.MM.yyyy","time_format":"hh:mm:ss tt"})"},
      {R"({"language":"ko-KOR"})", "invalid length of language"},
      {R"({"time_zone":"1234567"})", "invalid length of time zone"},
      {R"({"date_format":"yyyy/MM/ddd"})", "invalid length of date format"},
      {R"({"time_format":"hh:mm:ss ttt"})", "invalid length of time format"},
      {"{\"user_id\":{\"user_id\":\"" + std::string(33, '1') + "\"}}", "invalid length of user id"},
  });
}

TEST(Preference, WhatUsersWithoutOneSee) {
  ptree tree;
  Preference::getDefault(tree);
  EXPECT_EQ(writeJson(tree, false),
            R"({"language":"en","date_format":"yyyy\/MM\/dd","time_format":"HH:mm","depend_on_os":"false",)"
            R"("default":"true","time_zone":"26"})"
            "\n");
}

}  // namespace quorvex::data
