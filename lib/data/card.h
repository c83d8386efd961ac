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

// That a user was given a card, and perhaps lost it again.
class CardIssueHistory : public EntityOf<CardIssueHistory> {
 public:
  enum : int {
    _ID,
    _CARD_UID,
    _ISSUE_DATE,
    _CANCEL_YN,
    _CANCEL_DATE,
    _USER_UID,
    _ISSUE_COUNT,
    _ISSUE_DESCR,
    _CANCEL_DESCR
  };
  static const Fields& fields();

  Card& getCard() { return card_; }
  User& getUser() { return user_; }

 private:
  Card card_;
  User user_;
};

// A blocked card, with the user who held it then.
class BlackList : public EntityOf<BlackList> {
 public:
  enum : int { _CARD_UID, _USER_UID, _ISSUE_COUNT, _REG_DATE };
  static const Fields& fields();

  Card& getCard() { return card_; }
  User& getUser() { return user_; }

 private:
  Card card_;
  User user_;
};

}  // namespace quorvex::data
