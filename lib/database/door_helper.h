#pragma once

#include <map>

#include "data/door.h"
#include "data/query.h"
#include "database/pieces.h"
#include "database/statement.h"

namespace quorvex::database {

// The columns of a door that name its devices: for entry, exit, relay, sensor and exit button.
constexpr const char* doorDeviceColumns[] = {"INSDEVUID", "OUSDEVUID", "RELDEVIDX", "SNSDEVIDX",
                                             "EXTBTNDEVIDX"};

// The store of doors, each with the access groups that may approve entries and with its trigger actions.
// Every change gives the door a new version, but for its status.
class DoorHelper {
 public:
  using Ids = std::vector<std::int64_t>;
  using Devices = std::vector<std::uint32_t>;
  using Terms = std::vector<std::string>;
  using Orders = std::vector<data::SortOrder>;

  // Writes the new id into the door. False for a trigger action that its device cannot run. Throws
  //   131096 without a door group, 65654 for an unknown one, 65638 without a relay,
  //   65657 for devices on several RS-485 lines, 65655 for an entry or exit device of another door,
  //   65652 for the name of another door of the group.
  [[nodiscard]] static bool createDoor(Connection* connection, data::Door& door);
  // Changes what is set, lists included, and throws as above. A terminal that loses a door is told so. Throws
  // 65644 when a door would be left without a master terminal, and 65638 when it would lose its relay.
  [[nodiscard]] static bool updateDoors(Connection* connection, const Ids& ids, data::Door values);
  [[nodiscard]] static bool deleteDoors(Connection* connection, const Ids& ids);

  // For the store of devices, before it hangs these on another RS-485 line, deletes them or brings them back:
  // their terminals must forget their doors, and those that serve them afterwards are sent them. Doors that
  // stay where they are, by another reader, are only sent anew.
  [[nodiscard]] static bool devicesMove(Connection* connection, const Devices& devices);
  // The same for devices that go for good. Takes them out of all doors and their trigger actions.
  [[nodiscard]] static bool deleteDeviceInDoors(Connection* connection, const Devices& devices);
  // The names of their doors that have devices on several lines since such a move, and do not work until
  // they are edited: only who knows the wires can say which relay opens them now.
  static std::vector<std::string> getTornDoors(Connection* connection, const Devices& devices);

  static bool stillExist(Connection* connection, std::int64_t id);
  static Ids getDoorIds(Connection* connection);
  static data::DoorPtr getDoor(Connection* connection, std::int64_t id);  // null when there is none
  // Terms are LIKE patterns, each of which must be found in the door's name or description or in the name of
  // something that it refers to. Group 0 means all doors, a limit of 0 all rows.
  static Pieces<data::DoorPtr> getDoors(Connection* connection, const Terms& terms, unsigned offset,
                                        unsigned limit, std::int64_t group, const Orders& orders, int& total);
  // By row and in the order of the ids, deleted doors too.
  static std::vector<data::DoorPtr> read(Connection* connection, const Ids& ids);

  // Sets and clears bits of the status in one step, since several threads do so.
  [[nodiscard]] static bool updateDoorStatus(Connection* connection, std::int64_t id, int set, int clear = 0);

  // The terminals that serve the doors: the master of the RS-485 line of their entry and exit devices, or the
  // device itself. A door with none or several, or a deleted one, is left out, or throws 65644 when it is the
  // only one asked for.
  static std::map<std::int64_t, std::uint32_t> getMasterDevices(Connection* connection, const Ids& ids);
  static std::uint32_t getMasterDeviceOnDoor(Connection* connection, std::int64_t id);
};

}  // namespace quorvex::database
