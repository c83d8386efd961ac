#include "data/device_setting.h"

#include <algorithm>

namespace quorvex::data {
namespace {

template <class Signal>
bool isEmpty(const Signal& step) {
  return !step.isSet(0) && !step.isSet(Signal::_DURATION) && !step.isSet(Signal::_DELAY);
}

// Terminals run the steps in order, so an empty one ends the pattern.
template <class Signal>
void endPattern(std::vector<Signal>& steps) {
  steps.erase(std::find_if(steps.begin(), steps.end(), isEmpty<Signal>), steps.end());
  if (steps.size() > 3) steps.resize(3);
}

}  // namespace

const Fields& LedSignal::fields() {
  static const Fields fields{{_COLOR, "CLR", Int32, "color"},
                             {_DURATION, "DRTMS", Int32, "duration"},
                             {_DELAY, "DLYMS", Int32, "delay"}};
  return fields;
}

const Fields& BuzzerSignal::fields() {
  static const Fields fields{{_TONE, "LVL", Int32, "tone"},
                             {_FADEOUT, "FDOUT", Flag, "fadeout", Always},
                             {_DURATION, "DRTMS", Int32, "duration"},
                             {_DELAY, "DLYMS", Int32, "delay"}};
  return fields;
}

bool BuzzerSignal::written(int) const {
  return !isEmpty(*this);
}

const Fields& DeviceOutputSignal::fields() {
  static const Fields fields{
      {_STATUS, "DEVSTA", Int32, "status", Short},
      {_LED_COUNT, "CNT", Int32, "led.count", Short | Always},
      {_LED_SIGNALS, "", Relation, "led.signals", Short, part<&DeviceOutputSignal::ledSignals_>()},
      {_BUZZ_COUNT, "CNT", Int32, "buzzer.count", Short | Always},
      {_BUZZ_SIGNALS, "", Relation, "buzzer.signals", Short, part<&DeviceOutputSignal::buzzerSignals_>()}};
  return fields;
}

void DeviceOutputSignal::check(int index) {
  if (index == _STATUS && getValueInt(_STATUS) < 0) throw DataException(0x20014);
  if (index == _LED_SIGNALS) endPattern(ledSignals_);
  if (index == _BUZZ_SIGNALS) endPattern(buzzerSignals_);
}

const Fields& DeviceOperator::fields() {
  static const Fields fields{
      {_USER_ID, "", Relation, "user_id", Short, part<&DeviceOperator::user_>(User::_USER_ID)},
      {_ADMIN_LEVEL, "", Int32, "level", Short}};
  return fields;
}

void DeviceOperator::toDB(int level, bool& settings, bool& users) {
  settings = level == 1 || level == 2;
  users = level == 1 || level == 3;
}

int DeviceOperator::toValue(bool settings, bool users) {
  return settings ? (users ? 1 : 2) : (users ? 3 : 0);
}

const Fields& DeviceOperationMode::fields() {
  static const Fields fields{{_DEVICE_ID, "DEVUID", UInt32, "device_id", Short | Always},
                             {_OPERATION_MODE, "OPRMD", Int32, "mode", Short | Always},
                             {_SCHEDULE_ID, "SCHUID", Reference, "schedule_id", Short,
                              part<&DeviceOperationMode::schedule_>(Schedule::_ID)}};
  return fields;
}

const Fields& TnaKey::fields() {
  static const Fields fields{{_ENB, "ENB", Flag, "enabled"},
                             {_CAP, "CAP", Text, "label"},
                             {_CD, "CD", Int32, "icon"},
                             {_SCHUID, "SCHUID", Int32, "schedule_id.id"}};
  return fields;
}

const Fields& WiegandConfig::fields() {
  constexpr unsigned rules = Short | Always;
  static const Fields fields{{_WIEGAND_IN_OUT, "WGDINOUT", Int32, "wiegand_in_out", rules},
                             {_WIEGAND_PULSE_WIDTH, "WGDPLSWID", Int32, "out_pulse_width", rules},
                             {_WIEGAND_PULSE_INTERVAL, "WGDPLSITV", Int32, "out_pulse_interval", rules},
                             {_ENABLE_BYPASS_MODE, "USWGDBPS", Flag, "enable_bypass_mode", rules},
                             {_WIEGAND_FORMAT_ID, "WGDFMUID", Int32, "format_id.id", rules},
                             {_ENABLE_FAIL_CODE, "ENBFACD", Flag, "enable_fail_code", rules},
                             {_WIEGAND_FAIL_CODE, "WGDFACD", Int32, "fail_code", rules}};
  return fields;
}

}  // namespace quorvex::data
