#pragma once

#include "data/entity.h"

namespace quorvex::data {

// How the bits that a card reader sends make up a number: up to four fields, each marked by 32 bytes, and up
// to four parity bits. The four of a kind stand side by side in one text, 128 bytes in base64.
class WiegandFormat : public EntityOf<WiegandFormat> {
 public:
  enum : int {
    _FORMAT_ID,
    _FORMAT_NAME,
    _FORMAT_DSCR,
    _FORMAT_LENGTH,
    _ID_FIELDS,
    _PARITY_FIELDS,
    _PARITY_TYPE1,
    _PARITY_TYPE2,
    _PARITY_TYPE3,
    _PARITY_TYPE4,
    _PARITY_POS1,
    _PARITY_POS2,
    _PARITY_POS3,
    _PARITY_POS4
  };
  static const Fields& fields();

  using Entity::save;
  void load(const ptree& tree) override;
  void save(ptree& tree) const override;  // without what is not in use, so later fields move up
  void saveMandatory(ptree& tree) const override { save(tree); }
};

}  // namespace quorvex::data
