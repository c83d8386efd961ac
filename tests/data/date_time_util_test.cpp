#include "data/date_time_util.h"

#include <gtest/gtest.h>

#include <boost/date_time/posix_time/posix_time.hpp>

namespace quorvex::data {

using D = DateTimeUtil;
using boost::posix_time::time_from_string;

const ptime time0 = time_from_string("2015-03-04 05:06:07.890123");

TEST(DateTimeUtil, SimpleText) {
  EXPECT_EQ(D::toSimpleString(time0), "2015-03-04 05:06:07");
  EXPECT_EQ(D::toSimpleString(D::fromSimpleString("2015-03-04 05:06:07")), "2015-03-04 05:06:07");
  for (const ptime& none :
       {ptime(), ptime(boost::posix_time::pos_infin), ptime(boost::posix_time::neg_infin)})
    EXPECT_EQ(D::toSimpleString(none), "");
  EXPECT_TRUE(D::fromSimpleString("").is_not_a_date_time());
  for (const char* text : {"2015-03-04", "2015-02-30 00:00:00", "2015-13-01 00:00:00", "1015-01-01 00:00:00",
                           "9999-12-31 25:00:00"})
    EXPECT_THROW(D::fromSimpleString(text), std::out_of_range) << text;
  EXPECT_THROW(D::fromSimpleString("today at noon"), std::exception);
  EXPECT_EQ(D::getCurrentTimeString().size(), 19u);
}

TEST(DateTimeUtil, Rfc3339) {
  EXPECT_EQ(D::toRfc3339String(time0), "2015-03-04T05:06:07.00Z");
  EXPECT_EQ(D::toRfc3339String(ptime()), "not-a-date-time.00Z");
  const char* const cases[][2] = {
      {"2015-03-04T05:06:07.00Z", "2015-03-04 05:06:07"},
      {"2015-03-04T05:06:07.25Z", "2015-03-04 05:06:07.25"},
      {"2015-03-04T05:06:07+09:00", "2015-03-03 20:06:07"},
      {"2015-03-04T05:06:07-05:30", "2015-03-04 10:36:07"},
      {"2015-03-04T05:06:07.5+00:30", "2015-03-04 04:36:07.5"},
  };
  for (const auto& [text, time] : cases)
    EXPECT_EQ(D::fromRfc3339String(text), time_from_string(time)) << text;
  for (const char* none : {"", "2015-03-04T05:06", "2015-03-04 05:06:07Z"})
    EXPECT_TRUE(D::fromRfc3339String(none).is_not_a_date_time()) << none;
  for (const char* bad :
       {"2015-03-04T05:06:07", "2015-03-04T05:06:07+0900", "2015-03-04T05:06:07+x:00", "2015-03-04Thh:mm:ssZ",
        "2015-02-30T00:00:00Z", "2015-03-04T05:06:07-2000000000:00"})
    EXPECT_THROW(D::fromRfc3339String(bad), std::exception) << bad;
}

TEST(DateTimeUtil, Seconds) {
  const std::pair<long long, const char*> cases[] = {{0, "1970-01-01 00:00:00"},
                                                     {123, "1970-01-01 00:02:03"},
                                                     {-1, "1969-12-31 23:59:59"},
                                                     {4294967296, "2106-02-07 06:28:16"}};
  for (const auto& [seconds, text] : cases) {
    EXPECT_EQ(D::toSimpleString(D::fromPosix64(seconds)), text);
    EXPECT_EQ(D::toPosix64(D::fromSimpleString(text)), seconds);
  }
  EXPECT_EQ(D::toPosix64("2015-03-04T05:06:07.00Z"), D::toPosix64(time0));
  EXPECT_EQ(D::toPosix64(ptime()), 9223372036854);
  EXPECT_TRUE(D::fromPosix64(9223372036854).is_not_a_date_time());
  EXPECT_TRUE(D::fromPosix64(std::numeric_limits<long long>::min()).is_not_a_date_time());
}

}  // namespace quorvex::data
