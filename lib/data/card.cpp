#include "data/card.h"

namespace quorvex::data {

const Fields& CardType::fields() {
  static const Fields fields{{_ID, "CRDTYPUID", Int32, "id", Short | Always},
                             {_NM, "NM", Text, "name", Short | Always},
                             {_TYP, "TYP", Int16, "type", Short | Always},
                             {_MD, "MD", Text, "mode"},
                             {_DSCR, "DSCR", Text, "desc"}};
  return fields;
}

const Fields& Card::fields() {
  static const Fields fields{
      {_ID, "CRDUID", Int32, "id", Short | Always},
      {_CARD_ID, "CRDCSN", Text, "card_id", Short},
      {_STATUS, "STATUS", Int32, "status", Short | Joined},
      {_CARD_TYPE, "CRDTYPUID", Reference, "card_type", Short, part<&Card::cardType_>(CardType::_ID, Brief)},
      {_ISSUE_COUNT, "ISSDCNT", Int32, "issue_count", Short | Joined},
      {_CARD_SLOT, "IDX", Int16, "card_slot", Short | Joined},
      {_CARD_MASK, "CRDMSK", Int16, "card_mask", Short | Joined},
      {_WIEGAND_FORMAT_ID, "WGDFMUID", Int32, "wiegand_format_id.id", Short},
      {_WIEGAND_FORMAT_NM, "WGDFMNM", Text, "wiegand_format_id.name", Short | Joined},
      {_USER_ID, "", Reference, "user_id", 0, part<&Card::user_>(User::_USER_ID, Brief)}};
  return fields;
}

const Fields& CardIssueHistory::fields() {
  static const Fields fields{
      {_ID, "CRDISSHISUID", Int32, "id", Short | Always},
      {_ISSUE_DATE, "ISSDDT", Time, "issue_datetime"},
      {_CANCEL_YN, "CNC", Flag, "canceled"},
      {_CANCEL_DATE, "CNCDT", Time, "cancel_datetime"},
      {_ISSUE_COUNT, "ISSDCNT", Int32, "issue_count"},
      {_ISSUE_DESCR, "ISSDDSCR", Text, "issue_reason"},
      {_CANCEL_DESCR, "CNCDSCR", Text, "canceled_reason"},
      {_USER_UID, "USRUID", Reference, "user_id", 0, part<&CardIssueHistory::user_>(User::_ID, Brief)},
      {_CARD_UID, "CRDUID", Reference, "card_id", 0, part<&CardIssueHistory::card_>(Card::_CARD_ID, Brief)}};
  return fields;
}

const Fields& BlackList::fields() {
  static const Fields fields{
      {_REG_DATE, "RGDDT", Time, "register_datetime", Short},
      {_CARD_UID, "CRDUID", Reference, "card_id", Short, part<&BlackList::card_>(Card::_CARD_ID, Brief)},
      {_USER_UID, "USRUID", Reference, "user_id", 0, part<&BlackList::user_>(User::_USER_ID, Brief)},
      {_ISSUE_COUNT, "ISSDCNT", Int32, "issue_count"}};
  return fields;
}

}  // namespace quorvex::data
