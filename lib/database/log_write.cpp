#include <algorithm>
#include <atomic>
#include <ctime>
#include <map>

#include "common/crypto/encoding.h"
#include "common/file.h"
#include "common/logger.h"
#include "data/date_time_util.h"
#include "database/door_helper.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/log_helper.h"
#include "database/log_month.h"
#include "database/transaction.h"

namespace quorvex::database {
namespace {

using data::DateTimeUtil;
using data::LogEvent;
using Records = std::vector<QX2Event>;

constexpr std::uint16_t eventLogCleared = 0x4200;

// The alarms in a door's status, one bit each.
const struct {
  std::uint16_t raised, cleared;
  int bit;
} doorAlarms[] = {{0x5600, 0x5700, 1},   // forced open
                  {0x5800, 0x5900, 2},   // held open
                  {0x6100, 0x6200, 4}};  // anti-passback

// Later records outdo earlier ones, so each door needs one change.
struct DoorChange {
  int set = 0, clear = 0;

  void add(std::uint16_t code) {
    for (const auto& [raised, cleared, bit] : doorAlarms) {
      if (code != raised && code != cleared) continue;
      set = code == raised ? set | bit : set & ~bit;
      clear |= bit;
    }
  }
};

struct Month {
  data::LogTableIdx tables;
  ptime start;
  std::int64_t last;  // event from before
};
using Months = std::map<ptime, Month>;  // by their ends

const Month& openMonthOf(Connection* connection, Months& months, const ptime& time) {
  const auto found = months.lower_bound(time);
  if (found != months.end() && found->second.start <= time) return found->second;
  const data::LogTableIdx tables = openMonth(connection, time);
  Statement last(connection);
  last << "SELECT MAX(EVTLGUID) FROM " << eventsOf(tables);
  const ptime end = tables.getValueDateTime(data::LogTableIdx::_END_DATETIME);
  const ptime start = tables.getValueDateTime(data::LogTableIdx::_START_DATETIME);
  return months.emplace(end, Month{tables, start, last.value<std::int64_t>()}).first->second;
}

bool raiseAlerts(Connection* connection, const Month& month) {
  Statement insert(connection);
  insert << "INSERT INTO " << alertsOf(month.tables) << " (EVTLGUID, ACKACT) SELECT EVTLGUID, 0 FROM "
         << eventsOf(month.tables) << " WHERE EVTLGUID > " << month.last
         << " AND EVT IN (SELECT EVT FROM T_EVTTYP WHERE ALTBL = 'Y' AND PDFDALM = 'Y')";
  return insert.run();
}

// The door that each device serves, or several.
using Doors = std::map<std::uint32_t, LogHelper::Ids>;

const LogHelper::Ids& doorsOf(Connection* connection, Doors& doors, std::uint32_t device) {
  const auto found = doors.find(device);
  if (found != doors.end()) return found->second;
  return doors.emplace(device, LogHelper::getDoorsOfDevice(connection, device)).first->second;
}

// Lets the alarms among the records show in the status of the doors.
bool updateDoors(Connection* connection, const Records& records, Doors& doors) {
  std::map<std::int64_t, DoorChange> changes;
  for (const QX2Event& record : records) {
    const LogHelper::Ids& at = doorsOf(connection, doors, record.deviceId);
    if (at.size() == 1) changes[at.front()].add(record.code);
  }
  for (const auto& [door, change] : changes)
    if (change.clear && !DoorHelper::updateDoorStatus(connection, door, change.set, change.clear))
      return false;
  return true;
}

// Stores the records with all that follows from them, in the caller's transaction, and counts those that are
// new.
bool store(Connection* connection, const Records& records, int& added) {
  Months months;
  Doors doors;
  const std::string now = DateTimeUtil::getCurrentUTCString();
  for (const QX2Event& record : records) {
    const ptime time = DateTimeUtil::fromPosix64(record.dateTime);
    const Month& month = openMonthOf(connection, months, time);
    const LogHelper::Ids& at = doorsOf(connection, doors, record.deviceId);
    const Cell door = at.size() == 1 ? Cell(at.front()) : Cell();
    const Cell user = record.userId.empty() ? Cell() : Cell(record.userId);
    Statement insert(connection);
    insert << "INSERT OR IGNORE INTO " << eventsOf(month.tables)
           << " (EVT, DEVLGIDX, DEVDT, SRVDT, DEVUID, USRID, DRUID, TNAKEY) VALUES (" << record.code << ", "
           << record.logIndex << ", " << record.dateTime << ", " << now << ", " << record.deviceId << ", "
           << user << ", " << door << ", " << record.tnaKey << ")";
    if (!insert.run()) return false;
    added += insert.changed();
  }
  for (const auto& [end, month] : months)
    if (!raiseAlerts(connection, month)) return false;
  return updateDoors(connection, records, doors);
}

// Lets the next upload go on behind the records.
bool setLastIndex(Connection* connection, std::uint32_t device, const Records& records) {
  std::int64_t last = 0;
  bool cleared = false;  // then the terminal may count from 1 again
  for (const QX2Event& record : records) {
    const bool clears = record.code == eventLogCleared && record.deviceId == device;
    last = clears ? record.logIndex : std::max<std::int64_t>(last, record.logIndex);
    cleared |= clears;
  }
  Statement update(connection);
  update << "UPDATE T_DEV SET LSTLGID = " << last << " WHERE DEVID = " << device;
  if (!cleared) update << " AND IFNULL(LSTLGID, 0) < " << last;
  return update.run();
}

// The same for a live event, unless others may be missing before it. One that is new with an old index shows
// that the terminal counts anew since a time when nobody listened; then the next upload begins at the start.
bool setLastIndex(Connection* connection, std::uint32_t device, const QX2Event& record, bool isNew) {
  const std::uint32_t last = LogHelper::getLastLogIndex(connection, device);
  const bool own = record.deviceId == device;  // not a slave's
  if (record.logIndex == last + 1 || (own && record.code == eventLogCleared))
    return setLastIndex(connection, device, {record});
  return !isNew || !own || record.logIndex > last || LogHelper::forgetLastLogIndex(connection, device);
}

// The rows that hold a record, whichever device it counts for.
Statement sameAs(Connection* connection, const QX2Event& record) {
  Statement same(connection);
  same << " WHERE DEVDT = " << record.dateTime << " AND DEVLGIDX = " << record.logIndex
       << " AND EVT = " << record.code;
  return same;
}

bool storeImage(Connection* connection, const data::LogTableIdx& month, std::int64_t id,
                const data::ImageData& image) {
  Statement owner(connection);
  owner << "UPDATE " << eventsOf(month) << " SET IMGLGUID = EVTLGUID WHERE EVTLGUID = " << id;
  return Columns(image)
             .set("IMGLGUID", id)
             .insert(connection, imagesOf(month).text.c_str(), Columns::SkipDuplicates) &&
         owner.run();
}

// Slaves that are deleted are nobody's, and keep their events.
bool isAnothers(Connection* connection, std::uint32_t id, std::uint32_t terminal) {
  if (id == terminal) return false;
  Statement other(connection);
  other << "SELECT 1 FROM T_DEV WHERE DEL = 'N' AND IFNULL(PARENTDEVID, 0) <> " << terminal
        << " AND DEVID = " << id;
  return other.exists();
}

// Doors of which one device is like that.
LogHelper::Ids doorsWith(const Statement& device) {
  Statement doors(device.connection());
  Sql before{"SELECT DRUID FROM T_DR WHERE DEL = 'N' AND ("};
  for (const char* const column : doorDeviceColumns) {
    doors << before << Sql{column} << device;
    before.text = " OR ";
  }
  return (doors << ")").list<std::int64_t>();
}

}  // namespace

std::uint32_t LogHelper::getLastLogIndex(Connection* connection, std::uint32_t device) {
  const LastErrorHelper errors;
  Statement last(connection);
  return (last << "SELECT LSTLGID FROM T_DEV WHERE DEVID = " << device).value<std::uint32_t>();
}

LogHelper::Ids LogHelper::getDoorsOfDevice(Connection* connection, std::uint32_t device) {
  Statement own(connection), slaves(connection), ofSlaves(connection);
  const Ids doors = doorsWith(own << " = " << device);
  if (!doors.empty()) return doors;
  slaves << "SELECT DEVID FROM T_DEV WHERE PARENTDEVID = " << device;
  return doorsWith(ofSlaves << " IN " << slaves.list<std::int64_t>());
}

bool LogHelper::forgetLastLogIndex(Connection* connection, std::uint32_t device) {
  const LastErrorHelper errors;
  Statement update(connection);
  return (update << "UPDATE T_DEV SET LSTLGID = 0 WHERE DEVID = " << device).run();
}

QX2Event LogHelper::readRecord(Connection* connection, std::uint32_t device, std::string_view bytes) {
  QX2Event record = QX2Event::read(bytes);
  if (!record.deviceId || isAnothers(connection, record.deviceId, device)) record.deviceId = device;
  // User ids are digits. A text that is none at all would make browsers drop their connection.
  const auto printable = [](char c) { return c >= ' ' && c <= '~'; };
  if (!std::all_of(record.userId.begin(), record.userId.end(), printable)) record.userId.clear();
  return record;
}

bool LogHelper::isStored(Connection* connection, std::uint32_t device, std::string_view bytes) {
  const LastErrorHelper errors;
  const QX2Event record = QX2Event::read(bytes);
  const ptime time = DateTimeUtil::fromPosix64(record.dateTime);
  const std::vector<data::LogTableIdx> months = monthsBetween(connection, time, time);
  if (months.empty()) return false;
  const Ids names{device, record.deviceId};  // slaves may have come and gone since
  Statement known(connection);
  known << "SELECT 1 FROM " << eventsOf(months.front()) << sameAs(connection, record) << " AND DEVUID IN "
        << names;
  return known.exists();
}

bool LogHelper::hasRoom(Connection* connection) {
  constexpr std::time_t day = 24 * 3600;
  static std::atomic<std::time_t> lastTold{0};
  if (quorvex::hasRoom(connection->path())) return true;
  const std::time_t today = std::time(nullptr) / day;
  if (lastTold.exchange(today) != today)
    log(Error, "SYS") << "the disk of " << connection->path()
                      << " is full: events stay in the terminals until there is room again";
  return false;
}

bool LogHelper::insertBulkEventLog(Connection* connection, std::uint32_t device, std::string_view records) {
  if (!hasRoom(connection)) return false;
  const LastErrorHelper errors;
  Records read;
  for (; !records.empty(); records.remove_prefix(QX2Event::SIZE))
    read.push_back(readRecord(connection, device, records));
  if (read.empty()) return true;
  int added = 0;
  Transaction transaction(connection);
  if (!transaction.finish(store(connection, read, added))) return false;
  // Not in the same transaction: its commit may reach the main file and fail in the archive.
  return setLastIndex(connection, device, read);
}

LiveEvent LogHelper::describe(Connection* connection, const QX2Event& record) {
  const LastErrorHelper errors;
  const Cell user = record.userId.empty() ? Cell() : Cell(record.userId);
  Statement event(connection), type(connection);
  event << "SELECT " << record.code << " AS EVT, " << record.logIndex << " AS DEVLGIDX, " << record.dateTime
        << " AS DEVDT, " << DateTimeUtil::getCurrentUTCString() << " AS SRVDT, " << record.deviceId
        << " AS DEVUID, " << user << " AS USRID, " << record.tnaKey
        << " AS TNAKEY, (SELECT NM FROM T_DEV WHERE DEVID = " << record.deviceId
        << ") AS DEVNM, (SELECT NM FROM T_USR WHERE USRID = " << user << ") AS USRNM";
  type << "SELECT * FROM T_EVTTYP WHERE EVT = " << record.code;

  LiveEvent live;
  live.event = entityOf<LogEvent>(event.first().value());
  live.type.setValue(data::EventType::_CODE, record.code);
  if (const auto known = type.first()) read(*known, live.type);
  live.alert = live.type.getValueInt(data::EventType::_ALERTABLE) &&
               live.type.getValueInt(data::EventType::_ENABLE_ALERT);
  return live;
}

bool LogHelper::insertEvent(Connection* connection, std::uint32_t device, const QX2Event& record,
                            LogEvent& event) {
  const LastErrorHelper errors;
  int added = 0;
  Transaction transaction(connection);
  if (!hasRoom(connection)) {
    Doors doors;
    transaction.finish(updateDoors(connection, {record}, doors));
    return false;
  }
  if (!store(connection, {record}, added) || !setLastIndex(connection, device, record, added > 0))
    return false;

  const data::LogTableIdx month = openMonth(connection, DateTimeUtil::fromPosix64(record.dateTime));
  Statement stored(connection);
  stored << "SELECT EVTLGUID, SRVDT FROM " << eventsOf(month) << sameAs(connection, record)
         << " AND DEVUID = " << record.deviceId;
  const Row row = stored.first().value();
  const auto id = row.get<std::int64_t>("EVTLGUID");
  data::ImageData& image = event.getImageData();
  const bool pictured = image.isSet(data::ImageData::_IMAGE_DATA);
  if (pictured && !storeImage(connection, month, id, image)) return false;
  transaction.finish();
  read(row, event);
  if (pictured) image.setValue(data::ImageData::_IMAGE_LOG_UID, id);
  return true;
}

}  // namespace quorvex::database
