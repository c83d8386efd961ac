#include "data/preference.h"

namespace quorvex::data {

const Fields& Preference::fields() {
  static const Fields fields{
      {_USER_ID, "USRID", Text, "user_id.user_id", Short | Always | Joined,
       bytes(32, "invalid length of user id")},
      {_USER_NAME, "USRNM", Text, "user_id.name", Joined, bytes(192, "invalid length of user name")},
      {_LANGUAGE, "LNG", Text, "language", 0, bytes(5, "invalid length of language")},
      {_TIME_ZONE, "TMZN", Text, "time_zone", 0, bytes(6, "invalid length of time zone")},
      {_DEPEND_ON_OS, "DPDONOS", Flag, "depend_on_os"},
      {_DATE_FORMAT, "DTFM", Text, "date_format", 0, bytes(10, "invalid length of date format")},
      {_TIME_FORMAT, "TMFM", Text, "time_format", 0, bytes(11, "invalid length of time format")}};
  return fields;
}

void Preference::getDefault(ptree& tree) {
  tree.put("language", "en");
  tree.put("date_format", "yyyy/MM/dd");
  tree.put("time_format", "HH:mm");
  tree.put("depend_on_os", false);
  tree.put("default", true);
  tree.put("time_zone", 26);
}

}  // namespace quorvex::data
