#include "service/device/terminal_events.h"

#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "database/due_settings.h"
#include "database/log_helper.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "monitoring/event_manager.h"
#include "service/device/device_connection.h"
#include "service/device/device_status.h"
#include "service/device/device_tasks.h"
#include "service/device/device_threads.h"
#include "service/device/late_terminals.h"
#include "service/protocol/commands.h"
#include "service/service_manager.h"

using quorvex::Configuration;
using quorvex::ptree;
using quorvex::database::DeviceHelper;
using quorvex::database::forgetWhatItTold;
using quorvex::database::LogHelper;
using quorvex::database::requireStored;
using quorvex::database::SyncHelper;

namespace {

constexpr int CONFIGURATION_RESET = 0x4500;  // the event

// Whether one of these events, after that index, says that the terminal has lost its settings and all
// records. It then counts as never synchronised. Called before the events are stored: when the process ends
// in between, they are fetched again.
bool noteReset(std::uint32_t device, std::uint32_t lastIndex, std::string_view events) {
  for (; events.size() >= QX2Event::SIZE; events.remove_prefix(QX2Event::SIZE)) {
    const QX2Event event = QX2Event::read(events);
    if (event.code != CONFIGURATION_RESET || event.deviceId != device || event.logIndex <= lastIndex)
      continue;
    if (!SyncHelper::resetLastSyncStatus(connection(), {device}))
      throw DeviceRequestException("cannot note a reset");
    return true;
  }
  return false;
}

}  // namespace

// The log

void TerminalEvents::begin(const ServiceTask& task) {
  const std::lock_guard<std::mutex> lock(mutex_);
  lastTask_[idOf(task.parameter(), "Device.id")] = task.sequence();
}

void TerminalEvents::goOn(const ServiceTaskPtr& task) {
  log(Info, "SYS") << "response task: " << task->str();
  const bool upload = task->command() == TASK_UPLOAD_LOG;
  if (!upload && task->command() != TASK_START_LOG_MONITORING) return;
  if (!isLast(*task)) return;

  const std::uint32_t device = idOf(task->parameter(), "Device.id");
  switch (task->responseCode()) {
    case 0:
      if (upload) postOwnTask(TASK_START_LOG_MONITORING, device);
      break;
    case 1:  // there is more
      postOwnTask(TASK_UPLOAD_LOG, device, 0, true);
      break;
    case TimedOut:
    case Busy: {  // the terminal is busy, and says so at once
      const int retry = task->parameter().get("retry", 0);
      log(Error, "SYS") << "error on upload log (Start monitoring): " << task->str() << " retry: " << retry;
      threads_.main.postAfter(5 * second_, [this, task, device, retry] {
        if (isLast(*task)) postOwnTask(task->command(), device, retry + 1);
      });
      break;
    }
    case NotConnected:
    case NotAccepted:  // the terminal is gone, has no log, or has another one
      break;
    default:  // It must tell what happens from now on. Its log may be long, so the limit stays.
      if (upload) post(TASK_START_LOG_MONITORING, task->parameter());
      uploadLater(device);
  }
}

bool TerminalEvents::isLast(const ServiceTask& task) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto last = lastTask_.find(idOf(task.parameter(), "Device.id"));
  return last != lastTask_.end() && last->second == task.sequence();
}

void TerminalEvents::uploadLater(std::uint32_t device) {
  if (!Configuration::instance().fetchesEvents()) return;  // then somebody asks for them
  const std::lock_guard<std::mutex> lock(mutex_);
  unstored_.insert(device);
}

void TerminalEvents::uploadUnstored() {
  if (!LogHelper::hasRoom(connection())) return;
  std::set<std::uint32_t> unstored;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    unstored.swap(unstored_);
  }
  for (const std::uint32_t device : unstored)
    if (links_.isConnectedDevice(device)) postOwnTask(TASK_UPLOAD_LOG, device);
}

int TerminalEvents::store(const DeviceRequest& request, const packet_ptr& answer) {
  constexpr std::size_t FULL_PORTION = 1000;
  const std::string_view records = answer->payload();
  const std::uint32_t device = answer->getUInt32(QX2_DEVICE);
  const std::size_t count = records.size() / QX2Event::SIZE;
  if (records.size() % QX2Event::SIZE != 0) {
    log(Error, "SYS") << "bulk log : invalid payload";
    return 800;
  }
  // After a lost piece the later ones are lost too: the last index that is stored says where to go on.
  if (const int lost = request.packetCode(answer)) return lost;

  // When the last known event was asked for and none comes, or another stands in its place, this is another
  // log. An operator may have emptied it, but a spare with a shorter one looks the same.
  const std::uint32_t last = LogHelper::getLastLogIndex(connection(), device);
  const bool fromLast = last > 0 && answer->getUInt16(QX2_CMD) == QX2_CMD_GET_LOG &&
                        asksForLastEvent(request.task()->parameter());
  if (fromLast && (records.empty() ? answer->getUInt16(QX2_TOTAL) == 0
                                   : QX2Event::read(records).logIndex <= last &&
                                         !LogHelper::isStored(connection(), device, records))) {
    threads_.synchronisation.post([this, device, last] { startAnew(device, last); });
    return request.task()->requester() == ServiceBase::Device ? NotAccepted : 1;  // the rest comes by itself
  }
  if (records.empty()) {
    log(Debug, "SYS") << "no pending event";
    return 0;
  }

  log(Debug, "SYS") << "log count " << count;
  const bool reset = noteReset(device, last, records);
  if (reset) requireStored(forgetWhatItTold(connection(), device));
  if (!LogHelper::insertBulkEventLog(connection(), device, records)) return 800;
  if (reset) {  // while it was away
    refreshStatus(device);
    postOwnTask(TASK_UPDATE_DEVICE, device);
    late_.bringUpToDate(device);
  }
  // Without progress the same events would be asked for for ever.
  const bool more = count == FULL_PORTION && LogHelper::getLastLogIndex(connection(), device) > last;
  return more ? 1 : 0;
}

