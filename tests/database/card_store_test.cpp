#include "database/card_helper.h"
#include "database/last_error.h"
#include "database/sync_helper.h"
#include "database/user_helper.h"
#include "database/wiegand_helper.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::BlackList;
using data::Card;
using data::CardType;
using data::User;
using data::WiegandFormat;

// Users 7 and 8, and a terminal that has taken the blacklist.
class CardStoreTest : public StoreTest {
 protected:
  CardStoreTest() {
    for (const char* user : {R"({"user_id":"7","name":"Kim","user_group_id":{"id":"1"}})",
                             R"({"user_id":"8","name":"Lee","user_group_id":{"id":"1"}})"})
      EXPECT_TRUE(UserHelper::enrollUser(con, data::fromJson<User>(parseJson(user))));
    con->execute("INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (5, 1, 'Gate')");
    takeBlacklist();
  }

  // The new id, 0 for a failure, or the code of the refusal.
  std::int64_t create(const std::string& json, const std::string& operatorId = "") {
    Card card = data::fromJson<Card>(parseJson(json));
    try {
      return CardHelper::createCard(con, card, operatorId) ? card.getValueInt(Card::_ID) : 0;
    } catch (const DatabaseException& e) {
      return e.errorCode();
    } catch (const data::DataException& e) {
      return e.errorCode();
    }
  }
  // A card of this type for the user.
  std::int64_t give(const std::string& number, const std::string& user, int type = 0,
                    const std::string& operatorId = "") {
    return create(R"({"card_id":")" + number + R"(","card_type":{"id":")" + std::to_string(type) +
                      R"("},"user_id":{"user_id":")" + user + "\"}}",
                  operatorId);
  }
  // Gives the user these cards and no others.
  bool hold(const std::string& user, const std::string& cards) {
    return UserHelper::editUsers(con, {user}, data::fromJson<User>(parseJson(R"({"cards":[)" + cards + "]}")),
                                 "");
  }
  bool block(std::int64_t card) {
    return CardHelper::createBlacklist(
        con, data::fromJson<BlackList>(parseJson(R"({"card_id":{"id":")" + std::to_string(card) + "\"}}")));
  }
  std::string blocked(const CardHelper::Terms& terms = {}) {
    int total = 0;
    std::string list;
    for (const BlackList& entry : inOnePiece(CardHelper::getBlacklists(con, terms, 0, 0, total))) {
      ptree tree;
      entry.save(tree);
      tree.erase("register_datetime");
      list += writeJson(tree, false);
    }
    return list;
  }
  std::uint32_t blacklistVersion() { return SyncHelper::getLastVersion(con, SyncKind::Blacklist); }
  void takeBlacklist() {
    EXPECT_TRUE(SyncHelper::setLastVersion(con, SyncKind::Blacklist, {5}, blacklistVersion()));
  }
  // Whether the terminal has the present blacklist. If not, it takes it now.
  bool upToDate() {
    const bool taken = SyncHelper::getDevicesToSync(con, SyncKind::Blacklist, blacklistVersion()).empty();
    EXPECT_EQ(SyncHelper::getDevicesWithDataToSync(con, {5}, false).empty(), taken);
    takeBlacklist();
    return taken;
  }
};

