#include "service/device/pending_requests.h"

#include "common/logger.h"
#include "service/device/device_connection.h"
#include "service/device/device_packet_handler.h"
#include "service/device/device_status.h"
#include "service/device/device_tasks.h"
#include "service/device/device_threads.h"
#include "service/device/udp_connection.h"
#include "service/protocol/commands.h"
#include "service/service_manager.h"

using quorvex::ptree;

// Sending

void PendingRequests::send(const DeviceRequestPtr& request) {
  log(Debug, "SYS") << "send device request: " << request->str();
  {
    // First, since the answer may be quick.
    const std::lock_guard<std::mutex> lock(mutex_);
    pending_[request->sequence()] = request;
  }
  watch(request, request->timeout * second_);
  // Mostly all have taken it by then. Who has not must not count as up to date for as long as that lasts.
  if (concernsRecords(request->task()->command()))
    threads_.main.postAfter(second_, [weak = std::weak_ptr<DeviceRequest>(request)] {
      if (const DeviceRequestPtr request = weak.lock())
        for (const std::uint32_t device : request->devicesWithoutAnswer()) refreshStatus(device);
    });
  transmit(request);
}

void PendingRequests::transmit(const DeviceRequestPtr& request) {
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

void PendingRequests::sendNext(const DeviceRequestPtr& request, const packet_ptr& frame, int code) {
  if (frame) {
    if (threads_.main.stopped()) throw std::runtime_error("the service stops");
    if (isPending(request)) return transmit(request);
    log(Info, "SYS") << "start task : " << frame->getUInt32(QX2_DEVICE);
    return send(request);
  }
  if (code != 0) {
    log(Info, "SYS") << "callback task error : " << code;
    request->brokeOff = true;
    request->setTaskCode(code);
    request->failAll(1003);
  }
  completeIfDone(request);
}

// Answers, and what comes in place of them

void PendingRequests::received(const packet_ptr& part, const DeviceConnectionPtr& link) {
  for (const DeviceRequestPtr& request : all()) {
    if (!request->awaits(part, link.get())) continue;
    const packet_ptr answer = request->handleReceivedPacket(part);
    if (!answer) return;
    const auto backlog = link ? link->backlog(answer->packetSize()) : nullptr;
    const auto work = [this, request, answer, backlog] { handlePacket(request, answer); };
    switch (answer->getUInt16(QX2_CMD)) {
      case QX2_CMD_GET_LOG:
      case QX2_CMD_START_LOG_MON:
        return threads_.events.post(work);
      case QX2_CMD_GET_USER:
        return threads_.users.post(work);
      default:
        return request->task()->command() == TASK_UPDATE_DEVICE ? threads_.records.post(work) : work();
    }
  }
  log(Debug, "NET") << "nobody waits for: " << part->str();
}

void PendingRequests::handlePacket(const DeviceRequestPtr& request, const packet_ptr& answer) {
  int code = 0;
  try {
    code = answers_.handlePacket(*request, answer);
  } catch (...) {
    code = logException();
  }
  request->setPacketCode(answer, code);
  completeIfDone(request);
}

void PendingRequests::linkClosed(const DeviceConnectionPtr& link) {
  for (const DeviceRequestPtr& request : all()) {
    request->failLink(link.get(), 1001);
    completeIfDone(request);
  }
}

void PendingRequests::watch(const DeviceRequestPtr& request, std::chrono::milliseconds time) {
  const auto due = std::chrono::steady_clock::now() + time;
  threads_.main.postAfter(time, [this, due, weak = std::weak_ptr<DeviceRequest>(request)] {
    const DeviceRequestPtr request = weak.lock();
    if (!request) return;
    // When the server has been busy, what came in time is still to be read.
    if (std::chrono::steady_clock::now() - due > second_) return watch(request, second_);
    handleTimeout(request);
  });
}

void PendingRequests::handleTimeout(const DeviceRequestPtr& request) {
  if (!isPending(request)) return;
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

// Completion

void PendingRequests::completeIfDone(const DeviceRequestPtr& request) {
  if (request->allRefused()) request->setTaskCode(1001);
  if (request->isComplete()) complete(request);
}

void PendingRequests::complete(const DeviceRequestPtr& request) {
  (recordsWhatItDid(*request) ? threads_.records : threads_.main).post([this, request] {
    answerTask(request);
  });
}

void PendingRequests::answerTask(const DeviceRequestPtr& request) {
  if (!request->finish()) return;
  log(Debug, "SYS") << "device request complete: " << request->str();
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    pending_.erase(request->sequence());
  }
  const ServiceTaskPtr& task = request->task();
  Outcome outcome;
  std::vector<std::uint32_t> next;
  try {
    outcome = completeTask(*request, links_);
    next = devicesOfNextStep(*request, outcome);
  } catch (...) {
    task->setResponseCode(logException());
  }
  if (!next.empty()) {
    request->unfinished.clear();
    ptree parameter = task->parameter(), rows;
    for (const std::uint32_t device : next) rows.push_back({"", ptree()})->second.put("id", device);
    parameter.put_child("DeviceCollection.rows", rows);
    parameter.put("SyncOption.clean", false);
    task->setParameter(std::move(parameter));
    // Before others learn that these terminals are free, and send them the same.
    ServiceManager::instance()->postRequest(task);
    return completed(*request, outcome);
  }
  ServiceManager::instance()->postResponse(task);
  completed(*request, outcome);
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

std::set<std::uint32_t> PendingRequests::busyTerminals() const {
  std::set<std::uint32_t> busy;
  for (const DeviceRequestPtr& request : all())
    if (concernsRecords(request->task()->command()))
      for (const auto& [device, command, code] : request->packetCodes()) busy.insert(device);
  return busy;
}

void PendingRequests::clear() {
  pending_.clear();
}
