#pragma once

#include <map>
#include <optional>

#include "data/door.h"
#include "data/user.h"
#include "database/statement.h"

namespace quorvex::database {

// The kinds of data of which terminals keep copies.
enum class SyncKind {
  Users,
  AccessGroups,
  AccessLevels,
  Doors,
  Schedules,
  HolidayGroups,
  Blacklist,   // always sent whole: it has one version, which counts its changes
  RemovalJobs  // doors that a terminal has lost to another
};

// All that terminals are sent, in that order.
constexpr SyncKind syncKinds[] = {SyncKind::Users,    SyncKind::AccessGroups, SyncKind::AccessLevels,
                                  SyncKind::Doors,    SyncKind::Schedules,    SyncKind::HolidayGroups,
                                  SyncKind::Blacklist};

struct SyncTraits {
  using Ids = std::vector<std::int64_t>;
  using Entities = std::vector<std::shared_ptr<data::Entity>>;

  const char* name;  // in the keys of trees: "AccessGroup", "AccessGroupCollection"
  const char* item;  // in requests
  // Of "SCH" the rows are in T_SCH, their ids in SCHUID, and T_LSTSYNSTA has the versions in SCH.
  const char* state;
  const char* needed;  // condition on those that terminals need
  // Deleted ones too. Null for users, blocked cards and lost doors, which are read in their own ways.
  Entities (*read)(Connection* connection, const Ids& ids);
};
const SyncTraits& traitsOf(SyncKind kind);

// What a terminal has of a kind, and how often it has lost all of it: whoever empties a terminal ends what
// earlier requests could still say of it.
struct Taken {
  std::uint32_t device = 0;
  std::optional<std::uint32_t> version{};  // up to which it has everything; none: it has nothing
  unsigned losses = 0;
};
inline std::vector<std::uint32_t> devicesOf(const std::vector<Taken>& terminals) {
  std::vector<std::uint32_t> devices;
  for (const Taken& each : terminals) devices.push_back(each.device);
  return devices;
}

// What each terminal still needs. Stores give a row a new version with every change, deletion included. A
// terminal is sent the rows above the version that it has, and when it has taken all of them, it has the
// version that was the last one before they were read:
//
//   const std::uint32_t version = SyncHelper::getLastVersion(connection, kind);
//   const auto taken = SyncHelper::getTaken(connection, kind, devices);
//   ... SyncHelper::getUpdatedRows(connection, kind, taken[0], version) ...
//   SyncHelper::took(connection, kind, {taken[0]}, version);
//
// Before something takes all records of a kind from a terminal, its version is set to none.
class SyncHelper {
 public:
  using Devices = std::vector<std::uint32_t>;
  using Texts = std::vector<std::string>;

  static std::uint32_t getLastVersion(Connection* connection, SyncKind kind);

  static std::vector<Taken> getTaken(Connection* connection, SyncKind kind, const Devices& devices);
  // They have taken all rows between the version that is named with each and this one. Counts for those that
  // have everything up to there, and have lost nothing since; a later version that is already recorded stays.
  [[nodiscard]] static bool took(Connection* connection, SyncKind kind, const std::vector<Taken>& before,
                                 std::uint32_t version);
  // Whatever is on its way. Without a version the devices count as never synchronised. Those that are not
  // registered are passed over. Throws 65638 without devices.
  [[nodiscard]] static bool setLastVersion(Connection* connection, SyncKind kind, const Devices& devices,
                                           std::optional<std::uint32_t> version);
  // Of all when empty.
  [[nodiscard]] static bool resetLastSyncStatus(Connection* connection, const Devices& devices);
  // Starts all versions anew. Terminals that are behind then count as never synchronised.
  [[nodiscard]] static bool resetLastModifiedVersion(Connection* connection);
  [[nodiscard]] static bool blacklistChanged(Connection* connection);  // for the store of cards

  // The terminals that are behind this version. The slaves of an RS-485 line are served by their master.
  static Devices getDevicesToSync(Connection* connection, SyncKind kind, std::uint32_t version);
  // Which of these terminals lack something, in their order.
  static Devices getDevicesWithDataToSync(Connection* connection, const Devices& devices, bool withUsers);

  // Where the server sends users only when it is asked to, all terminals that are behind are owed them from
  // then on until they have taken them.
  [[nodiscard]] static bool oweUsers(Connection* connection);
  static Devices getDevicesOwedUsers(Connection* connection, const Devices& devices);

  // Rows that a device has not taken yet, up to a version or, for 0, all of them: changed ones, and those
  // that it has to delete. In the order of their versions, so that a terminal which took only some of them
  // need not be sent these again. Of users only user ids, all others by their numbers.
  struct Due {
    std::string id;
    std::uint32_t version;
  };
  using DueRows = std::vector<Due>;
  // No more than `most`, but all of the last one's version.
  static DueRows getUpdatedRows(Connection* connection, SyncKind kind, const Taken& taken,
                                std::uint32_t upTo = 0, std::size_t most = 0xFFFFFFFF);
  static DueRows getDeletedRows(Connection* connection, SyncKind kind, const Taken& taken,
                                std::uint32_t upTo = 0);
  // But for users.
  static SyncTraits::Entities getUpdatedByDevice(Connection* connection, SyncKind kind, const Taken& taken,
                                                 std::uint32_t upTo = 0);
  static SyncTraits::Entities getDeletedByDevice(Connection* connection, SyncKind kind, const Taken& taken,
                                                 std::uint32_t upTo = 0);

  // At least `number`, and up to `most` who were changed together with these.
  static DueRows getNewestUsers(Connection* connection, std::size_t number, std::size_t most);
  // Deleted users whose ids others have by now, whom terminals lack. They are overwritten there.
  static std::map<std::string, std::uint32_t> getReplacedUsers(Connection* connection, const Taken& taken);
  // What a terminal says of its users is of this version: -1 when it may be of any, and the highest when the
  // site has never sent the terminal anything.
  static std::int64_t getVersionOfItsUsers(Connection* connection, std::uint32_t device);
  // Those of these ids whose users were deleted or, unless only these are wanted, changed after that version.
  static Texts getUsersChangedSince(Connection* connection, const Texts& ids, std::int64_t version,
                                    bool onlyDeleted);
  // As terminals need them: with the access groups of their user groups among their own.
  static std::vector<data::UserPtr> getUsers(Connection* connection, const Texts& ids);
  // Such a user as a terminal's row. Without access groups he has an empty list, which takes away those that
  // the terminal still has.
  static void saveUser(const data::User& user, ptree& row);

  // Deletions that a terminal has refused: until one of that kind succeeds, it may hold what is not the
  // site's.
  static Devices getDevicesToClean(Connection* connection, const Devices& devices, bool withUsers);
  [[nodiscard]] static bool setEmptied(Connection* connection, std::uint32_t device, SyncKind kind,
                                       bool emptied);

  [[nodiscard]] static bool insertRemovalJob(Connection* connection, std::int64_t door, std::uint32_t device);
};

}  // namespace quorvex::database
