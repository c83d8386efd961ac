#pragma once

#include "data/entity.h"

namespace quorvex::data {

// A model of terminal. Its mask has a bit for each section of settings that the model knows.
class DeviceType : public EntityOf<DeviceType> {
 public:
  enum : int {
    _TYPE_UID,
    _MODEL_NAME,
    _DESC,
    _MAX_CONNECTION,
    _SUPPORT_MASTER,
    _SUPPORT_SLAVE,
    _INPUT_PORT_NUM,
    _OUTPUT_PORT_NUM,
    _RELAY_NUM,
    _SUPPORT_TAMPER,
    _TNA_KEY_NUM,
    _TNA_EXTRA_KEY_NUM,
    _RS485_CH_NUM,
    _WIEGAND_CH_NUM,
    _JSON_MASK
  };
  static const Fields& fields();

  bool isValidInputPort(std::int64_t port) const { return port >= 0 && port < getValueInt(_INPUT_PORT_NUM); }
  bool isValidRelay(std::int64_t relay) const { return relay >= 0 && relay < getValueInt(_RELAY_NUM); }
};
using DeviceTypePtr = std::shared_ptr<DeviceType>;

}  // namespace quorvex::data
