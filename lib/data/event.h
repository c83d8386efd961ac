#pragma once

#include "data/entity.h"

namespace quorvex::data {

class Condition;
class SortOrder;

// What terminals report, by code. An alertable type raises an alert for each event while that is enabled.
class EventType : public EntityOf<EventType> {
 public:
  enum : int { _CODE, _NAME, _DSCR, _ALERTABLE, _ENABLE_ALERT, _ALERT_NAME, _ALERT_MESSAGE };
  static const Fields& fields();

 protected:
  bool written(int index) const override;
};
using EventTypePtr = std::shared_ptr<EventType>;

class ImageData : public EntityOf<ImageData> {
 public:
  enum : int { _IMAGE_LOG_UID, _IMAGE_DATA, _IMAGE_TYPE };
  static const Fields& fields();
};

// A record of the event log with the names that belong to its ids. An id is unique only within the month of
// the device's time.
class LogEvent : public EntityOf<LogEvent> {
 public:
  enum : int {
    _ID,
    _EVENT_ID,
    _DEVICE_LOG_IDX,
    _DEVICE_DATETIME,
    _SERVER_DATETIME,
    _DEVICE_UID,
    _USER_ID,
    _DOOR_ID,
    _ZONE_ID,
    _TNA_KEY,
    _CARD_SLOT,
    _IMAGE_LOG_ID,
    _EVENT_NAME,
    _DEVICE_NAME,
    _USER_NAME,
    _USER_GROUP_ID,
    _USER_GROUP_NAME,
    _DOOR_NAME,
    _ZONE_NAME
  };
  static const Fields& fields();

  using Entity::save;
  void save(ptree& tree, const std::vector<std::string>& columns) const;  // without columns all of them

  static std::string getQueryFromCondition(const Condition& condition, std::vector<std::string>& bound);
  static std::string getQueryFromSortOrder(const SortOrder& order);

  ImageData& getImageData() { return image_; }

 private:
  ImageData image_;
};
using LogEventPtr = std::shared_ptr<LogEvent>;

// The tables of one month of the event log.
class LogTableIdx : public EntityOf<LogTableIdx> {
 public:
  enum : int {
    _ID,
    _LOG_TABLE,
    _LOG_IMAGE_TABLE,
    _LOG_ALARM_TRACE_TABLE,
    _LOG_ALARM_EVENT_TABLE,
    _START_DATETIME,
    _END_DATETIME,
    _IS_CURRENT
  };
  static const Fields& fields();
};

}  // namespace quorvex::data
