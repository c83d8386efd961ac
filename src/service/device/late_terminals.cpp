#include "service/device/late_terminals.h"

#include <algorithm>

#include "service/service_manager.h"

void LateTerminals::returned(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal& terminal = terminals_[device];
  terminal.late = true;
  if (!terminal.refused) terminal.until = {};
}

void LateTerminals::noticed(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  terminals_[device].late = true;
}

void LateTerminals::failed(std::uint32_t device, bool refused, bool again) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal& terminal = terminals_[device];
  terminal.late = true;
  terminal.refused = refused;
  const bool longAlone = !again && terminal.alone != terminal.alone.zero();
  if (!longAlone) terminal.alone = std::clamp<Clock::duration>(2 * terminal.alone, minute_, 60 * minute_);
  const auto until = Clock::now() + (longAlone ? minute_ : terminal.alone);
  terminal.until = longAlone ? std::min(terminal.until, until) : until;
}

void LateTerminals::missed(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = terminals_.find(device);
  if (found != terminals_.end()) found->second.until = {};
}

void LateTerminals::tookSome(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal& terminal = terminals_[device];
  terminal.late = true;
  terminal.until = std::min(terminal.until, Clock::now() + minute_);
}

bool LateTerminals::hasRefused(std::uint32_t device) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = terminals_.find(device);
  return found != terminals_.end() && found->second.refused;
}

void LateTerminals::succeeded(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = terminals_.find(device);
  if (found == terminals_.end()) return;
  if (found->second.late)  // for something else
    found->second = {true};
  else
    terminals_.erase(found);
}

bool LateTerminals::anyDue() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return std::any_of(terminals_.begin(), terminals_.end(), [now = Clock::now()](const auto& each) {
    return each.second.late && each.second.until <= now;
  });
}

void LateTerminals::bringUpToDate() {
  if (!anyDue() || asked_.exchange(true)) return;
  const auto task = ServiceTask::createTask(TASK_SYNC_ALL);
  task->setRequester(ServiceBase::Device);
  ServiceManager::instance()->postRequest(task);
}

void LateTerminals::bringUpToDate(std::uint32_t device) {
  noticed(device);
  bringUpToDate();
}

std::vector<std::uint32_t> LateTerminals::takeDue(const std::set<std::uint32_t>& busy) {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<std::uint32_t> due;
  for (auto& [device, terminal] : terminals_) {
    if (!terminal.late || terminal.until > Clock::now() || busy.count(device) > 0) continue;
    terminal.late = false;
    due.push_back(device);
  }
  return due;
}
