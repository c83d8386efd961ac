#pragma once

#include "data/card.h"
#include "database/statement.h"

namespace quorvex::database {

// Who has which card, for the stores of users and of cards. None of these gives the user a new version.

// Gives the card to the user in his lowest free slot, with a row in the issue history. One that he has stays
// where it is. False when another user has it, and when there is no such card.
[[nodiscard]] bool assignCard(Connection* connection, const data::Card& card, std::int64_t uid);
bool isHeldByAnother(Connection* connection, const data::Card& card, std::int64_t uid);

// Takes all cards but those in `keep` from the users and cancels their issues.
[[nodiscard]] bool releaseCards(Connection* connection, const std::vector<std::int64_t>& uids,
                                const std::vector<std::int64_t>& keep = {}, const std::string& reason = "");

// A query for cards begins with this and goes on with its WHERE; cardOf() reads its rows. Names: C the card,
// UC its assignment, U its holder, CT its type.
extern const Sql selectCards;
extern const Sql cardStatus;  // of the card C, as in data::Card
data::Card cardOf(const Row& row);

}  // namespace quorvex::database
