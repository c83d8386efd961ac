#include "common/logger.h"
#include "service/protocol/output_actions.h"
#include "service/protocol/payloads.h"
#include "service/protocol/records.h"

namespace {

const Layout settings = {
    {
        {"relay_output_id.device_id.id", 156, As::U32},
        {"relay_output_id.relay_index", 160, As::Low8},
        {"open_duration", 180, As::U32},
        {"open_timeout", 184, As::U32, 1},
        {"open_once", 188, As::Flag},
        {"dual_authentication.schedule_id.id", 512, As::U32},
        {"dual_authentication.timeout", 520, As::U32, 1},
    },
    {{"dual_authentication.approval_groups", 524, 528, 4, 16, {{{"id", 0, As::U32}}}}},
};

// A door's sensor or exit button.
const Layout input = {
    {{"device_id.id", 0, As::U32}, {"input_index", 4, As::Low8}, {"type", 5, As::Low8}},
};

const Layout approval = {{
    {"dual_authentication.device", 516, As::Low8, 3},
    {"dual_authentication.approval_type", 517, As::Low8},
}};

// Alarms with up to five actions each. Terminals know the anti-passback alarm by a newer code than some rows.
constexpr std::size_t ACTION_SIZE = 32;
constexpr std::size_t MAX_ACTIONS = 5;
constexpr int OLD_ANTI_PASSBACK_ALARM = 0x5A00;
constexpr int ANTI_PASSBACK_ALARM = 0x6100;
struct Alarm {
  int code;
  std::size_t at;
  std::size_t count = 0;
};

std::uint8_t actionOf(const ptree& trigger) {
  const int type = trigger.get("output_type", 0);
  if (type == 1) return RELAY;
  if (type == 2) return DOOR_OUTPUT;
  return type == 0 ? actionOfFunction(trigger.get<std::uint32_t>("output_function_mask", 0)) : NO_ACTION;
}

void buildAlarmActions(const ptree& row, std::string& record) {
  Alarm alarms[] = {{0x5600, 192}, {0x5800, 352}, {ANTI_PASSBACK_ALARM, 752}};
  for (const auto& [key, trigger] : childOf(row, "trigger_actions")) {
    if (trigger.get<std::uint32_t>("output_device_id.id", 0) == 0) {
      log(Error, "SYS") << "require output device";
      continue;
    }
    int code = trigger.get("input_event_id.code", 0);
    if (code == OLD_ANTI_PASSBACK_ALARM) code = ANTI_PASSBACK_ALARM;
    for (Alarm& alarm : alarms) {
      if (alarm.code != code || alarm.count == MAX_ACTIONS) continue;
      encodeOutput(trigger, actionOf(trigger), record, alarm.at + ACTION_SIZE * alarm.count++);
    }
  }
}

// The door's two readers form the zone.
void buildAntiPassback(const ptree& row, std::string& record) {
  const auto antiPassback = row.get_child_optional("door_anti_passback");
  if (!antiPassback) return;
  const auto type = antiPassback->get<std::uint8_t>("apb_type", 0);
  const auto entry = row.get<std::uint32_t>("entry_device_id.id", 0);
  const auto exit = row.get<std::uint32_t>("exit_device_id.id", 0);
  writeNumber<std::uint32_t>(record, 592, type == 0 ? 0 : row.get<std::uint32_t>("id", 0));
  writeNumber<std::uint8_t>(record, 740, type == 1);
  writeNumber<std::uint8_t>(record, 741, (entry != 0) + (exit != 0));
  writeNumber<std::uint32_t>(record, 748, antiPassback->get<std::uint32_t>("reset_time", 1440) * 60);
  writeNumber<std::uint32_t>(record, 912, entry);
  writeNumber<std::uint32_t>(record, 920, exit);
  writeNumber<std::uint8_t>(record, 924, 1);  // this one stands at the exit
}

bool buildDoor(const ptree& row, std::string& record) {
  if (!row.get_optional<std::uint32_t>("relay_output_id.device_id.id")) {
    log(Error, "SYS") << "relay information invalid";
    return false;
  }
  encode(settings, row, record);
  const std::pair<const char*, std::size_t> inputs[] = {{"sensor_input_id", 164},
                                                        {"exit_button_input_id", 172}};
  for (const auto& [key, at] : inputs) {
    const ptree& device = childOf(row, key);
    if (device.get_optional<std::uint32_t>("device_id.id")) encode(input, device, record, at);
  }
  if (row.get<std::uint32_t>("dual_authentication.schedule_id.id", 0)) encode(approval, row, record);
  buildAntiPassback(row, record);
  buildAlarmActions(row, record);
  return true;
}

}  // namespace

// Of the settings only the two readers are read back.
const RecordKind doorKind = {
    "DoorCollection.rows",
    "json has no door collection",
    2000,
    {{{"id", 0, As::U32}, {"entry_device_id.id", 148, As::U32}, {"exit_device_id.id", 152, As::U32}}},
    buildDoor,
    nullptr};

bool parseDoorStatus(packet& frame, ptree& result, const StoredData&) {
  ptree& rows = putEmpty(result, "rows");
  while (frame.seek() >= 16) {
    const std::string_view status = frame.read(16);
    const bool opened = readNumber<std::uint8_t>(status, 4);
    const bool unlocked = readNumber<std::uint8_t>(status, 5);
    const bool alarm = readNumber<std::uint8_t>(status, 6);
    ptree& row = append(rows);
    row.put("door_id.id", readNumber<std::uint32_t>(status, 0));
    row.put("opened", opened);
    row.put("unlocked", unlocked);
    row.put("last_open_time", readNumber<std::uint32_t>(status, 12));
    row.put("alarm", alarm ? 1 : opened && !unlocked ? 2 : 0);
    row.put("status", 0);
  }
  return true;
}