TEST_F(CardStoreTest, ACardIsRegisteredOnceAndWhole) {
  EXPECT_EQ(create(R"({"card_type":{"id":"0"}})"), 131095);
  EXPECT_EQ(create(R"({"card_id":"","card_type":{"id":"0"}})"), 131095);
  EXPECT_EQ(create(R"({"card_id":"111","card_type":{"id":"1"}})"), 65638) << "no format";
  EXPECT_EQ(give("111", "999"), 0) << "no such user";
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_CRD"), "0");

  EXPECT_EQ(create(R"({"id":"50","card_id":"111","card_type":{"id":"1"},"wiegand_format_id":{"id":"0"}})"),
            1);
  EXPECT_EQ(create(R"({"card_id":"222"})"), 2);
  EXPECT_EQ(create(R"({"card_id":"111"})"), 65651);
  EXPECT_EQ(create(R"({"card_id":"0111"})"), 65651) << "terminals know numbers";
  EXPECT_EQ(create(R"({"card_id":"333 "})"), 65638);
  EXPECT_EQ(create(R"({"card_id":"AB1","card_type":{"id":"1"},"wiegand_format_id":{"id":"0"}})"), 65638);
  Card known = data::fromJson<Card>(parseJson(R"({"card_id":"00222"})"));
  EXPECT_TRUE(CardHelper::isExistCard(con, known));
  EXPECT_EQ(known.getValueInt(Card::_ID), 2);
  EXPECT_EQ(table("SELECT CRDUID, CRDTYPUID, CRDCSN, WGDFMUID FROM T_CRD"), "1 1 111 0\n2 - 222 -");
  EXPECT_EQ(create(R"({"card_id":"AB1","card_type":{"id":"2"}})"), 3) << "its type has numbers of its own";
}

// As they could once be registered.
TEST_F(CardStoreTest, TwoCardsOfOneNumber) {
  ASSERT_TRUE(give("111", "7") && give("222", "8"));
  con->execute("UPDATE T_CRD SET CRDCSN = '0111' WHERE CRDUID = 2");
  const auto cardOf = [&](const std::string& user) {
    Card card = data::fromJson<Card>(parseJson(R"({"card_id":"111","user_id":{"user_id":")" + user + "\"}}"));
    return CardHelper::isExistCard(con, card) ? card.getValueInt(Card::_ID) : 0;
  };
  EXPECT_EQ(cardOf("7"), 1);
  EXPECT_EQ(cardOf("8"), 2);

  EXPECT_TRUE(hold("8", R"({"id":"2"})")) << "who has one keeps it";
  EXPECT_TRUE(hold("8", ""));
  EXPECT_FALSE(hold("8", R"({"id":"2"})")) << "user 7 would pass as well";

  ASSERT_TRUE(block(1) && block(2));
  const std::uint32_t both = blacklistVersion();
  ASSERT_TRUE(CardHelper::deleteBlacklists(con, {2}));
  EXPECT_TRUE(CardHelper::getUnblocked(con, both).empty()) << "the other one would open doors again";
  ASSERT_TRUE(CardHelper::deleteBlacklists(con, {1}));
  EXPECT_EQ(CardHelper::getUnblocked(con, both).size(), 1u);
}

TEST_F(CardStoreTest, ABlockedCardIsTakenFromItsHolderBeforeItIsDeleted) {
  ASSERT_TRUE(give("111", "7") && give("222", "8") && block(1));
  EXPECT_FALSE(CardHelper::deleteCards(con, {1, 2}, ""));
  EXPECT_EQ(LastError::getInstance()->message(),
            "Card 111 is blocked. It must be taken from its holder first.");
  EXPECT_FALSE(CardHelper::deleteAllCards(con, "1"));
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_USRCRD"), "2");
  ASSERT_TRUE(hold("7", ""));
  EXPECT_TRUE(CardHelper::deleteAllCards(con, "1"));
}

TEST_F(CardStoreTest, ACardWithItsUsersDataIsBlockedForGood) {
  ASSERT_TRUE(give("111", "7", 3) && block(1));
  EXPECT_TRUE(hold("7", R"({"id":"1"})")) << "who has it keeps it";
  ASSERT_TRUE(UserHelper::removeUsers(con, {"7"}, ""));
  ASSERT_TRUE(UserHelper::enrollUser(
      con, data::fromJson<User>(parseJson(R"({"user_id":"7","user_group_id":{"id":"1"}})"))));
  EXPECT_FALSE(hold("7", R"({"id":"1"})")) << "it would open for him";
  ASSERT_TRUE(give("222", "7", 3));
  EXPECT_EQ(table("SELECT CRDUID, ISSDCNT FROM T_USRCRD"), "2 2") << "the first issue to a user 7 is blocked";
  ASSERT_TRUE(CardHelper::deleteBlacklists(con, {1}));
  EXPECT_TRUE(hold("7", R"({"id":"1"})"));
}

