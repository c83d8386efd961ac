#include "data/schedule.h"

namespace quorvex::data {

const Fields& Schedule::fields() {
  static const Fields fields{{_ID, "SCHUID", Int32, "id", Short | Always},
                             {_NAME, "NM", Text, "name", Short}};
  return fields;
}

}  // namespace quorvex::data
