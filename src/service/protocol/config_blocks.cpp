#include "service/protocol/config_blocks.h"

#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "service/protocol/output_actions.h"

namespace {

bool tooMany(const ptree& tree, const char* key, std::size_t most, const char* message) {
  if (childOf(tree, key).size() <= most) return false;
  log(Error, "SYS") << message;
  return true;
}

template <class Keep>
void filter(ptree& array, Keep keep) {
  for (auto entry = array.begin(); entry != array.end();) {
    entry = keep(entry->second) ? std::next(entry) : array.erase(entry);
  }
}

// --- Sections that are little more than their fields.

const Layout versionFields = {{
    {"product_name", 12, As::Text, 32},
    {"firmware_rev", 124, As::Text, 32},
    {"qxcore_rev", 92, As::Text, 32},
}};

void parseVersion(std::string_view body, ptree& version, const StoredData&) {
  constexpr std::pair<const char*, std::size_t> numbers[] = {
      {"hardware", 44}, {"firmware", 56}, {"kernel", 48}};
  for (const auto& [key, at] : numbers) {
    std::string text;
    for (const char byte : fieldOf(body, at, 3)) {
      text += (text.empty() ? "" : ".") + std::to_string(static_cast<unsigned char>(byte));
    }
    version.put(key, text);
  }
}

const Layout systemFields = {{
    {"timezone", 768, As::I32},
    {"sync_time", 772, As::Flag, true},
    {"locked", 774, As::Flag, 0, Rule::ReadOnly},
    {"interphone_type", 775, As::U8, 0, Rule::ReadOnly},
}};

// Terminals know one kind of intercom: any other number is sent as none.
bool buildSystem(const ptree& system, std::string& body) {
  writeNumber<std::uint8_t>(body, 775, system.get("interphone_type", 0) == 1);
  return true;
}

const Layout lanFields = {{
    {"connection_mode", 0, As::Low8},
    {"enable_dhcp", 1, As::Flag},
    {"ip", 4, As::Text, 16},
    {"device_port", 68, As::U16, 51211},
    {"gateway", 20, As::Text, 16},
    {"subnet_mask", 36, As::Text, 16},
    {"server_port", 70, As::U16, 51212},
    {"server_ip", 52, As::Text, 16, Rule::Filled},
    {"mtu_size", 72, As::U16, 1514},
    {"baseband", 74, As::U8, 1},
}};

// A unit outside of this range is none.
void parseLan(std::string_view, ptree& lan, const StoredData&) {
  const int unit = lan.get<int>("mtu_size");
  if (unit < 1078 || unit > 1514) lan.erase("mtu_size");
}

// The key of the network, 64 bytes at 36, stays where it is: nobody needs it back.
const Layout wlanFields = {{
    {"enabled", 0, As::Flag},
    {"operation_mode", 1, As::U8},
    {"auth_type", 2, As::U8},
    {"encryption_type", 3, As::U8},
    {"essid", 4, As::Text, 32, Rule::Filled},
}};

const Layout cardFields = {{
    {"byte_order", 0, As::Low8},
    {"use_wiegand_format", 1, As::Flag},
}};

const Layout fingerprintFields = {{
    {"security_level", 0, As::Low8},
    {"fast_mode", 1, As::Low8},
    {"sensitivity", 2, As::Low8},
    {"show_image", 10, As::Flag},
    {"scan_timeout", 6, As::Low16},
    {"template_format", 4, As::Low16},
    {"sensor_mode", 3, As::Low8},
    {"advanced_enrollment", 9, As::Flag},
}};

const Layout displayFields = {{
    {"language", 0, As::U32},
    {"background", 4, As::Low8},
    {"background_theme", 6, As::Low8},
    {"volume", 5, As::Low8},
    {"use_voice", 15, As::Flag},
    {"menu_timeout", 8, As::Low16},
    {"message_timeout", 10, As::Low16},
    {"backlight_timeout", 12, As::Low16},
    {"display_datetime", 14, As::Flag},
    {"date_type", 7, As::Low8},
    {"time_format", 16, As::Low8},
    {"home_formation", 17, As::Low8},
    {"shortcut_home", 20, As::Text, 8},
}};

// --- RS-485: up to four channels, each with up to 32 slaves.

constexpr std::size_t CHANNELS_AT = 36;
constexpr std::size_t CHANNEL_SIZE = 264;
constexpr std::size_t MAX_CHANNELS = 4;
constexpr std::size_t MAX_SLAVES = 32;
constexpr int NO_CHANNEL = -1;

const Layout slave = {{{"id", 0, As::U32}, {"device_type_id.id", 4, As::U16}}};
const Layout channel = {
    {{"baudrate", 0, As::I32, 0, Rule::Required}},
    {{"slave_devices", 6, 8, 8, MAX_SLAVES, slave}},
};
const Layout rs485Fields = {
    {{"mode", 0, As::U8, 3}},
    {{"channels", 1, CHANNELS_AT, CHANNEL_SIZE, MAX_CHANNELS, channel}},
};

bool checkRs485(const ptree& rs485, std::string&) {
  const ptree* channels = find(rs485, "channels", "json has no channels");
  if (!channels || tooMany(rs485, "channels", MAX_CHANNELS, "too many channel")) return false;
  for (const auto& [key, entry] : *channels) {
    if (tooMany(entry, "slave_devices", MAX_SLAVES, "too many slave device")) return false;
    if (!entry.get_child_optional("slave_devices")) log(Debug, "SYS") << "channel has no slave device";
  }
  return true;
}

void parseRs485(std::string_view body, ptree& rs485, const StoredData& stored) {
  const int count = readNumber<std::uint8_t>(body, 1);
  if (count > int{MAX_CHANNELS}) log(Warning, "SYS") << "too many rs485 channels: " << count;
  ptree& channels = rs485.get_child("channels");
  const auto end = std::find_if(channels.begin(), channels.end(), [](const auto& entry) {
    return entry.second.template get<int>("baudrate") == NO_CHANNEL;
  });
  if (end != channels.end()) log(Debug, "SYS") << "no more channels";
  channels.erase(end, channels.end());

  std::size_t at = CHANNELS_AT;
  for (auto& [key, entry] : channels) {
    const int slaves = readNumber<std::uint8_t>(body, at + 6);
    if (slaves > int{MAX_SLAVES}) log(Warning, "SYS") << "too many slave devices: " << slaves;
    filter(entry.get_child("slave_devices"), [&stored](const ptree& device) {
      const auto id = device.get<std::uint32_t>("id");
      return id != 0 && stored.deviceExists(id);
    });
    at += CHANNEL_SIZE;
  }
}

// --- Authentication: for each of eleven modes the schedule in which it applies, 0 for none.

constexpr int MODES = 11;
constexpr std::size_t MAX_OPERATORS = 10;

const Layout oneOperator = {{
    {"user_id.user_id", 0, As::Text, 32},
    {"level", 32, As::U8, 0, Rule::Required},
}};
const Layout authFields = {
    {
        {"matching_timeout", 80, As::U8},
        {"auth_timeout", 81, As::U8, 10},
        {"enable_private_auth", 76, As::Flag},
        {"enable_server_matching", 78, As::Flag},
        {"enable_detect_face", 77, As::Flag},
        {"enable_full_access", 79, As::Flag},
    },
    {{"operators", 82, 84, 36, MAX_OPERATORS, oneOperator}},
};

bool buildAuth(const ptree& auth, std::string& body) {
  if (tooMany(auth, "operation_modes", MODES, "too many operation mode")) return false;
  if (tooMany(auth, "operators", MAX_OPERATORS, "too many operators")) return false;
  for (const auto& [key, entry] : childOf(auth, "operation_modes")) {
    const int mode = entry.get<int>("mode");
    const auto schedule = entry.get<std::uint32_t>("schedule_id.id");
    if (mode >= 0 && mode < MODES) {
      writeNumber<std::uint32_t>(body, 4 * mode, schedule);
    } else {
      log(Warning, "SYS") << "invalid operation mode: " << mode;
    }
  }
  return true;
}

void parseAuth(std::string_view body, ptree& auth, const StoredData& stored) {
  ptree& modes = putEmpty(auth, "operation_modes");
  for (int mode = 0; mode < MODES; ++mode) {
    const auto schedule = readNumber<std::uint32_t>(body, 4 * mode);
    if (schedule == 0 || !stored.scheduleExists(schedule)) continue;
    ptree& entry = append(modes);
    entry.put("mode", mode);
    entry.put("schedule_id.id", schedule);
  }
  filter(auth.get_child("operators"),
         [](const ptree& entry) { return !entry.get<std::string>("user_id.user_id").empty(); });
}

// --- Output signals: what the LED and the buzzer do in each of 15 states of the terminal. A pattern is u8
// enabled, u16 how often (0 for ever, which is -1 in the JSON) and three signals.

constexpr int STATES = 15;
constexpr std::size_t PATTERN_SIZE = 22;
const Layout ledSignal = {{
    {"color", 0, As::U8},
    {"duration", 2, As::Low16},
    {"delay", 4, As::Low16},
}};
const Layout buzzerSignal = {{
    {"tone", 0, As::U8},
    {"fadeout", 1, As::Flag},
    {"duration", 2, As::Low16},
    {"delay", 4, As::Low16},
}};
const struct {
  const char* key;
  std::size_t at;
  Layout signals;
} outputs[] = {
    {"led", 0, {{}, {{"signals", ALWAYS_FULL, 4, 6, 3, ledSignal}}}},
    {"buzzer", 362, {{}, {{"signals", ALWAYS_FULL, 4, 6, 3, buzzerSignal}}}},
};

bool buildOutputSignals(const ptree& section, std::string& body) {
  for (const auto& [key, entry] : section) {
    const int state = entry.get("status", 0);
    if (state < 0 || state >= STATES) {
      log(Warning, "SYS") << "invalid status: " << state;
      continue;
    }
    for (const auto& output : outputs) {
      const ptree& pattern = entry.get_child(output.key);
      const int count = pattern.get("count", 0);
      const std::size_t at = output.at + PATTERN_SIZE * state;
      writeNumber<std::uint8_t>(body, at, count != 0);
      writeNumber<std::uint16_t>(body, at + 2, count == -1 ? 0 : count);
      encode(output.signals, pattern, body, at);
    }
  }
  return true;
}

void parseOutputSignals(std::string_view body, ptree& section, const StoredData&) {
  for (int state = 0; state < STATES; ++state) {
    ptree& entry = append(section);
    entry.put("status", state);
    for (const auto& output : outputs) {
      const std::size_t at = output.at + PATTERN_SIZE * state;
      const bool enabled = readNumber<std::uint8_t>(body, at);
      const int count = readNumber<std::uint16_t>(body, at + 2);
      ptree& pattern = putEmpty(entry, output.key);
      pattern.put("enabled", enabled);
      pattern.put("count", !enabled ? 0 : count == 0 ? -1 : count);
      decode(output.signals, body, pattern, at);
    }
  }
}

// --- Time and attendance: 16 keys, each property of all keys in a row of its own.

constexpr std::size_t TNA_KEYS = 16;

const Layout tnaFields = {{
    {"mode", 0, As::U8},
    {"fixed_code", 1, As::U8},
    {"required", 2, As::Flag},
}};

Layout tnaKey(std::size_t i) {
  return {{
      {"schedule_id.id", 4 + 4 * i, As::U32, 0, Rule::Filled},
      {"enabled", 68 + i, As::Flag},
      {"icon", 852 + i, As::U8},
      {"label", 84 + 48 * i, As::Text, 48},
  }};
}

bool buildTna(const ptree& tna, std::string& body) {
  if (tna.empty()) {
    log(Error, "SYS") << "tna is empty";
    return false;
  }
  log(Debug, "SYS") << "TNA: " << quorvex::writeJson(tna);
  forEach(tna, "tna_keys", TNA_KEYS,
          [&body](const ptree& key, std::size_t i) { encode(tnaKey(i), key, body); });
  return true;
}

void parseTna(std::string_view body, ptree& tna, const StoredData&) {
  ptree& keys = putEmpty(tna, "tna_keys");
  for (std::size_t i = 0; i < TNA_KEYS; ++i) decode(tnaKey(i), body, append(keys));
}

// --- Wiegand: the card format goes out with the settings and is not read back.

const Layout wiegandFields = {{
    {"wiegand_in_out", 0, As::Low8},
    {"out_pulse_width", 4, As::Low16},
    {"out_pulse_interval", 6, As::Low16},
    {"enable_bypass_mode", 1, As::Flag},
    {"enable_fail_code", 2, As::Flag},
    {"fail_code", 3, As::Low8},
    {"format_id.id", 8, As::U32},
}};

bool buildWiegand(const ptree& wiegand, std::string& body) {
  const ptree& format = wiegand.get_child("wiegand_format");
  writeNumber<std::uint32_t>(body, 12, format.get<std::uint32_t>("length", 0));
  for (const auto& [key, at] : {std::pair("id_fields", 16), std::pair("parity_fields", 144)}) {
    format.get_child(key);  // without it there is no build
    forEach(format, key, 4, [&body, at = at](const ptree& field, std::size_t i) {
      writeBytes(body, at + 32 * i, 32, quorvex::crypto::base64_decode(field.data()));
    });
  }
  for (const auto& [key, at] : {std::pair("parity_types", 272), std::pair("parity_positions", 276)}) {
    format.get_child(key);
    forEach(format, key, 4, [&body, at = at](const ptree& number, std::size_t i) {
      writeNumber<std::uint8_t>(body, at + i, number.get_value<int>());
    });
  }
  return true;
}

}  // namespace

