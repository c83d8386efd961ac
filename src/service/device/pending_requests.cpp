#include "service/device/pending_requests.h"

#include "common/logger.h"
#include "service/device/device_connection.h"
#include "service/device/device_connection_manager.h"
#include "service/device/device_packet_handler.h"
#include "service/device/device_status.h"
#include "service/device/device_threads.h"
#include "service/device/device_tools.h"
#include "service/device/record_kinds.h"
#include "service/device/udp_connection.h"
#include "service/service_manager.h"

// Sending

void PendingRequests::add(const DeviceRequestPtr& request) {
  log(Debug, "SYS") << "send device request: " << request->str();
  {
    // First, since the answer may be quick.
    const std::lock_guard<std::mutex> lock(mutex_);
    pending_[request->sequence()] = request;
  }
  watch(request, request->timeout * second_);
  // Mostly all have taken it by then. Who has not must not count as up to date for as long as that lasts.
  if (request->records != Records::Untouched)
    threads_.main.postAfter(second_, [weak = std::weak_ptr<DeviceRequest>(request)] {
      if (const DeviceRequestPtr request = weak.lock()) refreshStatus(request->devicesWithoutAnswer());
    });
}

void PendingRequests::send(const DeviceRequestPtr& request) {
  add(request);
  if (!request->openConnection) return transmit(request);
  request->open(nullptr);
  links_.connect(request->task()->parameter().get_child("Device"), [this, request](int code) {
    request->setTaskCode(code);
    close(request);
  });
}

void PendingRequests::open(const DeviceRequestPtr& request) {
  request->open([this, request = request.get()] {
    if (threads_.main.stopped()) throw std::runtime_error("the service stops");
    links_.sendRequest(*request);
  });
  add(request);
}

void PendingRequests::close(const DeviceRequestPtr& request) {
  request->close();
  changed(request);
}

void PendingRequests::breakOff(const DeviceRequestPtr& request, int code) {
  log(Info, "SYS") << "callback task error : " << code;
  request->brokeOff = true;
  request->setTaskCode(code);
  request->failAll(TimedOut);
  close(request);
}

void PendingRequests::transmit(const DeviceRequestPtr& request) {
  if (request->udp) {
    for (const packet_ptr& frame : request->requestPackets())
      if (!udp_.send(frame)) request->refused(frame, NotAccepted);
  } else {
    links_.sendRequest(*request);
  }
  changed(request);
}

// Answers, and what comes in place of them

void PendingRequests::received(const packet_ptr& part, const DeviceConnectionPtr& link) {
  for (const DeviceRequestPtr& request : all()) {
    if (!request->awaits(part, link.get())) continue;
    const packet_ptr answer = request->handleReceivedPacket(part);
    if (!answer) return;
    const int task = request->task()->command();
    const std::uint16_t command = answer->getUInt16(QX2_CMD);
    const bool manyUsers = task == TASK_GET_ALL || command == QX2_CMD_GET_USER;
    // As JSON a long list of records takes much memory, so they are read one at a time. A short one waits for
    // nobody: until it is read, its terminal may be sent no further changes.
    constexpr std::size_t longList = 1 << 16;
    const bool isLong =
        !manyUsers && answer->packetSize() > longList && findCommands(&RecordCommands::get, command);
    // Nothing follows a list that is only long, and its terminal goes on being heard.
    const auto backlog = link && !isLong ? link->backlog(answer->packetSize()) : nullptr;
    const auto work = [this, request, answer, backlog] { handlePacket(request, answer); };
    if (command == QX2_CMD_GET_LOG || command == QX2_CMD_START_LOG_MON) return threads_.events.post(work);
    // What a terminal has taken of its settings counts behind what it had said of them before.
    if (task == TASK_UPDATE_DEVICE || command == QX2_CMD_SET_CONFIG) return threads_.records.post(work);
    if (manyUsers || isLong) return threads_.users.post(work);
    return work();
  }
  // It is still at what was given up, and comes to the rest after that. Others could say so for ever.
  const std::uint32_t device = part->getUInt32(QX2_DEVICE);
  if (link && links_.findSession(device).link == link)
    for (const DeviceRequestPtr& request : all()) request->showSign(device);
  log(Debug, "NET") << "nobody waits for: " << part->str();
}

