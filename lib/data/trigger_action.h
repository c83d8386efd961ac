#pragma once

#include "data/device.h"
#include "data/device_type.h"
#include "data/event.h"
#include "data/output_signal.h"
#include "data/schedule.h"

namespace quorvex::data {

// What a device does by itself when one of its doors reports an event.
class DoorTriggerAction : public EntityOf<DoorTriggerAction> {
 public:
  enum : int {
    _DRUID,
    _INPUT_EVT,
    _OUTPUT_TYPE,
    _OUTPUT_DEVICE,
    _OUTPUT_PORT,
    _OUTPUT_SIGUID,
    _OUTPUT_FUNCTION_MASK
  };
  static const Fields& fields();

  EventType& getEvent() { return event_; }
  Device& getOutputDevice() { return outputDevice_; }
  OutputSignal& getOutputSignal() { return outputSignal_; }

  // Whether it may be stored; the log says why not. The type is that of the output device, null without one.
  bool isValidTrigger(const DeviceTypePtr& outputType) const;

 protected:
  void check(int index) override;

 private:
  EventType event_;
  Device outputDevice_;
  OutputSignal outputSignal_;
};
using DoorTriggerActionPtr = std::shared_ptr<DoorTriggerAction>;

// What a device does by itself when an input is switched or an event happens.
class DeviceTriggerAction : public EntityOf<DeviceTriggerAction> {
 public:
  enum : int {
    _IDX,
    _DEVID,
    _INPUT_TYPE,  // 0 an input port, 1 and 2 an event
    _INPUT_DEVICE,
    _INPUT_PORT,
    _INPUT_SWITCH_TYPE,
    _INPUT_DURATION,
    _INPUT_SCHUID,
    _INPUT_EVT,
    _OUTPUT_TYPE,
    _OUTPUT_DEVICE,
    _OUTPUT_PORT,
    _OUTPUT_SIGUID,
    _OUTPUT_FUNCTION_MASK,
    _OUTPUT_PRIORITY
  };
  static const Fields& fields();

  Device& getInputDevice() { return inputDevice_; }
  Schedule& getSchedule() { return schedule_; }
  EventType& getEvent() { return event_; }
  Device& getOutputDevice() { return outputDevice_; }
  OutputSignal& getOutputSignal() { return outputSignal_; }

  bool isValidTrigger(const DeviceTypePtr& inputType, const DeviceTypePtr& outputType) const;

 private:
  Device inputDevice_;
  Schedule schedule_;
  EventType event_;
  Device outputDevice_;
  OutputSignal outputSignal_;
};
using DeviceTriggerActionPtr = std::shared_ptr<DeviceTriggerAction>;

}  // namespace quorvex::data
