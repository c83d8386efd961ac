#pragma once

#include "data/schedule.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of schedules, each with its days, its holidays and the times of both. Every change gives the
// schedule a new version.
//
// Two are predefined and never changed or deleted: 0 holds at no time and has no row, 1 holds always.
class ScheduleHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;

  static bool isPredefined(std::int64_t id) { return id == 0 || id == 1; }
  static bool stillExist(Connection* connection, std::int64_t id);
  static bool isIncludedSchedule(Connection* connection, const ptime& time, std::int64_t id);

  // Writes the new id into the schedule.
  [[nodiscard]] static bool createSchedule(Connection* connection, data::Schedule& schedule);
  // Changes what is set. Days and holidays that are set take the place of the stored ones.
  [[nodiscard]] static bool updateSchedules(Connection* connection, const Ids& ids, data::Schedule schedule);
  [[nodiscard]] static bool deleteSchedule(Connection* connection, const Ids& ids);
  [[nodiscard]] static bool deleteAllSchedules(Connection* connection);

  // Terms are LIKE patterns, of which name or description must match one. A limit of 0 means all schedules.
  static std::vector<data::SchedulePtr> getSchedules(Connection* connection, const Terms& terms,
                                                     unsigned offset, unsigned limit, int& total);
  static Ids getScheduleIds(Connection* connection, const Terms& terms);
  // By row and in the order of the ids, deleted schedules too.
  static std::vector<data::SchedulePtr> read(Connection* connection, const Ids& ids);
};

}  // namespace quorvex::database
