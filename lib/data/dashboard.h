#pragma once

#include "data/entity.h"

namespace quorvex::data {

// What the site has, and the most it may have; 0 is no limit.
class QuorvexStatistic : public EntityOf<QuorvexStatistic> {
 public:
  enum : int {
    _USER_COUNT,
    _USER_MAX_COUNT,
    _DEVICE_COUNT,
    _DEVICE_MAX_COUNT,
    _DOOR_COUNT,
    _DOOR_MAX_COUNT,
    _AG_COUNT,
    _AG_MAX_COUNT,
    _FINGER_COUNT,
    _FINGER_MAX_COUNT,
    _CARD_COUNT,
    _CARD_MAX_COUNT
  };
  static const Fields& fields();
};

// News for operators, such as a release of this server.
class Notice : public EntityOf<Notice> {
 public:
  enum : int { _REGDATE, _NM, _DSCR };
  static const Fields& fields();

  using Entity::save;
  void save(ptree& tree) const override;
};
using NoticePtr = std::shared_ptr<Notice>;

}  // namespace quorvex::data
