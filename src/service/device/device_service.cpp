#include "service/device/device_service.h"

#include "common/configuration.h"
#include "common/logger.h"
#include "database/connection_manager.h"
#include "database/device_helper.h"
#include "service/device/device_completion.h"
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
    callbackTaskHandler(request, frame, code);
  };
  answers_.otherLog = [this](std::uint32_t device, std::uint32_t lastIndex) {
    synchronisation_.post([this, device, lastIndex] { startAnew(device, lastIndex); });
  };
  answers_.wasReset = [this](std::uint32_t device) {
    late_.noticed(device);
    refreshStatus(device);
    bringUpToDate();
  };
}

// Start and stop

void DeviceService::onInitialize() {
  DeviceHelper::setDeviceDoorStatus(connection(), 0);
}

void DeviceService::start() {
  ServiceBase::start();
  const auto& settings = Configuration::instance();
  const LinkSettings links{settings.terminalKey(), settings.isPacketEncryptionEnabled(), second_};
  links_.listen(settings.serverAddress(), settings.serverPort(), links);
  udp_.open(links);
  main_.start(5);
  log_.start(1);
  log_.post([] { quorvex::database::ConnectionManager::get()->allowLoss(); });  // events are fetched again
  user_.start(1);
  records_.start(1);
  // What a pulled plug takes of this is asked or sent again.
  records_.post([] { quorvex::database::ConnectionManager::get()->allowLoss(); });
  alarms_.start(1);
  alarms_.post([] { connection(); });  // opened now, and not by the first alarm
  ServiceManager::instance()->registerService(shared_from_this());
  // Only now: a terminal that is ready has the service post tasks to itself.
  links_.accept();
  request(ServiceTask::createTask(TASK_RESTORE_CONNECTION));
  log(Info, "SYS") << "device service is started";
}

void DeviceService::stop() {
  ServiceBase::stop();
  main_.stop();
  log_.stop();
  user_.stop();
  records_.stop();
  alarms_.stop();
  links_.stop();
  udp_.stop();
  pending_.clear();
  ServiceManager::instance()->unregisterService(id());
}

// Tasks

void DeviceService::request(ServiceTaskPtr task) {
  const auto work = [this, task] { handleTaskRequest(task); };
  if (concernsRecords(task->command()))
    synchronisation_.post(work);
  else if (task->command() == TASK_REFRESH_DEVICE_STATUS)
    records_.post(work);
  else if (task->command() == TASK_SET_CONFIG)
    settings_.post(work);
  else if (task->command() == TASK_RUN_ACTION)
    alarms_.post(work);
  else
    main_.post(work);
}

void DeviceService::response(ServiceTaskPtr task) {
  main_.post([this, task] { handleTaskResponse(task); });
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
      case TASK_UPLOAD_LOG: {
        const std::lock_guard<std::mutex> lock(mutex_);
        if (task->requester() == id()) logTasks_[idOf(task->parameter(), "Device.id")] = task->sequence();
        break;
      }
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
    sendRequest(request);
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
  noticeLateTerminals();
  bringUpToDate();
  std::set<std::uint32_t> unstored;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    unstored.swap(unstored_);
  }
  for (const std::uint32_t device : unstored)
    if (links_.isConnectedDevice(device)) request(ownTask(TASK_UPLOAD_LOG, device));
}

// Requests

void DeviceService::sendRequest(const DeviceRequestPtr& request) {
  log(Debug, "SYS") << "send device request: " << request->str();
  {
    // First, since the answer may be quick.
    const std::lock_guard<std::mutex> lock(mutex_);
    pending_[request->sequence()] = request;
  }
  watch(request, request->timeout * second_);
  // Mostly all have taken it by then. Who has not must not count as up to date for as long as that lasts.
  if (concernsRecords(request->task()->command()))
    main_.postAfter(second_, [this, weak = std::weak_ptr<DeviceRequest>(request)] {
      if (const DeviceRequestPtr request = weak.lock())
        for (const std::uint32_t device : request->devicesWithoutAnswer()) refreshStatus(device);
    });
  transmit(request);
}

void DeviceService::transmit(const DeviceRequestPtr& request) {
  if (request->openConnection) {
    return links_.connect(request->task()->parameter().get_child("Device"), [this, request](int code) {
      request->setTaskCode(code);
      complete(request);
    });
  }
  if (request->udp) {
    for (const packet_ptr& frame : request->requestPackets())
      if (!udp_.send(frame)) request->refused(frame, 1002);
  } else {
    links_.sendRequest(*request);
  }
  completeIfDone(request);
}

// For requests whose frames leave while they are being built.
void DeviceService::callbackTaskHandler(const DeviceRequestPtr& request, const packet_ptr& frame, int code) {
  if (frame) {
    if (main_.stopped()) throw std::runtime_error("the service stops");
    const std::uint32_t device = frame->getUInt32(QX2_DEVICE);
    bool first;
    {
      const std::lock_guard<std::mutex> lock(mutex_);
      first = pending_.count(request->sequence()) == 0;
    }
    if (!first) return transmit(request);
    log(Info, "SYS") << "start task : " << device;
    return sendRequest(request);
  }
  if (code != 0) {
    log(Info, "SYS") << "callback task error : " << code;
    request->brokeOff = true;
    request->setTaskCode(code);
    request->failAll(1003);
  }
  completeIfDone(request);
}

