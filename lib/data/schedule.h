#pragma once

#include "data/entity.h"

namespace quorvex::data {

class Schedule : public EntityOf<Schedule> {
 public:
  enum : int { _ID, _NAME };
  static const Fields& fields();
};
using SchedulePtr = std::shared_ptr<Schedule>;

}  // namespace quorvex::data
