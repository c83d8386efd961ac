#pragma once

#include "data/preference.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of how operators like the pages. Users are named by their user ids.
class PreferenceHelper {
 public:
  using Ids = std::vector<std::string>;

  static bool stillExist(Connection* connection, const std::string& userId);
  static data::PreferencePtr getPreference(Connection* connection, const std::string& userId);  // or null
  static std::vector<data::PreferencePtr> getPreferences(Connection* connection, const Ids& userIds);

  // For the user that the preference names. What he has already is changed. False when there is no such user.
  [[nodiscard]] static bool createPreference(Connection* connection, const data::Preference& preference);
  // Changes what is set. False when nothing is.
  [[nodiscard]] static bool updatePreference(Connection* connection, const Ids& userIds,
                                             const data::Preference& preference);
  [[nodiscard]] static bool deletePreference(Connection* connection, const Ids& userIds);
};

}  // namespace quorvex::database
