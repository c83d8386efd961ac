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

}  // namespace

void LateTerminals::noticed(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  terminals_[device].late = true;
}

void LateTerminals::startsAnew(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  terminals_[device] = {};
  terminals_[device].late = true;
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

// What each has answered

void LateTerminals::take(const DeviceRequest::PacketCode& frame, Terminal& terminal,
                         std::vector<std::string>& refused) const {
  const Cargo& cargo = *frame.cargo;
  Kind& kind = terminal.kinds[cargo.kind];
  if (frame.code == 0) {
    if (!kind.refused.empty())
      for (const std::string& id : cargo.ids) remove(kind.refused, id);
  } else if (cargo.what == Cargo::DeleteAll) {
    kind.deleteAll = frame.code == Busy;
  } else if (frame.code == NotConnected || frame.code == Busy) {
    kind.sent.reset();
  } else if (cargo.ids.size() > 1) {
    kind.alone = std::max(kind.alone, cargo.last + 1);
    kind.sent.reset();
  } else {
    for (const std::string& id : cargo.ids) {
      remove(kind.refused, id);
      kind.refused.push_back(id);
      refused.push_back(id);
    }
    terminal.code = frame.code;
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
  // Refusals last: who takes the members of a group, but not the group, refuses it.
  for (const bool good : {true, false})
    for (const auto& frame : leaver.frames) {
      if (!frame.cargo || (frame.code == 0) != good) continue;
      take(frame, terminal, refused);
      away |= frame.code == NotConnected;
      busy |= frame.code == Busy;
      divided |= !good && frame.cargo->ids.size() > 1;
      tookSome |= good && frame.cargo->what == Cargo::Rows;
    }
  bool refusesAny = false;
  for (auto& [name, kind] : terminal.kinds) {
    refusesAny |= !kind.refused.empty();
    if (kind.refused.empty()) kind.sent.reset();  // from here on the database tells it better
  }
  if (!refused.empty()) {
    std::string names;
    for (std::size_t i = 0; i < refused.size() && i < 5; ++i) names += " " + refused[i];
    log(Warning, "SYS") << "device " << leaver.device << " refuses " << refused.size()
                        << " records with code " << terminal.code << ":" << names;
  }
  const bool retried = std::exchange(terminal.retries, false);
  if (!refusesAny) {
    terminal.again = {};
    terminal.pause = {};
    terminal.code = 0;
  } else if (retried || terminal.again == Clock::time_point()) {
    terminal.pause = std::clamp<Clock::duration>(2 * terminal.pause, minute_, 60 * minute_);
    terminal.again = now + terminal.pause;
  }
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
    if (tookSome || refused.empty()) return after({});
    after(terminal.again - now);  // it is full
  } else if (answer.lacks && !refusesAny) {
    // Mostly that was on its way meanwhile. But nothing is sent for ever, and no change puts off the rest.
    if (!answer.sentAll) return after(std::max(Clock::duration(), terminal.until - now));
    return after(++terminal.rounds < 5 ? Clock::duration() : minute_);
  }
  terminal.rounds = 0;
  const int code = terminal.code;
  if (!terminal.late && !refusesAny) terminals_.erase(leaver.device);
  return {{}, code};
}

// Whose turn it is

bool LateTerminals::anyDue() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return std::any_of(terminals_.begin(), terminals_.end(),
                     [now = Clock::now()](const auto& each) { return each.second.isDue(now); });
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
  const auto now = Clock::now();
  std::vector<std::uint32_t> due;
  for (auto& [device, terminal] : terminals_) {
    if (!terminal.isDue(now) || busy.count(device) > 0) continue;
    terminal.retries = terminal.again != Clock::time_point() && terminal.again <= now;
    terminal.late = false;
    due.push_back(device);
  }
  return due;
}
