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
      {_CARD_TYPE, "", Reference, "card_type", Short, part<&Card::cardType_>(CardType::_ID, Brief)},
      {_ISSUE_COUNT, "ISSDCNT", Int32, "issue_count", Short | Joined},
      {_CARD_SLOT, "IDX", Int16, "card_slot", Short | Joined},
      {_CARD_MASK, "CRDMSK", Int16, "card_mask", Short | Joined},
      {_WIEGAND_FORMAT_ID, "WGDFMUID", Int32, "wiegand_format_id.id", Short},
      {_WIEGAND_FORMAT_NM, "WGDFMNM", Text, "wiegand_format_id.name", Short | Joined},
      {_USER_ID, "", Reference, "user_id", 0, part<&Card::user_>(User::_USER_ID, Brief)}};
  return fields;
}

}  // namespace quorvex::data
