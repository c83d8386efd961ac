#pragma once

#include "data/entity.h"

namespace quorvex::data {

// How an operator likes the browser's pages.
class Preference : public EntityOf<Preference> {
 public:
  enum : int {
    _USER_ID,
    _USER_NAME,
    _LANGUAGE,
    _TIME_ZONE,
    _DEPEND_ON_OS,  // the pages look as the browser's system has it
    _DATE_FORMAT,
    _TIME_FORMAT
  };
  static const Fields& fields();

  static void getDefault(ptree& tree);  // for a user who has none
};
using PreferencePtr = std::shared_ptr<Preference>;

}  // namespace quorvex::data
