#include <algorithm>
#include <map>

#include "common/crypto/encoding.h"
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

QX2Event readRecord(std::string_view bytes, std::uint32_t device) {
  QX2Event record = QX2Event::read(bytes);
  if (!record.deviceId) record.deviceId = device;
  // User ids are digits. A text that is none at all would make browsers drop their connection.
  const auto printable = [](char c) { return c >= ' ' && c <= '~'; };
  if (!std::all_of(record.userId.begin(), record.userId.end(), printable)) record.userId.clear();
  return record;
}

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
  std::int64_t last;  // event from before
};

Month openMonthOf(Connection* connection, const ptime& time) {
  const data::LogTableIdx tables = openMonth(connection, time);
  Statement last(connection);
  return {tables, (last << "SELECT MAX(EVTLGUID) FROM " << eventsOf(tables)).value<std::int64_t>()};
}

bool raiseAlerts(Connection* connection, const Month& month) {
  Statement insert(connection);
  insert << "INSERT INTO " << alertsOf(month.tables) << " (EVTLGUID, ACKACT) SELECT EVTLGUID, 0 FROM "
         << eventsOf(month.tables) << " WHERE EVTLGUID > " << month.last
         << " AND EVT IN (SELECT EVT FROM T_EVTTYP WHERE ALTBL = 'Y' AND PDFDALM = 'Y')";
  return insert.run();
}

template <class Key, class Value, class Make>
Value& madeOnce(std::map<Key, Value>& made, const Key& key, Make&& make) {
  const auto found = made.find(key);
  return found != made.end() ? found->second : made.emplace(key, make()).first->second;
}

using DoorsOf = std::map<std::uint32_t, LogHelper::Ids>;  // by device

// Stores the records with all that follows from them, in the caller's transaction, finds their doors, and
// counts those that are new.
bool store(Connection* connection, const Records& records, DoorsOf& doors, int& added) {
  std::map<boost::gregorian::date, Month> months;  // by last day
  std::map<std::int64_t, DoorChange> doorChanges;
  const std::string now = DateTimeUtil::getCurrentUTCString();
  for (const QX2Event& record : records) {
    const ptime time = DateTimeUtil::fromPosix64(record.dateTime);
    const Month& month =
        madeOnce(months, time.date().end_of_month(), [&] { return openMonthOf(connection, time); });
    const LogHelper::Ids& at = madeOnce(
        doors, record.deviceId, [&] { return LogHelper::getDoorsOfDevice(connection, record.deviceId); });
    const Cell door = at.size() == 1 ? Cell(at.front()) : Cell();
    const Cell user = record.userId.empty() ? Cell() : Cell(record.userId);
    Statement insert(connection);
    insert << "INSERT OR IGNORE INTO " << eventsOf(month.tables)
           << " (EVT, DEVLGIDX, DEVDT, SRVDT, DEVUID, USRID, DRUID, TNAKEY) VALUES (" << record.code << ", "
           << record.logIndex << ", " << record.dateTime << ", " << now << ", " << record.deviceId << ", "
           << user << ", " << door << ", " << record.tnaKey << ")";
    if (!insert.run()) return false;
    added += insert.changed();
    if (at.size() == 1) doorChanges[at.front()].add(record.code);
  }
  for (const auto& [day, month] : months)
    if (!raiseAlerts(connection, month)) return false;
  for (const auto& [door, change] : doorChanges)
    if (change.clear && !DoorHelper::updateDoorStatus(connection, door, change.set, change.clear))
      return false;
  return true;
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
  if (!isNew || !own || record.logIndex > last) return true;
  Statement update(connection);
  return (update << "UPDATE T_DEV SET LSTLGID = 0 WHERE DEVID = " << device).run();
}

bool storeImage(Connection* connection, const data::LogTableIdx& month, LogEvent& event,
                const std::string& jpeg) {
  data::ImageData& image = event.getImageData();
  image.setValue(data::ImageData::_IMAGE_LOG_UID, event.getValue(LogEvent::_ID));
  image.setValue(data::ImageData::_IMAGE_DATA, data::Value(crypto::base64_encode(jpeg)));
  image.setValue(data::ImageData::_IMAGE_TYPE, "JPG");
  Statement owner(connection);
  owner << "UPDATE " << eventsOf(month)
        << " SET IMGLGUID = EVTLGUID WHERE EVTLGUID = " << event.getValueInt(LogEvent::_ID);
  return Columns(image).insert(connection, imagesOf(month).text.c_str(), Columns::SkipDuplicates) &&
         owner.run();
}

// Doors of which one device is like that.
LogHelper::Ids doorsWith(const Statement& device) {
  Statement doors(device.connection());
  Sql before{"SELECT DRUID FROM T_DR WHERE DEL = 'N' AND ("};
  for (const char* const column : {"INSDEVUID", "OUSDEVUID", "RELDEVIDX", "SNSDEVIDX", "EXTBTNDEVIDX"}) {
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

bool LogHelper::insertBulkEventLog(Connection* connection, std::uint32_t device, std::string_view records) {
  const LastErrorHelper errors;
  Records read;
  for (; !records.empty(); records.remove_prefix(QX2Event::SIZE)) read.push_back(readRecord(records, device));
  if (read.empty()) return true;
  DoorsOf doors;
  int added = 0;
  Transaction transaction(connection);
  return transaction.finish(store(connection, read, doors, added) && setLastIndex(connection, device, read));
}

std::optional<StoredEvent> LogHelper::insertEvent(Connection* connection, std::uint32_t device,
                                                  std::string_view bytes, const std::string& jpeg) {
  const LastErrorHelper errors;
  const QX2Event record = readRecord(bytes, device);
  DoorsOf doors;
  int added = 0;
  Transaction transaction(connection);
  if (!store(connection, {record}, doors, added) || !setLastIndex(connection, device, record, added > 0))
    return std::nullopt;

  const data::LogTableIdx month = openMonth(connection, DateTimeUtil::fromPosix64(record.dateTime));
  Statement event(connection), type(connection);
  event << "SELECT L.*, D.NM AS DEVNM, U.NM AS USRNM, A.EVTLGUID AS ALERT FROM " << eventsOf(month)
        << " L LEFT JOIN " << alertsOf(month)
        << " A ON A.EVTLGUID = L.EVTLGUID LEFT JOIN T_DEV D ON D.DEVID = L.DEVUID"
           " LEFT JOIN T_USR U ON U.USRID = L.USRID WHERE L.DEVUID = "
        << record.deviceId << " AND L.DEVDT = " << record.dateTime << " AND L.DEVLGIDX = " << record.logIndex
        << " AND L.EVT = " << record.code;
  type << "SELECT * FROM T_EVTTYP WHERE EVT = " << record.code;
  const Row row = event.first().value();

  StoredEvent stored;
  stored.event = entityOf<LogEvent>(row);
  stored.alert = !row.isNull("ALERT");
  stored.type.setValue(data::EventType::_CODE, record.code);
  if (const auto known = type.first()) read(*known, stored.type);
  stored.doors = doors[record.deviceId];
  if (!jpeg.empty() && !storeImage(connection, month, stored.event, jpeg)) return std::nullopt;
  transaction.finish();
  return stored;
}

}  // namespace quorvex::database
