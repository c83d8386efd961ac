#include "support/terminal_simulator.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <stdexcept>

#include "service/protocol/commands.h"
#include "service/protocol/device_packet_builder.h"

namespace {

constexpr std::chrono::seconds PATIENCE{30};
constexpr int UDP_PORT = 51210;

int check(int result, const char* what) {
  if (result < 0) throw std::runtime_error(std::string(what) + ": " + std::strerror(errno));
  return result;
}

sockaddr_in addressOf(const std::string& host, int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = inet_addr(host.c_str());
  return address;
}

int boundSocket(int type, int port) {
  const int socket = check(::socket(AF_INET, type | SOCK_CLOEXEC, 0), "socket");
  const int on = 1;
  setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));  // several terminals hear one broadcast
  const sockaddr_in address = addressOf("0.0.0.0", port);
  check(bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), "bind");
  return socket;
}

}  // namespace

TerminalSimulator::TerminalSimulator(Options options, const Prepare& prepare)
    : options_(std::move(options)), log_(options_.log) {
  check(pipe2(wake_, O_CLOEXEC), "pipe");  // a server that a test starts must not hold its other end
  if (options_.udp) udp_ = boundSocket(SOCK_DGRAM, UDP_PORT);
  if (options_.listen) {
    listening_ = boundSocket(SOCK_STREAM, options_.listenPort);
    check(::listen(listening_, 5), "listen");
    sockaddr_in address{};
    socklen_t size = sizeof(address);
    check(getsockname(listening_, reinterpret_cast<sockaddr*>(&address), &size), "getsockname");
    listenPort_ = ntohs(address.sin_port);
  } else if (options_.port != 0 && !dial()) {
    if (!options_.away) throw std::runtime_error("no server answers");
    options_.away();
  }
  if (prepare) prepare(*this);
  thread_ = std::thread([this] { run(); });
}

TerminalSimulator::~TerminalSimulator() {
  ::close(wake_[1]);
  close();
  thread_.join();
  for (const int file : {link_, listening_, udp_, wake_[0]})
    if (file >= 0) ::close(file);
}

void TerminalSimulator::run() {
  for (;;) {
    pollfd files[] = {{wake_[0], POLLIN, 0}, {link_, POLLIN, 0}, {listening_, POLLIN, 0}, {udp_, POLLIN, 0}};
    const bool away = options_.away && link_ < 0 && listening_ < 0;
    if (poll(files, 4, away ? 1000 : -1) < 0) continue;
    if (files[0].revents) return;
    if (away) dial();
    if (files[1].revents && !readPart()) hangUp();
    if (files[2].revents && link_ < 0) take(accept4(listening_, nullptr, nullptr, SOCK_CLOEXEC));
    if (files[3].revents) readDatagram();
  }
}

// False when nobody answers there.
bool TerminalSimulator::dial() {
  const int link = check(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), "socket");
  if (options_.receiveBuffer != 0)
    setsockopt(link, SOL_SOCKET, SO_RCVBUF, &options_.receiveBuffer, sizeof(options_.receiveBuffer));
  const sockaddr_in address = addressOf(options_.host, options_.port);
  const bool answered = connect(link, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
  if (answered)
    take(link);
  else
    ::close(link);
  return answered;
}

void TerminalSimulator::take(int link) {
  const int on = 1;
  setsockopt(link, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
  const std::lock_guard<std::mutex> lock(mutex_);
  link_ = link;
  linked_ = closed_ = false;
}

void TerminalSimulator::hangUp() {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    ::close(link_);
    link_ = -1;
    encrypt_ = false;
    closed_ = true;
    message_ = nullptr;
    cipher_.setKey(quorvex::Crypto::DEFAULT_COMMUNICATION_ENC_KEY);
    changed_.notify_all();
  }
  if (options_.away) options_.away();
}

void TerminalSimulator::close() {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (link_ >= 0) shutdown(link_, SHUT_RDWR);
}

// Hearing

bool TerminalSimulator::readBytes(char* to, std::size_t size) {
  while (size > 0) {
    const ssize_t n = recv(link_, to, size, 0);
    if (n <= 0) return false;
    to += n;
    size -= n;
  }
  return true;
}

