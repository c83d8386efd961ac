#include "database/sync_helper.h"

#include <set>

#include "data/access_group.h"
#include "data/date_time_util.h"
#include "database/access_group_helper.h"
#include "database/access_level_helper.h"
#include "database/door_helper.h"
#include "database/entity_row.h"
#include "database/holiday_group_helper.h"
#include "database/last_error.h"
#include "database/schedule_helper.h"
#include "database/transaction.h"
#include "database/user_helper.h"

namespace quorvex::database {
namespace {

using Devices = SyncHelper::Devices;

constexpr int blacklistVersion = 4000;  // its number in T_SYSCFG

template <class Store>
SyncTraits::Entities read(Connection* connection, const SyncTraits::Ids& ids) {
  const auto found = Store::read(connection, ids);
  return {found.begin(), found.end()};
}

const SyncTraits traits[]{
    {"User", "", "USR", "ISUSRGR = 'N'", nullptr, 0x300, 0x119, 0, 0},
    {"AccessGroup", "accessgroup", "ACSGR", "1", read<AccessGroupHelper>, 0x400, 0x11A, 0x12C, 0x133},
    {"AccessLevel", "accesslevel", "ACSLVL", "1", read<AccessLevelHelper>, 0x420, 0x11C, 0x12D, 0x134},
    {"Door", "door", "DR", "1", read<DoorHelper>, 0x500, 0x11D, 0x131, 0x138},
    {"Schedule", "schedule", "SCH", "SCHUID > 1", read<ScheduleHelper>, 0x430, 0x11E, 0x12E, 0x135},
    {"HolidayGroup", "holidays", "HOLGR", "1", read<HolidayGroupHelper>, 0x440, 0x11F, 0x12F, 0x136},
    {"Blacklist", "", "BLKL", "1", nullptr, 0x450, 0x120, 0, 0},
    {"", "", "RMJB", "1", nullptr, 0, 0, 0, 0},
};

Sql table(SyncKind kind) {
  return {std::string("T_") + traitsOf(kind).state};
}
Sql state(SyncKind kind) {
  return {traitsOf(kind).state};
}
Sql needed(SyncKind kind) {
  return {traitsOf(kind).needed};
}

// Condition on the rows that the device has not taken. Where it has taken none, it is below version 0.
Statement notTaken(Connection* connection, SyncKind kind, std::uint32_t device) {
  Statement rows(connection);
  rows << needed(kind) << " AND LSTMOD > IFNULL((SELECT " << state(kind)
       << " FROM T_LSTSYNSTA WHERE DEVID = " << device << "), -1)";
  return rows;
}

SyncTraits::Entities due(Connection* connection, SyncKind kind, std::uint32_t device, bool deleted,
                         std::uint32_t upTo) {
  const LastErrorHelper errors;
  Statement rows(connection);
  rows << "SELECT " << state(kind) << Sql{"UID FROM "} << table(kind) << " WHERE DEL = " << deleted << " AND "
       << notTaken(connection, kind, device);
  if (upTo) rows << " AND LSTMOD <= " << upTo;
  if (kind == SyncKind::Doors)
    rows << " AND EXISTS (SELECT 1 FROM T_DEV WHERE DEVID IN (INSDEVUID, OUSDEVUID) AND " << device
         << " IN (DEVID, PARENTDEVID))";
  return traitsOf(kind).read(connection, rows.list<std::int64_t>());
}

}  // namespace

const SyncTraits& traitsOf(SyncKind kind) {
  return traits[static_cast<int>(kind)];
}

std::uint32_t SyncHelper::getLastVersion(Connection* connection, SyncKind kind) {
  Statement version(connection);
  if (kind == SyncKind::Blacklist) {
    version << "SELECT VAL FROM T_SYSCFG WHERE SYSCFGUID = " << blacklistVersion;
    return version.value<std::uint32_t>(1);
  }
  version << "SELECT MAX(LSTMOD) FROM " << table(kind) << " WHERE " << needed(kind);
  return version.value<std::uint32_t>();
}

std::optional<std::uint32_t> SyncHelper::getLastVersionByDevice(Connection* connection, SyncKind kind,
                                                                std::uint32_t device) {
  Statement version(connection);
  version << "SELECT " << state(kind) << " FROM T_LSTSYNSTA WHERE DEVID = " << device;
  const std::optional<Row> row = version.first();
  return row && !row->isNull(0) ? std::optional(row->get<std::uint32_t>(0)) : std::nullopt;
}

bool SyncHelper::setLastVersion(Connection* connection, SyncKind kind, const Devices& devices,
                                std::optional<std::uint32_t> version) {
  const LastErrorHelper errors;
  if (devices.empty()) throw DatabaseException(65638);
  Transaction transaction(connection);
  Statement insert(connection), update(connection);
  insert << "INSERT OR IGNORE INTO T_LSTSYNSTA (DEVID) SELECT value FROM " << devices
         << " WHERE value NOT IN (SELECT DEVID FROM T_DEV WHERE DEL = 'Y')";
  update << "UPDATE T_LSTSYNSTA SET " << state(kind) << " = " << version << " WHERE DEVID IN " << devices;
  return transaction.finish(insert.run() && update.run());
}

bool SyncHelper::blacklistChanged(Connection* connection) {
  Statement version(connection);
  version << "INSERT OR REPLACE INTO T_SYSCFG (SYSCFGUID, NM, VAL) VALUES (" << blacklistVersion
          << ", 'Blacklist Version', " << getLastVersion(connection, SyncKind::Blacklist) + 1 << ")";
  return version.run();
}

bool SyncHelper::resetLastSyncStatus(Connection* connection, const Devices& devices) {
  const LastErrorHelper errors;
  Statement clear(connection);
  clear << "DELETE FROM T_LSTSYNSTA";
  if (!devices.empty()) clear << " WHERE DEVID IN " << devices;
  return clear.run();
}

bool SyncHelper::resetLastModifiedVersion(Connection* connection) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  for (const SyncKind kind : {SyncKind::Users, SyncKind::AccessGroups, SyncKind::AccessLevels,
                              SyncKind::Schedules, SyncKind::HolidayGroups, SyncKind::Doors}) {
    Statement rows(connection), taken(connection);
    taken << "UPDATE T_LSTSYNSTA SET " << state(kind) << " = CASE WHEN " << state(kind)
          << " >= " << getLastVersion(connection, kind) << " THEN 0 END";
    rows << "UPDATE " << table(kind) << " SET LSTMOD = 0, LSTMODDT = NULL WHERE " << needed(kind);
    if (!taken.run() || !rows.run()) return false;
  }
  return transaction.finish();
}

