#include "common/logger.h"
#include "data/date_time_util.h"
#include "data/device.h"
#include "data/door.h"
#include "database/alarm_helper.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/log_helper.h"
#include "database/schedule_helper.h"
#include "database/search.h"
#include "database/transaction.h"

namespace quorvex::database {
namespace {

using data::AlarmAction;
using data::AlarmSet;
using data::DateTimeUtil;
using Ids = AlarmHelper::Ids;

// What the objects of a set are.
enum : int { devices = 1, doors = 2 };

bool replaceRecipients(Connection* connection, AlarmAction& action) {
  const std::int64_t id = action.getValueInt(AlarmAction::_ID);
  Statement clear(connection), insert(connection);
  clear << "DELETE FROM T_ALMEML WHERE ALMUID = " << id;
  insert << "INSERT INTO T_ALMEML (RECIPIENT, ALMUID) SELECT value, " << id << " FROM "
         << action.getAlarmEmails();
  return clear.run() && insert.run();
}

bool insertAction(Connection* connection, AlarmSet& set) {
  AlarmAction& action = set.getAlarmAction();
  action.reset(AlarmAction::_ID);
  if (!Columns(action).set("ALMUID", Cell()).insert(connection, "T_ALMACT")) return false;
  set.setValue(AlarmSet::_ALMACTUID, lastInsertId(connection));
  return replaceRecipients(connection, action);
}

bool updateAction(Connection* connection, AlarmSet& set, std::int64_t id) {
  AlarmAction& action = set.getAlarmAction();
  set.setValue(AlarmSet::_ALMACTUID, id);
  Statement update(connection);
  update << "UPDATE T_ALMACT SET " << Columns(action) << " WHERE ALMUID = " << id;
  return update.run() && (!action.isSet(AlarmAction::_RECEIPIENTS) || replaceRecipients(connection, action));
}

bool replaceEventTypes(Connection* connection, std::int64_t id, AlarmSet& set) {
  Ids codes;
  for (const data::EventType& type : set.getEvents())
    codes.push_back(type.getValueInt(data::EventType::_CODE));
  Statement clear(connection), insert(connection);
  clear << "DELETE FROM T_ALMSETEVT WHERE ALMSETUID = " << id;
  insert << "INSERT OR IGNORE INTO T_ALMSETEVT (ALMSETUID, EVT) SELECT " << id << ", value FROM " << codes;
  return clear.run() && insert.run();
}

bool replaceObjects(Connection* connection, std::int64_t id, const Ids& objects) {
  Statement clear(connection), insert(connection);
  clear << "DELETE FROM T_ALMSETOBJ WHERE ALMSETUID = " << id;
  insert << "INSERT OR IGNORE INTO T_ALMSETOBJ (ALMSETUID, OBJUID) SELECT " << id << ", value FROM "
         << objects;
  return clear.run() && insert.run();
}

// What sets it off, as far as that is set. `before` is what its objects were so far.
bool writeTrigger(Connection* connection, std::int64_t id, AlarmSet& set, std::int64_t before) {
  if (set.isSet(AlarmSet::_TRIGGER_EVENT) && !replaceEventTypes(connection, id, set)) return false;
  const std::int64_t kind = set.getValueInt(AlarmSet::_ALMTYP, before);
  if (kind == devices && set.isSet(AlarmSet::_TRIGGER_DEVICE))
    return replaceObjects(connection, id, idsOf(set.getDevices()));
  if (kind == doors && set.isSet(AlarmSet::_TRIGGER_DOOR))
    return replaceObjects(connection, id, idsOf(set.getDoors()));
  // The ids of devices must not pass for those of doors.
  return kind == before || replaceObjects(connection, id, {});
}

bool hasSchedule(Connection* connection, std::int64_t id) {
  return ScheduleHelper::isPredefined(id) || ScheduleHelper::stillExist(connection, id);
}

// Without them the alarm would be silent.
bool namesWhatIsThere(Connection* connection, AlarmSet& set) {
  if (!hasSchedule(connection, set.getValueInt(AlarmSet::_SCHUID)))
    return LastError::refuse("There is no such schedule.");
  const std::int64_t signal = set.getAlarmAction().getValueInt(AlarmAction::_OUPSIGUID);
  if (signal != 0 &&
      !AlarmSettings<data::OutputSignal>::one(connection, signal).isSet(data::OutputSignal::_ID))
    return LastError::refuse("There is no such output signal.");
  return true;
}

// Fills the parts that an action has chosen, as far as they still exist.
void readActions(Connection* connection, const Ids& ids, const EntitiesById<AlarmSet>& sets,
                 unsigned details) {
  Statement actions(connection), recipients(connection);
  actions << "SELECT S.ALMSETUID, A.ALMUID, A.NM, A.DSCR, A.DEVUID, A.RELIDX FROM T_ALMSET S"
             " JOIN T_ALMACT A ON A.ALMUID = S.ALMACTUID WHERE S.ALMSETUID IN "
          << ids;
  sets.attach(actions, [](AlarmSet& set, const Row& row) { database::read(row, set.getAlarmAction()); });
  recipients << "SELECT S.ALMSETUID, M.RECIPIENT FROM T_ALMSET S JOIN T_ALMEML M ON M.ALMUID = S.ALMACTUID"
                " WHERE S.ALMSETUID IN "
             << ids << " ORDER BY M.ALMEMLUID";
  sets.attach(recipients, [](AlarmSet& set, const Row& row) {
    set.getAlarmAction().getAlarmEmails().push_back(row.get<std::string>("RECIPIENT"));
  });

  const struct {
    const char *table, *key;
    data::Entity& (*of)(AlarmAction& action);
    const char* columns = "P.*";
  } parts[] = {{"T_OUPSIG", "OUPSIGUID",
                [](AlarmAction& action) -> data::Entity& { return action.getOutputSignal(); }},
               {"T_ALMSMTPSET", "SMTPSETUID",
                [](AlarmAction& action) -> data::Entity& { return action.getAlarmSmtp(); }},
               {"T_ALMSNDSET", "ALMSNDUID",
                [](AlarmAction& action) -> data::Entity& { return action.getAlarmSound(); },
                details& AlarmHelper::WithSounds ? "P.*" : "P.ALMSNDUID, P.NM"},
               {"T_ALMMSG", "ALMMSGUID",
                [](AlarmAction& action) -> data::Entity& { return action.getAlarmDisplayMessage(); }}};
  for (const auto& [table, key, of, columns] : parts) {
    Statement chosen(connection);
    chosen << "SELECT S.ALMSETUID, " << Sql{columns}
           << " FROM T_ALMSET S JOIN T_ALMACT A ON A.ALMUID = S.ALMACTUID JOIN " << Sql{table} << " P ON P."
           << Sql{key} << " = A." << Sql{key} << " WHERE S.ALMSETUID IN " << ids;
    sets.attach(chosen,
                [&](AlarmSet& set, const Row& row) { database::read(row, of(set.getAlarmAction())); });
  }
}

void readTriggers(Connection* connection, const Ids& ids, const EntitiesById<AlarmSet>& sets) {
  Statement types(connection), atDevices(connection), atDoors(connection);
  types << "SELECT T.ALMSETUID, E.EVT, E.NM FROM T_ALMSETEVT T JOIN T_EVTTYP E ON E.EVT = T.EVT"
           " WHERE T.ALMSETUID IN "
        << ids;
  sets.attach(types, [](AlarmSet& set, const Row& row) {
    set.getEvents().push_back(entityOf<data::EventType>(row));
  });
  atDevices << "SELECT S.ALMSETUID, D.DEVID, D.NM FROM T_ALMSET S JOIN T_ALMSETOBJ O"
               " ON O.ALMSETUID = S.ALMSETUID JOIN T_DEV D ON D.DEVID = O.OBJUID AND D.DEL = 'N'"
               " WHERE S.ALMTYP = "
            << devices << " AND S.ALMSETUID IN " << ids;
  sets.attach(atDevices, [](AlarmSet& set, const Row& row) {
    set.getDevices().push_back(std::make_shared<data::Device>(entityOf<data::Device>(row)));
  });
  atDoors << "SELECT S.ALMSETUID, D.DRUID, D.NM FROM T_ALMSET S JOIN T_ALMSETOBJ O"
             " ON O.ALMSETUID = S.ALMSETUID JOIN T_DR D ON D.DRUID = O.OBJUID AND D.DEL = 'N'"
             " WHERE S.ALMTYP = "
          << doors << " AND S.ALMSETUID IN " << ids;
  sets.attach(atDoors, [](AlarmSet& set, const Row& row) {
    set.getDoors().push_back(std::make_shared<data::Door>(entityOf<data::Door>(row)));
  });
}

}  // namespace

bool AlarmHelper::insertAlarmSet(Connection* connection, AlarmSet& set) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  set.reset(AlarmSet::_ID);
  if (!namesWhatIsThere(connection, set)) return false;
  if (!insertAction(connection, set) || !Columns(set).insert(connection, "T_ALMSET")) return false;
  set.setValue(AlarmSet::_ID, lastInsertId(connection));
  return transaction.finish(writeTrigger(connection, set.getValueInt(AlarmSet::_ID), set, 0));
}