bool TerminalSimulator::readPart() {
  const packet_ptr part = packet::createPacket(QX2_PACKET_HEADER_LEN);
  if (!readBytes(part->packetBuffer(), QX2_PACKET_HEADER_LEN) || !part->isValid()) return false;
  const bool encrypted = part->isEncrypted();
  const std::size_t size = openHeader(*part, cipher_);
  part->reservePayloadBuffer(size);
  if (!readBytes(part->payloadBuffer(), size)) return false;
  openPayload(*part, cipher_);
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    encrypt_ = encrypted;
    if (options_.keep) {
      parts_.push_back(packet::createPacket(QX2_PACKET_HEADER_LEN));
      part->header().copy(parts_.back()->packetBuffer(), QX2_PACKET_HEADER_LEN);
    }
  }
  if (!appendPart(message_, part)) return true;
  const packet_ptr message = std::exchange(message_, nullptr);
  options_.heard(message);
  answer(message);
  keep(message);
  return true;
}

void TerminalSimulator::keep(const packet_ptr& message) {
  if (!options_.keep) return;
  const std::lock_guard<std::mutex> lock(mutex_);
  messages_.push_back(message);
  changed_.notify_all();
}

void TerminalSimulator::readDatagram() {
  char bytes[2048];
  sockaddr_in sender{};
  socklen_t length = sizeof(sender);
  const ssize_t size = recvfrom(udp_, bytes, sizeof(bytes), 0, reinterpret_cast<sockaddr*>(&sender), &length);
  if (size < static_cast<ssize_t>(QX2_PACKET_HEADER_LEN)) return;
  const quorvex::Crypto cipher(quorvex::Crypto::DEFAULT_COMMUNICATION_ENC_KEY);
  const packet_ptr request = packet::createPacket(size);
  std::copy_n(bytes, size, request->packetBuffer());
  const bool encrypted = request->isEncrypted();
  openHeader(*request, cipher);
  openPayload(*request, cipher);
  const std::uint32_t device = request->getUInt32(QX2_DEVICE);
  if (device != 0 && device != options_.id) return;
  options_.heard(request);

  const Script script = scriptFor(request);
  const packet_ptr answer = packet::createResponsePacket(request);
  answer->setUInt32(QX2_DEVICE, options_.id);
  answer->setUInt16(QX2_OPTION, script.result);
  answer->write(script.payload);
  const std::string wire = sealPart(answer->header(), answer->payload(), encrypted ? &cipher : nullptr);
  sendto(udp_, wire.data(), wire.size(), 0, reinterpret_cast<const sockaddr*>(&sender), length);
  keep(request);
}

// Answering

void TerminalSimulator::answer(const packet_ptr& request) {
  const std::uint16_t command = request->getUInt16(QX2_CMD);
  if (request->isResponse() || options_.mute) return;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    if (silent_.count(command)) return;
  }
  const Script script = scriptFor(request);
  const packet_ptr answer = packet::createResponsePacket(request);
  answer->setUInt16(QX2_OPTION, script.result);
  answer->setUInt32(QX2_PARAM1, script.param1);
  if (command == QX2_CMD_HANDSHAKE) {
    answer->setUInt32(QX2_PARAM1, options_.id);
    answer->setUInt32(QX2_PARAM2, options_.type);
  }
  answer->write(script.payload);
  send(answer);
  if (command != QX2_CMD_HANDSHAKE) return;

  const std::lock_guard<std::mutex> lock(mutex_);
  if (encrypt_) cipher_.setKey(quorvex::crypto::keys::toKey(request->payload().substr(4, 32)));
  linked_ = true;
  changed_.notify_all();
}

TerminalSimulator::Script TerminalSimulator::scriptFor(const packet_ptr& request) {
  const std::uint16_t command = request->getUInt16(QX2_CMD);
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto script = scripts_.find(command);
  if (script != scripts_.end()) return script->second;

  std::string payload;
  switch (command) {
    case QX2_CMD_HANDSHAKE:
      payload.resize(options_.handshakeSize);
      writeNumber<std::uint32_t>(payload, 0, options_.maxFrame);
      return {0, payload};
    case QX2_CMD_KEEP_ALIVE:
      return {0, "", static_cast<std::uint32_t>(std::time(nullptr))};
    case QX2_CMD_UDP_DISCOVER:
      payload.resize(32);
      writeNumber<std::uint32_t>(payload, 0, options_.id);
      writeNumber<std::uint16_t>(payload, 4, options_.type);
      writeBytes(payload, 8, 16, "127.0.0.1");
      writeNumber<std::uint16_t>(payload, 24, listenPort_);
      return {0, payload};
    case QX2_CMD_GET_CONFIG:
    case QX2_CMD_UDP_GET_CONFIG: {
      if (!options_.config.empty()) return {0, options_.config};
      const packet_ptr config = packet::createCommandPacket(QX2_CMD_SET_CONFIG, 0);
      quorvex::ptree tree;
      tree.put("Device.lan.ip", "127.0.0.1");
      tree.put("Device.lan.connection_mode", listenPort_ == 0 ? 1 : 0);
      if (listenPort_ != 0) tree.put("Device.lan.device_port", listenPort_);
      DevicePacketBuilder().build(config, tree, 0x4);
      return {0, std::string(config->payload())};
    }
    case QX2_CMD_GET_LOG:
    case QX2_CMD_START_LOG_MON:
      payload = eventsFor(request);
      return {0, payload, static_cast<std::uint32_t>(payload.size() / QX2Event::SIZE)};
    default:
      return {};
  }
}

