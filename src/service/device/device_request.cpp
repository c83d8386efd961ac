#include "service/device/device_request.h"

#include <algorithm>
#include <sstream>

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

void DeviceRequest::pushRequestPacket(std::uint32_t device, const packet_ptr& frame) {
  const std::uint16_t sequence = nextSequence(device);
  frame->setUInt32(QX2_DEVICE, device);
  frame->setUInt16(QX2_SEQ, sequence);

  const std::lock_guard<std::mutex> lock(mutex_);
  byKey_[{device, sequence}] = frames_.size();
  frames_.push_back({device, sequence, frame->getUInt16(QX2_CMD), frame});
  ++pending_;
}

std::vector<packet_ptr> DeviceRequest::requestPackets() {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<packet_ptr> packets;
  for (; given_ < frames_.size(); ++given_) packets.push_back(std::move(frames_[given_].unsent));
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
  lost_.insert(packet->getUInt32(QX2_DEVICE));
  end(*find(packet), code);
}

bool DeviceRequest::allRefused() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return !open_ && !frames_.empty() && refused_ == frames_.size();
}

bool DeviceRequest::isLost(std::uint32_t device) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return lost_.count(device) > 0;
}

std::set<std::uint32_t> DeviceRequest::devicesWithoutAnswer() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::set<std::uint32_t> devices;
  for (const Frame& frame : frames_)
    if (!frame.done) devices.insert(frame.device);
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
  lastSign_ = Sending::Clock::now();
  if (broadcast) return part;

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

void DeviceRequest::end(Frame& frame, int code) {
  if (frame.done) return;
  frame.done = true;
  frame.code = code;
  frame.unsent = frame.answer = nullptr;
  frame.link = nullptr;
  --pending_;
}

void DeviceRequest::failLink(const DeviceConnection* link, int code) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (Frame& frame : frames_) {
    if (frame.link.get() != link || frame.done || frame.answered) continue;
    lost_.insert(frame.device);
    end(frame, code);
    putTaskCode(code);
  }
}

void DeviceRequest::failAll(int code) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (Frame& frame : frames_) {
    if (frame.link && expires()) frame.link->recall(frame.sending);
    end(frame, code);
  }
  putTaskCode(code);
}

std::vector<DeviceRequest::PacketCode> DeviceRequest::packetCodes() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<PacketCode> codes;
  for (const Frame& frame : frames_) codes.push_back({frame.device, frame.command, frame.code});
  return codes;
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

bool DeviceRequest::isComplete() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return pending_ == 0 && !open_ && !openConnection && !finished_;
}

bool DeviceRequest::finish() {
  const std::lock_guard<std::mutex> lock(mutex_);
  return !std::exchange(finished_, true);
}

std::chrono::milliseconds DeviceRequest::timeLeft(std::chrono::milliseconds second) {
  const auto now = Sending::Clock::now();
  const std::lock_guard<std::mutex> lock(mutex_);
  if (open_) lastSign_ = now;
  auto doorEnd = made_ + timeout * second;
  for (const Frame& frame : frames_) {
    if (frame.done || !frame.sending) continue;
    const auto sent = frame.sending->ended();
    lastSign_ = std::max(lastSign_, frame.inWork > 0 ? now : sent.value_or(now));
    // A door that has its command only now may still say that it opens.
    if (sent) doorEnd = std::max(doorEnd, *sent + second);
  }
  return std::chrono::ceil<std::chrono::milliseconds>((expires() ? doorEnd : lastSign_ + timeout * second) -
                                                      now);
}

// With the lock held. What an alarm has set off is waited for by nobody: late is better than never.
bool DeviceRequest::expires() const {
  return task_->requester() != 0 && !frames_.empty() && isUrgent(frames_.front().command);
}

void DeviceRequest::setOpen(bool open) {
  const std::lock_guard<std::mutex> lock(mutex_);
  open_ = open;
}

std::string DeviceRequest::str() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::ostringstream text;
  text << "[DeviceRequest] frames=" << frames_.size() << ",pending=" << pending_ << ",timeout=" << timeout
       << ",task=" << task_->str();
  return text.str();
}

void DeviceCallbackRequest::pushRequestPacket(std::uint32_t device, const packet_ptr& frame) {
  DeviceRequest::pushRequestPacket(device, frame);
  callback_(shared_from_this(), frame, 0);
}

void DeviceCallbackRequest::transaction(bool open, int code) {
  setOpen(open);
  if (!open) callback_(shared_from_this(), nullptr, code);
}