bool AlarmHelper::updateAlarmSet(Connection* connection, AlarmSet set) {
  const LastErrorHelper errors;
  const std::int64_t id = set.getValueInt(AlarmSet::_ID);
  Transaction transaction(connection);
  Statement query(connection), update(connection);
  query << "SELECT S.ALMTYP, A.ALMUID FROM T_ALMSET S LEFT JOIN T_ALMACT A ON A.ALMUID = S.ALMACTUID"
           " WHERE S.ALMSETUID = "
        << id;
  const std::optional<Row> stored = query.first();
  if (!stored) return true;
  if (!namesWhatIsThere(connection, set)) return false;
  if (set.isSet(AlarmSet::_ALMACTUID)) {
    const auto action = stored->get<std::int64_t>("ALMUID");
    if (!(action ? updateAction(connection, set, action) : insertAction(connection, set))) return false;
  }
  update << "UPDATE T_ALMSET SET " << Columns(set) << " WHERE ALMSETUID = " << id;
  return transaction.finish(update.run() &&
                            writeTrigger(connection, id, set, stored->get<std::int64_t>("ALMTYP")));
}

bool AlarmHelper::deleteAlarmSet(Connection* connection, const std::vector<std::string>& ids) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  for (const char* const table : {"T_ALMEML", "T_ALMACT"}) {
    Statement remove(connection);
    remove << "DELETE FROM " << Sql{table}
           << " WHERE ALMUID IN (SELECT ALMACTUID FROM T_ALMSET WHERE ALMSETUID IN " << ids << ")";
    if (!remove.run()) return false;
  }
  for (const char* const table : {"T_ALMSETEVT", "T_ALMSETOBJ", "T_ALMSET"}) {
    Statement remove(connection);
    remove << "DELETE FROM " << Sql{table} << " WHERE ALMSETUID IN " << ids;
    if (!remove.run()) return false;
  }
  return transaction.finish();
}

