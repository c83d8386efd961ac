#pragma once

#include "data/entity.h"

namespace quorvex::data {

class Fingerprint : public EntityOf<Fingerprint> {
 public:
  enum : int {
    _FINGERPRINT_UID,
    _FINGERPRINT_INDEX,
    _USER_UID,
    _FINGER_MASK,
    _TEMPLATE0,
    _TEMPLATE1,
    _CHECKSUM
  };
  static const Fields& fields();

 protected:
  bool written(int index) const override;
};

class FaceTemplate : public EntityOf<FaceTemplate> {
 public:
  enum : int { _FACE_TEMPLATE_UID, _USER_UID, _FACE_INDEX, _TEMPLATE_INDEX, _FACETEMPLATE, _CHECKSUM };
  static const Fields& fields();

 protected:
  bool written(int index) const override;
};

}  // namespace quorvex::data
