#pragma once

#include "data/entity.h"

namespace quorvex::data {

class DeviceGroup;
class DeviceOperationMode;
class DeviceOperator;
class DeviceOutputSignal;
class DeviceTriggerAction;
class TnaKey;
class WiegandConfig;

// A terminal with all its settings. Their sections in JSON have a bit each; terminals call their blocks of
// settings by the same bits.
class Device : public EntityOf<Device> {
 public:
  enum : int {
    _DEVICE_ID,
    _NAME,
    _DEVICE_TYPE_ID,
    _DEVICE_TYPE_NAME,
    _STATUS,
    _RS485_MODE,  // 1 master, 2 slave
    _DEVICE_GROUP_ID,
    _DEVICE_GROUP_NAME,
    _PARENT_DEVICE_ID,  // a slave's master
    _PARENT_DEVICE_NAME,
    _PARENT_DEVICE_GROUP_ID,  // the master's group, which counts as the slave's
    _PARENT_DEVICE_GROUP_NAME,

    _PRODUCT_NAME,
    _HARDWARE_VERSION,
    _FIRMWARE_VERSION,
    _KERNEL_VERSION,
    _FIRMWARE_REVISION,
    _KERNEL_REVISION,
    _TIMEZONE,
    _SYNC_TIME,
    _INTERPHONE_TYPE,

    _CONNECTION_MODE,
    _ENABLE_DHCP,
    _MAC_ADDR,
    _IP,
    _GATEWAY,
    _SUBNET_MASK,
    _SERVER_IP,
    _DEVICE_PORT,
    _SERVER_PORT,
    _MTU_SIZE,
    _BASEBAND,

    _BAUDRATE,
    _SLAVE_DEVICES,

    _WLAN_ENABLED,
    _WLAN_OPERATION_MODE,
    _WLAN_AUTH_TYPE,
    _WLAN_ENCRYPTION_TYPE,
    _WLAN_ESSID,
    _WLAN_AUTH_KEY,

    _ENABLE_USB,
    _ENABLE_USB_MEMORY,

    _ENABLE_PRIVATE_AUTH,
    _ENABLE_SERVER_MATCHING,
    _MATCHING_TIMEOUT,
    _ENABLE_FULL_ACCESS,
    _AUTH_TIMEOUT,
    _OPERATION_MODE,
    _ADMIN_USERS,

    _CARD_BYTE_ORDER,
    _USE_WIEGAND_FORMAT,

    _FINGERPRINT_SECURITY_LEVEL,
    _FAST_MODE,
    _SENSITIVITY,
    _SHOW_IMAGE,
    _SCAN_TIMEOUT,
    _DETECT_AFTERIMAGE,
    _TEMPLATE_FORMAT,
    _SENSOR_MODE,
    _ADVANCED_ENROLLMENT,

    _FACE_SECURITY_LEVEL,
    _FACE_SENSITIVITY,
    _USE_TEMPLATE_IMAGE,
    _PROXIMITY_LEVEL,

    _VOIP_SERVER_IP,
    _VOIP_SERVER_PORT,
    _VOIP_DISPLAY_NAME,
    _VOIP_PASSWORD,

    _LANGUAGE,
    _BACKGROUND,
    _BACKGROUND_THEME,
    _MENU_TIMEOUT,
    _MESSAGE_TIMEOUT,
    _BACKLIGHT_TIMEOUT,
    _DISPLAY_DATETIME,
    _TIME_FORMAT,
    _VOLUME,
    _USE_VOICE,

    _TNA_MODE,
    _TNA_FIXED_CODE,
    _TNA_REQUIRED,
    _TNA_KEYS,

    _TRIGGER_ACTIONS,
    _OUTPUT_SIGNALS,
    _WIEGAND_CONFIG
  };
  static const Fields& fields();

  using Entity::save;
  void load(const ptree& tree) override;
  void save(ptree& tree) const override { save(tree, -1); }
  void save(ptree& tree, int mask) const;  // the short form, the group, the master and these sections

  using Entity::setValue;
  void setValue(int index, const Value& value) override;

  std::vector<std::shared_ptr<Device>>& getSlaveDevices() { return slaves_; }
  std::vector<std::shared_ptr<DeviceOperationMode>>& getOperationMode() { return operationModes_; }
  std::vector<std::shared_ptr<DeviceOperator>>& getAdminUsers() { return operators_; }
  std::vector<std::shared_ptr<DeviceTriggerAction>>& getTriggerActions() { return triggerActions_; }
  std::vector<std::shared_ptr<DeviceOutputSignal>>& getOutputSignals() { return outputSignals_; }
  std::vector<std::shared_ptr<TnaKey>>& getTnaKeys() { return tnaKeys_; }
  std::shared_ptr<WiegandConfig>& getWiegandConfig() { return wiegandConfig_; }

  // Blocks of settings, as bits of masks.
  enum Block {
    LanBlock = 0x4,
    Rs485Block = 0x8,
    WlanBlock = 0x10,
    AuthenticationBlock = 0x20,  // with the operators of a terminal's menus
    FingerprintBlock = 0x80,
    TriggerBlock = 0x200,
    WiegandBlock = 0x2000,
    ReadOnlyBlocks = 0x11  // which terminals tell, but are never sent
  };
  // Those that a device's JSON has something for.
  static int getConfigMask(const ptree& device);
  static int blockOf(const Field& field);  // 0: terminals are not sent the field

 protected:
  void check(int index) override;

 private:
  std::shared_ptr<DeviceGroup> group_;
  std::shared_ptr<Device> parent_;
  std::vector<std::shared_ptr<Device>> slaves_;
  std::vector<std::shared_ptr<DeviceOperationMode>> operationModes_;
  std::vector<std::shared_ptr<DeviceOperator>> operators_;
  std::vector<std::shared_ptr<DeviceTriggerAction>> triggerActions_;
  std::vector<std::shared_ptr<DeviceOutputSignal>> outputSignals_;
  std::vector<std::shared_ptr<TnaKey>> tnaKeys_;
  std::shared_ptr<WiegandConfig> wiegandConfig_;
};
using DevicePtr = std::shared_ptr<Device>;

}  // namespace quorvex::data
