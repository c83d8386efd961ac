#include "service/device/device_connection.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <boost/asio/post.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <ctime>

#include "common/configuration.h"
#include "common/crypto/encoding.h"
#include "common/logger.h"
#include "service/protocol/commands.h"

namespace asio = boost::asio;
using boost::system::error_code;

namespace {

constexpr int HANDSHAKE_TIME = 15;  // seconds
constexpr int CHECK_TIME = 10;
constexpr int ANSWER_TIME = 15;  // for a terminal to prove that it is alive
constexpr std::size_t HANDSHAKE_SIZE = 68;
constexpr std::size_t WAITING_SIZE = 1 << 16;
constexpr std::size_t MAX_BACKLOG = 1 << 20;
constexpr std::size_t MOST_ALIVE = 100;      // answers that have not left
constexpr std::size_t FIRST_SIZE = 1 << 12;  // that may leave at once
constexpr std::size_t WRITE_SIZE = 1 << 16;  // in its turn
// Little, since nothing overtakes what is in there, and what is in there counts as sent. With half as much
// the system waits for late acknowledgements.
constexpr int SYSTEM_BUFFER = 1 << 16;

// A key of 31 bytes, of which none may be 255, and a zero.
std::string newPassPhrase() {
  std::string phrase;
  while (phrase.size() < 31) {
    for (const char byte : quorvex::crypto::randomBytes(31 - phrase.size()))
      if (byte != '\xFF') phrase += byte;
  }
  return phrase + '\0';
}

}  // namespace

DeviceConnection::DeviceConnection(asio::ip::tcp::socket socket, ConnectionListener& listener,
                                   const LinkSettings& settings, std::uint32_t id)
    : socket_(std::move(socket)),
      timer_(socket_.get_executor()),
      listener_(listener),
      settings_(settings),
      cipher_(settings.key),
      id_(id) {}

// What comes after a read or write. Any failure ends the link.
template <class Next>
auto DeviceConnection::then(Next next) {
  return [this, self = shared_from_this(), next](const error_code& error, std::size_t = 0) {
    if (status_ == Closed) return;
    if (error) return end(error.message());
    try {
      next();
    } catch (const std::exception& e) {
      log(Error, "NET") << "error : " << e.what();
      end(e.what());
    }
  };
}

template <class Work>
void DeviceConnection::post(Work work) {
  asio::post(socket_.get_executor(), [resume = then(work)] { resume(error_code()); });
}

void DeviceConnection::start() {
  post([this] { connected(); });
}

void DeviceConnection::dial(const asio::ip::tcp::endpoint& terminal) {
  dialled_ = true;
  post([this, terminal] {
    watch(HANDSHAKE_TIME * settings_.second);
    socket_.async_connect(terminal, then([this] { connected(); }));
  });
}

void DeviceConnection::connected() {
  error_code error;
  socket_.set_option(asio::ip::tcp::no_delay(true), error);
  socket_.set_option(asio::socket_base::send_buffer_size(SYSTEM_BUFFER), error);
  // With the link goes what has not arrived. Else the system would go on trying, and a door open when a cable
  // is plugged in again.
  socket_.set_option(asio::socket_base::linger(true, 0), error);
  const auto peer = socket_.remote_endpoint(error);
  if (error) return end(error.message());
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    ip_ = peer.address().to_string();
  }
  log(Debug, "NET") << "connected: " << peer;
  status_ = Connected;
  watch(HANDSHAKE_TIME * settings_.second);

  passPhrase_ = newPassPhrase();
  const auto handshake = packet::createCommandPacket(QX2_CMD_HANDSHAKE, 0);
  handshake->write(std::string(4, '\xFF') + passPhrase_ + std::string(32, '\0'));
  put(handshake);
  readHeader();
}