const std::vector<ConfigBlock> configBlocks = {
    {0x1, "version", 188, "invalid factory config size: ", versionFields, nullptr, parseVersion},
    {0x2, "system", 808, "invalid system config size: ", systemFields, buildSystem, nullptr, Debug,
     "no system configuration"},
    {0x4, "lan", 108, "invalid ip config size: ", lanFields, nullptr, parseLan},
    {0x8, "rs485", 1092, "invalid rs485 config size: ", rs485Fields, checkRs485, parseRs485, Error,
     "json has no rs485"},
    {0x10, "wlan", 132, "invalid wlan config size: ", wlanFields},
    {0x20, "authentication", 444, "invalid auth config size: ", authFields, buildAuth, parseAuth},
    {0x40, "card", 120, "invalid card config size: ", cardFields},
    {0x80, "fingerprint", 44, "invalid fingerprint config size: ", fingerprintFields},
    {0x200, "trigger_actions", 6180, "invalid trigger action config size: ", Layout(), buildTriggerActions,
     parseTriggerActions, Info, "json has no trigger_actions. Erase all", true},
    {0x400, "display", 76, "invalid Display config size: ", displayFields, nullptr, nullptr, Debug,
     "no Display configuration"},
    {0x1000, "output_signals", 724, "invalid status config size: ", Layout(), buildOutputSignals,
     parseOutputSignals, Info, "json has no output_signals. Reset config", true},
    {0x2000, "wiegand", 312, "invalid wiegnad config size: ", wiegandFields, buildWiegand},
    {0x200000, "tna", 900, " invalid tna Config size: ", tnaFields, buildTna, parseTna},
};
