#include "rest/card_handler.h"

#include <algorithm>

#include "common/configuration.h"
#include "database/card_helper.h"
#include "rest/resource.h"

using namespace rest;
using namespace quorvex::database;
using quorvex::data::BlackList;
using quorvex::data::Card;

namespace {

// Terminals know cards by their holders. The reply doesn't wait for them.
void sendHolders() {
  if (quorvex::Configuration::instance().sendsUsers()) post(TASK_SYNC_USER);
}

void createCards(WebRequest& request) {
  const auto cards = loadEach<Card>(request, "Card");
  require(!cards.empty(), 700);
  const auto create = [&](Card& card) {
    return CardHelper::createCard(connection(), card, operatorOf(request));
  };
  createEach(request, "Card", cards, Card::_ID, 150, create, [&](WebRequest&) {
    const auto isHeld = [](const Card& card) { return card.isSet(Card::_USER_ID); };
    if (std::any_of(cards.begin(), cards.end(), isHeld)) sendHolders();
    attach(request, TASK_RESTORE_CONNECTION, {}).setSync(false);
  });
}

// "group_id" is the status that the cards must have.
void listCards(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  const std::string status = getParameter(request, "group_id");
  int total = 0;
  const auto cards = CardHelper::getCards(
      connection(), query.terms, query.offset, query.limit,
      status.empty() ? CardHelper::_ANY_STATUS : static_cast<int>(toNumber(status)), total);
  answerList(request, "Card", total, cards, inFull, Keep);
}

// Without ids all of them go, also from the blacklist.
void deleteCards(WebRequest& request) {
  const Numbers cards = namedRows(request);
  const std::string& who = operatorOf(request);
  require(CardHelper::canDeleteAny(connection(), cards, who), 20);
  require(cards.empty() ? CardHelper::deleteAllCards(connection(), who)
                        : CardHelper::deleteCards(connection(), cards, who),
          800);
  audit(request, AuditHelper::Deleted, "Cards", getParameter(request, "id"));
  sendHolders();
  post(TASK_SYNC_BLACKLIST);
}

void listCardTypes(WebRequest& request) {
  const auto types = CardHelper::getCardTypes(connection());
  answerList(request, "CardType", types.size(), types);
}

// --- The blacklist

void sendBlacklist(WebRequest& request) {
  attach(request, TASK_SYNC_BLACKLIST);
}

void block(WebRequest& request) {
  const auto entries = loadEach<BlackList>(request, "Blacklist");
  require(!entries.empty(), 700);
  const auto create = [](const BlackList& entry) { return CardHelper::createBlacklist(connection(), entry); };
  createEach(request, "Blacklist", entries, BlackList::_CARD_UID, 150, create, sendBlacklist);
}

void listBlocked(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto entries = CardHelper::getBlacklists(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "Blacklist", total, entries, inFull, Keep);
}

// Without ids all of them are.
void unblock(WebRequest& request) {
  const Numbers cards = namedRows(request);
  require(cards.empty() ? CardHelper::deleteAllBlacklists(connection())
                        : CardHelper::deleteBlacklists(connection(), cards),
          800);
  audit(request, AuditHelper::Deleted, "Blacklists", getParameter(request, "id"));
  sendBlacklist(request);
}

}  // namespace

void CardHandler::assignMapper() {
  assign("/api/cards", {createCards, listCards, 103, deleteCards});
  assign("/api/cards/types", {103, listCardTypes});
  assign("/api/setting/blacklist", {block, listBlocked, 103, unblock});
}