void DeviceConnection::whenOpened(Opened opened) {
  asio::post(socket_.get_executor(), [this, self = shared_from_this(), opened] {
    if (status_ == Closed) return opened(1005);
    if (status_ >= Waiting) return opened(0);
    opened_.push_back(opened);
  });
}

void DeviceConnection::close() {
  post([this] { end("closed by the server"); });
}

void DeviceConnection::hangUp() {
  error_code ignored;  // there is nothing left to lose
  socket_.close(ignored);
  timer_.cancel();
}

void DeviceConnection::end(const std::string& reason) {
  const int before = status_.exchange(Closed);
  if (before == Closed) return;
  // Terminals that are switched off are dialled every minute.
  log(before < Waiting ? Debug : Info, "NET")
      << "disconnected: device=" << id_ << ",ip=" << ip() << ": " << reason;
  hangUp();
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    urgent_.clear();
    queue_.clear();
  }
  listener_.statusChanged(shared_from_this(), Closed);
  for (const Opened& opened : std::exchange(opened_, {})) opened(1005);
}

std::string DeviceConnection::ip() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return ip_;
}

// Receiving

// Anybody can connect, and gets no more memory than it takes to be let in.
std::size_t DeviceConnection::maxPayload() const {
  return status_ == Ready ? MAX_PART_SIZE : status_ == Waiting ? WAITING_SIZE : HANDSHAKE_SIZE;
}

std::shared_ptr<void> DeviceConnection::backlog(std::size_t bytes) {
  backlog_ += bytes;
  return {nullptr, [this, self = shared_from_this(), bytes](std::nullptr_t) {
            if (backlog_.fetch_sub(bytes) < MAX_BACKLOG) return;
            post([this] {
              if (!paused_) return;
              lastActive_ = Clock::now();
              asked_ = {};
              readHeader();
            });
          }};
}

void DeviceConnection::readHeader() {
  paused_ = backlog_ >= MAX_BACKLOG;
  if (paused_) return;
  frame_ = packet::createPacket(QX2_PACKET_HEADER_LEN);
  asio::async_read(socket_, asio::buffer(frame_->packetBuffer(), QX2_PACKET_HEADER_LEN),
                   then([this] { readPayload(); }));
}

void DeviceConnection::readPayload() {
  if (!frame_->isValid()) return end("not a frame");  // nothing tells where the next one begins
  const std::size_t size = openHeader(*frame_, cipher_);
  if (frame_->getUInt32(QX2_PAYLOAD) > maxPayload()) {
    log(Error, "NET") << "too large a frame: " << frame_->str();
    return end("too large a frame");
  }
  frame_->reservePayloadBuffer(size);
  asio::async_read(socket_, asio::buffer(frame_->payloadBuffer(), size), then([this] {
                     openPayload(*frame_, cipher_);
                     received();
                     if (status_ != Closed) readHeader();
                   }));
}

void DeviceConnection::received() {
  lastActive_ = Clock::now();
  asked_ = {};
  const bool response = frame_->isResponse();
  const std::uint16_t command = frame_->getUInt16(QX2_CMD);

  if (command == QX2_CMD_HANDSHAKE) {
    if (response && status_ == Connected) shakeHands(*frame_);
  } else if (status_ < Waiting) {
    log(Debug, "NET") << "no handshake yet: " << frame_->str();
  } else if (command == QX2_CMD_KEEP_ALIVE) {
    if (!response) sayAlive();
  } else if (response) {
    listener_.packetReceived(shared_from_this(), frame_);
  } else if (status_ != Ready) {
    // Said to be waiting when it came. More lines would let anybody fill the disk.
    log(Debug, "NET") << "message of a waiting device: " << frame_->str();
  } else if (appendPart(message_, frame_)) {
    listener_.packetReceived(shared_from_this(), std::exchange(message_, nullptr));
  }
}

