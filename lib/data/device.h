#pragma once

#include "data/entity.h"

namespace quorvex::data {

class Device : public EntityOf<Device> {
 public:
  enum : int { _DEVICE_ID, _NAME };
  static const Fields& fields();
};
using DevicePtr = std::shared_ptr<Device>;

}  // namespace quorvex::data
