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
    {"User", "", "USR", "ISUSRGR = 'N'", nullptr},
    {"AccessGroup", "accessgroup", "ACSGR", "1", read<AccessGroupHelper>},
    {"AccessLevel", "accesslevel", "ACSLVL", "1", read<AccessLevelHelper>},
    {"Door", "door", "DR", "1", read<DoorHelper>},
    {"Schedule", "schedule", "SCH", "SCHUID > 1", read<ScheduleHelper>},
    {"HolidayGroup", "holidays", "HOLGR", "1", read<HolidayGroupHelper>},
    {"Blacklist", "", "BLKL", "1", nullptr},
    {"", "", "RMJB", "1", nullptr},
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
  line << "(SELECT DEVID FROM T_DEV WHERE DEVID = " << device << " OR PARENTDEVID = " << device << ")";
  doors << "(INSDEVUID IN " << line << " OR OUSDEVUID IN " << line << ")";
  return doors;
}

// Whether terminals have to delete the row. They cannot have a door without a relay.
Sql isGone(SyncKind kind) {
  if (kind != SyncKind::Doors) return {"DEL"};
  return {
      "CASE WHEN EXISTS (SELECT 1 FROM T_DEV WHERE DEVID = RELDEVIDX AND DEL = 'N') THEN DEL ELSE 'Y' END"};
}

SyncHelper::DueRows dueRows(Statement& rows) {
  SyncHelper::DueRows due;
  rows.each([&](const Row& row) { due.push_back({row.get<std::string>(0), row.get<std::uint32_t>(1)}); });
  return due;
}

SyncHelper::DueRows due(Connection* connection, SyncKind kind, const Taken& taken, bool deleted,
                        std::uint32_t upTo, std::size_t most) {
  const LastErrorHelper errors;
  if (kind == SyncKind::Users && deleted) {
    Statement users(connection);
    // An id that was given anew is only overwritten: should its new user then not arrive, a terminal that had
    // him already would lose him.
    users << "SELECT DELUSRID, LSTMOD FROM T_USR WHERE DEL = 'Y' AND "
          << above(connection, kind, taken.version)
          << " AND DELUSRID NOT IN (SELECT USRID FROM T_USR WHERE USRID IS NOT NULL) ORDER BY LSTMOD";
    return dueRows(users);
  }
  Statement condition(connection), rows(connection);
  condition << isGone(kind) << " = " << deleted << " AND " << above(connection, kind, taken.version);
  if (upTo) condition << " AND LSTMOD <= " << upTo;
  if (kind == SyncKind::Doors) condition << " AND " << servedBy(connection, taken.device);
  rows << "SELECT " << (kind == SyncKind::Users ? Sql{"USRID"} : Sql{state(kind).text + "UID"})
       << ", LSTMOD FROM " << table(kind) << " WHERE " << condition;
  if (kind == SyncKind::Users)
    rows << " AND LSTMOD <= IFNULL((SELECT LSTMOD FROM T_USR WHERE " << condition
         << " ORDER BY LSTMOD LIMIT 1 OFFSET " << most - 1 << "), 0xFFFFFFFF)";
  rows << " ORDER BY LSTMOD";
  return dueRows(rows);
}

// Doors that the device must forget, as it is told first.
SyncHelper::DueRows lostDoors(Connection* connection, const Taken& taken, std::uint32_t upTo) {
  Statement doors(connection);
  doors << "SELECT DRUID, MIN(LSTMOD) FROM T_RMJB WHERE DEVID = " << taken.device << " AND "
        << above(connection, SyncKind::RemovalJobs, taken.version)
        << " AND DRUID NOT IN (SELECT DRUID FROM T_DR WHERE " << servedBy(connection, taken.device) << ")";
  if (upTo) doors << " AND LSTMOD <= " << upTo;
  doors << " GROUP BY DRUID ORDER BY 2";
  return dueRows(doors);
}

SyncTraits::Entities entitiesOf(Connection* connection, SyncKind kind, const SyncHelper::DueRows& rows) {
  SyncTraits::Ids ids;
  for (const SyncHelper::Due& row : rows) ids.push_back(std::stoll(row.id));
  return traitsOf(kind).read(connection, ids);
}

