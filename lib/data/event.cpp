#include "data/event.h"

#include "data/query.h"
#include "data/search_clause.h"

namespace quorvex::data {

const Fields& EventType::fields() {
  static const Fields fields{{_CODE, "EVT", Int32, "code", Short},
                             {_NAME, "NM", Text, "name", Short},
                             {_DSCR, "DSCR", Text, "description"},
                             {_ALERTABLE, "ALTBL", Flag, "alertable"},
                             {_ENABLE_ALERT, "PDFDALM", Flag, "enable_alert"},
                             {_ALERT_NAME, "ALTNM", Text, "alert_name"},
                             {_ALERT_MESSAGE, "ALTMSG", Text, "alert_message"}};
  return fields;
}

bool EventType::written(int index) const {
  return (index != _CODE && index != _NAME) || getValueInt(_CODE) != 0;
}

const Fields& ImageData::fields() {
  static const Fields fields{{_IMAGE_LOG_UID, "IMGLGUID", Int32, "id", Short},
                             {_IMAGE_DATA, "IMGDAT", Base64, "image_data", Short},
                             {_IMAGE_TYPE, "IMGTYP", Text, "image_type"}};
  return fields;
}

const Fields& LogEvent::fields() {
  static const Fields fields{
      {_ID, "EVTLGUID", Int32, "id", Short},
      {_SERVER_DATETIME, "SRVDT", Time, "server_datetime"},
      {_DEVICE_DATETIME, "DEVDT", Seconds, "datetime"},
      {_CARD_SLOT, "CRDSL", Int32, "parameter"},
      {_TNA_KEY, "TNAKEY", Int32, "tna_key"},
      {_DEVICE_LOG_IDX, "DEVLGIDX", UInt32, "index"},
      {_USER_ID, "USRID", Text, "user_id.user_id"},
      {_USER_NAME, "USRNM", Text, "user_id.name", Joined},
      {_USER_GROUP_ID, "USRGRUID", Int32, "user_group_id.id", Joined},
      {_USER_GROUP_NAME, "UGRNM", Text, "user_group_id.name", Joined},
      {_DEVICE_UID, "DEVUID", UInt32, "device_id.id"},
      {_DEVICE_NAME, "DEVNM", Text, "device_id.name", Joined},
      {_EVENT_ID, "EVT", Int32, "event_type_id.code"},
      {_EVENT_NAME, "EVTNM", Text, "event_type_id.name", Joined},
      {_IMAGE_LOG_ID, "IMGLGUID", Reference, "image_id", 0, part<&LogEvent::image_>(ImageData::_IMAGE_DATA)},

      // Only to search and sort by.
      {_DOOR_ID, "DRUID", Int32, "door_id.id", NoLoad | NoSave},
      {_DOOR_NAME, "DRNM", Text, "door_id.name", NoLoad | NoSave | Joined},
      {_ZONE_ID, "ZNUID", Int32, "zone_id.id", NoLoad | NoSave},
      {_ZONE_NAME, "ZNNM", Text, "zone_id.name", NoLoad | NoSave | Joined}};
  return fields;
}

void LogEvent::save(ptree& tree, const std::vector<std::string>& columns) const {
  columns.empty() ? Entity::save(tree) : Entity::save(tree, columns);
}

std::string LogEvent::getQueryFromCondition(const Condition& condition, std::vector<std::string>& bound) {
  return renderCondition(searchField(fields(), condition.getColumn()), condition, bound);
}

std::string LogEvent::getQueryFromSortOrder(const SortOrder& order) {
  return renderOrder(searchField(fields(), order.getColumn()), order);
}

const Fields& LogTableIdx::fields() {
  static const Fields fields{{_ID, "TABLEIDXUID", Int32, "id", Short},
                             {_LOG_TABLE, "LGTABLENM", Text, "log_table"},
                             {_LOG_IMAGE_TABLE, "LGIMGDATTABLENM", Text, "log_image_table"},
                             {_LOG_ALARM_TRACE_TABLE, "LGALMTRSTRCTABLENM", Text, "log_alarm_trans_table"},
                             {_LOG_ALARM_EVENT_TABLE, "ALMEVTTABLENM", Text, "alarm_event_table"},
                             {_START_DATETIME, "STTDT", Time, "start_date"},
                             {_END_DATETIME, "ENDDT", Time, "end_date"},
                             {_IS_CURRENT, "ISCUR", Text, "is_current"}};
  return fields;
}

}  // namespace quorvex::data
