#include "service/device/refusals.h"

#include <algorithm>
#include <tuple>

namespace {

constexpr std::ptrdiff_t MOST_RETRIED = 100;  // a full terminal refuses all from some user on
constexpr int LONGEST_PAUSE = 60;

}  // namespace

Refusals::Time Refusals::Kind::retryAt(const Refused& record) const {
  return record.silent() ? record.retryAt : std::max(record.retryAt, nextRetry);
}

std::optional<Refusals::Time> Refusals::retryAt() const {
  std::optional<Time> first;
  for (const auto& [name, kind] : kinds_)
    for (const Refused& record : kind.refused)
      if (const Time time = kind.retryAt(record); !first || time < *first) first = time;
  return first;
}

bool Refusals::silent() const {
  return std::any_of(kinds_.begin(), kinds_.end(), [](const auto& kind) {
    const auto& refused = kind.second.refused;
    return std::any_of(refused.begin(), refused.end(), [](const auto& record) { return record.silent(); });
  });
}

void Refusals::retrySilent(Time now) {
  for (auto& [name, kind] : kinds_)
    for (Refused& record : kind.refused)
      if (record.silent()) record.retryAt = now;
}

void Refusals::forget() {
  Refusals anew(minute_);
  for (const auto& [name, kind] : kinds_)  // which somebody may still be waiting for
    if (kind.deleteAll) anew.kinds_[name] = {kind.losses, true};
  *this = std::move(anew);
}

// What it is sent

bool Refusals::Plan::operator<(const Plan& other) const {
  return std::tie(taken, from, deleteAll, aloneBelow, retried) <
         std::tie(other.taken, other.from, other.deleteAll, other.aloneBelow, other.retried);
}

// The latest refusals come first. Those whose pauses grow no more take turns, or some would never come.
std::pair<int, Refusals::Clock::duration> Refusals::Refused::turn(Time now) const {
  const Clock::duration waited = now - retryAt;
  return {pause, silent() || pause == LONGEST_PAUSE ? -waited : waited};
}

