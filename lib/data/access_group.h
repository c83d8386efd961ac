#pragma once

#include "data/entity.h"

namespace quorvex::data {

class AccessGroup : public EntityOf<AccessGroup> {
 public:
  enum : int { _ID, _NAME };
  static const Fields& fields();
};
using AccessGroupPtr = std::shared_ptr<AccessGroup>;

}  // namespace quorvex::data
