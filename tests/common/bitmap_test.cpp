#include "common/bitmap.h"

#include <gtest/gtest.h>

#include <climits>

#include "common/crypto/encoding.h"

namespace quorvex {

TEST(Bitmap, SizeOfFile) {
  EXPECT_EQ(getBmpSize(4, 2), 1086);
  EXPECT_EQ(getBmpSize(5, 2), 1094);
  const int impossible[][2] = {{0, 2}, {2, -1}, {INT_MAX, 1}, {INT_MAX, INT_MAX}, {65536, 65536}};
  for (const auto& [width, height] : impossible) {
    EXPECT_EQ(getBmpSize(width, height), 0);
    EXPECT_EQ(saveBmpToBuffer("", width, height), "");
  }
}

TEST(Bitmap, GreyImage) {
  const std::string file = saveBmpToBuffer("abcdefghij", 5, 2);
  ASSERT_EQ(file.size(), 1094u);
  EXPECT_EQ(crypto::convertByteToChar(file.substr(0, 62)),
            "424d4604000000000000360400002800000008000000020000000100080000000000"
            "0a00000000000000000000000000000000000000"
            "0000000101010101");
  EXPECT_EQ(file.substr(1074),
            "\xff\xff\xff\x01"
            "fghij\x01\x01\x01"
            "abcde\x01\x01\x01");
  EXPECT_EQ(saveBmpToBuffer("abcdefghi", 5, 2), "");
}

}  // namespace quorvex
