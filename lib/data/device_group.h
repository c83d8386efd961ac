#pragma once

#include "data/entity.h"

namespace quorvex::data {

class DeviceGroup : public EntityOf<DeviceGroup> {
 public:
  enum : int { _ID, _NAME };
  static const Fields& fields();
};
using DeviceGroupPtr = std::shared_ptr<DeviceGroup>;

}  // namespace quorvex::data
