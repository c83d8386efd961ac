#include "service/device/refusals.h"

#include <algorithm>
#include <numeric>
#include <tuple>

namespace {

constexpr std::size_t MOST_RETRIED = 500;  // a full terminal refuses all from some user on

void remove(std::vector<std::string>& from, const std::string& id) {
  from.erase(std::remove(from.begin(), from.end(), id), from.end());
}

}  // namespace

std::size_t Refusals::count() const {
  return std::accumulate(kinds_.begin(), kinds_.end(), std::size_t{0},
                         [](std::size_t sum, const auto& each) { return sum + each.second.refused.size(); });
}

void Refusals::forget() {
  Refusals anew;
  for (const auto& [name, kind] : kinds_)  // which somebody may still be waiting for
    if (kind.deleteAll) anew.kinds_[name] = {kind.losses, true};
  *this = std::move(anew);
}

// What it is sent

bool Refusals::Plan::operator<(const Plan& other) const {
  return std::tie(taken, from, deleteAll, aloneBelow, retried) <
         std::tie(other.taken, other.from, other.deleteAll, other.aloneBelow, other.retried);
}

Refusals::Plan Refusals::planFor(SyncKind kind, const Taken& taken, bool retries) {
  Plan plan;
  plan.taken = plan.from = taken.version;
  const auto found = kinds_.find(kind);
  if (found == kinds_.end()) return plan;
  Kind& known = found->second;
  if (known.losses != taken.losses) {
    kinds_.erase(found);
    return plan;
  }
  if (retries && kind == SyncKind::Users) {
    const std::size_t count = std::min(known.refused.size(), MOST_RETRIED);
    plan.retried.assign(known.refused.begin(), known.refused.begin() + count);
  } else if (retries) {  // of rules there are few: all of them again
    known.refused.clear();
    known.sentUpTo.reset();
  }
  plan.deleteAll = known.deleteAll;
  plan.aloneBelow = known.aloneBelow;
  plan.from = std::max(taken.version, known.sentUpTo);
  return plan;
}

void Refusals::sent(SyncKind kind, const Taken& taken, const Plan& plan, std::uint32_t upTo) {
  Kind& known = kinds_[kind];
  if (known.losses != taken.losses) known = {taken.losses};
  // Meanwhile it may have refused what these rows follow.
  if (std::max(taken.version, known.sentUpTo) >= plan.from)
    known.sentUpTo = std::max(known.sentUpTo, std::optional(upTo));
}

// What it has answered

Refusals::Outcome Refusals::answered(const DeviceRequest::Leaver& leaver, bool moreOnTheWay) {
  // What is known of it may have been forgotten while this was on its way.
  for (const auto& goal : leaver.goals) kinds_.try_emplace(goal.kind, Kind{goal.before.losses});
  const std::size_t before = count();
  Outcome outcome;
  std::map<SyncKind, const DeviceRequest::PacketCode*> unanswered;  // the first one, when the link ended
  for (const auto& frame : leaver.frames) {
    if (!frame.cargo) continue;
    if (frame.brokeOff) unanswered.insert({frame.cargo->kind, &frame});
    if (frame.code != 0) continue;
    outcome.tookSome |= frame.cargo->what == Cargo::Rows;
    Kind& kind = kinds_[frame.cargo->kind];
    for (const std::string& id : frame.cargo->ids) remove(kind.refused, id);
  }
  // Refusals last: who takes the members of a group, but not the group, refuses it.
  for (const auto& frame : leaver.frames) {
    if (!frame.cargo || frame.code == 0) continue;
    const auto first = unanswered.find(frame.cargo->kind);
    fail(frame, first != unanswered.end() && first->second == &frame, outcome);
  }
  for (auto& [name, kind] : kinds_)  // from here on the database tells it better
    if (kind.refused.empty() && !moreOnTheWay) kind.sentUpTo.reset();
  outcome.caughtUp = count() < before;
  if (!any()) {
    code_ = 0;
    silent_ = false;
  }
  return outcome;
}

void Refusals::fail(const DeviceRequest::PacketCode& frame, bool endedTheLink, Outcome& outcome) {
  const Cargo& cargo = *frame.cargo;
  Kind& kind = kinds_[cargo.kind];
  outcome.away |= frame.code == NotConnected;
  outcome.busy |= frame.code == Busy;
  outcome.divided |= cargo.ids.size() > 1;
  if (cargo.what == Cargo::DeleteAll) {
    kind.deleteAll = frame.code == Busy;
  } else if (endedTheLink) {
    // Perhaps by chance, so it is sent the same over its next link. At the second time many are divided, and
    // one counts as refused.
    const bool again = std::exchange(kind.brokeOver, cargo.ids.front()) == cargo.ids.front();
    if (cargo.ids.size() > 1 && !again) return kind.goBack(cargo);
    refuse(frame, kind, outcome);
    silent_ = !again;
  } else if (frame.code == NotConnected || frame.code == Busy) {
    kind.goBack(cargo);
  } else {
    refuse(frame, kind, outcome);
  }
}

void Refusals::refuse(const DeviceRequest::PacketCode& frame, Kind& kind, Outcome& outcome) {
  const Cargo& cargo = *frame.cargo;
  if (cargo.ids.size() > 1) {
    kind.aloneBelow = std::max(kind.aloneBelow, cargo.last + 1);
    return kind.goBack(cargo);
  }
  const std::string& id = cargo.ids.front();
  remove(kind.refused, id);
  kind.refused.push_back(id);
  outcome.refused.push_back(id);
  code_ = frame.code;
  silent_ = frame.code == TimedOut;
}

// It has not taken everything behind this version.
void Refusals::Kind::goBack(const Cargo& cargo) {
  if (!cargo.first) return;
  sentUpTo = std::min(sentUpTo, *cargo.first > 0 ? std::optional(*cargo.first - 1) : std::nullopt);
}