// Only registered devices have versions.
bool addVersions(Connection* connection, const Devices& devices) {
  Statement insert(connection);
  insert << "INSERT OR IGNORE INTO T_LSTSYNSTA (DEVID) SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND DEVID IN "
         << devices;
  return insert.run();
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
  std::map<std::optional<std::uint32_t>, Devices> devices;
  for (const Taken& each : before)
    if (each.losses == losses.of(kind, each.device)) devices[each.version].push_back(each.device);
  for (const auto& [from, those] : devices) {
    Statement update(connection), owed(connection);
    update << "UPDATE T_LSTSYNSTA SET " << state(kind) << " = " << version << " WHERE DEVID IN " << those
           << " AND IFNULL(" << state(kind) << ", -1) BETWEEN " << (from ? std::int64_t{*from} : -1)
           << " AND " << std::int64_t{version} - 1;
    owed << "UPDATE T_DEV SET USRDUE = NULL WHERE USRDUE IS NOT NULL AND DEVID IN " << those
         << " AND USRDUE <= (SELECT USR FROM T_LSTSYNSTA S WHERE S.DEVID = T_DEV.DEVID)";
    if (!addVersions(connection, those) || !update.run() || (kind == SyncKind::Users && !owed.run()))
      return false;
  }
  return transaction.finish();
}

