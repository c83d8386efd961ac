#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "database/log_helper.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "monitoring/event_manager.h"
#include "service/device/device_connection.h"
#include "service/device/device_service.h"
#include "service/device/device_status.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/service_manager.h"

// What the device service does with what comes from terminals.

using quorvex::Configuration;
using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using quorvex::database::LogHelper;
using quorvex::database::SyncHelper;

// Terminals come and go

void DeviceService::refreshStatus(std::uint32_t device, const ptree& notice) {
  records_.post([this, device, notice] { updateDeviceStatus(links_, device, notice); });
}

void DeviceService::statusChanged(const DeviceConnectionPtr& link, int status) {
  try {
    if (status == DeviceConnection::Closed) return handleClosedStatus(link);
    if (status == DeviceConnection::Waiting && !links_.addSession(link)) return;
    if (!DeviceHelper::stillExist(connection(), link->id())) {
      log(Info, "SYS") << "waiting device: " << link->id();
      return;
    }
    // Here and now, so that what is sent to the terminal next passes. The rest on the link's own strand, so
    // that it never comes after the link's end.
    const bool first = link->admit();
    link->whenOpened([this, link, first](int) { handleReadyStatus(link, first); });
  } catch (...) {
    logException();
  }
}

void DeviceService::handleReadyStatus(const DeviceConnectionPtr& link, bool first) {
  if (link->status() != DeviceConnection::Ready) return;
  const std::uint32_t id = link->id();
  try {
    ptree notice;
    notice.put("device_type_id.id", link->type());
    notice.put("lan.connection_mode", link->dialled() ? 0 : 1);
    refreshStatus(id, notice);
    const auto slaves = first ? DeviceHelper::getSlaveDevices(connection(), id) : DeviceHelper::Devices();
    for (const auto& slave : slaves) {
      const std::uint32_t slaveId = slave->getValueInt(Device::_DEVICE_ID);
      if (links_.addRs485Session(slaveId, id)) refreshStatus(slaveId);
    }
  } catch (...) {
    logException();
  }
  if (!first) return;
  // Also when the database is busy, since the terminal is asked only now.
  request(ownTask(TASK_UPDATE_DEVICE, id));
  if (Configuration::instance().fetchesEvents()) request(ownTask(TASK_UPLOAD_LOG, id));
}

// The status first: nobody who has an answer from the terminal's last moments sees it as connected.
void DeviceService::handleClosedStatus(const DeviceConnectionPtr& link) {
  for (const std::uint32_t device : links_.removeLink(link))
    if (DeviceHelper::stillExist(connection(), device)) refreshStatus(device);
  for (const DeviceRequestPtr& request : pendingRequests()) {
    request->failLink(link.get(), 1001);
    completeIfDone(request);
  }
}

// Answers

void DeviceService::packetReceived(const DeviceConnectionPtr& link, const packet_ptr& frame) {
  if (frame->isResponse()) return received(frame, link);
  // A terminal speaks for itself and its slaves.
  const bool own = links_.findSession(frame->getUInt32(QX2_DEVICE)).link == link;
  if (own && frame->getUInt16(QX2_CMD) == QX2_CMD_NOTIFY_EVENT)
    alarms_.post([this, device = link->id(), frame, backlog = link->backlog(frame->packetSize())] {
      handleAlarms(device, frame, backlog);
    });
  else
    log(Warning, "NET") << "unexpected message of " << link->id() << ": " << frame->str();
}

void DeviceService::packetReceived(const packet_ptr& answer) {
  received(answer, nullptr);
}

void DeviceService::received(const packet_ptr& part, const DeviceConnectionPtr& link) {
  for (const DeviceRequestPtr& request : pendingRequests()) {
    if (!request->awaits(part, link.get())) continue;
    const packet_ptr answer = request->handleReceivedPacket(part);
    if (!answer) return;
    const auto backlog = link ? link->backlog(answer->packetSize()) : nullptr;
    const auto work = [this, request, answer, backlog] { handlePacket(request, answer); };
    switch (answer->getUInt16(QX2_CMD)) {
      case QX2_CMD_GET_LOG:
      case QX2_CMD_START_LOG_MON:
        return log_.post(work);
      case QX2_CMD_GET_USER:
        return user_.post(work);
      default:
        return request->task()->command() == TASK_UPDATE_DEVICE ? records_.post(work) : work();
    }
  }
  log(Debug, "NET") << "nobody waits for: " << part->str();
}

void DeviceService::handlePacket(const DeviceRequestPtr& request, const packet_ptr& answer) {
  int code = 0;
  try {
    code = answers_.handlePacket(*request, answer);
  } catch (...) {
    code = logException();
  }
  request->setPacketCode(answer, code);
  completeIfDone(request);
}

// The event log of a terminal: it uploads what it has in portions, and then sends its events as they come.

