#include "service/protocol/output_actions.h"

#include "common/logger.h"
#include "service/protocol/payloads.h"

namespace {

const Layout outputDevice = {{{"output_device_id.id", 0, As::U32}}};
const Layout relay = {{
    {"output_relay", 8, As::Low8},
    {"output_signal_id.id", 12, As::U32},
    {"output_signal_id.count", 16, As::Low16},
    {"output_signal_id.on_duration", 18, As::Low16},
    {"output_signal_id.off_duration", 20, As::Low16},
    {"output_signal_id.delay", 22, As::Low16},
}};

constexpr struct {
  std::uint32_t mask;
  std::uint8_t action;
} functions[] = {{1, 5}, {2, 2}, {4, 4}, {8, 3}, {16, 1}};

// A trigger: what sets it off in 16 bytes, then its output.
constexpr std::size_t TRIGGERS_AT = 4;
constexpr std::size_t TRIGGER_SIZE = 48;
constexpr std::size_t MAX_TRIGGERS = 128;
constexpr std::size_t OUTPUT_AT = 16;
constexpr std::uint32_t NOT_FOR_TRIGGERS = 2;  // the one function mask that the table does not take

const Layout inputDevice = {{{"input_device_id.id", 0, As::U32}}};
const Layout port = {{
    {"input_port", 8, As::Low8},
    {"input_switch", 9, As::Low8},
    {"input_duration", 10, As::Low16},
    {"input_schedule_id.id", 12, As::U32},
}};
const Layout event = {{{"input_event_id.code", 8, As::U32}}};
const struct {
  int type;           // in the JSON
  std::uint8_t kind;  // u8 at 4
  Layout layout;
} inputs[] = {{0, 2, port}, {1, 1, event}};

std::uint8_t actionOfTrigger(const ptree& entry) {
  const int type = entry.get("output_type", 0);
  if (type == 1) return RELAY;
  if (type != 0) {
    log(Warning, "SYS") << "not supported action type: " << type;
    return NO_ACTION;
  }
  const auto mask = entry.get<std::uint32_t>("output_function_mask", 0);
  return mask == NOT_FOR_TRIGGERS ? NO_ACTION : actionOfFunction(mask);
}

// Empty for a trigger that the table cannot hold.
std::string buildTrigger(const ptree& entry) {
  const int type = entry.get("input_type", 0);
  for (const auto& input : inputs) {
    if (input.type != type) continue;
    std::string record(TRIGGER_SIZE, '\0');
    encode(inputDevice, entry, record);
    writeNumber<std::uint8_t>(record, 4, input.kind);
    encode(input.layout, entry, record);
    encodeOutput(entry, actionOfTrigger(entry), record, OUTPUT_AT);
    return record;
  }
  log(Warning, "SYS") << "not supported trigger type: " << type;
  return "";
}

void parseTrigger(std::string_view record, ptree& entry) {
  decode(inputDevice, record, entry);
  for (const auto& input : inputs) {
    if (input.kind != readNumber<std::uint8_t>(record, 4)) continue;
    entry.put("input_type", input.type);
    decode(input.layout, record, entry);
  }
  decode(outputDevice, record, entry, OUTPUT_AT);
  const auto action = readNumber<std::uint8_t>(record, OUTPUT_AT + 4);
  if (action == RELAY) {
    entry.put("output_type", 1);
    decode(relay, record, entry, OUTPUT_AT);
  }
  for (const auto& function : functions) {
    if (function.action != action || function.mask == NOT_FOR_TRIGGERS) continue;
    entry.put("output_type", 0);
    entry.put("output_function_mask", function.mask);
  }
}

}  // namespace

std::uint8_t actionOfFunction(std::uint32_t mask) {
  for (const auto& function : functions) {
    if (function.mask == mask) return function.action;
  }
  return NO_ACTION;
}

void encodeOutput(const ptree& row, std::uint8_t action, std::string& record, std::size_t at) {
  encode(outputDevice, row, record, at);
  writeNumber<std::uint8_t>(record, at + 4, action);
  if (action == RELAY) encode(relay, row, record, at);
}

bool buildTriggerActions(const ptree& section, std::string& body) {
  std::size_t count = 0;
  for (const auto& [key, entry] : section) {
    if (count == MAX_TRIGGERS) {
      log(Warning, "SYS") << "too many trigger actions: " << section.size();
      break;
    }
    const std::string record = buildTrigger(entry);
    if (!record.empty()) writeBytes(body, TRIGGERS_AT + TRIGGER_SIZE * count++, TRIGGER_SIZE, record);
  }
  writeNumber<std::uint8_t>(body, 0, count);
  return true;
}

void parseTriggerActions(std::string_view body, ptree& section, const StoredData&) {
  const std::size_t count = std::min<std::size_t>(readNumber<std::uint8_t>(body, 0), MAX_TRIGGERS);
  for (std::size_t i = 0; i < count; ++i) {
    ptree& entry = append(section);
    entry.put("index", i);
    parseTrigger(fieldOf(body, TRIGGERS_AT + TRIGGER_SIZE * i, TRIGGER_SIZE), entry);
  }
}

bool buildAction(packet& frame, const ptree& tree, std::uint32_t) {
  if (tree.get<std::uint32_t>("output_device_id.id", 0) == 0) {
    log(Error, "SYS") << "output device not defined";
    return false;
  }
  const int type = tree.get("output_type", 0);
  if (type != 0 && type != 1) {
    log(Error, "SYS") << "not suppoerted device action type : " << type;
    return false;
  }
  std::uint8_t action = RELAY;
  if (type == 0) {
    const auto mask = tree.get<std::uint32_t>("output_function_mask", 0);
    // A mask above 0x1000 holds the terminal's own number: 0x1001 locks, 0x1002 unlocks.
    const bool isNumber = mask > 0x1000;
    action = isNumber ? mask : actionOfFunction(mask);
    if (action == NO_ACTION && !isNumber) {
      log(Error, "SYS") << "invalid functino mask";
      return false;
    }
  }
  std::string record(32, '\0');
  encodeOutput(tree, action, record);
  frame.write(record);
  return true;
}
