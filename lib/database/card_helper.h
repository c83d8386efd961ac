#pragma once

#include "data/card.h"
#include "database/pieces.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of cards and of the blacklist: the cards that terminals refuse.
//
// A card is a part of its holder: where an operation takes an operator's user id, it neither gives one to nor
// takes one from users that he doesn't reach. "" stands for the system, as in UserHelper.
//
// A blocked card must be taken from its holder before it is deleted: with one such card none goes.
class CardHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;

  // Writes the new id into the card, and gives the card to its user when it names one. Throws
  //   a DataException 131095 without a card number, 65651 for one that is taken, 65638 for one that is not
  //   decimal, unless the card's type has numbers of its own, and for a CSN Wiegand card without a format.
  [[nodiscard]] static bool createCard(Connection* connection, data::Card& card,
                                       const std::string& operatorId);
  // One card of an import: whose number is known to be new, and which is given to nobody yet.
  [[nodiscard]] static bool createBulkCard(Connection* connection, data::Card& card);
  // Whether a free card would be its next holder's alone: not when another one has its number, nor when it is
  // blocked and holds its user's data, since it would open for him.
  static bool mayBeGiven(Connection* connection, const data::Card& card);
  // Whether there is a card with this number, zeros before it aside. Writes its id into the card, or 0. Where
  // two have it, that of the card's user goes first.
  static bool isExistCard(Connection* connection, data::Card& card);
  // False when all of these cards that there are have holders whom the operator doesn't reach, or are blocked
  // and he may not let them in again.
  static bool canDeleteAny(Connection* connection, const Ids& ids, const std::string& operatorId);
  [[nodiscard]] static bool deleteCards(Connection* connection, const Ids& ids,
                                        const std::string& operatorId);
  [[nodiscard]] static bool deleteAllCards(Connection* connection, const std::string& operatorId);

  enum : int { _ANY_STATUS = 99 };
  // Terms are LIKE patterns, each of which must be found in the card's number, the name or user id of its
  // holder, or the name of its type. A limit of 0 means all cards.
  static Pieces<data::Card> getCards(Connection* connection, const Terms& terms, unsigned offset,
                                     unsigned limit, int status, int& total);
  static std::vector<data::CardType> getCardTypes(Connection* connection);
  static std::vector<data::CardIssueHistory> getCardIssueHistory(Connection* connection,
                                                                 const std::string& userId);

  // Every change of the blacklist makes all terminals take it anew. False for a card that is on it already.
  [[nodiscard]] static bool createBlacklist(Connection* connection, const data::BlackList& entry);
  [[nodiscard]] static bool deleteBlacklists(Connection* connection, const Ids& cards);
  [[nodiscard]] static bool deleteAllBlacklists(Connection* connection);
  // One of the terms must be found in the card's number or the name or user id of its holder.
  static Pieces<data::BlackList> getBlacklists(Connection* connection, const Terms& terms, unsigned offset,
                                               unsigned limit, int& total);
  // What terminals must forget that have the blacklist of this version: all that has been on it since and is
  // not now. While their users are older than that, they keep cards that nobody had any more: the last
  // holders may still be there with them.
  static std::vector<data::BlackList> getUnblocked(Connection* connection, std::uint32_t version,
                                                   std::optional<std::uint32_t> users = 0xFFFFFFFF);
};

}  // namespace quorvex::database
