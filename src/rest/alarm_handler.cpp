#include "rest/alarm_handler.h"

#include "data/device.h"
#include "database/alarm_helper.h"
#include "rest/device_handler.h"
#include "rest/resource.h"

using namespace rest;
using namespace quorvex::database;
using namespace quorvex::data;

namespace {

// The parameter "id" goes before the id in the path. Without either the last word of the path is no id, so
// nothing is deleted.
Ids idsOf(const WebRequest& request) {
  const Ids ids = getId(request);
  return ids.empty() ? Ids{getIdFromUri(request)} : ids;
}

template <class T>
T loadFor(const WebRequest& request, const std::string& root) {
  auto setting = load<T>(request, root, 702);
  setting.setValue(T::_ID, toNumber(request.id));
  return setting;
}

// --- Trigger actions

void createSet(WebRequest& request) {
  auto set = load<AlarmSet>(request, "TriggerAction", 702);
  require(AlarmHelper::insertAlarmSet(connection(), set), 800);
  answer(request, "TriggerAction", set, inShort);
}

void listSets(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto sets = AlarmHelper::getAlarmSets(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "TriggerAction", total, sets, inFull, Keep);
}

void showSet(WebRequest& request) {
  const AlarmSetPtr set = AlarmHelper::getAlarmSet(connection(), toNumber(request.id));
  if (set) answer(request, "TriggerAction", *set);
}

// For a single one the reply keeps the store's reason to itself.
void requireStored(bool stored) {
  if (!stored) throw Refusal(800);
}

void updateSet(WebRequest& request) {
  requireStored(AlarmHelper::updateAlarmSet(connection(), loadFor<AlarmSet>(request, "TriggerAction")));
}

void deleteSet(WebRequest& request) {
  requireStored(AlarmHelper::deleteAlarmSet(connection(), idsOf(request)));
}

void deleteSets(WebRequest& request) {
  require(AlarmHelper::deleteAlarmSet(connection(), idsOf(request)), 800);
}

}  // namespace

template <class T>
void AlarmHandler::assignSettings(const std::string& path, const std::string& root) {
  using Store = AlarmSettings<T>;
  const auto create = [root](WebRequest& request) {
    auto setting = load<T>(request, root, 702);
    const bool stored = Store::insert(connection(), setting);
    answer(request, root, setting, inShort);
    require(stored, 800);
  };
  const auto list = [root](WebRequest& request) {
    const auto settings = Store::all(connection());
    answerList(request, root, settings.size(), settings, inFull, Keep);
  };
  const auto show = [root](WebRequest& request) {
    answer(request, root, Store::one(connection(), toNumber(request.id)));
  };
  const auto update = [root](WebRequest& request) {
    require(Store::update(connection(), loadFor<T>(request, root)), 800);
    if constexpr (std::is_same_v<T, OutputSignal>) {  // of which terminals have copies
      post(TASK_SYNC_DOOR);
      DeviceHandler::sendDueSettings(Device::TriggerBlock);
    }
  };
  const auto remove = [](WebRequest& request) { require(Store::remove(connection(), idsOf(request)), 800); };
  assign(path, {create, list, 103, remove});
  assign(path + "/\\d+", {103, show, update, remove});
}

void AlarmHandler::assignMapper() {
  assign("/api/trigger_actions", {createSet, listSets, 103, deleteSets});
  assign("/api/trigger_actions/\\d+", {103, showSet, updateSet, deleteSet});
  assignSettings<OutputSignal>("/api/setting/output_signals", "OutputSignal");
  assignSettings<AlarmMessage>("/api/setting/alarm_messages", "AlarmMessage");
  assignSettings<AlarmSound>("/api/setting/alarm_sounds", "AlarmSound");
  assignSettings<AlarmSmtp>("/api/setting/alarm_smtps", "AlarmSmtp");
  assignSettings<AlarmEmail>("/api/setting/alarm_emails", "AlarmEmail");
}
