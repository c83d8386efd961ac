#pragma once

#include <optional>

#include "data/schedule.h"
#include "database/statement.h"

namespace quorvex::database {

// The holidays of a holiday group. A holiday's id is its number within the group; a deleted group has none.
//
// None of this gives the group a new version: whoever changes single holidays calls
// HolidayGroupHelper::updateHolidayGroup() with the group's id afterwards.
class HolidayHelper {
 public:
  using Ids = std::vector<std::int64_t>;

  static std::vector<data::Holiday> getHolidays(Connection* connection, std::int64_t group);
  static std::optional<data::Holiday> getHoliday(Connection* connection, std::int64_t group, std::int64_t id);
  static bool stillExist(Connection* connection, std::int64_t group, std::int64_t id) {
    return getHoliday(connection, group, id).has_value();
  }

  // Gives the holiday the next number.
  [[nodiscard]] static bool createHoliday(Connection* connection, std::int64_t group, data::Holiday& holiday);
  [[nodiscard]] static bool deleteHoliday(Connection* connection, std::int64_t group, const Ids& ids);
  [[nodiscard]] static bool deleteAllHolidays(Connection* connection, std::int64_t group);
};

}  // namespace quorvex::database
