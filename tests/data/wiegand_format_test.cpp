#include "data/wiegand_format.h"

#include "common/crypto/encoding.h"
#include "support/entity_cases.h"

namespace quorvex::data {
namespace {

std::string field(char first) {
  return crypto::base64_encode(first + std::string(31, '\0'));
}

}  // namespace

TEST(WiegandFormat, FourFieldsOfAKind) {
  const std::string a = field('a'), b = field('b');
  expectCases<WiegandFormat>({
      {"{}", R"({"id":"0","name":"","description":"","length":"0","id_fields":"","parity_fields":"",)"
             R"("parity_types":"","parity_positions":""})"},
      {R"({"id":"4","name":"26 bit","description":"d","length":"26","id_fields":[")" + a + "\",\"" + b +
       R"("],"parity_fields":[")" + b + R"("],"parity_types":["2","1"],"parity_positions":["0","25"]})"},

      // What is not in use is left out, and what follows moves up. Of five fields the last is not read.
      {R"({"id_fields":["",")" + a + R"(","","","x"],"parity_fields":["x",")" + b +
           R"("],"parity_types":["1","0","2"],"parity_positions":["10","20","30"]})",
       R"({"id":"0","name":"","description":"","length":"0","id_fields":[")" + a +
           R"("],"parity_fields":[")" + b + R"("],"parity_types":["1","2"],"parity_positions":["10","30"]})"},
      {R"({"parity_types":["odd"]})", "conversion of data to type \"i\" failed"},
  });
}

TEST(WiegandFormat, StoredBlocksMayEndEarly) {
  WiegandFormat format;
  format.setValue(WiegandFormat::_ID_FIELDS, Value(crypto::base64_encode("a" + std::string(31, '\0') + "b")));
  ptree tree;
  format.save(tree);
  EXPECT_EQ(tree.get_child("id_fields").back().second.data(), field('b'));

  format = fromJson<WiegandFormat>(parseJson(R"({"id_fields":["YQ=="]})"));
  EXPECT_EQ(format.getValueString(WiegandFormat::_ID_FIELDS).size(), 172u);
  EXPECT_FALSE(format.isSet(WiegandFormat::_PARITY_FIELDS) || format.isSet(WiegandFormat::_PARITY_TYPE1));
  format = fromJson<WiegandFormat>(parseJson(R"({"parity_types":["1"]})"));
  EXPECT_TRUE(format.isSet(WiegandFormat::_PARITY_TYPE4)) << "a list takes the place of a longer one";
}

}  // namespace quorvex::data
