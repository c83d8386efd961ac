#include "service/device/device_request.h"

#include <algorithm>
#include <sstream>

#include "common/logger.h"
#include "service/device/device_connection.h"
#include "service/protocol/commands.h"
#include "service/protocol/device_packet_parser.h"

namespace {

constexpr std::size_t MANY_EVENTS = 1000;
constexpr std::size_t MANY_USER_BYTES = 1 << 16;

// Each device has its own count, whichever request asks.
std::uint16_t nextSequence(std::uint32_t device) {
  static std::mutex mutex;
  static std::map<std::uint32_t, std::uint16_t> sequences;
  const std::lock_guard<std::mutex> lock(mutex);
  return ++sequences[device];
}

// How much of a long list can be handled while the rest of it is on its way.
std::size_t wholeRecords(const packet_ptr& answer) {
  const std::size_t size = answer->payload().size();
  switch (answer->getUInt16(QX2_CMD)) {
    case QX2_CMD_GET_LOG:
      return size / QX2Event::SIZE > MANY_EVENTS ? size - size % QX2Event::SIZE : 0;
    case QX2_CMD_GET_USER:
      return size > MANY_USER_BYTES ? DevicePacketParser::parsableSizeForUser(answer) : 0;
    default:
      return 0;
  }
}

}  // namespace

DeviceRequest::DeviceRequest(ServiceTaskPtr task) : task_(std::move(task)) {}

void DeviceRequest::addGoal(const SyncGoal& goal) {
  const std::lock_guard<std::mutex> lock(mutex_);
  terminals_[goal.before.device].goals.push_back(goal);
}

void DeviceRequest::leaveUnfinished(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  terminals_[device].unfinished = true;
}

void DeviceRequest::pushRequestPacket(std::uint32_t device, const packet_ptr& frame, CargoPtr cargo) {
  const std::uint16_t sequence = nextSequence(device);
  frame->setUInt32(QX2_DEVICE, device);
  frame->setUInt16(QX2_SEQ, sequence);
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    Terminal& terminal = terminals_[device];
    byKey_[{device, sequence}] = frames_.size();
    terminal.frames.push_back(frames_.size());
    terminal.lastSign = Sending::Clock::now();
    frames_.push_back({device, sequence, frame->getUInt16(QX2_CMD), frame, std::move(cargo)});
    ++terminal.pending;
    ++pending_;
  }
  if (pushed_) pushed_();
}

void DeviceRequest::open(std::function<void()> pushed) {
  pushed_ = std::move(pushed);
  const std::lock_guard<std::mutex> lock(mutex_);
  open_ = true;
}

void DeviceRequest::close() {
  pushed_ = nullptr;
  const std::lock_guard<std::mutex> lock(mutex_);
  open_ = false;
  changed_ = true;
}

std::vector<packet_ptr> DeviceRequest::requestPackets() {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<packet_ptr> packets;
  for (; given_ < frames_.size(); ++given_)  // a busy server may have given one up before its turn
    if (frames_[given_].unsent) packets.push_back(std::move(frames_[given_].unsent));
  return packets;
}

SendingPtr DeviceRequest::sendingOver(const packet_ptr& packet, const DeviceConnectionPtr& link) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Frame& frame = *find(packet);
  frame.link = link;
  return frame.sending = std::make_shared<Sending>(expires());
}

void DeviceRequest::refused(const packet_ptr& packet, int code) {
  const std::lock_guard<std::mutex> lock(mutex_);
  ++refused_;
  terminals_[packet->getUInt32(QX2_DEVICE)].lost = true;
  end(*find(packet), code);
}

bool DeviceRequest::allRefused() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return !open_ && !frames_.empty() && refused_ == frames_.size();
}

bool DeviceRequest::isLost(std::uint32_t device) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto terminal = terminals_.find(device);
  return terminal != terminals_.end() && terminal->second.lost;
}

std::set<std::uint32_t> DeviceRequest::devicesWithoutAnswer() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::set<std::uint32_t> devices;
  for (const auto& [device, terminal] : terminals_)
    if (terminal.pending > 0) devices.insert(device);
  return devices;
}

// Answers

const DeviceRequest::Frame* DeviceRequest::find(const packet_ptr& packet) const {
  const auto found = byKey_.find({broadcast ? 0 : packet->getUInt32(QX2_DEVICE), packet->getUInt16(QX2_SEQ)});
  return found == byKey_.end() ? nullptr : &frames_[found->second];
}

bool DeviceRequest::awaits(const packet_ptr& part, const DeviceConnection* link) const {
  if (udp != !link) return false;
  const std::lock_guard<std::mutex> lock(mutex_);
  const Frame* frame = find(part);
  return frame && frame->command == part->getUInt16(QX2_CMD) && frame->link.get() == link &&
         !frame->answered && !frame->done;
}