TEST_F(CardStoreTest, HoldersChangeWithTheirCards) {
  const auto version = [&] { return table("SELECT LSTMOD FROM T_USR WHERE USRID = '7'"); };
  const std::string before = version();
  EXPECT_EQ(give("111", "7"), 1);
  const std::string given = version();
  EXPECT_NE(given, before);
  EXPECT_EQ(give("222", "7"), 2);
  EXPECT_EQ(give("333", "8"), 3);

  const std::string both = version();
  ASSERT_TRUE(CardHelper::deleteCards(con, {1}, ""));
  EXPECT_NE(version(), both);
  EXPECT_EQ(give("444", "7"), 4) << "nor does a new card get the id of a deleted one";
  EXPECT_EQ(table("SELECT CRDUID, IDX, ISSDCNT FROM T_USRCRD ORDER BY CRDUID"), "2 1 2\n3 0 1\n4 0 3");
  const auto issues = CardHelper::getCardIssueHistory(con, "7");
  ASSERT_EQ(issues.size(), 2u);
  ptree tree;
  issues[1].save(tree);
  EXPECT_EQ(tree.get<std::string>("card_id.card_id"), "444");
  EXPECT_EQ(tree.get<std::string>("user_id.name"), "Kim");
  EXPECT_EQ(tree.get<std::string>("issue_count"), "3");

  ASSERT_TRUE(CardHelper::deleteAllCards(con, ""));
  EXPECT_EQ(table("SELECT (SELECT COUNT(*) FROM T_CRD), (SELECT COUNT(*) FROM T_USRCRD)"), "0 0");
}

TEST_F(CardStoreTest, CardsOfThoseAboveAnOperatorStayTheirs) {
  con->execute("UPDATE T_USR SET PERMUID = 2 WHERE USRID = '7'");
  EXPECT_EQ(give("111", "1"), 1);
  EXPECT_EQ(give("222", "1", 0, "7"), 0) << "nor does he get one more";
  EXPECT_EQ(give("222", "8", 0, "7"), 2);
  EXPECT_EQ(create(R"({"card_id":"333"})", "7"), 3);
  ASSERT_TRUE(CardHelper::deleteCards(con, {1, 2}, "7"));
  EXPECT_EQ(table("SELECT C.CRDUID, U.USRUID FROM T_CRD C LEFT JOIN T_USRCRD U USING (CRDUID)"), "1 2\n3 -");
  EXPECT_EQ(create(R"({"card_id":"444"})", "7"), 4);
  ASSERT_TRUE(block(3));
  ASSERT_TRUE(CardHelper::deleteAllCards(con, "7"));
  EXPECT_EQ(table("SELECT CRDUID FROM T_CRD"), "1\n3") << "nor does he let a blocked one in again";
}

