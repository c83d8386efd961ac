#include "monitoring/event_manager.h"

#include "common/logger.h"
#include "data/date_time_util.h"
#include "database/alarm_helper.h"
#include "database/log_helper.h"

namespace monitoring {
namespace {

using namespace quorvex;
using data::DateTimeUtil;
using data::EventType;
using data::LogEvent;
using database::LogHelper;
using database::StoredEvent;

std::string imageBehind(std::string_view payload) {
  const std::string_view rest = payload.substr(QX2Event::SIZE);
  const std::string_view jpeg = "\xFF\xD8\xFF";
  return std::string(rest.substr(0, jpeg.size()) == jpeg ? rest : "");
}

ptree treeOf(StoredEvent& stored) {
  ptree tree;
  stored.event.setValue(LogEvent::_CARD_SLOT, 0);  // which terminals do not report
  stored.event.save(tree);
  stored.type.save(tree.put_child("event_type_id", ptree()));
  return tree;
}

std::string named(const std::string& name, const std::string& id) {
  return name.empty() || id.empty() ? name + id : name + " (" + id + ")";
}

// 2015-03-04 05:06:07 UTC, FORCED_OPEN_ALARM, Gate (1001), Ann (7)
std::string lineOf(const StoredEvent& stored) {
  const LogEvent& event = stored.event;
  std::string line =
      DateTimeUtil::toSimpleString(event.getValueDateTime(LogEvent::_DEVICE_DATETIME)) + " UTC";
  const std::string type = stored.type.getValueString(EventType::_NAME);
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

void addTriggers(database::Connection* connection, const StoredEvent& stored, const ptree& event,
                 EventNotices& notices) {
  const auto device = static_cast<std::uint32_t>(stored.event.getValueInt(LogEvent::_DEVICE_UID));
  const auto type = static_cast<int>(stored.event.getValueInt(LogEvent::_EVENT_ID));
  for (const data::AlarmSetPtr& set :
       database::AlarmHelper::getTriggeredAlarmSets(connection, device, stored.doors, type)) {
    addToMessage(*set, lineOf(stored));
    ptree notice, action;
    ptree& trigger = notice.put_child("TriggerAction", ptree());
    set->saveMandatory(trigger);
    trigger.put_child("event_id", event);
    set->getAlarmAction().save(action);
    notices.triggers.emplace_back(std::move(notice), std::move(action));
  }
}

}  // namespace

std::optional<EventNotices> EventManager::handleEvent(database::Connection* connection, std::uint32_t device,
                                                      std::string_view payload) {
  if (payload.size() < QX2Event::SIZE) {
    log(Error, "SYS") << "live event : invalid payload";
    return std::nullopt;
  }
  std::optional<StoredEvent> stored =
      LogHelper::insertEvent(connection, device, payload.substr(0, QX2Event::SIZE), imageBehind(payload));
  if (!stored) {
    log(Error, "SYS") << "live event : not stored, device " << device;
    return std::nullopt;
  }
  EventNotices notices;
  const ptree event = treeOf(*stored);
  notices.event.put_child("Event", event);
  if (stored->alert) {
    notices.alert.put_child("Alert.event_id", event);
    notices.alert.put("Alert.status", "0");
  }
  try {
    addTriggers(connection, *stored, event, notices);
  } catch (const std::exception& e) {  // the event itself must be told all the same
    log(Error, "SYS") << "alarm sets : " << e.what();
  }
  return notices;
}

}  // namespace monitoring
