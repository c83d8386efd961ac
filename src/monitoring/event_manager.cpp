#include "monitoring/event_manager.h"

#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "data/date_time_util.h"
#include "database/alarm_helper.h"
#include "database/log_helper.h"

namespace monitoring {
namespace {

using namespace quorvex;
using data::DateTimeUtil;
using data::EventType;
using data::ImageData;
using data::LogEvent;
using database::AlarmHelper;
using database::LiveEvent;
using database::LogHelper;

void addImage(LogEvent& event, std::string_view payload) {
  const std::string_view rest = payload.substr(QX2Event::SIZE);
  const std::string_view jpeg = "\xFF\xD8\xFF";
  if (rest.substr(0, jpeg.size()) != jpeg) return;
  event.getImageData().setValue(ImageData::_IMAGE_DATA,
                                data::Value(crypto::base64_encode(std::string(rest))));
  event.getImageData().setValue(ImageData::_IMAGE_TYPE, "JPG");
}

ptree treeOf(LiveEvent& live) {
  ptree tree;
  live.event.setValue(LogEvent::_CARD_SLOT, 0);  // which terminals do not report
  live.event.save(tree);
  live.type.save(tree.put_child("event_type_id", ptree()));
  return tree;
}

std::string named(const std::string& name, const std::string& id) {
  return name.empty() || id.empty() ? name + id : name + " (" + id + ")";
}

// 2015-03-04 05:06:07 UTC, FORCED_OPEN_ALARM, Gate (1001), Ann (7)
std::string lineOf(const LiveEvent& live) {
  const LogEvent& event = live.event;
  std::string line =
      DateTimeUtil::toSimpleString(event.getValueDateTime(LogEvent::_DEVICE_DATETIME)) + " UTC";
  const std::string type = live.type.getValueString(EventType::_NAME);
  line += ", " + (type.empty() ? std::to_string(event.getValueInt(LogEvent::_EVENT_ID)) : type);
  line += ", " + named(event.getValueString(LogEvent::_DEVICE_NAME),
                       std::to_string(event.getValueInt(LogEvent::_DEVICE_UID)));
  const std::string user =
      named(event.getValueString(LogEvent::_USER_NAME), event.getValueString(LogEvent::_USER_ID));
  return user.empty() ? line : line + ", " + user;
}

// The message that browsers show and mails carry says what happened.
void addToMessage(data::AlarmSet& set, const std::string& line) {
  data::AlarmMessage& message = set.getAlarmAction().getAlarmDisplayMessage();
  const std::string text = message.getValueString(data::AlarmMessage::_MSG);
  message.setValue(data::AlarmMessage::_MSG, data::Value(text.empty() ? line : text + "\n" + line));
  if (message.getValueString(data::AlarmMessage::_NM).empty())
    message.setValue(data::AlarmMessage::_NM, set.getValue(data::AlarmSet::_NM));
}

void addTriggers(database::Connection* connection, const LiveEvent& live, const ptree& event,
                 const std::vector<std::int64_t>& alarmSets, EventNotices& notices) {
  for (const data::AlarmSetPtr& set : AlarmHelper::read(connection, alarmSets, AlarmHelper::WithSounds)) {
    addToMessage(*set, lineOf(live));
    ptree& trigger = notices.triggers.emplace_back().put_child("TriggerAction", ptree());
    set->saveMandatory(trigger);
    trigger.put_child("event_id", event);
  }
}

}  // namespace

TriggeredAlarms EventManager::findAlarms(database::Connection* connection, std::uint32_t device,
                                         std::string_view payload) {
  const QX2Event record = LogHelper::readRecord(connection, device, payload);
  TriggeredAlarms alarms{AlarmHelper::getTriggeredAlarmSets(connection, record.deviceId, record.code), {}};
  if (alarms.sets.empty()) return alarms;
  const std::string line = lineOf(LogHelper::describe(connection, record));
  for (const data::AlarmSetPtr& set : AlarmHelper::read(connection, alarms.sets, AlarmHelper::ActionsAlone)) {
    addToMessage(*set, line);
    set->getAlarmAction().save(alarms.actions.emplace_back());
  }
  return alarms;
}

EventNotices EventManager::handleEvent(database::Connection* connection, std::uint32_t device,
                                       std::string_view payload, const std::vector<std::int64_t>& alarmSets) {
  const QX2Event record = LogHelper::readRecord(connection, device, payload);
  LiveEvent live = LogHelper::describe(connection, record);
  addImage(live.event, payload);
  EventNotices notices;
  try {
    notices.stored = LogHelper::insertEvent(connection, device, record, live.event);
    if (!notices.stored && LogHelper::hasRoom(connection))
      log(Error, "SYS") << "live event : not stored, device " << device;
  } catch (const std::exception& e) {
    log(Error, "SYS") << "live event : not stored, device " << device << ": " << e.what();
  }

  const ptree event = treeOf(live);
  notices.event.put_child("Event", event);
  if (live.alert) {
    notices.alert.put_child("Alert.event_id", event);
    notices.alert.put("Alert.status", "0");
  }
  try {
    addTriggers(connection, live, event, alarmSets, notices);
  } catch (const std::exception& e) {  // the event itself must be told all the same
    log(Error, "SYS") << "alarm sets : " << e.what();
  }
  return notices;
}

}  // namespace monitoring
