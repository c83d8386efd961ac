#include "service/device/device_service.h"

#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "service/device/device_connection.h"
#include "service/device/device_status.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/service_manager.h"

using quorvex::Configuration;
using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using quorvex::database::SyncHelper;
using quorvex::database::SyncKind;
using quorvex::database::syncKinds;

DeviceService::DeviceService(std::chrono::milliseconds second) : second_(second) {
  tasks_.callback = [this](const DeviceRequestPtr& request, const packet_ptr& frame, int code) {
    requests_.sendNext(request, frame, code);
  };
  requests_.completed = [this](const DeviceRequest& request, const Outcome& outcome) {
    handleRequestComplete(request, outcome);
  };
}

// Start and stop

void DeviceService::onInitialize() {
  // Doors can still be opened from here when nothing can be stored. Devices follow within a minute.
  if (!DeviceHelper::setDeviceDoorStatus(connection(), 0))
    log(Error, "SYS") << "doors keep the status of the last run";
}

void DeviceService::start() {
  ServiceBase::start();
  const auto& settings = Configuration::instance();
  const LinkSettings links{settings.terminalKey(), settings.isPacketEncryptionEnabled(), second_};
  links_.listen(settings.serverAddress(), settings.serverPort(), links);
  udp_.open(links);
  threads_.start();
  ServiceManager::instance()->registerService(shared_from_this());
  // Only now: a terminal that is ready has the service post tasks to itself.
  links_.accept();
  request(ServiceTask::createTask(TASK_RESTORE_CONNECTION));
  log(Info, "SYS") << "device service is started";
}

void DeviceService::stop() {
  ServiceBase::stop();
  threads_.stop();
  links_.stop();
  udp_.stop();
  requests_.clear();
  ServiceManager::instance()->unregisterService(id());
}

// Tasks

void DeviceService::request(ServiceTaskPtr task) {
  const auto work = [this, task] { handleTaskRequest(task); };
  if (concernsRecords(task->command()))
    threads_.synchronisation.post(work);
  else if (task->command() == TASK_REFRESH_DEVICE_STATUS)
    threads_.records.post(work);
  else if (task->command() == TASK_SET_CONFIG)
    threads_.settings.post(work);
  else if (task->command() == TASK_RUN_ACTION)
    threads_.alarms.post(work);
  else
    threads_.main.post(work);
}

void DeviceService::response(ServiceTaskPtr task) {
  threads_.main.post([this, task] { events_.goOn(task); });
}

void DeviceService::handleTaskRequest(const ServiceTaskPtr& task) {
  log(Debug, "SYS") << "handle device task: " << task->str();
  DeviceRequestPtr request;
  try {
    switch (task->command()) {
      case TASK_CONNECT_DEVICE:
        taskConnectDevice(task->parameter());
        break;
      case TASK_DISCONNECT_DEVICE:
        taskDisconnectDevice(task->parameter());
        break;
      case TASK_RESTORE_CONNECTION:
        taskRestoreConnection();
        break;
      case TASK_GET_WAITING_DEVICES:
        task->setResult(links_.getDevices(DeviceConnection::Waiting));
        break;
      case TASK_START_LOG_MONITORING:
        task->setRequester(id());
        [[fallthrough]];
      case TASK_UPLOAD_LOG:
        if (task->requester() == id()) events_.begin(*task);
        break;
      case TASK_SYNC_ALL:
        if (task->requester() == id() && !fillInLateTerminals(*task)) return;
        break;
    }
    if (tasks_.handleCallbackTask(task)) return;
    request = tasks_.handleTask(task);
    if (request && request->goals.empty() && concernsRecords(task->command())) noteLosses(*request);
  } catch (...) {
    task->setResponseCode(logException());
    request = nullptr;
  }
  if (request && (request->openConnection || !request->isEmpty() || !request->goals.empty()))
    requests_.send(request);
  else
    ServiceManager::instance()->postResponse(task);
}

void DeviceService::taskConnectDevice(const ptree& parameter) {
  const ptree* device = findChild(parameter, "Device");
  if (!device)
    log(Error, "NET") << "can not connect: no device object";
  else
    links_.connect(*device);
}

void DeviceService::taskDisconnectDevice(const ptree& parameter) {
  const DeviceSession session = links_.findSession(idOf(parameter, "Device.id"));
  if (session.link && session.master == 0) session.link->close();
}

// Comes every minute. Also finds out what has changed in the database without a word to terminals.
void DeviceService::taskRestoreConnection() {
  for (const auto& device : DeviceHelper::getDevicesToConnect(connection())) {
    const std::uint32_t id = device->getValueInt(Device::_DEVICE_ID);
    if (!links_.findSession(id).link)
      links_.connect(id, device->getValueString(Device::_IP), device->getValueInt(Device::_DEVICE_PORT));
  }
  for (const DeviceSession& session : links_.directSessions()) {
    const bool known = DeviceHelper::stillExist(connection(), session.link->id());
    if (known && session.link->status() == DeviceConnection::Waiting)
      statusChanged(session.link, DeviceConnection::Ready);
    if (!known && session.link->expel()) {
      for (const std::uint32_t slave : links_.removeSlaves(session.link->id())) refreshStatus(slave);
      refreshStatus(session.link->id());
    }
  }
  for (const auto& [device, status] : DeviceHelper::getDeviceStatuses(connection()))
    if ((status != 0) != links_.isReachable(device)) refreshStatus(device);  // it could not be stored
  noticeLateTerminals();
  late_.bringUpToDate();
  events_.uploadUnstored();
}