Devices SyncHelper::getDevicesToSync(Connection* connection, SyncKind kind, std::uint32_t version) {
  const auto behind = [&](SyncKind what) {
    Statement condition(connection);
    condition << "(" << state(what) << " IS NULL OR " << state(what) << " < " << version << ")";
    return condition;
  };
  Statement devices(connection);
  devices << "SELECT D.DEVID FROM T_DEV D LEFT JOIN T_LSTSYNSTA S ON S.DEVID = D.DEVID WHERE D.DEL = 'N'"
             " AND D.PARENTDEVID IS NULL AND IFNULL(D.RS4MD, 'D') <> 'S' AND ("
          << behind(kind);
  if (kind == SyncKind::Doors) devices << " OR " << behind(SyncKind::RemovalJobs);
  devices << ") ORDER BY D.DEVID";
  return devices.list<std::uint32_t>();
}

// In one statement, since this is asked for every terminal after each change.
bool SyncHelper::haveDataToSync(Connection* connection, std::uint32_t device, bool withUsers) {
  const LastErrorHelper errors;
  Statement behind(connection);
  behind << "SELECT 1 FROM T_DEV WHERE IFNULL(RS4MD, 'D') <> 'S' AND DEVID = " << device
         << " AND (EXISTS (SELECT 1 FROM T_LSTSYNSTA WHERE IFNULL(BLKL, 0) < "
         << getLastVersion(connection, SyncKind::Blacklist) << " AND DEVID = " << device << ")";
  for (const SyncKind kind : {SyncKind::AccessGroups, SyncKind::AccessLevels, SyncKind::Schedules,
                              SyncKind::HolidayGroups, SyncKind::Doors, SyncKind::RemovalJobs})
    behind << " OR EXISTS (SELECT 1 FROM " << table(kind) << " WHERE " << notTaken(connection, kind, device)
           << ")";
  if (withUsers)
    behind << " OR EXISTS (SELECT 1 FROM T_USR WHERE USRID IS NOT '1' AND "
           << notTaken(connection, SyncKind::Users, device) << ")";
  return (behind << ")").exists();
}