TEST_F(CardStoreTest, CardsAreFoundByAllTermsAndByStatus) {
  for (int i = 1; i <= 4; ++i) give("10" + std::to_string(i), i % 2 ? "7" : "8", i == 1 ? 2 : 0);
  create(R"({"card_id":"105"})");
  ASSERT_TRUE(block(3));
  const auto find = [&](const CardHelper::Terms& terms, int status, unsigned offset = 0, unsigned limit = 0) {
    int total = 0;
    std::string list;
    for (const Card& card : inOnePiece(CardHelper::getCards(con, terms, offset, limit, status, total)))
      list += card.getValueString(Card::_CARD_ID) + ":" + card.getUser().getValueString(User::_USER_ID) + " ";
    return list + "of " + std::to_string(total);
  };
  const int any = CardHelper::_ANY_STATUS;
  EXPECT_EQ(find({}, any), "101:7 102:8 103:7 104:8 105: of 5");
  EXPECT_EQ(find({}, any, 3, 5), "104:8 105: of 5");
  EXPECT_EQ(find({"%Kim%"}, any, 1, 1), "103:7 of 2");
  EXPECT_EQ(find({"%Kim%", "%secure%"}, any), "101:7 of 1");
  EXPECT_EQ(find({"%10%"}, 0), "105: of 1");
  EXPECT_EQ(find({}, 1), "101:7 102:8 104:8 of 3");
  EXPECT_EQ(find({}, 2), "103:7 of 1");
  EXPECT_EQ(CardHelper::getCardTypes(con).size(), 4u);
}

TEST_F(CardStoreTest, BlockedCardsStayBlocked) {
  ASSERT_EQ(give("111", "7"), 1);
  ASSERT_EQ(give("222", "7", 3), 2) << "a card that holds the user's data";
  EXPECT_FALSE(block(99));
  EXPECT_TRUE(upToDate());
  EXPECT_TRUE(block(1) && block(2));
  EXPECT_FALSE(upToDate());
  EXPECT_FALSE(block(1)) << "it is blocked already";
  EXPECT_TRUE(upToDate());
  const std::string first =
      R"({"card_id":{"id":"1","card_id":"111","issue_count":"0"},"user_id":{"user_id":"7","name":"Kim"},"issue_count":"0"})";
  EXPECT_EQ(blocked({"%111%", "%none%"}), first + "\n");

  // The second is blocked by user and issue, wherever the card and the user are.
  ASSERT_TRUE(UserHelper::removeUsers(con, {"7"}, "") && CardHelper::deleteCards(con, {2}, ""));
  EXPECT_EQ(
      blocked(),
      R"({"card_id":{"id":"1","card_id":"111","issue_count":"0"},"issue_count":"0"})"
      "\n"
      R"({"card_id":{"id":"2","card_id":"","issue_count":"2"},"user_id":{"user_id":"7","name":"Kim"},"issue_count":"2"})"
      "\n");

  // While the terminal is being sent the list, it changes again.
  const std::uint32_t sent = blacklistVersion();
  ASSERT_TRUE(CardHelper::deleteBlacklists(con, {1}));
  ASSERT_TRUE(SyncHelper::setLastVersion(con, SyncKind::Blacklist, {5}, sent));
  EXPECT_FALSE(upToDate());
  ASSERT_TRUE(CardHelper::deleteAllBlacklists(con));
  EXPECT_FALSE(upToDate());
  EXPECT_EQ(blocked(), "");
}

TEST_F(CardStoreTest, TerminalsForgetWhatIsBlockedNoMore) {
  const auto forgotten = [&](std::uint32_t version) {
    std::string list;
    for (const BlackList& entry : CardHelper::getUnblocked(con, version)) {
      ptree tree;
      entry.save(tree);
      list += tree.get("card_id.card_id", "-") + "," + tree.get("user_id.user_id", "-") + "," +
              tree.get("issue_count", "-") + " ";
    }
    return list;
  };
  ASSERT_TRUE(give("111", "7") && give("222", "7", 3) && give("333", "8"));
  ASSERT_TRUE(block(1) && block(2) && block(3));
  const std::uint32_t all = blacklistVersion();
  ASSERT_TRUE(CardHelper::deleteBlacklists(con, {1, 2}));
  EXPECT_EQ(forgotten(all), "111,-,0 -,7,2 ");
  EXPECT_EQ(forgotten(blacklistVersion()), "");

  ASSERT_TRUE(UserHelper::removeUsers(con, {"7"}, "") && block(1));
  EXPECT_EQ(forgotten(all), "-,7,2 ") << "the other one is blocked again, though it has another holder";

  takeBlacklist();
  ASSERT_TRUE(CardHelper::deleteCards(con, {1, 2}, ""));
  EXPECT_FALSE(upToDate());
  EXPECT_EQ(forgotten(all), "111,-,0 -,7,2 ");
  ASSERT_TRUE(CardHelper::deleteCards(con, {2}, ""));
  EXPECT_TRUE(upToDate());
}

