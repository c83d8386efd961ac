#include "common/csv.h"

#include <gmock/gmock.h>

#include "common/charset.h"
#include "in_scratch_folder.h"

namespace quorvex {

using std::string;
using testing::ElementsAre;

using CsvTest = InScratchFolder;
const string hong = "\xed\x99\x8d\xea\xb8\xb8\xeb\x8f\x99", hongInEucKr = "\xc8\xab\xb1\xe6\xb5\xbf";

TEST(Charset, ConvertsWholeTexts) {
  const charset::converter to("EUC-KR", "UTF-8"), from("UTF-8", "EUC-KR");
  EXPECT_EQ(to.convert(hong), hongInEucKr);
  EXPECT_EQ(to.convert(""), "");
  string longText;
  for (int i = 0; i < 1000; ++i) longText += hong + ",";
  EXPECT_EQ(from.convert(to.convert(longText)), longText);

  for (const char* bad : {"a\xff", "a\xed\x99", "\xf0\x9f\x9a\xaa"}) {  // no UTF-8, cut off, not in the set
    try {
      to.convert(bad);
      ADD_FAILURE() << bad;
    } catch (const std::runtime_error& e) {
      EXPECT_STREQ(e.what(), "invalid multibyte chars");
    }
    EXPECT_EQ(to.convert("still good"), "still good");
  }
  try {
    charset::converter("EUC-KR", "KLINGON");
    ADD_FAILURE();
  } catch (const std::runtime_error& e) {
    EXPECT_STREQ(e.what(), "not supported from KLINGON to EUC-KR");
  }
}

TEST_F(CsvTest, AHeaderAndItsRows) {
  for (const string end : {"\n", "\r\n"}) {
    write("users.csv", "user_id,\"name\"" + end + "7,\"Hong, \"\"G\"\"\"" + end + ",b" + end + "a,,c");
    CsvParser parser;
    parser.charset = "UTF-8";
    parser.linesToSkip = 1;
    ASSERT_TRUE(parser.init("users.csv"));
    EXPECT_THAT(parser.get_column_names(), ElementsAre("user_id", "\"name\""));
    parser.set_enclosed_char('"');
    EXPECT_THAT(parser.get_row(), ElementsAre("7", "Hong, \"G\""));
    EXPECT_THAT(parser.get_row(), ElementsAre("", "b"));
    EXPECT_TRUE(parser.hasMore());
    EXPECT_THAT(parser.get_row(), ElementsAre("a", "", "c"));
    EXPECT_FALSE(parser.hasMore());
  }
}

TEST_F(CsvTest, FieldsWithAndWithoutEnclosure) {
  const struct {
    string line;
    std::vector<string> plain, enclosed;
  } cases[] = {
      {"\"a,b\",c", {"\"a", "b\"", "c"}, {"a,b", "c"}},
      {"\"say \"\"hi\"\"\"", {"\"say \"\"hi\"\"\""}, {"say \"hi\""}},
      {"say \"\"hi\"\",", {"say \"\"hi\"\"", ""}, {"say \"hi\"", ""}},  // as exports write it without a comma
      {"\"\",x", {"\"\"", "x"}, {"", "x"}},
      {"a\r", {"a\r"}, {"a"}},
      {"\"", {"\""}, {"\""}},
      {"", {""}, {""}},
  };
  for (const auto& row : cases) {
    write("row.csv", row.line + "\n");
    CsvParser parser;
    ASSERT_TRUE(parser.init("row.csv"));
    EXPECT_EQ(parser.get_row(), row.plain);
    EXPECT_FALSE(parser.hasMore());
    ASSERT_TRUE(parser.init("row.csv"));
    parser.set_enclosed_char('"');
    EXPECT_EQ(parser.get_row(), row.enclosed);
  }
}

TEST_F(CsvTest, PassesOverLinesThatWouldFillTheMemory) {
  const string longest(1 << 20, 'a'), widest(999, ',');
  write("long.csv", longest + "a\n" + longest + "\n" + widest + ",\n" + widest + "\nb");
  CsvParser parser;
  ASSERT_TRUE(parser.init("long.csv"));
  EXPECT_THROW(parser.get_row(), std::length_error);
  EXPECT_THAT(parser.get_row(), ElementsAre(longest));
  EXPECT_THROW(parser.get_row(), std::length_error);
  EXPECT_EQ(parser.get_row().size(), 1000u);
  EXPECT_THAT(parser.get_row(), ElementsAre("b"));
  EXPECT_FALSE(parser.hasMore());
  parser.linesToSkip = 1;
  EXPECT_FALSE(parser.init("long.csv"));
}

TEST_F(CsvTest, FieldsAreUtf8) {
  write("korean.csv", hongInEucKr + ",a\n");
  write("marked.csv", "\xEF\xBB\xBF" + hong + ",a\n");
  for (const char* file : {"korean.csv", "marked.csv"}) {
    CsvParser parser;
    parser.linesToSkip = 1;
    ASSERT_TRUE(parser.init(file));
    EXPECT_THAT(parser.get_column_names(), ElementsAre(hong, "a"));
  }
  CsvParser parser;
  parser.charset = "KLINGON";
  ASSERT_TRUE(parser.init("korean.csv"));
  EXPECT_THROW(parser.get_row(), std::runtime_error);

  EXPECT_FALSE(parser.init("missing.csv"));
  EXPECT_FALSE(parser.init("."));
  write("empty.csv", "");
  ASSERT_TRUE(parser.init("empty.csv"));
  EXPECT_FALSE(parser.hasMore());
}

TEST_F(CsvTest, WritesRows) {
  csv::ofstream out("out.csv");
  out << "a,b" << short{3} << true << string();
  out.endRow();
  out << 'c';
  out.endRow();
  EXPECT_TRUE(out.close());
  EXPECT_EQ(read("out.csv"), "a,b,3,1,\nc\n");

  csv::ofstream nowhere("missing/out.csv");
  nowhere << "a";
  EXPECT_FALSE(nowhere.close());
}

}  // namespace quorvex
