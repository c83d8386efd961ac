#pragma once

#include "data/schedule.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of holiday groups, each with its holidays. Every change gives the group a new version.
class HolidayGroupHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;

  // Writes the new ids into the group and its holidays.
  [[nodiscard]] static bool createHolidayGroup(Connection* connection, data::HolidayGroup& group);
  // Changes what is set in the group that it names. Holidays that are set take the place of the stored ones.
  [[nodiscard]] static bool updateHolidayGroup(Connection* connection, data::HolidayGroup& group);
  [[nodiscard]] static bool deleteHolidayGroup(Connection* connection, const Ids& ids);
  [[nodiscard]] static bool deleteAllHolidayGroups(Connection* connection);

  static bool stillExist(Connection* connection, std::int64_t id);
  static data::HolidayGroupPtr getHolidayGroup(Connection* connection, std::int64_t id);  // null: none
  // Terms are LIKE patterns, of which the name must match one. A limit of 0 means all groups.
  static std::vector<data::HolidayGroupPtr> getHolidayGroups(Connection* connection, const Terms& terms,
                                                             unsigned offset, unsigned limit, int& total);
  static Ids getHolidayGroupIds(Connection* connection, const Terms& terms);
  // By row and in the order of the ids, deleted groups too.
  static std::vector<data::HolidayGroupPtr> read(Connection* connection, const Ids& ids);
};

}  // namespace quorvex::database
