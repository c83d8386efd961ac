#include "data/device_group.h"

namespace quorvex::data {

const Fields& DeviceGroup::fields() {
  static const Fields fields{{_ID, "DEVGRUID", Int32, "id", Short}, {_NAME, "NM", Text, "name", Short}};
  return fields;
}

}  // namespace quorvex::data