Refusals::Plan Refusals::planFor(SyncKind kind, const Taken& taken, Time due) {
  Plan plan;
  plan.taken = plan.from = taken.version;
  const auto found = kinds_.find(kind);
  if (found == kinds_.end()) return plan;
  Kind& known = found->second;
  if (known.losses != taken.losses) {
    kinds_.erase(found);
    return plan;
  }
  const auto begin = known.refused.begin();
  const auto endOfDue = std::partition(begin, known.refused.end(),
                                       [&](const Refused& record) { return known.retryAt(record) <= due; });
  if (endOfDue != begin) known.nextRetry = due + minute_;  // unless it takes a good part of these
  if (kind == SyncKind::Users) {
    const auto end = begin + std::min(endOfDue - begin, MOST_RETRIED);
    std::partial_sort(begin, end, endOfDue, [due](const Refused& one, const Refused& other) {
      return one.turn(due) < other.turn(due);
    });
    std::for_each(begin, end, [&](Refused& record) {
      plan.retried.push_back(record.id);
      known.retried[record.id] = record.pause;
      record.retryAt = due + minute_;  // in case that no answer comes
    });
    std::sort(plan.retried.begin(), plan.retried.end());  // terminals that refuse the same share their frames
  } else if (endOfDue != begin) {                         // of rules there are few: all of them again
    for (const Refused& record : known.refused) known.retried[record.id] = record.pause;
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

Refusals::Outcome Refusals::answered(const DeviceRequest::Leaver& leaver, bool moreOnTheWay, Time now) {
  // What is known of it may have been forgotten while this was on its way.
  for (const auto& goal : leaver.goals) kinds_.try_emplace(goal.kind, Kind{goal.before.losses});
  Answers answers{now};
  const DeviceRequest::PacketCode* unanswered = nullptr;  // the first one, when the link ended
  for (const auto& frame : leaver.frames) {
    if (!frame.cargo) continue;
    if (frame.brokeOff && !unanswered) unanswered = &frame;
    if (frame.code == 0) take(*frame.cargo, answers);
  }
  for (const auto& frame : leaver.frames)
    if (frame.cargo && frame.code != 0) fail(frame, &frame == unanswered, answers);
  for (auto& [name, kind] : kinds_) {
    kind.note(answers.news[name], now);
    if (!kind.refused.empty() || moreOnTheWay) continue;
    kind.sentUpTo.reset();  // from here on the database tells it better
    kind.retried.clear();
  }
  if (!any()) code_ = 0;
  return answers.outcome;
}

void Refusals::take(const Cargo& cargo, Answers& answers) const {
  answers.outcome.tookSome |= cargo.what == Cargo::Rows && cargo.first;
  const auto kind = kinds_.find(cargo.kind);
  if (kind == kinds_.end() || (kind->second.refused.empty() && kind->second.retried.empty())) return;
  for (const std::string& id : cargo.ids)
    if (cargo.first)
      answers.news[cargo.kind].taken[id] = cargo.last;
    else if (kind->second.retried.count(id) > 0)  // and no news of it have been refused meanwhile
      answers.news[cargo.kind].taken[id] = 0xFFFFFFFF;
}

void Refusals::fail(const DeviceRequest::PacketCode& frame, bool endedTheLink, Answers& answers) {
  const Cargo& cargo = *frame.cargo;
  Kind& kind = kinds_[cargo.kind];
  answers.outcome.away |= frame.code == NotConnected;
  answers.outcome.busy |= frame.code == Busy;
  answers.outcome.divided |= cargo.ids.size() > 1;
  // It lacks them, even if it has taken the group's members, or the deletion of him who had the user's id.
  for (const std::string& id : cargo.ids) answers.news[cargo.kind].taken.erase(id);
  if (cargo.what == Cargo::DeleteAll) {
    kind.deleteAll = frame.code == Busy;
  } else if (endedTheLink) {
    // Perhaps by chance, so it is sent the same over its next link. At the second time many are divided, and
    // one counts as refused.
    const std::string& id = cargo.ids.front();
    const bool again = std::exchange(kind.brokeOver, id) == id || kind.retried.count(id) > 0;
    if (cargo.ids.size() > 1 && !again) return kind.goBack(cargo);
    refuse(frame, !again, answers);
  } else if (frame.code == NotConnected || frame.code == Busy) {
    kind.goBack(cargo);
  } else {
    refuse(frame, frame.code == TimedOut, answers);
  }
}

void Refusals::refuse(const DeviceRequest::PacketCode& frame, bool silent, Answers& answers) {
  const Cargo& cargo = *frame.cargo;
  Kind& kind = kinds_[cargo.kind];
  if (cargo.ids.size() > 1) {
    kind.aloneBelow = std::max(kind.aloneBelow, cargo.last + 1);
    return kind.goBack(cargo);
  }
  const std::string& id = cargo.ids.front();
  const auto before = kind.retried.find(id);
  const bool again = before != kind.retried.end() && (cargo.kind != SyncKind::Users || !cargo.first);
  const int pause = std::clamp(again ? 2 * before->second : 0, 1, LONGEST_PAUSE);
  answers.news[cargo.kind].refused[id] = {id, answers.now + (silent ? 1 : pause) * minute_, cargo.last,
                                          static_cast<std::uint8_t>(silent ? 0 : pause)};
  answers.outcome.refused.push_back(id);
  code_ = frame.code;
}

void Refusals::Kind::note(News& news, Time now) {
  for (const Refused& record : refused)  // what is tried again has no version
    if (const auto again = news.refused.find(record.id); again != news.refused.end())
      again->second.version = std::max(again->second.version, record.version);
  const auto isOld = [&](const Refused& record) {
    const auto taken = news.taken.find(record.id);
    return news.refused.count(record.id) > 0 ||
           (taken != news.taken.end() && taken->second >= record.version);
  };
  refused.erase(std::remove_if(refused.begin(), refused.end(), isOld), refused.end());
  const auto wasRefused = [this](const std::string& id) {
    const auto pause = retried.extract(id);
    return !pause.empty() && pause.mapped() > 0;
  };
  std::size_t taken = 0, refusedAgain = 0;
  for (const auto& [id, record] : news.refused) {
    refusedAgain += wasRefused(id);
    refused.push_back(record);
  }
  for (const auto& [id, version] : news.taken) taken += wasRefused(id);
  if (10 * taken > taken + refusedAgain) nextRetry = now;
}

// It has not taken everything behind this version.
void Refusals::Kind::goBack(const Cargo& cargo) {
  if (!cargo.first) return;
  sentUpTo = std::min(sentUpTo, *cargo.first > 0 ? std::optional(*cargo.first - 1) : std::nullopt);
}