packet_ptr DeviceRequest::handleReceivedPacket(const packet_ptr& part) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Frame* frame = find(part);
  if (!frame || frame->done) return nullptr;
  if (broadcast) return part;
  terminals_[frame->device].lastSign = Sending::Clock::now();

  packet_ptr piece;
  if (appendPart(frame->answer, part)) {
    frame->answered = true;
    piece = std::move(frame->answer);
  } else if (const std::size_t size = wholeRecords(frame->answer)) {
    piece = packet::createPartialPacket(frame->answer, size);
    frame->answer->consume(size);
  }
  if (piece) ++frame->inWork;
  return piece;
}

void DeviceRequest::showSign(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto terminal = terminals_.find(device);
  if (terminal != terminals_.end()) terminal->second.lastSign = Sending::Clock::now();
}

void DeviceRequest::setPacketCode(const packet_ptr& piece, int code) {
  const std::lock_guard<std::mutex> lock(mutex_);
  putTaskCode(code);
  Frame* frame = find(piece);
  if (!frame || broadcast) return;
  --frame->inWork;
  if (frame->code == 0) frame->code = code;
  if (!piece->isContinuous()) end(*frame, frame->code);
}

int DeviceRequest::packetCode(const packet_ptr& piece) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const Frame* frame = find(piece);
  return frame ? frame->code : 0;
}

CargoPtr DeviceRequest::cargoOf(const packet_ptr& piece) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const Frame* frame = find(piece);
  return frame ? frame->cargo : nullptr;
}

packet_ptr DeviceRequest::askInstead(const packet_ptr& answer, std::uint16_t command) {
  const std::lock_guard<std::mutex> lock(mutex_);
  Frame* frame = find(answer);
  if (!frame || frame->done) return nullptr;
  const packet_ptr question = packet::createSharedPacket(frame->cargo->frame);
  question->setUInt16(QX2_CMD, command);
  question->setUInt32(QX2_DEVICE, frame->device);
  question->setUInt16(QX2_SEQ, frame->sequence = nextSequence(frame->device));
  if (command == QX2_CMD_GET_USER) {
    question->setUInt16(QX2_OPTION, 255);
    question->setUInt32(QX2_PARAM2, 3);  // no more of them than that they are there
  }
  byKey_[{frame->device, frame->sequence}] = frame - frames_.data();
  frame->command = command;
  frame->sending = nullptr;
  frame->answered = false;
  --frame->inWork;
  return question;
}

void DeviceRequest::end(Frame& frame, int code) {
  if (frame.done) return;
  frame.done = true;
  frame.code = code;
  frame.unsent = frame.answer = nullptr;
  frame.link = nullptr;
  frame.sending = nullptr;
  --pending_;
  // Only then: what the terminal says of itself between two answers is dealt with before it leaves.
  if (--terminals_[frame.device].pending == 0) changed_ = true;
}

// What has not begun to leave does not leave any more.
void DeviceRequest::giveUp(Frame& frame, int code) {
  if (!frame.done && frame.link && frame.sending)
    expires() ? frame.link->recall(frame.sending) : void(frame.sending->giveUp());
  end(frame, code);
}

void DeviceRequest::failLink(const DeviceConnection* link, int code) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (Frame& frame : frames_) {
    if (frame.link.get() != link || frame.done || frame.answered) continue;
    terminals_[frame.device].lost = true;
    frame.brokeOff = frame.sending && frame.sending->ended();
    end(frame, code);
    putTaskCode(code);
  }
}

void DeviceRequest::failAll(int code) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (Frame& frame : frames_) giveUp(frame, code);
  putTaskCode(code);
}

std::chrono::milliseconds DeviceRequest::giveUpSilent(std::chrono::milliseconds second) {
  const auto now = Sending::Clock::now();
  const auto patience = timeout * second;
  const std::lock_guard<std::mutex> lock(mutex_);
  auto next = now + patience;
  if (open_) return patience;
  for (auto& [device, terminal] : terminals_) {
    if (terminal.pending == 0) continue;
    auto doorEnd = made_ + patience;
    for (const std::size_t place : terminal.frames) {
      const Frame& frame = frames_[place];
      if (frame.done || !frame.sending) continue;
      const auto sent = frame.sending->ended();
      terminal.lastSign = std::max(terminal.lastSign, frame.inWork > 0 ? now : sent.value_or(now));
      // A door that has its command only now may still say that it opens.
      if (sent) doorEnd = std::max(doorEnd, *sent + second);
    }
    const auto over = expires() ? doorEnd : terminal.lastSign + patience;
    if (over > now) {
      next = std::min(next, over);
      continue;
    }
    log(broadcast ? Debug : Warning, "SYS") << "request timeout: device=" << device << "," << task_->str();
    for (const std::size_t place : terminal.frames) giveUp(frames_[place], broadcast ? 0 : TimedOut);
    if (!broadcast) putTaskCode(TimedOut);
  }
  return std::chrono::ceil<std::chrono::milliseconds>(next - now);
}