// Anybody can ask without end, and read no answer. But a terminal that is being filled reads slowly, and
// takes the server for dead without any.
void DeviceConnection::sayAlive() {
  while (!alive_.empty() && alive_.front()->ended()) alive_.pop_front();
  if (alive_.size() >= MOST_ALIVE) return;
  const auto answer = packet::createResponsePacket(frame_);
  answer->setUInt32(QX2_PARAM1, std::time(nullptr));
  put(answer, alive_.emplace_back(std::make_shared<Sending>()));
}

void DeviceConnection::shakeHands(const packet& answer) {
  if (answer.payload().size() != HANDSHAKE_SIZE) {
    log(Error, "SYS") << "invalid handshake size: " << answer.payload().size();
    return end("no sound handshake");
  }
  const std::uint32_t id = answer.getUInt32(QX2_PARAM1);
  const std::uint32_t maxPartSize = readNumber<std::uint32_t>(answer.payload(), 0);
  if (id == 0 || maxPartSize <= QX2_PACKET_HEADER_LEN) return end("no sound handshake");
  if (id_ != 0 && id_ != id) log(Warning, "NET") << "dialled device " << id_ << ", but found " << id;

  id_ = id;
  type_ = answer.getUInt32(QX2_PARAM2);
  maxPartSize_ = std::min<std::uint32_t>(maxPartSize, MAX_PART_SIZE);
  if (settings_.encrypt) cipher_.setKey(quorvex::crypto::keys::toKey(passPhrase_));
  status_ = Waiting;
  watch(CHECK_TIME * settings_.second);
  listener_.statusChanged(shared_from_this(), Waiting);
  for (const Opened& opened : std::exchange(opened_, {})) opened(0);
}

// Sending

bool DeviceConnection::send(const packet_ptr& message, const SendingPtr& sending) {
  if (status_ != Ready || !message->splitPacket(maxPartSize_)) return false;
  put(message, sending);
  return true;
}

void DeviceConnection::put(const packet_ptr& message, const SendingPtr& sending) {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    if (status_ == Closed) return;
    const bool urgent = isUrgent(message->getUInt16(QX2_CMD));
    (urgent ? urgent_ : queue_).push_back({message, sending});
    if (std::exchange(writing_, true)) {
      if (urgent) post([this] { takeTurn(); });
      return;
    }
  }
  post([this] { write(); });
}

// The next message that is still wanted. False: there is none, and unless something is left to write, who
// puts in the next one has to begin anew.
bool DeviceConnection::beginNext(bool writing) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (std::deque<Message>* queue : {&urgent_, &queue_})
    while (!queue->empty()) {
      begun_ = std::move(queue->front());
      queue->pop_front();
      if (begun_.sending->begin()) return true;
    }
  begun_ = {};
  writing_ = writing;
  return false;
}

// Some whole parts; empty when there is nothing to write. Messages leave one after the other, never mixed.
std::string DeviceConnection::nextBytes() {
  const std::size_t most = begun_.frame ? WRITE_SIZE : FIRST_SIZE;
  std::string bytes;
  while (bytes.size() < most && (begun_.frame || beginNext(!bytes.empty()))) {
    packet& message = *begun_.frame;
    const std::string_view header = message.readNextHeader();
    const std::string_view payload = message.read(message.getUInt32(QX2_PAYLOAD));
    bytes += sealPart(header, payload, settings_.encrypt ? &cipher_ : nullptr);
    if (message.isContinuous()) continue;

    longMessageSent_ = longMessageSent_ || message.getUInt16(QX2_TOTAL) > 0;
    begun_.sending->position = sent_ + bytes.size();
    if (isUrgent(message.getUInt16(QX2_CMD)) && !begun_.sending->expires) alarm_ = begun_.sending;
    leaving_.push_back(begun_.sending);
    begun_ = {};
  }
  return bytes;
}