SyncTraits::Entities SyncHelper::getUpdatedByDevice(Connection* connection, SyncKind kind,
                                                    std::uint32_t device, std::uint32_t upTo) {
  return due(connection, kind, device, false, upTo);
}

SyncTraits::Entities SyncHelper::getDeletedByDevice(Connection* connection, SyncKind kind,
                                                    std::uint32_t device, std::uint32_t upTo) {
  return due(connection, kind, device, true, upTo);
}

SyncHelper::Texts SyncHelper::getUpdatedUserIdsByDevice(Connection* connection, std::uint32_t device,
                                                        bool all) {
  Statement users(connection);
  users << "SELECT USRID FROM T_USR WHERE DEL = 'N' AND ";
  if (all)
    users << needed(SyncKind::Users);
  else
    users << notTaken(connection, SyncKind::Users, device);
  return users.list<std::string>();
}

SyncHelper::Texts SyncHelper::getDeletedUsersByDevice(Connection* connection, std::uint32_t device) {
  Statement users(connection);
  users << "SELECT DELUSRID FROM T_USR WHERE DEL = 'Y' AND " << notTaken(connection, SyncKind::Users, device);
  return users.list<std::string>();
}

std::vector<data::UserPtr> SyncHelper::getUsers(Connection* connection, const Texts& ids) {
  const auto users = UserHelper::read(connection, UserHelper::uidsOf(connection, ids));
  for (const data::UserPtr& user : users) {
    std::vector<data::AccessGroup>& own = user->getAccessGroup();
    std::set<std::int64_t> known;
    for (const data::AccessGroup& group : own) known.insert(group.getValueInt(data::AccessGroup::_ID));
    for (const data::AccessGroup& group : user->getAccessGroupsInUserGroup())
      if (known.insert(group.getValueInt(data::AccessGroup::_ID)).second) own.push_back(group);
    user->getAccessGroupsInUserGroup().clear();
  }
  return users;
}

std::vector<data::DoorPtr> SyncHelper::getRemovalJobToSyncByDevice(Connection* connection,
                                                                   std::uint32_t device, std::uint32_t upTo) {
  const LastErrorHelper errors;
  Statement doors(connection);
  doors << "SELECT DISTINCT DRUID FROM T_RMJB WHERE DEVID = " << device << " AND LSTMOD <= " << upTo
        << " AND " << notTaken(connection, SyncKind::RemovalJobs, device);
  return DoorHelper::read(connection, doors.list<std::int64_t>());
}

bool SyncHelper::insertRemovalJob(Connection* connection, std::int64_t door, std::uint32_t device) {
  Statement job(connection);
  job << "INSERT INTO T_RMJB (LSTMODDT, DRUID, DEVID) VALUES (" << data::DateTimeUtil::getCurrentTimeString()
      << ", " << door << ", " << device << ")";
  return job.run();
}

}  // namespace quorvex::database
