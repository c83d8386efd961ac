#pragma once

#include <map>

#include "data/device.h"
#include "data/device_type.h"
#include "data/query.h"
#include "database/pieces.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of devices with all their settings. A device's id is the terminal's own number. It stands in a
// device group, or hangs on the RS-485 line of its master and counts as in the master's group.
//
// A deleted device keeps its row, and registering it again brings it back.
class DeviceHelper {
 public:
  using Ids = std::vector<std::uint32_t>;
  using Devices = std::vector<data::DevicePtr>;
  using Terms = std::vector<std::string>;
  using Orders = std::vector<data::SortOrder>;

  // Stores a device with its slaves. False without an id, for an operator who doesn't exist, or unless it has
  // either a group or a master. Throws
  //   65663 when the device is registered already, 65664 when another one has its name,
  //   65665 for a value or a slave that the database refuses, 65661 as below.
  [[nodiscard]] static bool createDevice(Connection* connection, data::Device device);
  // Changes what is set in `values`. A list that is set takes the place of the stored one, and slaves that it
  // leaves out are deleted. False for a name that is in use, for one name or list of slaves for several
  // devices, and for an operator who doesn't exist. Trigger actions are for one device only. Throws 65661 for
  // one that asks for what its devices do not have. Terminals still have to take what an edit sets; what they
  // say of themselves is none.
  [[nodiscard]] static bool updateDevice(Connection* connection, const Ids& ids, data::Device values,
                                         bool edit = true);

  // What operators delete, with its slaves, leaves the doors too.
  [[nodiscard]] static bool removeDevices(Connection* connection, const Ids& ids);
  [[nodiscard]] static bool deleteAllDevices(Connection* connection);
  // What terminals lose by themselves keeps its place at the doors for when it is registered again.
  [[nodiscard]] static bool deleteDevice(Connection* connection, const Ids& ids);  // with their slaves
  // What a terminal is after its reset: without a master or a wireless network, and waiting for the server.
  [[nodiscard]] static bool resetDevices(Connection* connection, const Ids& ids);
  // Deletes these devices and their slaves, without any reset.
  [[nodiscard]] static bool softDelete(Connection* connection, const Ids& ids);

  // One live device with all its settings, or null.
  static data::DevicePtr getDevice(Connection* connection, std::uint32_t id);
  // Masters of which name, id, type or group match one of the terms (LIKE patterns), and their slaves. Group
  // 0 means all groups, a limit of 0 all rows. Throws 65638 for an order that no column has.
  static Pieces<data::DevicePtr> getDevices(Connection* connection, const Terms& terms, unsigned offset,
                                            unsigned limit, std::int64_t group, const Orders& orders,
                                            int& total);
  static Ids getDeviceIds(Connection* connection, const Terms& terms, std::int64_t group);

  // Live devices without their settings.
  static Devices getDevicesToConnect(Connection* connection);  // with their addresses
  static Devices getSlaveDevices(Connection* connection, std::uint32_t master);
  static Ids getSlaveDeviceIds(Connection* connection, std::uint32_t master);
  static Ids getAllDeviceIds(Connection* connection);  // throws 65701 when there is none
  static Ids getAllParentDeviceIds(Connection* connection);

  static bool stillExist(Connection* connection, std::uint32_t id);
  // Slaves are served by their master. A terminal may say of itself what it was elsewhere.
  static bool isSlaveDevice(Connection* connection, std::uint32_t id);
  static std::uint32_t getParentDeviceId(Connection* connection, std::uint32_t id);  // 0 when there is none
  // Whether the device has never taken all data since it was registered.
  static bool needToSyncDevice(Connection* connection, std::uint32_t id);
  // Whether an access group lets users pass a door of one of the devices.
  static bool includedInAccessGroup(Connection* connection, const Ids& ids);

  // 0 not connected, 1 connected, 2 connected with data still to be sent. A device that is not connected gets
  // status 2 by force only.
  [[nodiscard]] static bool updateDeviceStatus(Connection* connection, std::uint32_t id, int status,
                                               bool force = false);
  static std::map<std::uint32_t, int> getDeviceStatuses(Connection* connection);
  // Of all devices and doors.
  [[nodiscard]] static bool setDeviceDoorStatus(Connection* connection, int status);
  // 0 until the device has taken all data once, then the number of its updates.
  [[nodiscard]] static bool setUpdateCount(Connection* connection, std::uint32_t id, int count);
  [[nodiscard]] static bool updateFingerprintFormat(Connection* connection, int format);  // of all devices

  static std::vector<data::DeviceTypePtr> getDeviceTypes(Connection* connection);
  static data::DeviceTypePtr getDeviceType(Connection* connection, std::uint32_t id);  // never null
  static std::string getDeviceTypeName(Connection* connection, int type);
  // The sections of settings that the device's type has.
  static std::uint32_t getDeviceTypeJsonMask(Connection* connection, std::uint32_t id);
};

}  // namespace quorvex::database
