#include "data/card.h"

#include "support/entity_cases.h"

namespace quorvex::data {

TEST(Card, FormsOfACard) {
  expectCases<Card>({
      {"{}", R"({"id":"0"})"},
      {R"({"id":"1","card_id":"123","status":"1","card_type":{"id":"0","name":"CSN","type":"1"},)"
       R"("issue_count":"2","card_slot":"3","card_mask":"4","wiegand_format_id":{"id":"5","name":"26 bit"},)"
       R"("user_id":{"user_id":"7","name":"Kim"}})"},
      {R"({"card_slot":"70000","card_type":{"name":"CSN"},"user_id":{"name":"Kim"}})", R"({"id":"0"})"},
      {R"({"user_id":{"user_id":"x"}})", "code 131073"},
  });
  expectCases<CardType>({{R"({"name":"CSN","mode":"C","desc":"d","card_layout":"1"})",
                          R"({"id":"0","name":"CSN","type":"0","mode":"C","desc":"d"})"}});
}

TEST(CardIssueHistory, CardAndUserNeedTheirIds) {
  expectCases<CardIssueHistory>({
      {R"({"id":"1","issue_datetime":"2015-03-04T05:06:07.00Z","canceled":"true",)"
       R"("cancel_datetime":"2015-03-05T00:00:00.00Z","issue_count":"2","issue_reason":"new",)"
       R"("canceled_reason":"lost","user_id":{"id":"4","user_id":"7","name":"Kim"},"card_id":{"id":"3",)"
       R"("card_id":"123"}})",
       R"({"id":"1","issue_datetime":"2015-03-04T05:06:07.00Z","canceled":"true",)"
       R"("cancel_datetime":"2015-03-05T00:00:00.00Z","issue_count":"2","issue_reason":"new",)"
       R"("canceled_reason":"lost","user_id":{"user_id":"7","name":"Kim"},"card_id":{"id":"3",)"
       R"("card_id":"123"}})"},
      {R"({"issue_datetime":"","canceled":"yes","user_id":{"name":"Kim"},"card_id":{"id":"3"}})",
       R"({"id":"0"})"},
  });
}

TEST(BlackList, ShortAndFullForm) {
  const std::string full =
      R"({"register_datetime":"2015-03-04T05:06:07.00Z","card_id":{"id":"3","card_id":"123"},)"
      R"("user_id":{"user_id":"7","name":"Kim"},"issue_count":"2"})";
  expectCases<BlackList>({{full}, {R"({"card_id":"123"})", "{}"}});
  ptree brief;
  fromJson<BlackList>(parseJson(full)).saveMandatory(brief);
  EXPECT_EQ(writeJson(brief, false),
            R"({"register_datetime":"2015-03-04T05:06:07.00Z","card_id":{"id":"3","card_id":"123"}})"
            "\n");
}

}  // namespace quorvex::data