// With the lock held.
std::string TerminalSimulator::eventsFor(const packet_ptr& request) const {
  const std::uint32_t limit = request->getUInt32(QX2_PARAM2);
  std::string records;
  for (const QX2Event& event : log_) {
    if (event.logIndex <= request->getUInt32(QX2_PARAM1)) continue;
    records += event.write();
    if (limit != 0 && records.size() / QX2Event::SIZE == limit) break;
  }
  return records;
}

// Saying

void TerminalSimulator::send(const packet_ptr& message) {
  if (message->getUInt16(QX2_CMD) != QX2_CMD_HANDSHAKE) message->splitPacket(options_.maxFrame);
  const std::lock_guard<std::mutex> lock(mutex_);
  std::string bytes;
  for (;;) {
    const std::string_view header = message->readNextHeader();
    if (header.empty()) return write(bytes);
    const std::string_view payload = message->read(message->getUInt32(QX2_PAYLOAD));
    bytes += sealPart(header, payload, encrypt_ ? &cipher_ : nullptr);
  }
}

void TerminalSimulator::raw(const std::string& bytes) {
  const std::lock_guard<std::mutex> lock(mutex_);
  write(bytes);
}

// With the lock held, so that messages never mix.
void TerminalSimulator::write(const std::string& bytes) {
  for (std::size_t done = 0; link_ >= 0 && done < bytes.size();) {
    const ssize_t n = ::send(link_, bytes.data() + done, bytes.size() - done, MSG_NOSIGNAL);
    if (n <= 0) return;  // the server has hung up
    done += n;
  }
}

void TerminalSimulator::event(const QX2Event& event, const std::string& image) {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    log_.push_back(event);
  }
  const packet_ptr message = packet::createCommandPacket(QX2_CMD_NOTIFY_EVENT, options_.id);
  message->write(event.write() + image);
  send(message);
}

void TerminalSimulator::reply(std::uint16_t command, std::int16_t result, std::string payload,
                              std::uint32_t param1) {
  const std::lock_guard<std::mutex> lock(mutex_);
  scripts_[command] = {result, std::move(payload), param1};
}

void TerminalSimulator::silent(std::uint16_t command, bool on) {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (on)
    silent_.insert(command);
  else
    silent_.erase(command);
}

// Waiting

bool TerminalSimulator::waitLinked() {
  std::unique_lock<std::mutex> lock(mutex_);
  return changed_.wait_for(lock, PATIENCE, [this] { return linked_; });
}

bool TerminalSimulator::waitClosed() {
  std::unique_lock<std::mutex> lock(mutex_);
  return changed_.wait_for(lock, PATIENCE, [this] { return closed_; });
}

bool TerminalSimulator::waitUnread() {
  std::unique_lock<std::mutex> lock(mutex_);
  pollfd link{link_, POLLIN, 0};
  lock.unlock();
  return poll(&link, 1, std::chrono::milliseconds(PATIENCE).count()) > 0;
}

packet_ptr TerminalSimulator::next(std::uint16_t command) {
  std::unique_lock<std::mutex> lock(mutex_);
  packet_ptr found;
  changed_.wait_for(lock, PATIENCE, [&] {
    const auto message = std::find_if(messages_.begin(), messages_.end(), [command](const packet_ptr& each) {
      return each->getUInt16(QX2_CMD) == command;
    });
    if (message == messages_.end()) return false;
    found = *message;
    messages_.erase(message);
    return true;
  });
  return found;
}

bool TerminalSimulator::heardNothing(std::uint16_t command) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return std::none_of(messages_.begin(), messages_.end(),
                      [command](const packet_ptr& each) { return each->getUInt16(QX2_CMD) == command; });
}

std::vector<packet_ptr> TerminalSimulator::parts(std::uint16_t command) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<packet_ptr> found;
  std::copy_if(parts_.begin(), parts_.end(), std::back_inserter(found), [command](const packet_ptr& each) {
    return command == 0 || each->getUInt16(QX2_CMD) == command;
  });
  return found;
}
