#include "data/output_signal.h"

namespace quorvex::data {

const Fields& OutputSignal::fields() {
  static const Fields fields{
      {_ID, "OUPSIGUID", Int32, "id", Short},      {_NM, "NM", Text, "name", Short},
      {_DLYMS, "DLYMS", Int32, "delay"},           {_CNT, "CNT", Int32, "count"},
      {_ONDRTMS, "ONDRTMS", Int32, "on_duration"}, {_OFFDRTMS, "OFFDRTMS", Int32, "off_duration"}};
  return fields;
}

}  // namespace quorvex::data
