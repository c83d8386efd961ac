#include "data/device_type.h"

namespace quorvex::data {

const Fields& DeviceType::fields() {
  // Browsers get these flags as 1 and 0.
  static const Codes flag = codes({"N", "Y"});
  static const Fields fields{{_TYPE_UID, "DEVTYPUID", Int32, "id", Short},
                             {_MODEL_NAME, "MODELNM", Text, "name", Short},
                             {_DESC, "DSCR", Text, "description"},
                             {_MAX_CONNECTION, "MXCNCT", Int32, "max_connection"},
                             {_SUPPORT_MASTER, "SPTMST", Code, "support_master", 0, flag},
                             {_SUPPORT_SLAVE, "SPTSLV", Code, "support_slave", 0, flag},
                             {_INPUT_PORT_NUM, "INPPTNUM", Int32, "input_port_num"},
                             {_OUTPUT_PORT_NUM, "OUPPTNUM", Int32, "output_port_num"},
                             {_RELAY_NUM, "RELCNT", Int32, "relay_num"},
                             {_SUPPORT_TAMPER, "HSTMP", Code, "support_tamper", 0, flag},
                             {_TNA_KEY_NUM, "TNAKEYNUM", Int32, "tna_key_num"},
                             {_TNA_EXTRA_KEY_NUM, "TNAEXTKEYNUM", Int32, "tna_extra_key_num"},
                             {_RS485_CH_NUM, "RS4CHNUM", Int32, "rs485_channel_num"},
                             {_WIEGAND_CH_NUM, "WGDCHNUM", Int32, "wiegand_channel_num"},
                             {_JSON_MASK, "JSNMSK", Int32, "mask", NoLoad}};
  return fields;
}

}  // namespace quorvex::data
