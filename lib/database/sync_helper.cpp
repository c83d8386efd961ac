#include "database/sync_helper.h"

#include <map>
#include <mutex>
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

// How often each terminal has lost all that it had of a kind. No request outlives the process, so this need
// not either. Read and changed inside write transactions alone: with the versions in T_LSTSYNSTA it is one
// state.
class Losses {
 public:
  unsigned of(SyncKind kind, std::uint32_t device) const {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto found = single_.find({kind, device});
    return all_ + (found == single_.end() ? 0 : found->second);
  }
  void add(SyncKind kind, const Devices& devices) {
    const std::lock_guard<std::mutex> lock(mutex_);
    for (const std::uint32_t device : devices) ++single_[{kind, device}];
  }
  void addToAll() {
    const std::lock_guard<std::mutex> lock(mutex_);
    ++all_;
  }

 private:
  mutable std::mutex mutex_;  // guards what follows
  std::map<std::pair<SyncKind, std::uint32_t>, unsigned> single_;
  unsigned all_ = 0;
};

Losses losses;

// Condition on the rows above the version; none is below version 0.
Statement above(Connection* connection, SyncKind kind, std::optional<std::uint32_t> version) {
  Statement rows(connection);
  rows << needed(kind) << " AND LSTMOD > " << (version ? static_cast<std::int64_t>(*version) : -1);
  return rows;
}

// Condition on doors: one of their readers is the terminal or hangs on its RS-485 line.
Statement servedBy(Connection* connection, std::uint32_t device) {
  Statement line(connection), doors(connection);
  line << "(SELECT DEVID FROM T_DEV WHERE " << device << " IN (DEVID, PARENTDEVID))";
  doors << "(INSDEVUID IN " << line << " OR OUSDEVUID IN " << line << ")";
  return doors;
}

// Whether terminals have to delete the row. They cannot have a door without a relay.
Sql isGone(SyncKind kind) {
  if (kind != SyncKind::Doors) return {"DEL"};
  return {
      "CASE WHEN EXISTS (SELECT 1 FROM T_DEV WHERE DEVID = RELDEVIDX AND DEL = 'N') THEN DEL ELSE 'Y' END"};
}

SyncTraits::Entities due(Connection* connection, SyncKind kind, const Taken& taken, bool deleted,
                         std::uint32_t upTo) {
  const LastErrorHelper errors;
  Statement rows(connection);
  rows << "SELECT " << state(kind) << Sql{"UID FROM "} << table(kind) << " WHERE " << isGone(kind) << " = "
       << deleted << " AND " << above(connection, kind, taken.version);
  if (upTo) rows << " AND LSTMOD <= " << upTo;
  if (kind == SyncKind::Doors) rows << " AND " << servedBy(connection, taken.device);
  return traitsOf(kind).read(connection, rows.list<std::int64_t>());
}

std::vector<SyncHelper::DueUser> dueUsers(Statement& rows) {
  std::vector<SyncHelper::DueUser> users;
  rows.each([&](const Row& row) { users.push_back({row.get<std::string>(0), row.get<std::uint32_t>(1)}); });
  return users;
}

bool writeVersion(Connection* connection, SyncKind kind, const Devices& devices,
                  std::optional<std::uint32_t> version, bool neverLower) {
  Statement insert(connection), update(connection);
  insert << "INSERT OR IGNORE INTO T_LSTSYNSTA (DEVID) SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND DEVID IN "
         << devices;
  update << "UPDATE T_LSTSYNSTA SET " << state(kind) << " = " << version << " WHERE DEVID IN " << devices;
  if (neverLower) update << " AND IFNULL(" << state(kind) << ", -1) < " << version;
  return insert.run() && update.run();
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

std::vector<Taken> SyncHelper::getTaken(Connection* connection, SyncKind kind, const Devices& devices) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  std::map<std::uint32_t, std::uint32_t> versions;
  Statement rows(connection);
  rows << "SELECT DEVID, " << state(kind) << " FROM T_LSTSYNSTA WHERE " << state(kind)
       << " IS NOT NULL AND DEVID IN " << devices;
  rows.each([&](const Row& row) { versions[row.get<std::uint32_t>(0)] = row.get<std::uint32_t>(1); });
  std::vector<Taken> taken;
  for (const std::uint32_t device : devices) {
    const auto version = versions.find(device);
    taken.push_back({device, {}, losses.of(kind, device)});
    if (version != versions.end()) taken.back().version = version->second;
  }
  transaction.finish();
  return taken;
}

