#include "common/json_file.h"

#include <gtest/gtest.h>

namespace quorvex {

TEST(JsonFile, DeepTextIsRefusedBeforeItIsParsed) {
  const std::string brackets(100, '[');
  EXPECT_NO_THROW(parseJson(brackets + std::string(100, ']')));
  EXPECT_THROW(parseJson("[" + brackets + std::string(101, ']')), std::runtime_error);
  EXPECT_THROW(parseJson(std::string(1000000, '[')), std::runtime_error);
  EXPECT_NO_THROW(parseJson("{\"a\": \"" + std::string(200, '[') + "\\\"\"}"));
}

// People as a browser enrols them, in the longest body that it may send.
TEST(JsonFile, WhatNoRequestHoldsIsRefused) {
  constexpr std::size_t longest = 10 * 1024 * 1024;
  const std::string finger = R"({"finger_index":"0","finger_mask":"false","template0":")" +
                             std::string(512, 'A') + R"(","template1":")" + std::string(512, 'A') + "\"}";
  const std::string person =
      R"({"user_id":"1000001","name":"Kim","gender":"1","title":"","phone":"","email":"kim@site.org","login_id":"",)"
      R"("birthday":"","start_datetime":"2001-01-01T00:00:00.00Z","expiry_datetime":"2030-12-31T23:59:00.00Z",)"
      R"("security_level":"0","disabled":"false","user_group_id":{"id":"1","name":"All Users"},)"
      R"("access_groups":[{"id":"1","name":"Staff"},{"id":"2","name":"Garage"}],)"
      R"("cards":[{"id":"1","card_id":"1234567890"}],"fingerprint_templates":[)" +
      finger + "," + finger + "]}";
  const auto listOf = [&](const std::string& row) {
    std::string text = "[" + row;
    while (text.size() + row.size() + 2 < longest) text += "," + row;
    return text + "]";
  };
  EXPECT_NO_THROW(parseJson(listOf(person)));
  for (const char* row : {"{}", "0", R"({"id":"1"})"})
    EXPECT_THROW(parseJson(listOf(row)), std::runtime_error) << row;
}

TEST(JsonFile, OnlyUtf8IsTaken) {
  for (const char* text : {"A", "\u00e9", "\uffff", "\u20ac\U0010ffff", "\\ud83d\\ude00"})
    EXPECT_NO_THROW(parseJson("[\"" + std::string(text) + "\"]")) << text;
  for (const char* text :
       {"\xe9", "\xe9\xe9", "\xc3", "\x80", "\xc0\xaf", "\xe0\x80\xaf", "\xed\xa0\x80", "\xed\xb0\x80",
        "\xf0\x80\x80\xaf", "\xf4\x90\x80\x80", "\xf8\x88\x80\x80\x80", "\\ud83d", "\\ude00"}) {
    EXPECT_THROW(parseJson("[\"" + std::string(text) + "\"]"), std::runtime_error) << text;
    EXPECT_THROW(parseJson("[\"" + std::string(text)), std::runtime_error) << text;
  }
}

TEST(JsonFile, NullIsTheEmptyText) {
  EXPECT_EQ(parseJson(R"({"a": null, "b": [null, "null", "\\", null], "nullc": null})"),
            parseJson(R"({"a": "", "b": ["", "null", "\\", ""], "nullc": ""})"));
  EXPECT_EQ(parseJson("null"), ptree());
  EXPECT_NO_THROW(parseJson(R"({"users": [null], "user": null, "a": "\"users\"", "b": null})"));
  for (const char* text : {"{null: 1}", "nullnull", "nul", "[1null]", "[null1]", "{\"users\":null}",
                           "{\"slave_devices\":null}", "{\"device_groups\" :\n null}", ":null"})
    EXPECT_THROW(parseJson(text), std::runtime_error) << text;
}

}  // namespace quorvex
