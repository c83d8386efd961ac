#pragma once

#include "data/schedule.h"
#include "data/user.h"

namespace quorvex::data {

// One step of the pattern that a terminal shows with its light. In the columns of its table the step's number
// follows "LED": LED1CLR.
class LedSignal : public EntityOf<LedSignal> {
 public:
  enum : int { _COLOR, _DURATION, _DELAY };
  static const Fields& fields();
};

// The same for its buzzer: BZ1LVL.
class BuzzerSignal : public EntityOf<BuzzerSignal> {
 public:
  enum : int { _TONE, _FADEOUT, _DURATION, _DELAY };
  static const Fields& fields();

 protected:
  bool written(int index) const override;
};

// Light and buzzer of a terminal in one of its states, each with up to three steps.
class DeviceOutputSignal : public EntityOf<DeviceOutputSignal> {
 public:
  enum : int { _STATUS, _LED_COUNT, _LED_SIGNALS, _BUZZ_COUNT, _BUZZ_SIGNALS };
  static const Fields& fields();

  std::vector<LedSignal>& getLedSignals() { return ledSignals_; }
  std::vector<BuzzerSignal>& getBuzzerSignals() { return buzzerSignals_; }

 protected:
  void check(int index) override;

 private:
  std::vector<LedSignal> ledSignals_;
  std::vector<BuzzerSignal> buzzerSignals_;
};
using DeviceOutputSignalPtr = std::shared_ptr<DeviceOutputSignal>;

// A user who may open the menus of a terminal.
class DeviceOperator : public EntityOf<DeviceOperator> {
 public:
  enum : int { _USER_ID, _ADMIN_LEVEL };
  static const Fields& fields();

  User& getUserId() { return user_; }

  // The level says which menus: 1 both, 2 that of the settings, 3 that of the users. The database keeps a
  // flag for each.
  static void toDB(int level, bool& settings, bool& users);
  static int toValue(bool settings, bool users);

 private:
  User user_;
};
using DeviceOperatorPtr = std::shared_ptr<DeviceOperator>;

// What a terminal asks of its users, and when.
class DeviceOperationMode : public EntityOf<DeviceOperationMode> {
 public:
  enum : int { _DEVICE_ID, _OPERATION_MODE, _SCHEDULE_ID };
  static const Fields& fields();

  Schedule& getOperationSheduleId() { return schedule_; }

 private:
  Schedule schedule_;
};
using DeviceOperationModePtr = std::shared_ptr<DeviceOperationMode>;

// A key for time and attendance.
class TnaKey : public EntityOf<TnaKey> {
 public:
  enum : int { _ENB, _CAP, _CD, _SCHUID };
  static const Fields& fields();
};
using TnaKeyPtr = std::shared_ptr<TnaKey>;

class WiegandConfig : public EntityOf<WiegandConfig> {
 public:
  enum : int {
    _WIEGAND_IN_OUT,
    _WIEGAND_PULSE_WIDTH,
    _WIEGAND_PULSE_INTERVAL,
    _ENABLE_BYPASS_MODE,
    _WIEGAND_FORMAT_ID,
    _ENABLE_FAIL_CODE,
    _WIEGAND_FAIL_CODE
  };
  static const Fields& fields();
};
using WiegandConfigPtr = std::shared_ptr<WiegandConfig>;

}  // namespace quorvex::data
