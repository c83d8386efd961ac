#pragma once

#include "data/alarm.h"
#include "database/statement.h"

namespace quorvex::database {

// One kind of the settings that alarm actions choose from. Size and checksum of a sound follow from its data.
// Mail servers are read with their passwords.
template <class T>
class AlarmSettings {
 public:
  using Ids = std::vector<std::string>;

  [[nodiscard]] static bool insert(Connection* connection, T& setting);  // writes its new id into it
  [[nodiscard]] static bool update(Connection* connection, T setting);   // what is set
  [[nodiscard]] static bool remove(Connection* connection, const Ids& ids);
  static std::vector<T> all(Connection* connection);      // by id
  static T one(Connection* connection, std::int64_t id);  // nothing is set when there is none
};

// The store of what the server does on alarms: the alarm sets, each with its action.
class AlarmHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Terms = std::vector<std::string>;

  // A set comes with the names of all that it refers to, as far as that still exists.

  // Writes both new ids into the set.
  [[nodiscard]] static bool insertAlarmSet(Connection* connection, data::AlarmSet& set);
  // Changes what is set, lists as a whole. A set that does not exist is no failure.
  [[nodiscard]] static bool updateAlarmSet(Connection* connection, data::AlarmSet set);
  [[nodiscard]] static bool deleteAlarmSet(Connection* connection, const std::vector<std::string>& ids);
  static data::AlarmSetPtr getAlarmSet(Connection* connection, std::int64_t id);  // null when there is none
  // Each term must be found in the name of the set, of its action or of its schedule. A limit of 0 means all.
  // Of sounds these have the names alone.
  static std::vector<data::AlarmSetPtr> getAlarmSets(Connection* connection, const Terms& terms,
                                                     unsigned offset, unsigned limit, int& total);
  // What is read of sets besides their actions. A sound may be large, and the devices and doors that set an
  // action off may be all of the site.
  enum Details : unsigned { ActionsAlone = 0, WithSounds = 1, WithTriggers = 2 };
  static std::vector<data::AlarmSetPtr> read(Connection* connection, const Ids& ids, unsigned details);

  // Those that an event at a device, or at one of its doors, sets off at this time of day.
  static Ids getTriggeredAlarmSets(Connection* connection, std::uint32_t device, int eventType);
};

}  // namespace quorvex::database
