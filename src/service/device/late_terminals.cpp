#include "service/device/late_terminals.h"

#include <algorithm>
#include <tuple>

#include "common/logger.h"
#include "service/service_manager.h"

using quorvex::database::Taken;

namespace {

constexpr std::size_t MOST_AGAIN = 500;  // a full terminal refuses all from some user on

void remove(std::vector<std::string>& from, const std::string& id) {
  from.erase(std::remove(from.begin(), from.end(), id), from.end());
}

void logRefusal(std::uint32_t device, const std::vector<std::string>& refused, int code) {
  std::string names;
  for (std::size_t i = 0; i < refused.size() && i < 5; ++i) names += " " + refused[i];
  log(Warning, "SYS") << "device " << device << " refuses " << refused.size() << " records with code " << code
                      << ":" << names;
}

}  // namespace

void LateTerminals::noticed(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  terminals_[device].late = true;
}

void LateTerminals::returned(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal& terminal = terminals_[device];
  terminal.late = true;
  if (terminal.silent) terminal.until = terminal.again = Clock::now();
}

bool LateTerminals::isFilled(std::uint32_t device) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto terminal = terminals_.find(device);
  return terminal != terminals_.end() && terminal->second.filled;
}

void LateTerminals::startsAnew(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal anew;
  anew.late = true;
  for (const auto& [name, kind] : terminals_[device].kinds)  // which somebody may still be waiting for
    if (kind.deleteAll) anew.kinds[name] = {kind.losses, true};
  terminals_[device] = std::move(anew);
}

// What each is sent

bool LateTerminals::Plan::operator<(const Plan& other) const {
  return std::tie(taken, from, deleteAll, alone, again) <
         std::tie(other.taken, other.from, other.deleteAll, other.alone, other.again);
}

LateTerminals::Plan LateTerminals::planFor(SyncKind kind, const Taken& taken) {
  Plan plan;
  plan.taken = plan.from = taken.version;
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto terminal = terminals_.find(taken.device);
  if (terminal == terminals_.end()) return plan;
  const auto found = terminal->second.kinds.find(kind);
  if (found == terminal->second.kinds.end()) return plan;
  Kind& known = found->second;
  if (known.losses != taken.losses) {
    terminal->second.kinds.erase(found);
    return plan;
  }
  plan.deleteAll = known.deleteAll;
  plan.alone = known.alone;
  if (terminal->second.retries && kind != SyncKind::Users) {  // of rules there are few: all of them again
    known.refused.clear();
    known.sent.reset();
  }
  plan.from = std::max(taken.version, known.sent);
  if (terminal->second.retries)
    plan.again.assign(known.refused.begin(),
                      known.refused.begin() + std::min(known.refused.size(), MOST_AGAIN));
  return plan;
}

void LateTerminals::sent(SyncKind kind, const Taken& taken, const Plan& plan, std::uint32_t upTo) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Kind& known = terminals_[taken.device].kinds[kind];
  if (known.losses != taken.losses) known = {};
  known.losses = taken.losses;
  // Meanwhile it may have refused what these rows follow.
  if (std::max(taken.version, known.sent) >= plan.from)
    known.sent = std::max(known.sent, std::optional(upTo));
}

void LateTerminals::sentStep(const std::vector<std::uint32_t>& devices, Clock::duration building) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (const std::uint32_t device : devices) terminals_[device].filled = true;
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

// It has not taken everything behind this version.
void LateTerminals::goBack(const Cargo& cargo, Kind& kind) {
  if (!cargo.first || !kind.sent) return;
  if (*cargo.first == 0)
    kind.sent.reset();
  else
    kind.sent = std::min(*kind.sent, *cargo.first - 1);
}

void LateTerminals::refuse(const DeviceRequest::PacketCode& frame, Terminal& terminal,
                           std::vector<std::string>& refused) {
  const Cargo& cargo = *frame.cargo;
  Kind& kind = terminal.kinds[cargo.kind];
  if (cargo.ids.size() > 1) {
    kind.alone = std::max(kind.alone, cargo.last + 1);
    return goBack(cargo, kind);
  }
  for (const std::string& id : cargo.ids) {
    remove(kind.refused, id);
    kind.refused.push_back(id);
    refused.push_back(id);
  }
  terminal.silent = frame.code == TimedOut;
  terminal.code = frame.code;
}

