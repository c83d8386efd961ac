#pragma once

#include "data/entity.h"

namespace quorvex::data {

// How a relay is switched: after a delay, a number of times on and off. Times are in milliseconds.
class OutputSignal : public EntityOf<OutputSignal> {
 public:
  enum : int { _ID, _NM, _DLYMS, _CNT, _ONDRTMS, _OFFDRTMS };
  static const Fields& fields();
};

}  // namespace quorvex::data
