#include "monitoring/event_manager.h"

#include "common/logger.h"
#include "database/log_helper.h"

namespace monitoring {
namespace {

using namespace quorvex;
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
  return notices;
}

}  // namespace monitoring
