#include "data/device.h"

namespace quorvex::data {

const Fields& Device::fields() {
  static const Fields fields{{_DEVICE_ID, "DEVID", UInt32, "id", Short}, {_NAME, "NM", Text, "name", Short}};
  return fields;
}

}  // namespace quorvex::data
