#include "data/trigger_action.h"

#include "common/logger.h"

namespace quorvex::data {
namespace {

enum DoorEvent { ForcedOpen = 0x5600, HeldOpen = 0x5800, OldAntiPassback = 0x5A00, AntiPassback = 0x6100 };

bool refuse(const std::string& reason) {
  log(Error, "DBG") << reason;
  return false;
}

// Both kinds of trigger have the same fields for what they set off.
template <class Trigger>
bool isValidOutput(const Trigger& trigger, const DeviceTypePtr& device) {
  const std::int64_t type = trigger.getValueInt(Trigger::_OUTPUT_TYPE);
  if (type == 0) {  // a function of the device
    const std::int64_t mask = trigger.getValueInt(Trigger::_OUTPUT_FUNCTION_MASK);
    const bool oneBit = mask > 0 && mask <= 0x10 && (mask & (mask - 1)) == 0;
    return oneBit || refuse("invalid function mask : " + std::to_string(mask));
  }
  if (type == 1) {  // a signal on a relay
    const std::int64_t relay = trigger.getValueInt(Trigger::_OUTPUT_PORT);
    if (!device) return refuse("output signal requeires output Device.");
    if (!device->isSet(DeviceType::_TYPE_UID)) return refuse("output device type invalid.");
    return device->isValidRelay(relay) || refuse("output port invalid :" + std::to_string(relay));
  }
  return type <= 2 || refuse("output type invalid.");  // the others need no more
}

}  // namespace

const Fields& DoorTriggerAction::fields() {
  static const Fields fields{{_DRUID, "DRUID", Int32, "door_id", Short},
                             {_INPUT_EVT, "INPEVT", Reference, "input_event_id", Short,
                              part<&DoorTriggerAction::event_>(EventType::_CODE, Brief)},
                             // A deleted device has no name any more, and is left out.
                             {_OUTPUT_DEVICE, "OUPDEVID", Reference, "output_device_id", 0,
                              part<&DoorTriggerAction::outputDevice_>(Device::_NAME, Brief)},
                             {_OUTPUT_SIGUID, "OUPSIGUID", Reference, "output_signal_id", 0,
                              part<&DoorTriggerAction::outputSignal_>(OutputSignal::_NM)},
                             {_OUTPUT_PORT, "OUPPT", Int32, "output_relay"},
                             {_OUTPUT_FUNCTION_MASK, "OUPFNCMSK", Int32, "output_function_mask"},
                             {_OUTPUT_TYPE, "OUPTYP", Int32, "output_type"}};
  return fields;
}

// The event had another code once, under which nothing would find the trigger again.
void DoorTriggerAction::check(int index) {
  if (index == _INPUT_EVT && event_.getValueInt(EventType::_CODE) == OldAntiPassback)
    event_.setValue(EventType::_CODE, AntiPassback);
}

bool DoorTriggerAction::isValidTrigger(const DeviceTypePtr& outputType) const {
  if (!event_.isSet(EventType::_CODE)) return refuse("requires door events.");
  const std::int64_t event = event_.getValueInt(EventType::_CODE);
  if (event != ForcedOpen && event != HeldOpen && event != AntiPassback)
    return refuse("please select door's event");
  return isValidOutput(*this, outputType);
}

const Fields& DeviceTriggerAction::fields() {
  static const Fields fields{
      {_IDX, "IDX", Int32, "index", Short},
      {_DEVID, "DEVID", UInt32, "device_id", NoSave},
      {_INPUT_DEVICE, "INPDEVID", Reference, "input_device_id", 0,
       part<&DeviceTriggerAction::inputDevice_>(Device::_DEVICE_ID)},
      {_INPUT_TYPE, "INPTYP", Int32, "input_type"},
      {_INPUT_PORT, "INPPT", Int32, "input_port"},
      {_INPUT_SWITCH_TYPE, "INPSWT", Code, "input_switch", 0, codes({"O", "C"}, 1, true)},
      {_INPUT_DURATION, "INPDRTMS", Int32, "input_duration"},
      {_INPUT_SCHUID, "INPSCHUID", Reference, "input_schedule_id", 0,
       part<&DeviceTriggerAction::schedule_>(Schedule::_NAME, Brief)},
      {_INPUT_EVT, "INPEVT", Reference, "input_event_id", 0,
       part<&DeviceTriggerAction::event_>(EventType::_CODE, Brief)},
      {_OUTPUT_DEVICE, "OUPDEVID", Reference, "output_device_id", 0,
       part<&DeviceTriggerAction::outputDevice_>(Device::_DEVICE_ID, Brief)},
      {_OUTPUT_SIGUID, "OUPSIGUID", Reference, "output_signal_id", 0,
       part<&DeviceTriggerAction::outputSignal_>(OutputSignal::_ID)},
      {_OUTPUT_PORT, "OUPPT", Int32, "output_relay"},
      {_OUTPUT_FUNCTION_MASK, "OUPFNCMSK", Int32, "output_function_mask"},
      {_OUTPUT_PRIORITY, "OUPPRIO", Int32, "output_priority"},
      {_OUTPUT_TYPE, "OUPTYP", Int32, "output_type"}};
  return fields;
}

bool DeviceTriggerAction::isValidTrigger(const DeviceTypePtr& inputType,
                                         const DeviceTypePtr& outputType) const {
  switch (const std::int64_t type = getValueInt(_INPUT_TYPE); type) {
    case 0: {
      const std::int64_t port = getValueInt(_INPUT_PORT);
      if (!inputType) return refuse("input port requeires Input Device.");
      if (!inputType->isSet(DeviceType::_TYPE_UID)) return refuse("Input Device information invalid.");
      if (!inputType->isValidInputPort(port)) return refuse("input port  invalid." + std::to_string(port));
      break;
    }
    case 1:
    case 2: {
      const std::int64_t event = event_.getValueInt(EventType::_CODE);
      if (!event_.isSet(EventType::_CODE)) return refuse("alarm or event requires events.");
      if (event < 1) return refuse("invalid event code : " + std::to_string(event));
      break;
    }
    default:
      return refuse("invalid input type : " + std::to_string(type));
  }
  return isValidOutput(*this, outputType);
}

}  // namespace quorvex::data