bool SyncHelper::took(Connection* connection, SyncKind kind, const std::vector<Taken>& before,
                      std::uint32_t version) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  Devices devices;
  for (const Taken& each : before)
    if (each.losses == losses.of(kind, each.device)) devices.push_back(each.device);
  return transaction.finish(writeVersion(connection, kind, devices, version, true)) &&
         devices.size() == before.size();
}

bool SyncHelper::setLastVersion(Connection* connection, SyncKind kind, const Devices& devices,
                                std::optional<std::uint32_t> version) {
  const LastErrorHelper errors;
  if (devices.empty()) throw DatabaseException(65638);
  Transaction transaction(connection);
  losses.add(kind, devices);
  return transaction.finish(writeVersion(connection, kind, devices, version, false));
}

bool SyncHelper::blacklistChanged(Connection* connection) {
  Statement version(connection);
  version << "INSERT OR REPLACE INTO T_SYSCFG (SYSCFGUID, NM, VAL) VALUES (" << blacklistVersion
          << ", 'Blacklist Version', " << getLastVersion(connection, SyncKind::Blacklist) + 1 << ")";
  return version.run();
}

bool SyncHelper::resetLastSyncStatus(Connection* connection, const Devices& devices) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  Statement clear(connection);
  clear << "DELETE FROM T_LSTSYNSTA";
  if (devices.empty()) {
    losses.addToAll();
  } else {
    for (const SyncTraits& each : traits) losses.add(static_cast<SyncKind>(&each - traits), devices);
    clear << " WHERE DEVID IN " << devices;
  }
  return transaction.finish(clear.run());
}

bool SyncHelper::resetLastModifiedVersion(Connection* connection) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  losses.addToAll();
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
             " AND D.PARENTDEVID IS NULL AND ("
          << behind(kind);
  if (kind == SyncKind::Doors) devices << " OR " << behind(SyncKind::RemovalJobs);
  devices << ") ORDER BY D.DEVID";
  return devices.list<std::uint32_t>();
}

// In one statement, since this is asked for every terminal after each change.
bool SyncHelper::haveDataToSync(Connection* connection, std::uint32_t device, bool withUsers) {
  const LastErrorHelper errors;
  const auto lacks = [&](SyncKind kind) {
    Statement rows(connection);
    rows << "SELECT 1 FROM " << table(kind) << " WHERE " << needed(kind) << " AND LSTMOD > IFNULL((SELECT "
         << state(kind) << " FROM T_LSTSYNSTA WHERE DEVID = " << device << "), -1)";
    return rows;
  };
  Statement behind(connection);
  behind << "SELECT 1 FROM T_DEV WHERE PARENTDEVID IS NULL AND DEVID = " << device
         << " AND (EXISTS (SELECT 1 FROM T_LSTSYNSTA WHERE IFNULL(BLKL, 0) < "
         << getLastVersion(connection, SyncKind::Blacklist) << " AND DEVID = " << device << ")";
  for (const SyncKind kind : {SyncKind::AccessGroups, SyncKind::AccessLevels, SyncKind::Schedules,
                              SyncKind::HolidayGroups, SyncKind::Doors, SyncKind::RemovalJobs})
    behind << " OR EXISTS (" << lacks(kind) << ")";
  if (withUsers) behind << " OR EXISTS (" << lacks(SyncKind::Users) << ")";
  return (behind << ")").exists();
}

SyncTraits::Entities SyncHelper::getUpdatedByDevice(Connection* connection, SyncKind kind, const Taken& taken,
                                                    std::uint32_t upTo) {
  return due(connection, kind, taken, false, upTo);
}

SyncTraits::Entities SyncHelper::getDeletedByDevice(Connection* connection, SyncKind kind, const Taken& taken,
                                                    std::uint32_t upTo) {
  return due(connection, kind, taken, true, upTo);
}

