#include "data/device.h"

#include <algorithm>
#include <boost/regex.hpp>

#include "data/device_group.h"
#include "data/device_setting.h"
#include "data/trigger_action.h"

namespace quorvex::data {
namespace {

enum Blocks { NoBlock, WhenPresent, WhenFilled };

// Where a section makes a block of a terminal's settings, `block` says when a request carries that block.
const struct Section {
  const char* key;
  int bit;
  Blocks block;
} sections[] = {{"version", 0x2, NoBlock},
                {"system", 0x2, WhenFilled},
                {"lan", Device::LanBlock, WhenFilled},
                {"rs485", Device::Rs485Block, WhenFilled},
                {"wlan", Device::WlanBlock, WhenFilled},
                {"authentication", Device::AuthenticationBlock, WhenFilled},
                {"card", 0x40, WhenFilled},
                {"fingerprint", Device::FingerprintBlock, WhenFilled},
                {"face", 0x100, NoBlock},
                {"trigger_actions", 0x200, WhenPresent},
                {"display", 0x400, WhenPresent},
                {"output_signals", 0x1000, WhenPresent},
                {"wiegand", Device::WiegandBlock, WhenFilled},
                {"usb", 0x4000, NoBlock},
                {"videophone", 0x40000, NoBlock},
                {"tna", 0x200000, WhenPresent}};

// Null for a field that belongs to none.
const Section* sectionOf(const Field& field) {
  const auto section = std::find_if(std::begin(sections), std::end(sections), [&](const Section& candidate) {
    return !field.path.empty() && field.path.front().first == candidate.key;
  });
  return section == std::end(sections) ? nullptr : section;
}

// Whether the mask has the field's section. What belongs to no section is always written.
bool selected(const Field& field, int mask) {
  const Section* const section = sectionOf(field);
  return !section || (section->bit & mask);
}

bool isAddress(const std::string& text) {
  static const boost::regex pattern(R"((\d{1,3})(.|:)(\d{1,3})(.|:)(\d{1,3})(.|:)(\d{1,3}))");
  return boost::regex_match(text, pattern);
}

template <class T>
T& held(std::shared_ptr<T>& entity) {
  if (!entity) entity = std::make_shared<T>();
  return *entity;
}

// A slave that is missing from the lists is deleted, so a slip must not look like an empty one.
void requireList(const ptree& node) {
  if (!node.data().empty() || (!node.empty() && !node.front().first.empty()))
    throw std::runtime_error("no list of RS-485 channels or slaves");
}

}  // namespace

const Fields& Device::fields() {
  constexpr unsigned fromQuery = NoLoad | NoSave | Joined;
  static const Fields fields{
      {_DEVICE_ID, "DEVID", UInt32, "id", Short},
      {_NAME, "NM", Text, "name", Short, bytes(192, "invalid length of name")},
      {_DEVICE_TYPE_ID, "DEVTYPUID", Int32, "device_type_id.id", Short},
      {_DEVICE_TYPE_NAME, "MODELNM", Text, "device_type_id.name", Short | Joined,
       bytes(32, "invalid length of device_type_name")},
      {_STATUS, "STA", Int32, "status", Short | NoLoad},
      {_RS485_MODE, "RS4MD", Code, "rs485.mode", Short, codes({"D", "M", "S", "A"}, 3)},
      {_DEVICE_GROUP_ID, "DEVGRUID", Reference, "device_group_id", 0,
       part<&Device::group_>(DeviceGroup::_ID, Brief)},
      {_PARENT_DEVICE_ID, "PARENTDEVID", Reference, "parent_device_id", 0,
       part<&Device::parent_>(_DEVICE_ID, Brief)},
      {_DEVICE_GROUP_NAME, "DEVGRNM", Text, "device_group_id.nm", fromQuery},
      {_PARENT_DEVICE_NAME, "PARENTDEVNM", Text, "parent_device_id.nm", fromQuery},
      {_PARENT_DEVICE_GROUP_ID, "PARENTDEVGRUID", Int32, "", fromQuery},
      {_PARENT_DEVICE_GROUP_NAME, "PARENTDEVGRNM", Text, "", fromQuery},

      {_PRODUCT_NAME, "PRDTNM", Text, "version.product_name", 0, bytes(32, "invalid length of product name")},
      {_HARDWARE_VERSION, "HDWVER", Text, "version.hardware", 0,
       bytes(32, "invalid length of hardware version")},
      {_FIRMWARE_VERSION, "FWVER", Text, "version.firmware", 0,
       bytes(32, "invalid length of firmware version")},
      {_KERNEL_VERSION, "KRNVER", Text, "version.kernel", 0, bytes(32, "invalid length of kernel version")},
      {_FIRMWARE_REVISION, "FWREV", Text, "version.firmware_rev", 0,
       bytes(32, "invalid length of firmware revision")},
      {_KERNEL_REVISION, "KRNREV", Text, "version.kernel_rev", 0,
       bytes(32, "invalid length of kernel revision")},

      {_ENABLE_DHCP, "ENBDHCP", Flag, "lan.enable_dhcp"},
      {_MAC_ADDR, "MCADR", Text, "lan.mac_addr", 0, bytes(32, "invalid length of mac addr")},
      {_IP, "IP", Text, "lan.ip", 0, bytes(32, "invalid length of ip")},
      {_GATEWAY, "GW", Text, "lan.gateway", 0, bytes(32, "invalid length of gateway")},
      {_SUBNET_MASK, "SBNMSK", Text, "lan.subnet_mask", 0, bytes(32, "invalid length of subnet mask")},
      {_SERVER_IP, "SRVIP", Text, "lan.server_ip", 0, bytes(32, "invalid length of serverip")},
      {_DEVICE_PORT, "DEVPT", Int32, "lan.device_port"},
      {_SERVER_PORT, "SRVPT", Int32, "lan.server_port"},
      {_CONNECTION_MODE, "CNCTMD", Code, "lan.connection_mode", 0, codes({"S", "D"})},
      {_MTU_SIZE, "MTUSZ", Int32, "lan.mtu_size"},
      {_BASEBAND, "LNSPD", Int32, "lan.baseband"},

      {_ENABLE_USB, "USBENBUSB", Flag, "usb.enable_usb"},
      {_ENABLE_USB_MEMORY, "USBENBUSBMEM", Flag, "usb.enable_usb_memory"},

      {_ENABLE_PRIVATE_AUTH, "ENBPRIATH", Flag, "authentication.enable_private_auth"},
      {_ENABLE_SERVER_MATCHING, "ENBSRVMCH", Flag, "authentication.enable_server_matching"},
      {_MATCHING_TIMEOUT, "MCHTMOSS", Int32, "authentication.matching_timeout"},
      {_ENABLE_FULL_ACCESS, "ENBFLLACS", Flag, "authentication.enable_full_access"},
      {_AUTH_TIMEOUT, "AUTHTMO", Int32, "authentication.auth_timeout"},
      {_OPERATION_MODE, "", Relation, "authentication.operation_modes", 0, part<&Device::operationModes_>()},
      {_ADMIN_USERS, "", Relation, "authentication.operators", 0, part<&Device::operators_>()},

      {_FINGERPRINT_SECURITY_LEVEL, "FNGPSECLVL", Code, "fingerprint.security_level", 0,
       codes({"N", "S", "M"})},
      {_FAST_MODE, "FNGPFSTMD", Code, "fingerprint.fast_mode", 0, codes({"A", "N", "F", "M"})},
      {_SENSITIVITY, "FNGPSST", Int32, "fingerprint.sensitivity"},
      {_SHOW_IMAGE, "FNGPVWIMG", Flag, "fingerprint.show_image"},
      {_SCAN_TIMEOUT, "FNGPSCNTMO", Int32, "fingerprint.scan_timeout"},
      {_DETECT_AFTERIMAGE, "FNGPDTTFKFNG", Flag, "fingerprint.detect_afterimage"},
      {_TEMPLATE_FORMAT, "FNGPTMPLFM", Code, "fingerprint.template_format", 0, codes({"S", "I", "A"})},
      {_SENSOR_MODE, "FNGPSNSMD", Code, "fingerprint.sensor_mode", 0, codes({"A", "P"})},
      {_ADVANCED_ENROLLMENT, "FNGPADVENR", Flag, "fingerprint.advanced_enrollment"},

      {_FACE_SECURITY_LEVEL, "FCSECLVL", Int32, "face.security_level"},
      {_FACE_SENSITIVITY, "FCENRSST", Int32, "face.sensitivity"},
      {_USE_TEMPLATE_IMAGE, "FCUSTMPLIMG", Flag, "face.use_template_image"},
      {_PROXIMITY_LEVEL, "FCPROXLVL", Int32, "face.proximity_level"},

      {_VOIP_SERVER_IP, "VIPSRVIP", Text, "videophone.voip_server_ip", 0,
       bytes(31, "invalid length of serverip")},
      {_VOIP_SERVER_PORT, "VIPSRVPT", Int32, "videophone.voip_server_port"},
      {_VOIP_DISPLAY_NAME, "VIPDISNM", Text, "videophone.voip_display_name", 0,
       bytes(255, "invalid length of voip display name")},
      {_VOIP_PASSWORD, "VIPPW", Text, "videophone.voip_password", 0,
       bytes(31, "invalid length of voip password")},

      {_CARD_BYTE_ORDER, "CRDBTORD", Code, "card.byte_order", 0, codes({"M", "L"})},
      {_USE_WIEGAND_FORMAT, "ENBWGDFM", Flag, "card.use_wiegand_format"},

      {_LANGUAGE, "LNG", Code, "display.language", 0, codes({"KOR", "ENG", "CUS"})},
      {_BACKGROUND, "BGRTYP", Int32, "display.background"},
      {_BACKGROUND_THEME, "THM", Int32, "display.background_theme"},
      {_MENU_TIMEOUT, "MNUTMOSS", Int32, "display.menu_timeout"},
      {_MESSAGE_TIMEOUT, "MSGTMOSS", Int32, "display.message_timeout"},
      {_BACKLIGHT_TIMEOUT, "BLTTMOSS", Int32, "display.backlight_timeout"},
      {_DISPLAY_DATETIME, "DISCLK", Flag, "display.display_datetime"},
      {_TIME_FORMAT, "DTFM", Int32, "display.time_format"},
      {_VOLUME, "SNDVOL", Int32, "display.volume"},
      {_USE_VOICE, "USVOC", Flag, "display.use_voice"},

      {_TIMEZONE, "TZ", Int32, "system.timezone"},
      {_SYNC_TIME, "SYNTM", Flag, "system.sync_time"},
      {_INTERPHONE_TYPE, "INTPTYP", Int16, "system.interphone_type"},

      // In JSON within the channels, see load and save.
      {_BAUDRATE, "RS4BRT", Int32, "baudrate", NoLoad | NoSave},
      {_SLAVE_DEVICES, "", Relation, "slave_devices", NoLoad | NoSave,
       part<&Device::slaves_>(anyHeld, Brief)},

      {_OUTPUT_SIGNALS, "", Relation, "output_signals", 0, part<&Device::outputSignals_>()},
      {_TRIGGER_ACTIONS, "", Relation, "trigger_actions", 0, part<&Device::triggerActions_>()},
      {_WIEGAND_CONFIG, "", Relation, "wiegand", 0, part<&Device::wiegandConfig_>()},

      {_WLAN_ENABLED, "WLNENB", Flag, "wlan.enabled"},
      {_WLAN_OPERATION_MODE, "WLNOPRMD", Code, "wlan.operation_mode", 0, codes({"M", "A"})},
      {_WLAN_AUTH_TYPE, "WLNATHTYP", Code, "wlan.auth_type", 0, codes({"O", "S", "W", "2"})},
      {_WLAN_ENCRYPTION_TYPE, "WLNENCTYP", Code, "wlan.encryption_type", 0, codes({"N", "W", "B", "A", "T"})},
      {_WLAN_ESSID, "WLNESSID", Text, "wlan.essid", 0, bytes(32, "invalid length of essid")},
      {_WLAN_AUTH_KEY, "WLNATHKEY", Text, "wlan.auth_key", 0, bytes(64, "invalid length of auth key")},

      {_TNA_MODE, "TNAMD", Int16, "tna.mode"},
      {_TNA_REQUIRED, "TNAKEYRQD", Flag, "tna.required"},
      {_TNA_FIXED_CODE, "TNAFXDCD", Int16, "tna.fixed_code"},
      {_TNA_KEYS, "", Relation, "tna.tna_keys", 0, part<&Device::tnaKeys_>()}};
  return fields;
}

void Device::check(int index) {
  const auto keepWithin = [&](int least, int most, int otherwise) {
    const std::int64_t value = getValueInt(index);
    if (value < least || value > most) setValue(index, otherwise);
  };
  switch (index) {
    case _IP:
    case _GATEWAY:
    case _SERVER_IP:
    case _VOIP_SERVER_IP:
      if (!isAddress(getValueString(index))) setValue(index, "");
      break;
    case _MATCHING_TIMEOUT:
    case _SENSITIVITY:
    case _SCAN_TIMEOUT:
    case _FACE_SECURITY_LEVEL:
    case _FACE_SENSITIVITY:
    case _VOLUME:  // terminals take the low 16 bits
      setValue(index, static_cast<std::int16_t>(getValueInt(index)));
      break;
    case _MTU_SIZE:
      return keepWithin(1078, 1514, 1514);
    case _BACKGROUND:
    case _BACKGROUND_THEME:
      return keepWithin(0, 3, 0);
    case _INTERPHONE_TYPE:
      return keepWithin(0, 1, 0);
    case _TNA_MODE:
      return keepWithin(0, 4, 1);
    case _TNA_FIXED_CODE:
      return keepWithin(0, 16, 0);
  }
}

// JSON has a baud rate and slaves for each RS-485 channel, a device has one of each: the last rate counts,
// and all the slaves.
void Device::load(const ptree& tree) {
  Entity::load(tree);
  const auto channels = tree.get_child_optional("rs485.channels");
  if (!channels) return;
  requireList(*channels);
  setValue(_SLAVE_DEVICES, true);
  for (const auto& [name, channel] : *channels) {
    if (const auto rate = channel.get_optional<int>("baudrate")) setValue(_BAUDRATE, *rate);
    const auto slaves = channel.get_child_optional("slave_devices");
    if (!slaves) continue;
    requireList(*slaves);
    for (const auto& [key, slave] : *slaves)
      slaves_.push_back(std::make_shared<Device>(fromJson<Device>(slave)));
  }
}

void Device::save(ptree& tree, int mask) const {
  write(tree, [&](const Field& field) { return (field.rules & Short) || selected(field, mask); });
  if (!(mask & Rs485Block)) return;

  ptree channel;
  if (isSet(_BAUDRATE)) channel.put("baudrate", getValueInt(_BAUDRATE));
  saveList(channel, "slave_devices", slaves_,
           [](const Device& slave, ptree& node) { slave.saveMandatory(node); });
  if (channel.empty()) return;
  ptree channels;
  channels.push_back({"", channel});
  tree.put_child("rs485.channels", channels);
}

void Device::setValue(int index, const Value& value) {
  const auto* const id = std::get_if<std::int64_t>(&value);
  switch (index) {
    case _PARENT_DEVICE_GROUP_ID:
      return setValue(_DEVICE_GROUP_ID, value);
    case _DEVICE_GROUP_ID:
    case _PARENT_DEVICE_ID:
      if (id && *id > 0) Entity::setValue(index, value);  // a row without one has NULL or 0
      break;
    case _DEVICE_GROUP_NAME:
    case _PARENT_DEVICE_GROUP_NAME:
      return held(group_).setValue(DeviceGroup::_NAME, value);
    case _PARENT_DEVICE_NAME:
      return held(parent_).setValue(_NAME, value);
    default:
      Entity::setValue(index, value);
  }
}

int Device::blockOf(const Field& field) {
  if (field.index == _BAUDRATE || field.index == _SLAVE_DEVICES) return Rs485Block;  // within the channels
  const Section* const section = sectionOf(field);
  return section && section->block != NoBlock ? section->bit : 0;
}

int Device::getConfigMask(const ptree& device) {
  int mask = 0;
  for (const Section& section : sections) {
    const auto member = device.get_child_optional(section.key);
    if (member && (section.block == WhenPresent || (section.block == WhenFilled && !member->empty())))
      mask |= section.bit;
  }
  return mask;
}

}  // namespace quorvex::data