bool SyncHelper::setLastVersion(Connection* connection, SyncKind kind, const Devices& devices,
                                std::optional<std::uint32_t> version) {
  const LastErrorHelper errors;
  if (devices.empty()) throw DatabaseException(65638);
  Transaction transaction(connection);
  losses.add(kind, devices);
  Statement update(connection);
  update << "UPDATE T_LSTSYNSTA SET " << state(kind) << " = " << version << " WHERE DEVID IN " << devices;
  return transaction.finish(addVersions(connection, devices) && update.run());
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
  if (!(Statement(connection) << "UPDATE T_DEV SET USRDUE = 0 WHERE USRDUE IS NOT NULL").run()) return false;
  for (const SyncKind kind : {SyncKind::Users, SyncKind::AccessGroups, SyncKind::AccessLevels,
                              SyncKind::Schedules, SyncKind::HolidayGroups, SyncKind::Doors}) {
    Statement behind(connection), rows(connection), taken(connection);
    behind << "UPDATE T_LSTSYNSTA SET " << state(kind) << " = NULL WHERE " << state(kind) << " < "
           << getLastVersion(connection, kind);
    rows << "UPDATE " << table(kind) << " SET LSTMODDT = NULL, LSTMOD = ";
    if (kind == SyncKind::Users)  // so that they go to terminals in steps
      rows << "USRUID % (1 + (SELECT COUNT(*) FROM T_USR) / " << usersOfOneVersion << ")";
    else
      rows << "0";
    rows << " WHERE " << needed(kind);
    if (!behind.run() || !rows.run()) return false;
    taken << "UPDATE T_LSTSYNSTA SET " << state(kind) << " = " << getLastVersion(connection, kind)
          << " WHERE " << state(kind) << " IS NOT NULL";
    if (!taken.run()) return false;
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

Devices SyncHelper::getDevicesWithDataToSync(Connection* connection, const Devices& devices, bool withUsers) {
  const LastErrorHelper errors;
  const auto lacks = [&](SyncKind kind) {
    Statement condition(connection);
    condition << "IFNULL(S." << state(kind) << ", -1) < IFNULL((SELECT MAX(LSTMOD) FROM " << table(kind)
              << " WHERE " << needed(kind) << "), -1)";
    return condition;
  };
  Statement behind(connection);
  behind << "SELECT D.DEVID FROM T_DEV D LEFT JOIN T_LSTSYNSTA S ON S.DEVID = D.DEVID"
            " WHERE D.DEL = 'N' AND D.PARENTDEVID IS NULL AND D.DEVID IN "
         << devices << " AND (IFNULL(S.BLKL, 0) < " << getLastVersion(connection, SyncKind::Blacklist)
         << " AND S.DEVID IS NOT NULL OR IFNULL(S.USR, -1) < D.USRDUE";
  for (const SyncKind kind : {SyncKind::AccessGroups, SyncKind::AccessLevels, SyncKind::Schedules,
                              SyncKind::HolidayGroups, SyncKind::Doors, SyncKind::RemovalJobs})
    behind << " OR " << lacks(kind);
  if (withUsers) behind << " OR " << lacks(SyncKind::Users);
  behind << ") ORDER BY D.DEVID";
  return behind.list<std::uint32_t>();
}

bool SyncHelper::oweUsers(Connection* connection) {
  const std::uint32_t version = getLastVersion(connection, SyncKind::Users);
  Statement update(connection);
  update << "UPDATE T_DEV SET USRDUE = " << version
         << " WHERE DEL = 'N' AND PARENTDEVID IS NULL"
            " AND IFNULL((SELECT USR FROM T_LSTSYNSTA S WHERE S.DEVID = T_DEV.DEVID), -1) < "
         << version;
  return update.run();
}

Devices SyncHelper::getDevicesOwedUsers(Connection* connection, const Devices& devices) {
  Statement owed(connection);
  owed << "SELECT DEVID FROM T_DEV WHERE USRDUE IS NOT NULL AND DEVID IN " << devices;
  return owed.list<std::uint32_t>();
}

SyncHelper::DueRows SyncHelper::getUpdatedRows(Connection* connection, SyncKind kind, const Taken& taken,
                                               std::uint32_t upTo, std::size_t most) {
  if (kind == SyncKind::RemovalJobs) return {};
  return due(connection, kind, taken, false, upTo, most);
}

SyncHelper::DueRows SyncHelper::getDeletedRows(Connection* connection, SyncKind kind, const Taken& taken,
                                               std::uint32_t upTo) {
  if (kind == SyncKind::RemovalJobs) return lostDoors(connection, taken, upTo);
  return due(connection, kind, taken, true, upTo, 0);
}

SyncTraits::Entities SyncHelper::getUpdatedByDevice(Connection* connection, SyncKind kind, const Taken& taken,
                                                    std::uint32_t upTo) {
  return entitiesOf(connection, kind, getUpdatedRows(connection, kind, taken, upTo));
}

SyncTraits::Entities SyncHelper::getDeletedByDevice(Connection* connection, SyncKind kind, const Taken& taken,
                                                    std::uint32_t upTo) {
  return entitiesOf(connection, kind, getDeletedRows(connection, kind, taken, upTo));
}

SyncHelper::DueRows SyncHelper::getNewestUsers(Connection* connection, std::size_t number, std::size_t most) {
  Statement all(connection), rows(connection);
  all << "SELECT USRID, LSTMOD FROM T_USR WHERE DEL = 'N' AND " << needed(SyncKind::Users);
  rows << all << " AND LSTMOD >= IFNULL((SELECT LSTMOD FROM (" << all
       << " ORDER BY LSTMOD DESC LIMIT 1 OFFSET " << number - 1 << ")), 0) ORDER BY LSTMOD DESC LIMIT "
       << most;
  return dueRows(rows);
}

std::map<std::string, std::uint32_t> SyncHelper::getReplacedUsers(Connection* connection,
                                                                  const Taken& taken) {
  Statement rows(connection);
  rows << "SELECT DELUSRID, MIN(LSTMOD) FROM T_USR D WHERE DEL = 'Y' AND "
       << above(connection, SyncKind::Users, taken.version)
       << " AND EXISTS (SELECT 1 FROM T_USR WHERE USRID = D.DELUSRID) GROUP BY DELUSRID";
  std::map<std::string, std::uint32_t> replaced;
  for (const Due& row : dueRows(rows)) replaced[row.id] = row.version;
  return replaced;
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

Devices SyncHelper::getDevicesToClean(Connection* connection, const Devices& devices, bool withUsers) {
  Statement unclean(connection);
  unclean << "SELECT DEVID FROM T_DEV WHERE CLNDUE & "
          << (withUsers ? -1 : ~(1 << static_cast<int>(SyncKind::Users))) << " <> 0 AND DEVID IN " << devices
          << " ORDER BY DEVID";
  return unclean.list<std::uint32_t>();
}

bool SyncHelper::setEmptied(Connection* connection, std::uint32_t device, SyncKind kind, bool emptied) {
  const int bit = 1 << static_cast<int>(kind);
  Statement update(connection);
  update << "UPDATE T_DEV SET CLNDUE = CLNDUE " << Sql{emptied ? "& ~" : "| "} << bit
         << " WHERE DEVID = " << device << " AND (CLNDUE & " << bit << " <> 0) = " << int{emptied};
  return update.run();
}

bool SyncHelper::insertRemovalJob(Connection* connection, std::int64_t door, std::uint32_t device) {
  Statement job(connection);
  job << "INSERT INTO T_RMJB (LSTMODDT, DRUID, DEVID) VALUES (" << data::DateTimeUtil::getCurrentTimeString()
      << ", " << door << ", " << device << ")";
  return job.run();
}

}  // namespace quorvex::database
