#include "data/credentials.h"

namespace quorvex::data {

const Fields& Fingerprint::fields() {
  static const Fields fields{{_FINGERPRINT_UID, "FNGPUID", Int32, "id", NoSave},
                             {_FINGERPRINT_INDEX, "FNGPIDX", Int16, "finger_index", Short | Always},
                             {_FINGER_MASK, "DUR", Flag, "finger_mask", Short | Always},
                             {_TEMPLATE0, "TMPL0", Template, "template0", Short, Record{384}},
                             {_TEMPLATE1, "TMPL1", Template, "template1", Short, Record{384}},
                             {_USER_UID, "USRUID", Int32, "", NoLoad | NoSave},
                             {_CHECKSUM, "CHS", Int32, "checksum", NoLoad | NoSave}};
  return fields;
}

bool Fingerprint::written(int index) const {
  return (index != _TEMPLATE0 && index != _TEMPLATE1) || !getValueString(index).empty();
}

const Fields& FaceTemplate::fields() {
  static const Fields fields{{_FACE_TEMPLATE_UID, "FCTMPLUID", Int32, "", NoLoad | NoSave},
                             {_USER_UID, "USRUID", Int32, "user_id", NoLoad | NoSave},
                             {_FACE_INDEX, "FCIDX", Int16, "face_index", Short | Always},
                             {_TEMPLATE_INDEX, "TMPLIDX", Int16, "template_index", Short | Always},
                             {_FACETEMPLATE, "TMPL", Template, "template", Short, Record{2048}},
                             {_CHECKSUM, "CHS", Int32, "checksum", NoSave}};
  return fields;
}

bool FaceTemplate::written(int) const {
  return !getValueString(_FACETEMPLATE).empty();
}

}  // namespace quorvex::data