// It may be a thousand devices: the operator, who has his answer, does not wait for them.
void DeviceService::handleRequestComplete(const DeviceRequest& request, const Outcome& outcome) {
  for (const auto& [device, code] : outcome) refreshStatus(device);
  noteProgress(request, outcome);
  for (const std::uint32_t device : request.closeDevices) {
    log(Debug, "NET") << "close connection: " << device;
    const DeviceSession session = links_.findSession(device);
    if (session.link) session.link->close();
  }
}

// Terminals come and go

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
  postOwnTask(TASK_UPDATE_DEVICE, id);
  if (Configuration::instance().fetchesEvents()) postOwnTask(TASK_UPLOAD_LOG, id);
}

// The status first: nobody who has an answer from the terminal's last moments sees it as connected.
void DeviceService::handleClosedStatus(const DeviceConnectionPtr& link) {
  for (const std::uint32_t device : links_.removeLink(link))
    if (DeviceHelper::stillExist(connection(), device)) refreshStatus(device);
  requests_.linkClosed(link);
}

// What comes from them

void DeviceService::packetReceived(const DeviceConnectionPtr& link, const packet_ptr& frame) {
  if (frame->isResponse()) return requests_.received(frame, link);
  // A terminal speaks for itself and its slaves.
  const bool own = links_.findSession(frame->getUInt32(QX2_DEVICE)).link == link;
  if (own && frame->getUInt16(QX2_CMD) == QX2_CMD_NOTIFY_EVENT)
    events_.received(link, frame);
  else
    log(Warning, "NET") << "unexpected message of " << link->id() << ": " << frame->str();
}

void DeviceService::packetReceived(const packet_ptr& answer) {
  requests_.received(answer, nullptr);
}

// Terminals that are behind

void DeviceService::noteProgress(const DeviceRequest& request, const Outcome& outcome) {
  const ServiceTask& task = *request.task();
  if (task.command() == TASK_UPDATE_DEVICE) late_.returned(idOf(task.parameter(), "Device.id"));
  if (task.command() == TASK_FINGERPRINT_FORMAT_CHANGED) post(TASK_SYNC_USER);
  if (!recordsWhatItDid(request)) return;
  if (!concernsRecords(task.command())) return late_.bringUpToDate();  // these were settings

  const bool ours = task.requester() == id();
  for (const auto& [device, code] : outcome) {
    if (request.goals.empty()) {
      late_.noticed(device);  // it was emptied
    } else if (code == 0) {
      request.unfinished.count(device) ? late_.tookSome(device) : late_.succeeded(device);
    } else if (code != 1001) {
      late_.failed(device, code != 1003 && !request.isLost(device), ours);
    } else {
      if (!ours) late_.missed(device);
      if (links_.isConnectedDevice(device)) late_.returned(device);  // while this was sent over its last link
    }
  }
  late_.bringUpToDate();
}

// For what nobody has told them of.
void DeviceService::noticeLateTerminals() {
  std::set<std::uint32_t> late;
  for (const SyncKind kind : syncKinds) {
    if (kind == SyncKind::Users && !Configuration::instance().sendsUsers()) continue;
    const auto behind =
        SyncHelper::getDevicesToSync(connection(), kind, SyncHelper::getLastVersion(connection(), kind));
    late.insert(behind.begin(), behind.end());
  }
  for (const std::uint32_t device : requests_.busyTerminals()) late.erase(device);
  for (const std::uint32_t device : late) {
    if (!links_.isConnectedDevice(device)) continue;
    late_.noticed(device);
    refreshStatus(device);
  }
}

// False when there is none. People who are only on a terminal wait there for their import, so it is never
// emptied.
bool DeviceService::fillInLateTerminals(ServiceTask& task) {
  late_.taskBegins();  // first, so that whoever is busy until just now is not forgotten
  const bool withUsers = Configuration::instance().sendsUsers();
  const auto due = late_.takeDue(requests_.busyTerminals());
  ptree parameter;
  ptree& rows = parameter.put_child("DeviceCollection.rows", ptree());
  try {
    for (const std::uint32_t device : due)
      if (links_.isConnectedDevice(device) && (DeviceHelper::needToSyncDevice(connection(), device) ||
                                               SyncHelper::haveDataToSync(connection(), device, withUsers))) {
        rows.push_back({"", ptree()})->second.put("id", device);
        if (late_.hasRefused(device)) parameter.put("SyncOption.whole", true);
      }
  } catch (...) {
    for (const std::uint32_t device : due) late_.noticed(device);
    throw;
  }
  const bool any = !rows.empty();
  task.setParameter(std::move(parameter));
  return any;
}
