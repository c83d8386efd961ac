#include "data/access_group.h"

namespace quorvex::data {

const Fields& AccessGroup::fields() {
  static const Fields fields{{_ID, "ACSGRUID", Int32, "id", Short}, {_NAME, "NM", Text, "name", Short}};
  return fields;
}

}  // namespace quorvex::data