TEST_F(CardStoreTest, ADeletedCardStaysBlockedWhereItsHolderMayStillHaveIt) {
  const auto forgotten = [&](std::optional<std::uint32_t> users) {
    return CardHelper::getUnblocked(con, 0, users).size();
  };
  const auto users = [&] { return SyncHelper::getLastVersion(con, SyncKind::Users); };
  ASSERT_TRUE(give("111", "7") && give("222", "8") && block(1) && block(2));
  const std::uint32_t before = users();
  ASSERT_TRUE(UserHelper::removeUsers(con, {"7"}, "") && CardHelper::deleteCards(con, {1}, ""));
  EXPECT_EQ(forgotten(before), 0u);
  EXPECT_EQ(forgotten({}), 0u);
  EXPECT_EQ(forgotten(users()), 1u);
  ASSERT_TRUE(CardHelper::deleteBlacklists(con, {2}));
  EXPECT_EQ(forgotten(before), 1u) << "the other one is let in again, with its holder";

  ASSERT_TRUE(SyncHelper::resetLastModifiedVersion(con));
  EXPECT_EQ(forgotten(users()), 2u);
  EXPECT_EQ(forgotten({}), 1u);
}

TEST_F(CardStoreTest, WiegandFormats) {
  WiegandFormat format = data::fromJson<WiegandFormat>(
      parseJson(R"({"id":"2","name":"Own","description":"d","length":"40","parity_types":["1"]})"));
  ASSERT_TRUE(WiegandHelper::insertWiegandFormat(con, format));
  EXPECT_EQ(format.getValueInt(WiegandFormat::_FORMAT_ID), 4);
  con->execute(
      "INSERT INTO T_DEV (DEVID, NM, DEVTYPUID) VALUES (6, 'Other', 1);"
      "INSERT INTO T_DEVWGD (DEVUID, WGDFMUID) VALUES (5, 4), (6, 0)");

  WiegandFormat changed =
      data::fromJson<WiegandFormat>(parseJson(R"({"id":"4","length":"41","parity_positions":["7"]})"));
  ASSERT_TRUE(WiegandHelper::updateWiegandFormat(con, changed));
  EXPECT_EQ(table("SELECT NM, DSCR, LEN, PRTTYP1, PRTPOS1 FROM T_WGDFMT WHERE WGDFMUID = 4"), "Own d 41 1 7");
  EXPECT_EQ(table("SELECT DEVID FROM T_DEV WHERE CFGDUE = 8192"), "5") << "it still reads cards the old way";
  EXPECT_EQ(WiegandHelper::getWiegandFormat(con, 4).getValueInt(WiegandFormat::_FORMAT_LENGTH), 41);
  EXPECT_FALSE(WiegandHelper::getWiegandFormat(con, 5).isSet(WiegandFormat::_FORMAT_ID));

  EXPECT_FALSE(WiegandHelper::deleteWiegandFormat(con, {4, 3}));
  EXPECT_EQ(WiegandHelper::getWiegandFormats(con).size(), 5u);
  ASSERT_TRUE(WiegandHelper::deleteWiegandFormat(con, {4}));
  EXPECT_EQ(table("SELECT DEVUID FROM T_DEVWGD"), "6");
  EXPECT_EQ(table("SELECT SUM(CFGDUE) FROM T_DEV"), "0") << "nothing is left to send";
  EXPECT_EQ(WiegandHelper::getWiegandFormats(con).size(), 4u);
}

}  // namespace quorvex::database