// The terminal is another one, or has lost its memory: its log is read from the start, and it is sent all
// that the site has. On the synchronisation lane, since what the thread of events writes may go with the
// power.
void TerminalEvents::startAnew(std::uint32_t device, std::uint32_t lastIndex) {
  try {
    if (LogHelper::getLastLogIndex(connection(), device) != lastIndex) return;  // it was by now
    log(Warning, "SYS") << "another event log than before, device " << device;
    quorvex::database::Transaction transaction(connection());
    if (!transaction.finish(SyncHelper::resetLastSyncStatus(connection(), {device}) &&
                            forgetWhatItTold(connection(), device) &&
                            LogHelper::forgetLastLogIndex(connection(), device)))
      return uploadLater(device);
  } catch (...) {
    logException();
    return uploadLater(device);
  }
  postOwnTask(TASK_UPLOAD_LOG, device);
  postOwnTask(TASK_UPDATE_DEVICE, device);
  late_.bringUpToDate(device);
}

// Events as they come

void TerminalEvents::received(const DeviceConnectionPtr& link, const packet_ptr& frame) {
  if (frame->payload().size() < QX2Event::SIZE) {
    log(link->oddEvent.exchange(true) ? Debug : Warning, "SYS") << "not an event: " << frame->str();
    return;
  }
  threads_.alarms.post([this, device = link->id(), frame, backlog = link->backlog(frame->packetSize())] {
    handleAlarms(device, frame, backlog);
  });
}

// On a thread that stores nothing: a siren waits neither for other terminals' events nor for the database.
void TerminalEvents::handleAlarms(std::uint32_t device, const packet_ptr& frame,
                                  const std::shared_ptr<void>& backlog) {
  monitoring::TriggeredAlarms alarms;
  try {
    alarms = monitoring::EventManager::findAlarms(connection(), device, frame->payload());
  } catch (...) {
    logException();
  }
  for (const ptree& action : alarms.actions) post(TASK_EXECUTE_TRIGGER_ACTION, action);
  threads_.events.post(
      [this, device, frame, backlog, sets = alarms.sets] { handleEvent(device, frame, sets); });
}

// On the thread of events, so that they are kept in the order in which they came.
void TerminalEvents::handleEvent(std::uint32_t device, const packet_ptr& frame,
                                 const std::vector<std::int64_t>& alarmSets) {
  monitoring::EventNotices notices;
  try {
    const std::uint32_t last = LogHelper::getLastLogIndex(connection(), device);
    noteReset(device, 0, frame->payload().substr(0, QX2Event::SIZE));
    notices = monitoring::EventManager::handleEvent(connection(), device, frame->payload(), alarmSets);
    const bool beganAnew = LogHelper::getLastLogIndex(connection(), device) < last;
    if (beganAnew && Configuration::instance().fetchesEvents()) postOwnTask(TASK_UPLOAD_LOG, device);
    handleLineEvent(device, QX2Event::read(frame->payload()));
  } catch (...) {
    logException();
  }
  if (!notices.stored) uploadLater(device);
  if (!notices.event.empty()) post(TASK_NOTIFY_EVENT, notices.event);
  if (!notices.alert.empty()) post(TASK_NOTIFY_ALERT, notices.alert);
  for (const ptree& trigger : notices.triggers) post(TASK_NOTIFY_TRIGGER_ACTION, trigger);
}

// Events that change which devices a terminal has on its RS-485 line.
void TerminalEvents::handleLineEvent(std::uint32_t master, const QX2Event& event) {
  constexpr int SLAVE_CONNECTED = 0x3D00, SLAVE_DISCONNECTED = 0x3E00;
  const std::uint32_t device = event.deviceId;
  const bool slave = device != master && DeviceHelper::getParentDeviceId(connection(), device) == master;
  if (slave && event.code == SLAVE_CONNECTED) {
    links_.addRs485Session(device, master);
    refreshStatus(device);
    sendDueSettings(device);
  } else if (slave && event.code == SLAVE_DISCONNECTED) {
    links_.removeRs485Session(device);
    refreshStatus(device);
  } else if (event.code == CONFIGURATION_RESET && (slave || device == master)) {
    // What is written of this must outlast a pulled plug: else the terminal stays empty.
    threads_.synchronisation.post([this, device] { handleReset(device); });
  }
}

// The terminal has lost its settings, its slaves and all records, and waits for the server to dial it.
void TerminalEvents::handleReset(std::uint32_t device) {
  try {
    quorvex::database::Transaction transaction(connection());
    const auto slaves = DeviceHelper::getSlaveDeviceIds(connection(), device);
    requireStored((slaves.empty() || DeviceHelper::deleteDevice(connection(), slaves)) &&
                  DeviceHelper::resetDevices(connection(), {device}) &&
                  SyncHelper::resetLastSyncStatus(connection(), {device}));
    transaction.finish();
  } catch (...) {
    logException();
    return threads_.main.postAfter(60 * second_, [this, device] {
      threads_.synchronisation.post([this, device] { handleReset(device); });
    });
  }
  links_.removeSlaves(device);
  notifyConfiguration(device);
  late_.bringUpToDate(device);
}
