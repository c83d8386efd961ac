#include "database/card_helper.h"

#include "database/card_assignment.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/permission_helper.h"
#include "database/search.h"
#include "database/transaction.h"
#include "database/user_helper.h"

namespace quorvex::database {

using data::Card;
using data::CardIssueHistory;
using data::CardType;
using data::User;

namespace {

constexpr int withoutNumber = 131095, numberTaken = 65651, invalidParameters = 65638;
constexpr int csn = 0, csnWiegand = 1;  // card types
constexpr int administrators = 1;

// Terminals would forget that the card is blocked, and some still let its holder pass with it.
bool noneIsHeldAndBlocked(Connection* connection, const Statement& condition) {
  Statement cards(connection);
  cards << "SELECT CRDCSN FROM T_CRD WHERE CRDUID IN (SELECT CRDUID FROM T_BLKL)"
           " AND CRDUID IN (SELECT CRDUID FROM T_USRCRD) AND "
        << condition;
  const std::optional<Row> first = cards.first();
  return !first || LastError::refuse("Card " + first->get<std::string>(0) +
                                     " is blocked. It must be taken from its holder first.");
}

// Cards that are deleted leave the blacklist, unless they are blocked as an issue to a user.
bool unblock(Connection* connection, const Statement& condition) {
  Statement blocked(connection);
  blocked << "SELECT CRDUID FROM T_BLKL WHERE ISSDCNT IS NULL AND " << condition;
  const auto cards = blocked.list<std::int64_t>();
  return cards.empty() || CardHelper::deleteBlacklists(connection, cards);
}

// A blocked card stays unless the operator may let it in again: it could be registered anew.
Statement mayGo(Connection* connection, const std::string& operatorId) {
  Statement condition(connection);
  if (operatorId.empty() || PermissionHelper::havePermissionId(connection, operatorId, {administrators}))
    condition << "1";
  else
    condition << "CRDUID NOT IN (SELECT CRDUID FROM T_BLKL)";
  return condition;
}

// The holders get a new version, or their terminals would go on accepting the cards. A card that its holder
// keeps stays.
bool deleteWhere(Connection* connection, Statement condition, const std::string& operatorId) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  if (!noneIsHeldAndBlocked(connection, condition)) return false;
  condition << " AND " << mayGo(connection, operatorId);
  Statement holders(connection), assignments(connection), cards(connection);
  holders << "SELECT USRID FROM T_USR WHERE USRUID IN (SELECT USRUID FROM T_USRCRD WHERE " << condition
          << ")";
  const CardHelper::Ids uids = UserHelper::editableUids(connection, holders.list<std::string>(), operatorId);
  assignments << "DELETE FROM T_USRCRD WHERE USRUID IN " << uids << " AND " << condition;
  cards << "DELETE FROM T_CRD WHERE CRDUID NOT IN (SELECT CRDUID FROM T_USRCRD) AND " << condition;
  return transaction.finish(assignments.run() && unblock(connection, condition) && cards.run() &&
                            UserHelper::updateModified(connection, uids));
}

}  // namespace

bool CardHelper::createCard(Connection* connection, Card& card, const std::string& operatorId) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  if (isExistCard(connection, card))
    throw DatabaseException(numberTaken, "There is a card with this number.");
  if (!createBulkCard(connection, card)) return false;
  if (!card.getUser().isSet(User::_USER_ID)) return transaction.finish();
  const Ids holder =
      UserHelper::editableUids(connection, {card.getUser().getValueString(User::_USER_ID)}, operatorId);
  return transaction.finish(!holder.empty() && assignCard(connection, card, holder.front()) &&
                            UserHelper::updateModified(connection, holder));
}

bool CardHelper::createBulkCard(Connection* connection, Card& card) {
  const std::string number = card.getValueString(Card::_CARD_ID);
  const std::int64_t type = card.getValueInt(Card::_CARD_TYPE);
  if (number.empty()) throw data::DataException(withoutNumber);
  if ((type == csn || type == csnWiegand) && number.find_first_not_of("0123456789") != std::string::npos)
    throw DatabaseException(invalidParameters, "A card's number must be decimal: " + number);
  if (type == csnWiegand && !card.isSet(Card::_WIEGAND_FORMAT_ID))
    throw DatabaseException(invalidParameters, "CSN-Wiegand Card Type must set wiegand format field ");
  Statement insert(connection);
  insert << "INSERT INTO T_CRD (CRDTYPUID, CRDCSN, WGDFMUID) VALUES (" << cellOf(card, Card::_CARD_TYPE)
         << ", " << cellOf(card, Card::_CARD_ID) << ", " << cellOf(card, Card::_WIEGAND_FORMAT_ID) << ")";
  if (!insert.run()) return false;
  card.setValue(Card::_ID, lastInsertId(connection));
  return true;
}

