#include "service/device/device_service.h"

#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "database/due_settings.h"
#include "service/device/device_connection.h"
#include "service/device/device_status.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/service_manager.h"

using quorvex::Configuration;
using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using quorvex::database::getDueSettings;

namespace {

void addAnswers(const DeviceRequest& request, ServiceTask& task) {
  ptree answers;
  ptree& rows = answers.put_child("DeviceResponse.rows", ptree());
  bool good = true;
  for (const auto& frame : request.packetCodes()) {
    if (!frame.ended) continue;
    ptree& row = rows.push_back({"", ptree()})->second;
    row.put("id", frame.device);
    row.put("code", frame.code);
    good = good && frame.code == 0;
  }
  answers.put("DeviceResponse.result", good);
  task.addResult(answers);
}

}  // namespace

DeviceService::DeviceService(std::chrono::milliseconds second) : second_(second) {
  requests_.left = [this](DeviceRequest& request, const auto& leavers) { progress_.left(request, leavers); };
  requests_.ended = [this](const DeviceRequest& request) { handleRequestEnd(request); };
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
  // Before anybody comes, who would be sent twice what is on its way.
  handleTaskRequest(ServiceTask::createTask(TASK_RESTORE_CONNECTION));
  // Only now: a terminal that is ready has the service post tasks to itself.
  links_.accept();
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
  switch (deviceCommandOf(task->command()).lane) {
    case Lane::Synchronisation:
      return threads_.synchronisation.post(work);
    case Lane::Settings:
      return threads_.settings.post(work);
    case Lane::Statuses:
      return threads_.records.post(work);
    case Lane::Alarms:
      return threads_.alarms.post(work);
    case Lane::Main:
      return threads_.main.post(work);
  }
}

void DeviceService::response(ServiceTaskPtr task) {
  threads_.main.post([this, task] { events_.goOn(task); });
}

void DeviceService::handleTaskRequest(const ServiceTaskPtr& task) {
  log(Debug, "SYS") << "handle device task: " << task->str();
  DeviceRequestPtr request, begun;
  const std::function<void(const DeviceRequestPtr&)> begin = [&](const DeviceRequestPtr& made) {
    begun = made;
    requests_.open(made);
  };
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
        if (task->requester() == id() && !progress_.fillIn(*task)) return;
        break;
    }
    const DeviceCommand& command = deviceCommandOf(task->command());
    if (command.make) request = command.make({task, command, links_, progress_.late, begin});
    if (request && request->records == Records::Removed) noteLosses(*request);
  } catch (...) {
    const int code = logException();
    if (begun) return requests_.breakOff(begun, code);
    task->setResponseCode(code);
    request = nullptr;
  }
  if (begun)
    requests_.close(begun);
  else if (request && (request->openConnection || !request->isEmpty()))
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

// Comes every minute, and with new cards. Also finds out what has changed in the database without a word to
// terminals.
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
  std::set<std::uint32_t> doubtful;  // perhaps their status could not be stored
  for (const auto& [device, status] : DeviceHelper::getDeviceStatuses(connection()))
    if (status == 2 || (status != 0) != links_.isReachable(device)) doubtful.insert(device);
  refreshStatus(doubtful);
  bringSettingsUpToDate();
  progress_.noticeLateTerminals();
  progress_.late.bringUpToDate();
  events_.uploadUnstored();
}

// Once a minute, however many cards are registered: who is slow would be asked again with each of them.
void DeviceService::bringSettingsUpToDate() {
  const auto now = std::chrono::steady_clock::now();
  auto last = settingsChecked_.load();
  if (now - last < 30 * second_ || !settingsChecked_.compare_exchange_strong(last, now)) return;
  for (const DeviceSession& session : links_.directSessions()) {
    if (session.link->status() != DeviceConnection::Ready) continue;
    const std::uint32_t device = session.link->id();
    if (session.link->untold)
      postOwnTask(TASK_UPDATE_DEVICE, device);
    else if (!getDueSettings(connection(), device).fields)  // else it is being asked for its own first
      sendDueSettings(device);                              // and those of its slaves
  }
}

void DeviceService::handleRequestEnd(const DeviceRequest& request) {
  ServiceTask& task = *request.task();
  addAnswers(request, task);
  std::set<std::uint32_t> changed;
  for (const std::uint32_t device : completeSettings(request, links_)) changed.insert(device);
  switch (task.command()) {
    case TASK_UPDATE_DEVICE: {
      const std::uint32_t device = idOf(task.parameter(), "Device.id");
      changed.insert(device);
      progress_.late.returned(device);
      progress_.late.bringUpToDate();
      const bool untold = task.responseCode() != 0;
      const DeviceSession session = links_.findSession(device);
      if (session.link && session.master == 0) session.link->untold = untold;
      if (session.link && untold && !getDueSettings(connection(), device).fields) sendDueSettings(device);
      break;
    }
    case TASK_SYNC_ALL: {
      if (request.brokeOff) break;  // the task's code says why
      const bool all = task.result().get("DeviceResponse.result", false) &&
                       task.parameter().get("DeviceCollectionExcluded.total", 0) == 0;
      task.setResponseCode(all ? 0 : 1);
      break;
    }
    case TASK_REGISTER_DEVICE:  // only now masters know their new slaves
      for (const std::uint32_t device : idsOf(task.parameter().get_child("DeviceCollection.rows")))
        sendDueSettings(device);
      break;
    case TASK_IMPORT_USERS_FROM_DEVICE:  // all of them lack the new users
      for (const std::uint32_t device : links_.getConnectedDevices()) changed.insert(device);
      break;
  }
  refreshStatus(changed);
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
  const auto devices = links_.removeLink(link);
  refreshStatus({devices.begin(), devices.end()});
  requests_.linkClosed(link, devices);
}

// What comes from them

void DeviceService::packetReceived(const DeviceConnectionPtr& link, const packet_ptr& frame) {
  if (frame->isResponse()) return requests_.received(frame, link);
  // A terminal speaks for itself and its slaves.
  const bool own = links_.findSession(frame->getUInt32(QX2_DEVICE)).link == link;
  if (own && frame->getUInt16(QX2_CMD) == QX2_CMD_NOTIFY_EVENT)
    events_.received(link, frame);
  else
    log(link->oddMessage.exchange(true) ? Debug : Warning, "NET")
        << "unexpected message of " << link->id() << ": " << frame->str();
}

void DeviceService::packetReceived(const packet_ptr& answer) {
  requests_.received(answer, nullptr);
}