void DeviceService::handleTaskResponse(const ServiceTaskPtr& task) {
  log(Info, "SYS") << "response task: " << task->str();
  const bool upload = task->command() == TASK_UPLOAD_LOG;
  if (!upload && task->command() != TASK_START_LOG_MONITORING) return;
  if (!isLastLogTask(*task)) return;

  const std::uint32_t device = idOf(task->parameter(), "Device.id");
  switch (task->responseCode()) {
    case 0:
      if (upload) request(ownTask(TASK_START_LOG_MONITORING, device));
      break;
    case 1:  // there is more
      request(ownTask(TASK_UPLOAD_LOG, device, 0, true));
      break;
    case 1003:
    case 1017: {  // the terminal is busy, and says so at once
      const int retry = task->parameter().get("retry", 0);
      log(Error, "SYS") << "error on upload log (Start monitoring): " << task->str() << " retry: " << retry;
      const ServiceTaskPtr next = ownTask(task->command(), device, retry + 1);
      main_.postAfter(5 * second_, [this, task, next] {
        if (isLastLogTask(*task)) request(next);
      });
      break;
    }
    case 1001:
    case 1002:  // the terminal is gone, has no log, or has another one
      break;
    default:
      uploadLater(device);
  }
}

// Each time that a terminal is ready its log is asked for anew, and what was under way goes no further.
bool DeviceService::isLastLogTask(const ServiceTask& task) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto last = logTasks_.find(idOf(task.parameter(), "Device.id"));
  return last != logTasks_.end() && last->second == task.sequence();
}

void DeviceService::uploadLater(std::uint32_t device) {
  if (!Configuration::instance().fetchesEvents()) return;  // then somebody asks for them
  const std::lock_guard<std::mutex> lock(mutex_);
  unstored_.insert(device);
}

// The terminal is another one, or has lost its memory: its log is read from the start, and it is sent all
// that the site has. On the synchronisation lane, since the log thread's writes may go with the power.
void DeviceService::startAnew(std::uint32_t device, std::uint32_t lastIndex) {
  try {
    if (LogHelper::getLastLogIndex(connection(), device) != lastIndex) return;  // it was by now
    log(Warning, "SYS") << "another event log than before, device " << device;
    quorvex::database::Transaction transaction(connection());
    if (!transaction.finish(SyncHelper::resetLastSyncStatus(connection(), {device}) &&
                            LogHelper::forgetLastLogIndex(connection(), device)))
      return uploadLater(device);
  } catch (...) {
    logException();
    return uploadLater(device);
  }
  request(ownTask(TASK_UPLOAD_LOG, device));
  late_.noticed(device);
  bringUpToDate();
}

// On a thread that stores nothing: a siren waits neither for other terminals' events nor for the database.
void DeviceService::handleAlarms(std::uint32_t device, const packet_ptr& frame,
                                 const std::shared_ptr<void>& backlog) {
  if (frame->payload().size() < QX2Event::SIZE) {
    log(Warning, "SYS") << "not an event: " << frame->str();
    return;
  }
  monitoring::TriggeredAlarms alarms;
  try {
    alarms = monitoring::EventManager::findAlarms(connection(), device, frame->payload());
  } catch (...) {
    logException();
  }
  for (const ptree& action : alarms.actions) post(TASK_EXECUTE_TRIGGER_ACTION, action);
  log_.post([this, device, frame, backlog, sets = alarms.sets] { handleEvent(device, frame, sets); });
}

// On the log thread, so that events are kept in the order in which they came.
void DeviceService::handleEvent(std::uint32_t device, const packet_ptr& frame,
                                const std::vector<std::int64_t>& alarmSets) {
  monitoring::EventNotices notices;
  try {
    const std::uint32_t last = LogHelper::getLastLogIndex(connection(), device);
    noteReset(device, 0, frame->payload().substr(0, QX2Event::SIZE));
    notices = monitoring::EventManager::handleEvent(connection(), device, frame->payload(), alarmSets);
    const bool beganAnew = LogHelper::getLastLogIndex(connection(), device) < last;
    if (beganAnew && Configuration::instance().fetchesEvents()) request(ownTask(TASK_UPLOAD_LOG, device));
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
void DeviceService::handleLineEvent(std::uint32_t master, const QX2Event& event) {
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
    synchronisation_.post([this, device] { handleReset(device); });
  }
}

// The terminal has lost its settings, its slaves and all records.
void DeviceService::handleReset(std::uint32_t device) {
  const auto slaves = DeviceHelper::getSlaveDeviceIds(connection(), device);
  if (!slaves.empty()) DeviceHelper::deleteDevice(connection(), slaves);
  links_.removeSlaves(device);
  DeviceHelper::resetDevices(connection(), {device});
  SyncHelper::resetLastSyncStatus(connection(), {device});
  notifyConfiguration(device);
  late_.noticed(device);
  bringUpToDate();
}