std::vector<data::AlarmSetPtr> AlarmHelper::read(Connection* connection, const Ids& ids, unsigned details) {
  if (ids.empty()) return {};
  Statement rows(connection), schedules(connection);
  rows << "SELECT ALMSETUID, NM, PRIO, SCHUID, ALMTYP FROM T_ALMSET WHERE ALMSETUID IN " << ids;
  const EntitiesById<AlarmSet> sets("ALMSETUID", rows);
  schedules << "SELECT S.ALMSETUID, H.SCHUID, H.NM FROM T_ALMSET S JOIN T_SCH H ON H.SCHUID = S.SCHUID"
               " WHERE S.ALMSETUID IN "
            << ids;
  sets.attach(schedules, [](AlarmSet& set, const Row& row) { database::read(row, set.getSchedule()); });
  readActions(connection, ids, sets, details);
  if (details & WithTriggers) readTriggers(connection, ids, sets);
  return sets.inOrder(ids);
}

data::AlarmSetPtr AlarmHelper::getAlarmSet(Connection* connection, std::int64_t id) {
  const LastErrorHelper errors;
  const std::vector<data::AlarmSetPtr> sets = read(connection, {id}, WithSounds | WithTriggers);
  return sets.empty() ? nullptr : sets.front();
}

std::vector<data::AlarmSetPtr> AlarmHelper::getAlarmSets(Connection* connection, const Terms& terms,
                                                         unsigned offset, unsigned limit, int& total) {
  const LastErrorHelper errors;
  Statement found(connection), order(connection);
  found << "SELECT S.ALMSETUID FROM T_ALMSET S LEFT JOIN T_ALMACT A ON A.ALMUID = S.ALMACTUID"
           " LEFT JOIN T_SCH H ON H.SCHUID = S.SCHUID WHERE "
        << matches(connection, terms, {"S.NM", "A.NM", "H.NM"}, All);
  order << " ORDER BY S.ALMSETUID";
  return read(connection, page(found, order, offset, limit, total), WithTriggers);
}

Ids AlarmHelper::getTriggeredAlarmSets(Connection* connection, std::uint32_t device, int eventType) {
  const LastErrorHelper errors;
  Statement ofType(connection), found(connection);
  ofType << "SELECT ALMSETUID FROM T_ALMSETEVT WHERE EVT = " << eventType;
  const Ids candidates = ofType.list<std::int64_t>();
  if (candidates.empty()) return {};  // as for most events
  found << "SELECT ALMSETUID, SCHUID FROM T_ALMSET WHERE ALMSETUID IN " << candidates
        << " AND ALMSETUID IN (SELECT ALMSETUID FROM T_ALMSETOBJ WHERE ALMTYP = " << devices
        << " AND OBJUID = " << device << " OR ALMTYP = " << doors << " AND OBJUID IN "
        << LogHelper::getDoorsOfDevice(connection, device) << ") ORDER BY ALMSETUID";
  const ptime now = DateTimeUtil::fromSimpleString(DateTimeUtil::getCurrentTimeString());
  Ids ids;
  for (const Row& row : found.rows()) {
    const auto id = row.get<std::int64_t>("ALMSETUID"), schedule = row.get<std::int64_t>("SCHUID");
    if (row.isNull("SCHUID") || ScheduleHelper::isIncludedSchedule(connection, now, schedule))
      ids.push_back(id);
    else if (!hasSchedule(connection, schedule))
      log(Warning, "SYS") << "alarm set " << id << " is passed over: its schedule has been deleted";
  }
  return ids;
}

}  // namespace quorvex::database