bool CardHelper::mayBeGiven(Connection* connection, const Card& card) {
  const Cell id = cellOf(card, Card::_ID);
  Statement held(connection), blocked(connection), twin(connection);
  held << "SELECT 1 FROM T_USRCRD WHERE CRDUID = " << id;
  if (held.exists()) return true;
  blocked << "SELECT 1 FROM T_CRD C JOIN T_CRDTYP T ON T.CRDTYPUID = C.CRDTYPUID AND T.MD = 'A'"
             " JOIN T_BLKL B ON B.CRDUID = C.CRDUID WHERE C.CRDUID = "
          << id;
  if (blocked.exists()) return LastError::refuse("The card is blocked. It must leave the blacklist first.");
  twin << "SELECT 1 FROM T_CRD C JOIN T_CRD T ON LTRIM(T.CRDCSN, '0') = LTRIM(C.CRDCSN, '0')"
          " JOIN T_USRCRD UC ON UC.CRDUID = T.CRDUID WHERE C.CRDUID = "
       << id;
  return !twin.exists() || LastError::refuse("Somebody has another card with this number.");
}

bool CardHelper::isExistCard(Connection* connection, Card& card) {
  // Terminals know numbers, not texts. Two old cards may have the same one.
  Statement known(connection);
  known << "SELECT C.CRDUID FROM T_CRD C LEFT JOIN T_USRCRD UC ON UC.CRDUID = C.CRDUID"
           " LEFT JOIN T_USR U ON U.USRUID = UC.USRUID WHERE LTRIM(C.CRDCSN, '0') = LTRIM("
        << cellOf(card, Card::_CARD_ID) << ", '0') ORDER BY U.USRID IS "
        << card.getUser().getValueString(User::_USER_ID) << " DESC";
  const auto id = known.value<std::int64_t>();
  card.setValue(Card::_ID, id);
  return id != 0;
}

bool CardHelper::canDeleteAny(Connection* connection, const Ids& ids, const std::string& operatorId) {
  Statement known(connection), holders(connection), free(connection);
  known << "SELECT 1 FROM T_CRD WHERE CRDUID IN " << ids;
  holders << "SELECT USRID FROM T_USR WHERE USRUID IN (SELECT USRUID FROM T_USRCRD WHERE CRDUID IN " << ids
          << ")";
  free << "SELECT 1 FROM T_CRD WHERE CRDUID NOT IN (SELECT CRDUID FROM T_USRCRD) AND "
       << mayGo(connection, operatorId) << " AND CRDUID IN " << ids;
  return !known.exists() || free.exists() ||
         !UserHelper::getEditableUserIds(connection, holders.list<std::string>(), operatorId).empty();
}

bool CardHelper::deleteCards(Connection* connection, const Ids& ids, const std::string& operatorId) {
  return deleteWhere(connection, Statement(connection) << "CRDUID IN " << ids, operatorId);
}

bool CardHelper::deleteAllCards(Connection* connection, const std::string& operatorId) {
  return deleteWhere(connection, Statement(connection) << "1", operatorId);
}

Pieces<Card> CardHelper::getCards(Connection* connection, const Terms& terms, unsigned offset, unsigned limit,
                                  int status, int& total) {
  const LastErrorHelper errors;
  Statement found(connection), order(connection);
  found << "SELECT CRDUID FROM T_CRD C WHERE 1";
  if (status != _ANY_STATUS) found << " AND " << cardStatus << " = " << status;
  if (!terms.empty())
    found << " AND CRDUID IN (SELECT CRDUID FROM (" << selectCards << ") WHERE "
          << matches(connection, terms, {"CRDCSN", "USRNM", "USRID", "NM"}, All) << ")";
  order << " ORDER BY CRDUID";
  return inPieces(page(found, order, offset, limit, total), [connection](const Ids& ids) {
    Statement rows(connection);
    rows << selectCards << "WHERE C.CRDUID IN " << ids << " ORDER BY C.CRDUID";
    std::vector<Card> cards;
    rows.each([&](const Row& row) { cards.push_back(cardOf(row)); });
    return cards;
  });
}

std::vector<CardType> CardHelper::getCardTypes(Connection* connection) {
  const LastErrorHelper errors;
  std::vector<CardType> types;
  Statement rows(connection);
  rows << "SELECT * FROM T_CRDTYP ORDER BY CRDTYPUID";
  rows.each([&](const Row& row) { types.push_back(entityOf<CardType>(row)); });
  return types;
}

std::vector<CardIssueHistory> CardHelper::getCardIssueHistory(Connection* connection,
                                                              const std::string& userId) {
  const LastErrorHelper errors;
  std::vector<CardIssueHistory> issues;
  Statement rows(connection);
  rows << "SELECT H.*, U.USRID, U.NM, C.CRDCSN FROM T_USR U JOIN T_CRDISSHIS H ON H.USRUID = U.USRUID"
          " JOIN T_CRD C ON C.CRDUID = H.CRDUID WHERE U.USRID = "
       << userId << " ORDER BY H.CRDISSHISUID";
  rows.each([&](const Row& row) {
    CardIssueHistory& issue = issues.emplace_back(entityOf<CardIssueHistory>(row));
    read(row, issue.getCard());
    read(row, issue.getUser());
  });
  return issues;
}

}  // namespace quorvex::database
