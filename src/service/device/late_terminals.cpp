#include "service/device/late_terminals.h"

#include <algorithm>

#include "common/logger.h"
#include "service/service_manager.h"

namespace {

void logRefusal(std::uint32_t device, const std::vector<std::string>& refused, int code) {
  std::string names;
  for (std::size_t i = 0; i < refused.size() && i < 5; ++i) names += " " + refused[i];
  log(Warning, "SYS") << "device " << device << " refuses " << refused.size() << " records with code " << code
                      << ":" << names;
}

}  // namespace

LateTerminals::Terminal& LateTerminals::at(std::uint32_t device) {
  return terminals_.try_emplace(device, Terminal{Refusals(minute_)}).first->second;
}

void LateTerminals::noticed(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  at(device).late = true;
}

void LateTerminals::returned(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal& terminal = at(device);
  terminal.late = true;
  if (!terminal.refusals.silent()) return;
  terminal.refusals.retrySilent(Clock::now());
  terminal.retryAt = terminal.until = Clock::now();
}

bool LateTerminals::isFilled(std::uint32_t device) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto terminal = terminals_.find(device);
  return terminal != terminals_.end() && terminal->second.filled;
}

void LateTerminals::startsAnew(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal& terminal = at(device);
  terminal.refusals.forget();
  terminal = Terminal{std::move(terminal.refusals)};
  terminal.late = true;
}

// What each is sent

LateTerminals::Plan LateTerminals::planFor(SyncKind kind, const Taken& taken, bool change) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal& terminal = at(taken.device);
  const bool retries = terminal.retries && !change;
  return terminal.refusals.planFor(kind, taken, retries ? Clock::now() : Clock::time_point());
}

void LateTerminals::sent(SyncKind kind, const Taken& taken, const Plan& plan, std::uint32_t upTo) {
  const std::lock_guard<std::mutex> lock(mutex_);
  at(taken.device).refusals.sent(kind, taken, plan, upTo);
}

void LateTerminals::sentStep(const std::vector<std::uint32_t>& devices, Clock::duration building) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (const std::uint32_t device : devices) at(device).filled = true;
  stepBuilt_ = Clock::now();
  stepBuilding_ = building;
}

// With the lock held. To build a step takes as long as to send it to dozens of terminals. So whoever has
// taken one waits for the others, to share the next with them: the longer the more they are, and hardly for a
// few slow ones.
LateTerminals::Clock::time_point LateTerminals::nextStep() const {
  const auto others = std::count_if(terminals_.begin(), terminals_.end(),
                                    [](const auto& each) { return each.second.filled; });
  return stepBuilt_ + stepBuilding_ * others / 10;
}

// What each has answered

// The first line that is true of a terminal says when it is sent more. Whichever that is, what it refuses is
// tried again at its own time: see Refusals.
//
//   away                 with its next link; at once if it has that already
//   not noted            after a minute: it is sent the same again
//   busy                 after 3 s, doubled up to a minute
//   divided              at once
//   more to come         with the next step
//   full                 after a minute
//   lacks something new  at once; from the fifth round on after a minute
//   refuses              when refusals are tried again
//   has all              never
LateTerminals::Next LateTerminals::left(const DeviceRequest::Leaver& leaver, const Answer& answer) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto now = Clock::now();
  Terminal& terminal = at(leaver.device);
  const Refusals::Outcome outcome = terminal.refusals.answered(leaver, answer.moreOnTheWay, now);
  const bool refuses = terminal.refusals.any();
  const int code = terminal.refusals.code();
  if (!outcome.refused.empty()) logRefusal(leaver.device, outcome.refused, code);
  const bool retried = answer.sentAll && std::exchange(terminal.retries, false);
  if (outcome.tookSome && !retried) terminal.refusals.retrySilent(now);
  terminal.retryAt = terminal.refusals.retryAt();
  terminal.timesBusy = outcome.busy ? terminal.timesBusy + 1 : 0;
  if (answer.sentAll) terminal.filled = false;

  const auto after = [&](Clock::duration wait, int why = 0) -> Next {
    terminal.late = true;
    terminal.until = now + wait;
    if (why != 0) return {{}, why};
    return {std::chrono::ceil<std::chrono::milliseconds>(wait)};
  };
  // No change puts off the rest, or brings it on.
  const auto rest = answer.sentAll ? Clock::duration() : std::max(Clock::duration(), terminal.until - now);
  const bool full = leaver.unfinished && !outcome.tookSome && !outcome.refused.empty();
  if (outcome.away) return after({}, NotConnected);
  if (!answer.noted) return after(minute_, 800);
  if (outcome.busy)
    return after(std::min(minute_, minute_ / 20 * (1 << std::min(terminal.timesBusy - 1, 5))));
  if (outcome.divided) return after({});
  if (leaver.unfinished && !full) {
    after(rest);
    terminal.wantsStep = true;
    return {std::chrono::ceil<std::chrono::milliseconds>(std::max(nextStep() - now, rest))};
  }
  if (full) {
    terminal.rounds = 0;
    return after(answer.sentAll ? minute_ : rest, code);
  }
  if (answer.lacks && !refuses) {  // mostly that was on its way meanwhile
    return after(answer.sentAll && ++terminal.rounds >= 5 ? minute_ : rest);
  }
  terminal.rounds = 0;
  if (refuses) return {{}, code};
  if (!terminal.late && !answer.moreOnTheWay) terminals_.erase(leaver.device);
  return {};
}

// Whose turn it is

bool LateTerminals::anyDue() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto now = Clock::now();
  const bool steps = nextStep() <= now;
  return std::any_of(terminals_.begin(), terminals_.end(),
                     [&](const auto& each) { return each.second.isDue(now, steps); });
}

void LateTerminals::bringUpToDate() {
  if (!anyDue() || asked_.exchange(true)) return;
  const auto task = ServiceTask::createTask(TASK_SYNC_ALL);
  task->setRequester(ServiceBase::Device);
  ServiceManager::instance()->postRequest(task);
}

void LateTerminals::bringUpToDate(std::uint32_t device) {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    at(device).late = true;
    at(device).wantsStep = false;  // it may lack something new besides
  }
  bringUpToDate();
}

std::vector<std::uint32_t> LateTerminals::takeDue(const std::set<std::uint32_t>& busy) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto now = Clock::now();
  const bool steps = nextStep() <= now;
  std::vector<std::uint32_t> due;
  for (auto& [device, terminal] : terminals_) {
    if (!terminal.isDue(now, steps) || busy.count(device) > 0) continue;
    terminal.retries = terminal.retryIsDue(now);
    terminal.late = terminal.wantsStep = false;
    due.push_back(device);
  }
  return due;
}