void DeviceConnection::write() {
  out_ = nextBytes();
  if (out_.empty()) return;
  writeBegan_ = Clock::now();
  const auto count = [this, before = sent_](const error_code& error, std::size_t written) {
    sent_ = before + written;
    return error ? 0 : out_.size() - written;
  };
  asio::async_write(socket_, asio::buffer(out_), count, then([this, after = sent_ + out_.size()] {
                      writeBegan_ = {};
                      sent_ = after;
                      for (const SendingPtr& message : std::exchange(leaving_, {})) message->end();
                      // A terminal that has just taken a whole firmware may be busy with it, and gets to a
                      // question only now.
                      if (std::exchange(longMessageSent_, false)) {
                        lastActive_ = Clock::now();
                        if (asked_ != Clock::time_point()) asked_ = lastActive_;
                      }
                      goOn();
                    }));
}

// A long message leaves in turns with those of other links: else a door would wait for a thousand of them.
// Unless it waits behind this one.
void DeviceConnection::goOn() {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    waitsForTurn_ = begun_.frame && urgent_.empty();
  }
  if (!waitsForTurn_) return write();
  writeBegan_ = Clock::now();
  settings_.turns->ask([self = shared_from_this()](const Turns::Turn& turn) {
    self->post([self, turn] { self->takeTurn(); });
  });
}

void DeviceConnection::takeTurn() {
  if (std::exchange(waitsForTurn_, false)) write();
}

void DeviceConnection::recall(const SendingPtr& message) {
  if (message->giveUp()) return;
  // It may be on its way for as long as a cable is unplugged.
  post([this, message] {
    if (!hasArrived(*message) && !owesAnAlarm()) end("has not taken a command in time");
  });
}

// At the terminal, which then has it even if it is too busy to read it.
bool DeviceConnection::hasArrived(const Sending& message) {
  int onTheWay = 0;
  return message.ended() && ioctl(socket_.native_handle(), SIOCOUTQ, &onTheWay) == 0 &&
         message.position + onTheWay <= sent_;
}

bool DeviceConnection::owesAnAlarm() {
  if (alarm_ && !hasArrived(*alarm_)) return true;
  const std::lock_guard<std::mutex> lock(mutex_);
  return std::any_of(urgent_.begin(), urgent_.end(),
                     [](const Message& message) { return !message.sending->expires; });
}

// Keep-alive

void DeviceConnection::watch(std::chrono::milliseconds time) {
  timer_.expires_after(time);
  timer_.async_wait([this, self = shared_from_this()](const error_code& error) {
    const auto late = Clock::now() - timer_.expiry();
    if (error || status_ == Closed || late < late.zero()) return;  // or armed anew meanwhile
    // When the server has been busy, what the terminal said in time is still to be read.
    late > settings_.second || paused_ ? watch(settings_.second) : check();
  });
}

void DeviceConnection::check() {
  const auto silence = std::max(0, quorvex::Configuration::instance().keepAliveTimeout()) * settings_.second;
  const auto patience = ANSWER_TIME * settings_.second;
  const auto now = Clock::now();
  const bool asked = asked_ != Clock::time_point();
  const bool writing = writeBegan_ != Clock::time_point();

  if (status_ < Waiting) return end("no handshake in time");
  if (asked && !writing && now - asked_ >= patience) return end("no answer to the keep-alive");
  if (writing && now - writeBegan_ > std::max(silence, patience)) return end("takes no more bytes");
  if (!asked && !writing && now - lastActive_ >= silence) return askAlive();
  watch(CHECK_TIME * settings_.second);
}

void DeviceConnection::askAlive() {
  const auto question = packet::createCommandPacket(QX2_CMD_KEEP_ALIVE, id_);
  question->setUInt32(QX2_PARAM1, std::time(nullptr));
  put(question);
  asked_ = Clock::now();
  watch(ANSWER_TIME * settings_.second);
}

void DeviceConnection::checkAlive() {
  post([this] {
    if (status_ >= Waiting && asked_ == Clock::time_point()) askAlive();
  });
}
