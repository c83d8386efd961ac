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

}  // namespace quorvex