void PendingRequests::handlePacket(const DeviceRequestPtr& request, const packet_ptr& answer) {
  int code = 0;
  try {
    if (const std::uint16_t question = answers_.questionAfter(*request, answer)) {
      const packet_ptr frame = request->askInstead(answer, question);
      if (frame) links_.send(*request, frame);
      return changed(request);
    }
    code = answers_.handlePacket(*request, answer);
  } catch (...) {
    code = logException();
  }
  request->setPacketCode(answer, code);
  changed(request);
}

void PendingRequests::linkClosed(const DeviceConnectionPtr& link, const std::vector<std::uint32_t>& devices) {
  for (const DeviceRequestPtr& request : all()) {
    request->failLink(link.get(), NotConnected);
    for (const std::uint32_t device : devices) request->endWait(device, NotConnected);
    changed(request);
  }
}

void PendingRequests::watch(const DeviceRequestPtr& request, std::chrono::milliseconds time) {
  const auto due = std::chrono::steady_clock::now() + time;
  threads_.main.postAfter(time, [this, due, weak = std::weak_ptr<DeviceRequest>(request)] {
    const DeviceRequestPtr request = weak.lock();
    if (!request || !isPending(request)) return;
    // When the server has been busy, what came in time is still to be read.
    if (std::chrono::steady_clock::now() - due > second_) return watch(request, second_);
    handleTimeout(request);
  });
}

void PendingRequests::handleTimeout(const DeviceRequestPtr& request) {
  if (request->openConnection) {
    request->setTaskCode(TimedOut);
    return close(request);
  }
  watch(request, request->giveUpSilent(second_));
  changed(request);
}

// Terminals leave, and the last one ends the request

void PendingRequests::changed(const DeviceRequestPtr& request) {
  if (request->allRefused()) request->setTaskCode(NotConnected);
  if (!request->hasChanged()) return;
  const bool writes = request->records != Records::Untouched || !request->settings.empty();
  (writes ? threads_.records : threads_.main).post([this, request] { goOn(request); });
}

void PendingRequests::goOn(const DeviceRequestPtr& request) {
  const auto leavers = request->takeLeavers();
  try {
    if (!leavers.empty()) left(*request, leavers);
  } catch (...) {  // what was not noted is sent again
    const int code = logException();
    request->brokeOff = true;
    request->setTaskCode(code);
    request->letGo(leavers);
    for (const auto& leaver : leavers) request->endWait(leaver.device, code);
  }
  const bool finished = request->finish();
  if (request->isOver()) {
    log(Debug, "SYS") << "device request complete: " << request->str();
    const std::lock_guard<std::mutex> lock(mutex_);
    pending_.erase(request->sequence());
  }
  if (!finished) return;
  try {
    ended(*request);
  } catch (...) {
    request->task()->setResponseCode(logException());
  }
  ServiceManager::instance()->postResponse(request->task());
}

void PendingRequests::endWaits(std::uint32_t device, int code) {
  for (const DeviceRequestPtr& request : all())
    if (request->endWait(device, code)) changed(request);
}

// All of them

bool PendingRequests::isPending(const DeviceRequestPtr& request) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return pending_.count(request->sequence()) > 0;
}

std::vector<DeviceRequestPtr> PendingRequests::all() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<DeviceRequestPtr> requests;
  for (const auto& [sequence, request] : pending_) requests.push_back(request);
  return requests;
}

std::set<std::uint32_t> PendingRequests::busyTerminals(const DeviceRequest* besides) const {
  std::set<std::uint32_t> busy;
  for (const DeviceRequestPtr& request : all())
    if (request->records != Records::Untouched && request.get() != besides) busy.merge(request->devices());
  return busy;
}

std::set<std::uint32_t> PendingRequests::awaitedTerminals() const {
  std::set<std::uint32_t> awaited;
  for (const DeviceRequestPtr& request : all()) awaited.merge(request->awaited());
  return awaited;
}

void PendingRequests::clear() {
  pending_.clear();
}