void DeviceService::completeIfDone(const DeviceRequestPtr& request) {
  if (request->allRefused()) request->setTaskCode(1001);
  if (request->isComplete()) complete(request);
}

void DeviceService::complete(const DeviceRequestPtr& request) {
  (recordsWhatItDid(*request) ? records_ : main_).post([this, request] { handleRequestComplete(request); });
}

std::vector<DeviceRequestPtr> DeviceService::pendingRequests() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<DeviceRequestPtr> requests;
  for (const auto& [sequence, request] : pending_) requests.push_back(request);
  return requests;
}

void DeviceService::watch(const DeviceRequestPtr& request, std::chrono::milliseconds time) {
  const auto due = std::chrono::steady_clock::now() + time;
  main_.postAfter(time, [this, due, weak = std::weak_ptr<DeviceRequest>(request)] {
    const DeviceRequestPtr request = weak.lock();
    if (!request) return;
    // When the server has been busy, what came in time is still to be read.
    if (std::chrono::steady_clock::now() - due > second_) return watch(request, second_);
    handleRequestTimeout(request);
  });
}

void DeviceService::handleRequestTimeout(const DeviceRequestPtr& request) {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    if (pending_.count(request->sequence()) == 0) return;
  }
  const auto left = request->timeLeft(second_);
  if (left.count() > 0) return watch(request, left);
  if (request->broadcast) {
    log(Debug, "SYS") << "broadcast timeout: " << request->str();
    request->failAll(0);
  } else {
    log(Warning, "SYS") << "request timeout: " << request->str();
    request->failAll(1003);
  }
  complete(request);
}

void DeviceService::handleRequestComplete(const DeviceRequestPtr& request) {
  if (!request->finish()) return;
  log(Debug, "SYS") << "device request complete: " << request->str();
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    pending_.erase(request->sequence());
  }
  const ServiceTaskPtr& task = request->task();
  Outcome outcome;
  try {
    outcome = completeTask(*request, links_);
  } catch (...) {
    task->setResponseCode(logException());
  }
  ServiceManager::instance()->postResponse(task);
  // It may be a thousand devices: the operator does not wait for them.
  for (const auto& [device, code] : outcome) refreshStatus(device);
  noteProgress(*request, outcome);
  for (const std::uint32_t device : request->closeDevices) {
    log(Debug, "NET") << "close connection: " << device;
    const DeviceSession session = links_.findSession(device);
    if (session.link) session.link->close();
  }
}

// Terminals that are behind

void DeviceService::noteProgress(const DeviceRequest& request, const Outcome& outcome) {
  const ServiceTask& task = *request.task();
  if (task.command() == TASK_UPDATE_DEVICE) late_.returned(idOf(task.parameter(), "Device.id"));
  if (task.command() == TASK_FINGERPRINT_FORMAT_CHANGED) post(TASK_SYNC_USER);
  if (!recordsWhatItDid(request)) return;
  if (!concernsRecords(task.command())) return bringUpToDate();  // these were settings

  const bool ours = task.requester() == id();
  for (const auto& [device, code] : outcome) {
    if (request.goals.empty()) {
      late_.noticed(device);  // it was emptied
    } else if (code == 0) {
      late_.succeeded(device);
    } else if (code != 1001) {
      late_.failed(device, code != 1003 && !request.isLost(device), ours);
    } else {
      if (!ours) late_.missed(device);
      if (links_.isConnectedDevice(device)) late_.returned(device);  // while this was sent over its last link
    }
  }
  bringUpToDate();
}

// One task for all of them, which they share with those that come until its turn.
void DeviceService::bringUpToDate() {
  if (!late_.anyDue() || lateAreAsked_.exchange(true)) return;
  const auto task = ServiceTask::createTask(TASK_SYNC_ALL);
  task->setRequester(id());
  request(task);
}

// They are being sent records just now, and may take them yet.
std::set<std::uint32_t> DeviceService::busyTerminals() const {
  std::set<std::uint32_t> busy;
  for (const DeviceRequestPtr& request : pendingRequests())
    if (concernsRecords(request->task()->command()))
      for (const auto& [device, command, code] : request->packetCodes()) busy.insert(device);
  return busy;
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
  for (const std::uint32_t device : busyTerminals()) late.erase(device);
  for (const std::uint32_t device : late) {
    if (!links_.isConnectedDevice(device)) continue;
    late_.noticed(device);
    refreshStatus(device);
  }
}

// False when there is none. People who are only on a terminal wait there for their import, so it is never
// emptied.
bool DeviceService::fillInLateTerminals(ServiceTask& task) {
  lateAreAsked_ = false;
  const bool withUsers = Configuration::instance().sendsUsers();
  const auto due = late_.takeDue(busyTerminals());
  ptree parameter;
  ptree& rows = parameter.put_child("DeviceCollection.rows", ptree());
  try {
    for (const std::uint32_t device : due)
      if (links_.isConnectedDevice(device) && (DeviceHelper::needToSyncDevice(connection(), device) ||
                                               SyncHelper::haveDataToSync(connection(), device, withUsers)))
        rows.push_back({"", ptree()})->second.put("id", device);
  } catch (...) {
    for (const std::uint32_t device : due) late_.noticed(device);
    throw;
  }
  const bool any = !rows.empty();
  task.setParameter(std::move(parameter));
  return any;
}