std::vector<SyncHelper::DueUser> SyncHelper::getUpdatedUsers(Connection* connection,
                                                             std::optional<std::uint32_t> taken,
                                                             std::size_t most) {
  Statement due(connection), rows(connection);
  due << "DEL = 'N' AND " << above(connection, SyncKind::Users, taken);
  rows << "SELECT USRID, LSTMOD FROM T_USR WHERE " << due
       << " AND LSTMOD <= IFNULL((SELECT LSTMOD FROM T_USR WHERE " << due
       << " ORDER BY LSTMOD LIMIT 1 OFFSET " << most - 1 << "), 0xFFFFFFFF) ORDER BY LSTMOD";
  return dueUsers(rows);
}

std::vector<SyncHelper::DueUser> SyncHelper::getNewestUsers(Connection* connection, std::size_t number,
                                                            std::size_t most) {
  Statement all(connection), rows(connection);
  all << "SELECT USRID, LSTMOD FROM T_USR WHERE DEL = 'N' AND " << needed(SyncKind::Users);
  rows << all << " AND LSTMOD >= IFNULL((SELECT LSTMOD FROM (" << all
       << " ORDER BY LSTMOD DESC LIMIT 1 OFFSET " << number - 1 << ")), 0) ORDER BY LSTMOD DESC LIMIT "
       << most;
  return dueUsers(rows);
}

SyncHelper::Texts SyncHelper::getDeletedUsers(Connection* connection, std::optional<std::uint32_t> taken) {
  Statement users(connection);
  // An id that was given anew is only overwritten: should its new user then not arrive, a terminal that had
  // him already would lose him.
  users << "SELECT DELUSRID FROM T_USR WHERE DEL = 'Y' AND " << above(connection, SyncKind::Users, taken)
        << " AND DELUSRID NOT IN (SELECT USRID FROM T_USR WHERE USRID IS NOT NULL)";
  return users.list<std::string>();
}

std::int64_t SyncHelper::getVersionOfItsUsers(Connection* connection, std::uint32_t device) {
  Statement version(connection);
  version << "SELECT CASE WHEN S.DEVID IS NULL AND D.UDTCNT = 0 THEN 0xFFFFFFFF ELSE IFNULL(S.USR, -1) END"
             " FROM T_DEV D LEFT JOIN T_LSTSYNSTA S ON S.DEVID = D.DEVID WHERE D.DEVID = "
          << device;
  return version.value<std::int64_t>(-1);
}

SyncHelper::Texts SyncHelper::getUsersChangedSince(Connection* connection, const Texts& ids,
                                                   std::int64_t version, bool onlyDeleted) {
  Statement users(connection);
  users << "SELECT DELUSRID FROM T_USR WHERE LSTMOD > " << version << " AND DELUSRID IN " << ids;
  if (!onlyDeleted)
    users << " UNION SELECT USRID FROM T_USR WHERE LSTMOD > " << version << " AND USRID IN " << ids;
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

void SyncHelper::saveUser(const data::User& user, ptree& row) {
  user.save(row);
  if (!row.get_child_optional("access_groups")) row.put_child("access_groups", ptree());
}

std::vector<data::DoorPtr> SyncHelper::getRemovalJobToSyncByDevice(Connection* connection, const Taken& taken,
                                                                   std::uint32_t upTo) {
  const LastErrorHelper errors;
  Statement doors(connection);
  doors << "SELECT DISTINCT DRUID FROM T_RMJB WHERE DEVID = " << taken.device << " AND LSTMOD <= " << upTo
        << " AND " << above(connection, SyncKind::RemovalJobs, taken.version)
        << " AND DRUID NOT IN (SELECT DRUID FROM T_DR WHERE " << servedBy(connection, taken.device) << ")";
  return DoorHelper::read(connection, doors.list<std::int64_t>());
}

bool SyncHelper::insertRemovalJob(Connection* connection, std::int64_t door, std::uint32_t device) {
  Statement job(connection);
  job << "INSERT INTO T_RMJB (LSTMODDT, DRUID, DEVID) VALUES (" << data::DateTimeUtil::getCurrentTimeString()
      << ", " << door << ", " << device << ")";
  return job.run();
}

}  // namespace quorvex::database
