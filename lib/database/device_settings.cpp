#include "database/device_settings.h"

#include "data/date_time_util.h"
#include "data/device_setting.h"
#include "data/trigger_action.h"
#include "database/device_helper.h"
#include "database/last_error.h"
#include "database/schedule_helper.h"

namespace quorvex::database {

using data::Device;
using data::DeviceOutputSignal;
using data::DeviceTriggerAction;
using data::Value;

namespace {

using Id = std::uint32_t;

constexpr int triggerRefused = 65661;

bool insertModes(Connection* connection, Id device, Device& values) {
  for (const data::DeviceOperationModePtr& mode : values.getOperationMode()) {
    data::Schedule& schedule = mode->getOperationSheduleId();
    if (mode->isSet(data::DeviceOperationMode::_SCHEDULE_ID) && !schedule.isSet(data::Schedule::_ID) &&
        !ScheduleHelper::createSchedule(connection, schedule))
      return false;
    Statement insert(connection);
    insert << "INSERT OR IGNORE INTO T_DEVOPRMD (DEVUID, OPRMD, SCHUID) SELECT " << device << ", "
           << mode->getValueInt(data::DeviceOperationMode::_OPERATION_MODE)
           << ", SCHUID FROM T_SCH WHERE DEL = 'N' AND SCHUID = "
           << schedule.getValueInt(data::Schedule::_ID);
    if (!insert.run()) return false;
  }
  return true;
}

// Operators who have left are passed over.
bool insertOperators(Connection* connection, Id device, Device& values) {
  for (const data::DeviceOperatorPtr& each : values.getAdminUsers()) {
    bool settings, users;
    data::DeviceOperator::toDB(each->getValueInt(data::DeviceOperator::_ADMIN_LEVEL), settings, users);
    Statement insert(connection);
    insert
        << "INSERT OR IGNORE INTO T_DEVOPRT (USRUID, DEVUID, USRMNUPERM, CFGMNUPERM, RGDDT) SELECT USRUID, "
        << device << ", " << users << ", " << settings << ", " << data::DateTimeUtil::getCurrentTimeString()
        << " FROM T_USR WHERE DEL = 'N' AND USRID = "
        << each->getUserId().getValueString(data::User::_USER_ID);
    if (!insert.run()) return false;
  }
  return true;
}

// The columns of a pattern's steps are numbered: LED1CLR, LED2CLR.
std::string columnOf(const char* pattern, std::size_t step, const data::Field& field) {
  return pattern + std::to_string(step + 1) + field.column;
}

constexpr std::size_t steps = 3;

template <class Signal>
bool insertPatterns(Connection* connection, const char* pattern, Id device, Device& values, int count,
                    std::vector<Signal>& (DeviceOutputSignal::*signals)()) {
  for (const data::DeviceOutputSignalPtr& state : values.getOutputSignals()) {
    if (!state->isSet(DeviceOutputSignal::_STATUS)) continue;
    std::vector<Signal> list = ((*state).*signals)();
    list.resize(steps);
    Statement insert(connection), cells(connection);
    insert << "INSERT OR IGNORE INTO T_" << Sql{pattern} << "OUP (DEVUID, DEVSTA, CNT";
    cells << device << ", " << cellOf(*state, DeviceOutputSignal::_STATUS) << ", " << cellOf(*state, count);
    for (std::size_t step = 0; step < steps; ++step)
      for (const data::Field& field : Signal::fields().rows()) {
        insert << ", " << Sql{columnOf(pattern, step, field)};
        cells << ", " << cellOf(list[step], field);
      }
    insert << ") VALUES (" << cells << ")";
    if (!insert.run()) return false;
  }
  return true;
}

bool insertLights(Connection* connection, Id device, Device& values) {
  return insertPatterns(connection, "LED", device, values, DeviceOutputSignal::_LED_COUNT,
                        &DeviceOutputSignal::getLedSignals);
}

bool insertSounds(Connection* connection, Id device, Device& values) {
  return insertPatterns(connection, "BZ", device, values, DeviceOutputSignal::_BUZZ_COUNT,
                        &DeviceOutputSignal::getBuzzerSignals);
}

bool insertKeys(Connection* connection, Id device, Device& values) {
  int index = 0;
  for (const data::TnaKeyPtr& key : values.getTnaKeys()) {
    Statement insert(connection);
    insert << "INSERT INTO T_TAKEY (DEVUID, IDX, ENB, CAP, CD, SCHUID) VALUES (" << device << ", " << index++
           << ", " << cellOf(*key, data::TnaKey::_ENB) << ", " << cellOf(*key, data::TnaKey::_CAP) << ", "
           << cellOf(*key, data::TnaKey::_CD)
           << ", (SELECT SCHUID FROM T_SCH WHERE SCHUID = " << cellOf(*key, data::TnaKey::_SCHUID) << "))";
    if (!insert.run()) return false;
  }
  return true;
}

bool insertWiegand(Connection* connection, Id device, Device& values) {
  const data::WiegandConfigPtr& config = values.getWiegandConfig();
  return !config || Columns(*config).set("DEVUID", device).insert(connection, "T_DEVWGD");
}

bool insertTriggers(Connection* connection, Id device, Device& values) {
  const auto typeOf = [&](const Device& other) {
    const Id id = other.getValueInt(Device::_DEVICE_ID);
    return id ? DeviceHelper::getDeviceType(connection, id) : nullptr;
  };
  int index = 0;
  for (const data::DeviceTriggerActionPtr& action : values.getTriggerActions()) {
    DeviceTriggerAction trigger = *action;
    if (!trigger.isValidTrigger(typeOf(trigger.getInputDevice()), typeOf(trigger.getOutputDevice())))
      throw DatabaseException(triggerRefused, "A trigger action asks for what its devices do not have.");
    trigger.setValue(DeviceTriggerAction::_DEVID, device);
    trigger.setValue(DeviceTriggerAction::_IDX, ++index);
    if (!Columns(trigger).insert(connection, "T_TRGACT")) return false;
  }
  return true;
}

const struct {
  int field;
  const char* table;
  const char* device;  // the column that names it
  bool (*insert)(Connection* connection, Id device, Device& values);
} settings[] = {{Device::_OPERATION_MODE, "T_DEVOPRMD", "DEVUID", insertModes},
                {Device::_ADMIN_USERS, "T_DEVOPRT", "DEVUID", insertOperators},
                {Device::_OUTPUT_SIGNALS, "T_LEDOUP", "DEVUID", insertLights},
                {Device::_OUTPUT_SIGNALS, "T_BZOUP", "DEVUID", insertSounds},
                {Device::_TNA_KEYS, "T_TAKEY", "DEVUID", insertKeys},
                {Device::_WIEGAND_CONFIG, "T_DEVWGD", "DEVUID", insertWiegand},
                {Device::_TRIGGER_ACTIONS, "T_TRGACT", "DEVID", insertTriggers}};

bool clear(Connection* connection, const char* table, const char* column, Id device) {
  Statement clear(connection);
  clear << "DELETE FROM " << Sql{table} << " WHERE " << Sql{column} << " = " << device;
  return clear.run();
}

// Reading

template <class Signal>
std::vector<Signal> patternOf(const Row& row, const char* pattern) {
  std::vector<Signal> signals(steps);
  for (std::size_t step = 0; step < steps; ++step)
    for (const data::Field& field : Signal::fields().rows()) {
      const std::string column = columnOf(pattern, step, field);
      if (field.type == data::Flag)
        signals[step].setValue(field.index, row.get<bool>(column.c_str()));
      else if (!row.isNull(column.c_str()))
        signals[step].setValue(field.index, row.get<int>(column.c_str()));
    }
  return signals;
}

data::DeviceOutputSignalPtr signalOf(const Row& row) {
  const auto signal = std::make_shared<DeviceOutputSignal>();
  for (const auto& [index, column] : {std::pair(DeviceOutputSignal::_STATUS, "DEVSTA"),
                                      {DeviceOutputSignal::_LED_COUNT, "LEDCNT"},
                                      {DeviceOutputSignal::_BUZZ_COUNT, "BZCNT"}})
    if (!row.isNull(column)) signal->setValue(index, row.get<int>(column));
  signal->getLedSignals() = patternOf<data::LedSignal>(row, "LED");
  signal->getBuzzerSignals() = patternOf<data::BuzzerSignal>(row, "BZ");
  return signal;
}

// Browsers expect the schedule in any case.
data::DeviceTriggerActionPtr triggerOf(const Row& row) {
  const auto trigger = std::make_shared<DeviceTriggerAction>(entityOf<DeviceTriggerAction>(row, SetEmpty));
  const auto text = [&](const char* column) { return Value(row.get<std::string>(column)); };
  trigger->getInputDevice().setValue(Device::_NAME, text("INDEVNM"));
  trigger->getOutputDevice().setValue(Device::_NAME, text("OUTDEVNM"));
  trigger->getEvent().setValue(data::EventType::_NAME, text("EVENTNM"));
  trigger->getSchedule().setValue(data::Schedule::_ID, row.get<int>("SCHUID"));
  trigger->getSchedule().setValue(data::Schedule::_NAME, text("SCHNM"));
  read(row, trigger->getOutputSignal());
  return trigger;
}

data::TnaKeyPtr keyOf(const Row& row) {
  const auto key = std::make_shared<data::TnaKey>(entityOf<data::TnaKey>(row, SetEmpty));
  if (!key->getValueInt(data::TnaKey::_SCHUID)) key->reset(data::TnaKey::_SCHUID);
  return key;
}

data::DeviceOperatorPtr operatorOf(const Row& row) {
  const auto found = std::make_shared<data::DeviceOperator>();
  found->setValue(data::DeviceOperator::_USER_ID, 1);
  read(row, found->getUserId());
  found->setValue(data::DeviceOperator::_ADMIN_LEVEL,
                  data::DeviceOperator::toValue(row.get<bool>("CFGMNUPERM"), row.get<bool>("USRMNUPERM")));
  return found;
}

}  // namespace

bool replaceSettings(Connection* connection, std::uint32_t device, Device& values) {
  for (const auto& setting : settings)
    if (values.isSet(setting.field) && (!clear(connection, setting.table, setting.device, device) ||
                                        !setting.insert(connection, device, values)))
      return false;
  return true;
}

bool clearSettings(Connection* connection, std::uint32_t device) {
  for (const auto& setting : settings)
    if (!clear(connection, setting.table, setting.device, device)) return false;
  return true;
}

void readSettings(Connection* connection, const std::vector<std::int64_t>& ids,
                  const EntitiesById<Device>& devices) {
  Statement modes(connection), operators(connection), signals(connection), keys(connection),
      wiegand(connection), triggers(connection);
  modes << "SELECT M.*, S.* FROM T_DEVOPRMD M JOIN T_SCH S ON S.SCHUID = M.SCHUID AND S.DEL = 'N'"
           " WHERE M.DEVUID IN "
        << ids;
  devices.attach(modes, "DEVUID", [](Device& device, const Row& row) {
    const auto mode = std::make_shared<data::DeviceOperationMode>(entityOf<data::DeviceOperationMode>(row));
    read(row, mode->getOperationSheduleId());
    device.getOperationMode().push_back(mode);
  });
  operators
      << "SELECT O.*, U.USRID, U.NM FROM T_DEVOPRT O JOIN T_USR U ON U.USRUID = O.USRUID AND U.DEL = 'N'"
         " WHERE O.DEVUID IN "
      << ids;
  devices.attach(operators, "DEVUID",
                 [](Device& device, const Row& row) { device.getAdminUsers().push_back(operatorOf(row)); });
  signals << "SELECT L.*, B.*, L.CNT AS LEDCNT, B.CNT AS BZCNT FROM T_LEDOUP L"
             " JOIN T_BZOUP B ON B.DEVUID = L.DEVUID AND B.DEVSTA = L.DEVSTA WHERE L.DEVUID IN "
          << ids << " ORDER BY L.DEVSTA";
  devices.attach(signals, "DEVUID",
                 [](Device& device, const Row& row) { device.getOutputSignals().push_back(signalOf(row)); });
  keys << "SELECT * FROM T_TAKEY WHERE DEVUID IN " << ids << " ORDER BY IDX";
  devices.attach(keys, "DEVUID",
                 [](Device& device, const Row& row) { device.getTnaKeys().push_back(keyOf(row)); });
  wiegand << "SELECT * FROM T_DEVWGD WHERE DEVUID IN " << ids;
  devices.attach(wiegand, "DEVUID", [](Device& device, const Row& row) {
    device.getWiegandConfig() = std::make_shared<data::WiegandConfig>(entityOf<data::WiegandConfig>(row));
  });
  triggers << "SELECT T.*, I.NM AS INDEVNM, O.NM AS OUTDEVNM, E.NM AS EVENTNM, C.SCHUID, C.NM AS SCHNM, S.*"
              " FROM T_TRGACT T LEFT JOIN T_DEV I ON I.DEVID = T.INPDEVID"
              " LEFT JOIN T_DEV O ON O.DEVID = T.OUPDEVID LEFT JOIN T_EVTTYP E ON E.EVT = T.INPEVT"
              " LEFT JOIN T_SCH C ON C.SCHUID = T.INPSCHUID AND C.DEL = 'N'"
              " LEFT JOIN T_OUPSIG S ON S.OUPSIGUID = T.OUPSIGUID WHERE T.DEVID IN "
           << ids << " ORDER BY T.IDX";
  devices.attach(triggers, "DEVID", [](Device& device, const Row& row) {
    device.getTriggerActions().push_back(triggerOf(row));
  });
}

}  // namespace quorvex::database