void LateTerminals::take(const DeviceRequest::PacketCode& frame, bool endedTheLink, Terminal& terminal,
                         std::vector<std::string>& refused) {
  const Cargo& cargo = *frame.cargo;
  Kind& kind = terminal.kinds[cargo.kind];
  if (frame.code == 0) {
    if (!kind.refused.empty())
      for (const std::string& id : cargo.ids) remove(kind.refused, id);
  } else if (cargo.what == Cargo::DeleteAll) {
    kind.deleteAll = frame.code == Busy;
  } else if (endedTheLink && (cargo.ids.size() == 1 || cargo.ids.front() == kind.brokeOver)) {
    // Perhaps. One record comes again by itself then, and at the second time after a pause. Many are divided.
    refuse(frame, terminal, refused);
    terminal.silent = cargo.ids.front() != kind.brokeOver;
    kind.brokeOver = cargo.ids.front();
  } else if (endedTheLink) {
    kind.brokeOver = cargo.ids.front();
    goBack(cargo, kind);
  } else if (frame.code == NotConnected || frame.code == Busy) {
    goBack(cargo, kind);
  } else {
    refuse(frame, terminal, refused);
  }
}

// When it is sent once more what it refuses.
void LateTerminals::planRetry(Terminal& terminal, bool refusesAny, bool tookSome,
                              Clock::time_point now) const {
  const bool retried = std::exchange(terminal.retries, false);
  if (!refusesAny) {
    terminal.again = {};
    terminal.pause = {};
    terminal.silent = false;
    terminal.code = 0;
  } else if (retried || terminal.again == Clock::time_point()) {
    const auto longest = (terminal.silent ? 1 : 60) * minute_;
    terminal.pause = std::clamp<Clock::duration>(2 * terminal.pause, minute_, longest);
    terminal.again = now + terminal.pause;
  } else if (terminal.silent && tookSome) {
    terminal.again = now;  // it speaks again
  }
}

LateTerminals::Next LateTerminals::left(const DeviceRequest::Leaver& leaver, const Answer& answer) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Terminal& terminal = terminals_[leaver.device];
  const auto now = Clock::now();
  bool away = false, busy = false, divided = false, tookSome = false;
  std::vector<std::string> refused;
  // What is known of it may have been forgotten while this was on its way.
  for (const auto& goal : leaver.goals) terminal.kinds.try_emplace(goal.kind, Kind{goal.before.losses});
  std::map<SyncKind, const Cargo*> unanswered;  // the first one, when the link ended
  for (const auto& frame : leaver.frames)
    if (frame.brokeOff && frame.cargo) unanswered.insert({frame.cargo->kind, frame.cargo.get()});
  // Refusals last: who takes the members of a group, but not the group, refuses it.
  for (const bool good : {true, false})
    for (const auto& frame : leaver.frames) {
      if (!frame.cargo || (frame.code == 0) != good) continue;
      const auto first = unanswered.find(frame.cargo->kind);
      take(frame, first != unanswered.end() && first->second == frame.cargo.get(), terminal, refused);
      away |= frame.code == NotConnected;
      busy |= frame.code == Busy;
      divided |= !good && frame.cargo->ids.size() > 1;
      tookSome |= good && frame.cargo->what == Cargo::Rows;
    }
  bool refusesAny = false;
  for (auto& [name, kind] : terminal.kinds) {
    refusesAny |= !kind.refused.empty();
    // From here on the database tells it better.
    if (kind.refused.empty() && !answer.busy) kind.sent.reset();
  }
  if (answer.sentAll) terminal.filled = false;
  if (!refused.empty()) logRefusal(leaver.device, refused, terminal.code);
  planRetry(terminal, refusesAny, tookSome, now);
  terminal.busy = busy ? terminal.busy + 1 : 0;

  const auto after = [&](Clock::duration wait) -> Next {
    terminal.late = true;
    terminal.until = now + wait;
    return {std::chrono::ceil<std::chrono::milliseconds>(wait)};
  };
  if (away) {
    after({});  // over its next link, if it hasn't that already
    return {{}, NotConnected};
  }
  if (!answer.noted) {  // it would be sent the same for ever
    after(minute_);
    return {{}, 800};
  }
  if (busy)
    return after(std::min<Clock::duration>((1 << std::min(terminal.busy - 1, 5)) * minute_ / 20, minute_));
  if (divided) return after({});
  if (leaver.unfinished) {
    if (tookSome || refused.empty()) {
      after({});
      terminal.wantsStep = true;
      return {std::chrono::ceil<std::chrono::milliseconds>(std::max(nextStep() - now, Clock::duration()))};
    }
    after(terminal.again - now);  // it is full
  } else if (answer.lacks && !refusesAny) {
    // Mostly that was on its way meanwhile. But nothing is sent for ever, and no change puts off the rest.
    if (!answer.sentAll) return after(std::max(Clock::duration(), terminal.until - now));
    return after(++terminal.rounds < 5 ? Clock::duration() : minute_);
  }
  terminal.rounds = 0;
  const int code = terminal.code;
  if (!terminal.late && !refusesAny && !answer.busy) terminals_.erase(leaver.device);
  return {{}, code};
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
    terminals_[device].late = true;
    terminals_[device].wantsStep = false;  // it may lack something new besides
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
    terminal.retries = terminal.again != Clock::time_point() && terminal.again <= now;
    terminal.late = terminal.wantsStep = false;
    due.push_back(device);
  }
  return due;
}