DeviceRequest::PacketCode DeviceRequest::codeOf(const Frame& frame) const {
  return {frame.device, frame.command, frame.code, frame.cargo, frame.done, frame.brokeOff};
}

std::vector<DeviceRequest::PacketCode> DeviceRequest::packetCodes() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<PacketCode> codes;
  for (const Frame& frame : frames_) codes.push_back(codeOf(frame));
  for (const auto& [device, terminal] : terminals_)
    if (terminal.laterCode != 0) codes.push_back({device, 0, terminal.laterCode, nullptr});
  return codes;
}

// Terminals leave

bool DeviceRequest::hasChanged() {
  const std::lock_guard<std::mutex> lock(mutex_);
  return !open_ && std::exchange(changed_, false);
}

std::vector<DeviceRequest::Leaver> DeviceRequest::takeLeavers() {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<Leaver> leavers;
  if (open_) return leavers;
  for (auto& [device, terminal] : terminals_) {
    if (terminal.pending > 0 || std::exchange(terminal.leaves, true)) continue;
    Leaver& leaver = leavers.emplace_back(Leaver{device, {}, std::move(terminal.goals), terminal.unfinished});
    for (const std::size_t place : terminal.frames) leaver.frames.push_back(codeOf(frames_[place]));
  }
  return leavers;
}

void DeviceRequest::letGo(const std::vector<Leaver>& leavers) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (const Leaver& leaver : leavers) terminals_[leaver.device].left = true;
}

void DeviceRequest::waitFor(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  terminals_[device].waitedFor = true;
}

bool DeviceRequest::endWait(std::uint32_t device, int code) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto terminal = terminals_.find(device);
  if (terminal == terminals_.end() || !std::exchange(terminal->second.waitedFor, false)) return false;
  // What it did not take at first it has by now, or lacks for good. It is told to delete all once more only
  // when it was too busy for that.
  for (const std::size_t place : terminal->second.frames) {
    Frame& frame = frames_[place];
    if (frame.cargo && (frame.cargo->what != Cargo::DeleteAll || frame.code == Busy)) frame.code = 0;
  }
  terminal->second.laterCode = code;
  return changed_ = true;
}

std::set<std::uint32_t> DeviceRequest::devices() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::set<std::uint32_t> devices;
  for (const auto& [device, terminal] : terminals_)
    if (!terminal.left) devices.insert(device);
  return devices;
}

std::set<std::uint32_t> DeviceRequest::awaited() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::set<std::uint32_t> devices;
  for (const auto& [device, terminal] : terminals_)
    if (terminal.waitedFor) devices.insert(device);
  return devices;
}

// Task

void DeviceRequest::withTask(const std::function<void(ServiceTask&)>& work) {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (!finished_) work(*task_);
}

void DeviceRequest::setTaskCode(int code) {
  const std::lock_guard<std::mutex> lock(mutex_);
  putTaskCode(code);
}

void DeviceRequest::putTaskCode(int code) {
  if (finished_) return;
  const int before = task_->responseCode();
  if (code != 0 && (before == 0 || before == 1)) task_->setResponseCode(code);
}

// End

bool DeviceRequest::isEmpty() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return frames_.empty();
}

bool DeviceRequest::finish() {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto isAwaited = [](const auto& each) {
    return each.second.waitedFor || !(each.second.left || each.second.answersLater);
  };
  if (open_ || finished_ || std::any_of(terminals_.begin(), terminals_.end(), isAwaited)) return false;
  return finished_ = true;
}

void DeviceRequest::dontWaitFor(std::uint32_t device) {
  const std::lock_guard<std::mutex> lock(mutex_);
  terminals_[device].answersLater = true;
}

bool DeviceRequest::isOver() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return finished_ &&
         std::all_of(terminals_.begin(), terminals_.end(), [](const auto& each) { return each.second.left; });
}

// With the lock held. What an alarm has set off is waited for by nobody, and in a fire late is better than
// never.
bool DeviceRequest::expires() const {
  return task_->requester() != 0 && !frames_.empty() && isUrgent(frames_.front().command) &&
         frames_.front().command != QX2_CMD_SET_FIRE_ALARM;
}

std::string DeviceRequest::str() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::ostringstream text;
  text << "[DeviceRequest] frames=" << frames_.size() << ",pending=" << pending_ << ",timeout=" << timeout
       << ",task=" << task_->str();
  return text.str();
}
