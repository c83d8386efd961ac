#pragma once

#include "data/user.h"

namespace quorvex::data {

class CardType : public EntityOf<CardType> {
 public:
  enum : int { _ID, _NM, _DSCR, _TYP, _MD };
  static const Fields& fields();
};

// A card with its holder, its slot among the holder's cards and its status: 0 free, 1 held, 2 on the
// blacklist.
class Card : public EntityOf<Card> {
 public:
  enum : int {
    _ID,
    _USER_ID,
    _CARD_SLOT,
    _CARD_TYPE,
    _CARD_ID,
    _CARD_MASK,
    _ISSUE_COUNT,
    _WIEGAND_FORMAT_ID,
    _WIEGAND_FORMAT_NM,
    _STATUS
  };
  static const Fields& fields();

  User& getUser() { return user_; }
  const User& getUser() const { return user_; }
  CardType& getCardType() { return cardType_; }
  const CardType& getCardType() const { return cardType_; }

 private:
  User user_;
  CardType cardType_;
};
using CardPtr = std::shared_ptr<Card>;

}  // namespace quorvex::data
