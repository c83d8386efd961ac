#include "data/dashboard.h"

#include <boost/date_time/posix_time/posix_time.hpp>

namespace quorvex::data {

const Fields& QuorvexStatistic::fields() {
  static const Fields fields{{_USER_COUNT, "USER_COUNT", Int32, "users.count"},
                             {_USER_MAX_COUNT, "USER_MAX_COUNT", Int32, "users.max_count"},
                             {_DEVICE_COUNT, "DEVICE_COUNT", Int32, "devices.count"},
                             {_DEVICE_MAX_COUNT, "DEVICE_MAX_COUNT", Int32, "devices.max_count"},
                             {_DOOR_COUNT, "DOOR_COUNT", Int32, "doors.count"},
                             {_DOOR_MAX_COUNT, "DOOR_MAX_COUNT", Int32, "doors.max_count"},
                             {_AG_COUNT, "AG_COUNT", Int32, "access_groups.count"},
                             {_AG_MAX_COUNT, "AG_MAX_COUNT", Int32, "access_groups.max_count"},
                             {_FINGER_COUNT, "FINGER_COUNT", Int32, "finger_templates.count"},
                             {_FINGER_MAX_COUNT, "FINGER_MAX_COUNT", Int32, "finger_templates.max_count"},
                             {_CARD_COUNT, "CARD_COUNT", Int32, "cards.count"},
                             {_CARD_MAX_COUNT, "CARD_MAX_COUNT", Int32, "cards.max_count"}};
  return fields;
}

const Fields& Notice::fields() {
  static const Fields fields{{_REGDATE, "REGDT", Time, "registered_date", NoLoad | NoSave},
                             {_NM, "NM", Text, "name", Short},
                             {_DSCR, "DSCR", Text, "description"}};
  return fields;
}

// Browsers show the time as it comes: 2015-Jan-31 23:59:59.
void Notice::save(ptree& tree) const {
  const ptime time = getValueDateTime(_REGDATE);
  if (!time.is_special()) tree.put("registered_date", boost::posix_time::to_simple_string(time));
  Entity::save(tree);
}

}  // namespace quorvex::data
