#include "rest/card_handler.h"

#include "people_test.h"

namespace {

using Cards = PeopleTest<CardHandler>;

std::string card(const std::string& number, const std::string& more = "") {
  return R"({"card_id": ")" + number + "\"" + more + "}";
}
std::string cards(const std::string& rows) {
  return R"({"CardCollection": {"rows": [)" + rows + "]}}";
}

TEST_F(Cards, AreRegistered) {
  const std::string forNobody = card("555", R"(, "user_id": {"user_id": "55"})");
  expect({
      {"POST /api/cards", "", "700"},
      {"POST /api/cards", cards(""), "700"},
      {"POST /api/cards", R"({"Card": {}})", "131095"},
      {"POST /api/cards", R"({"Card": )" + forNobody + "}", R"(150 {"CardCollection":{"total":"0"}})"},
      {"POST /api/cards", R"({"Card": )" + card("444") + "}",
       R"(0 110& {"CardCollection":{"total":"1","rows":[{"id":"4","card_id":"444"}]}})"},
      {"POST /api/cards", cards(forNobody + "," + card("555")),
       R"(1 119 110& {"CardCollection":{"total":"1",)"},
  });
  EXPECT_EQ(trail(), "C Card ids:{4},columns{card_id}; C CardCollection ids:{5},columns{rows}");
  expect({{"POST /api/cards", cards(card("666") + "," + card("111")), "65651 110&"}});
  EXPECT_EQ(stored("SELECT CRDCSN FROM T_CRD"), "111; 222; 333; 444; 555; 666") << "the first one stays";
}

TEST_F(Cards, AreListed) {
  expect({
      {"GET /api/cards?query=22+kim", "",
       R"(0 {"CardCollection":{"total":"1","rows":[{"id":"2","card_id":"222","status":"1")"},
      {"GET /api/cards?group_id=0", "", R"(0 {"CardCollection":{"total":"1","rows":[{"id":"3")"},
      {"GET /api/cards?group_id=99&limit=1&offset=2", "",
       R"(0 {"CardCollection":{"total":"3","rows":[{"id":"3")"},
      {"GET /api/cards?group_id=2", "", R"(0 {"CardCollection":{"total":"0","rows":""}})"},
      {"GET /api/cards?group_id=x", "", "1000"},
      {"PUT /api/cards?id=1", "", "103"},
  });
}

TEST_F(Cards, AreDeleted) {
  expect({{"DELETE /api/cards?id=*", "", "0 119 120"}, {"DELETE /api/cards?id=2+55+1x", "", "0 119 120"}});
  EXPECT_EQ(stored("SELECT CRDUID FROM T_CRD"), "1; 3");
  expect({{"DELETE /api/cards", "", "0 119 120"}});
  EXPECT_EQ(stored("SELECT CRDUID FROM T_CRD"), "");
  EXPECT_EQ(trail(), "D Cards ids:{*}; D Cards ids:{2 55 1x}; D Cards ids:{}");
}

TEST_F(Cards, OfThoseAboveAnOperatorAreOutOfHisReach) {
  connection()->execute("INSERT INTO T_BLKL (CRDUID) VALUES (3)");
  expect({{"POST /api/cards", R"({"Card": )" + card("444", R"(, "user_id": {"user_id": "8"})") + "}",
           R"(150 {"CardCollection":{"total":"0"}})"},
          {"DELETE /api/cards?id=1+55", "", "20"},
          {"DELETE /api/cards?id=3", "", "20"},
          {"DELETE /api/cards?id=55", "", "0 119 120"},
          {"DELETE /api/cards", "", "0 119 120"}},
         "7");
  EXPECT_EQ(stored("SELECT CRDUID || ' ' || USRUID FROM T_CRD JOIN T_USRCRD USING (CRDUID)"), "1 108");
}

TEST_F(Cards, AreBlockedAndLetInAgain) {
  const auto entry = [](int card) {
    const std::string id = std::to_string(card);
    return R"({"card_id":{"id":")" + id + R"(","card_id":")" + id + id + id + "\"}}";
  };
  expect({
      {"POST /api/setting/blacklist", "", "700"},
      {"POST /api/setting/blacklist", R"({"BlacklistCollection": {"rows": []}})", "700"},
      {"POST /api/setting/blacklist", R"({"Blacklist": )" + entry(99) + "}",
       R"(150 {"BlacklistCollection":{"total":"0"}})"},
      {"POST /api/setting/blacklist",
       R"({"BlacklistCollection": {"rows": [)" + entry(1) + "," + entry(1) + "," + entry(2) + "]}}",
       R"(1 120 {"BlacklistCollection":{"total":"2","rows":[)" + entry(1) + "," + entry(2) + "]}}"},
      {"PUT /api/setting/blacklist?id=1", "", "103"},
      {"DELETE /api/cards?id=2+3", "", "800"},
      {"GET /api/cards?group_id=2&query=kim", "", R"(0 {"CardCollection":{"total":"1","rows":[{"id":"2")"},
      {"GET /api/setting/blacklist?query=kim+nobody", "",
       R"(0 {"BlacklistCollection":{"total":"1","rows":[{)"},
      {"GET /api/setting/blacklist?query=nobody", "", R"(0 {"BlacklistCollection":{"total":"0","rows":""}})"},
      {"DELETE /api/setting/blacklist?id=1+3", "", "0 120"},
  });
  EXPECT_EQ(stored("SELECT CRDUID FROM T_BLKL"), "2");
  expect({{"DELETE /api/setting/blacklist", "", "0 120"}});
  EXPECT_EQ(stored("SELECT CRDUID FROM T_BLKL"), "");
  EXPECT_EQ(trail(),
            "C BlacklistCollection ids:{1,2},columns{rows}; D Blacklists ids:{1 3}; D Blacklists ids:{}");
}

TEST_F(Cards, HaveTypes) {
  expect({{"GET /api/cards/types", "", R"(0 {"CardTypeCollection":{"total":"4","rows":[{"id":"0",)"},
          {"POST /api/cards/types", "", "103"}});
}

}  // namespace
