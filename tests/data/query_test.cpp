#include "data/query.h"

#include "support/entity_cases.h"

namespace quorvex::data {

TEST(Query, AskedForAndLeftOut) {
  expectCases<Query>({{R"({"columns":["id","user_id.name"],"offset":"20","limit":"10","total":"false",)"
                       R"("search_text":"a b","orders":[{"column":"name","descending":"true"}],)"
                       R"("conditions":[{"column":"datetime","operator":"3","values":["1","2"]}]})"}});
  Query query;
  EXPECT_TRUE(query.getTotal());
  EXPECT_EQ(query.getLimit(), 0);
  query =
      fromJson<Query>(parseJson(R"({"search_text":"  two\tof  them ","conditions":[{}],"total":"maybe"})"));
  EXPECT_EQ(query.getSearchText(), (std::vector<std::string>{"two\tof", "them"}));
  EXPECT_EQ(query.getConditions()[0].getOperation(), -1);
  EXPECT_TRUE(query.getTotal());
}

}  // namespace quorvex::data
