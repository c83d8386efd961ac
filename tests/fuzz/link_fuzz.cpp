// What a terminal may send over its link once it has shaken hands.

#include <boost/asio/io_context.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/write.hpp>

#include "fuzz/driver.h"
#include "service/device/device_connection.h"
#include "service/device/device_request.h"
#include "service/protocol/commands.h"

namespace {

namespace asio = boost::asio;
using asio::ip::tcp;

constexpr std::uint32_t TERMINAL = 200;
const LinkSettings settings{quorvex::Crypto::DEFAULT_COMMUNICATION_ENC_KEY, false, std::chrono::seconds(1)};

std::string wire(const packet_ptr& message, std::size_t partSize, bool encrypted) {
  const quorvex::Crypto cipher(settings.key);
  std::string bytes;
  message->splitPacket(partSize);
  for (;;) {
    const std::string_view header = message->readNextHeader();
    if (header.empty()) return bytes;
    bytes += sealPart(header, message->read(message->getUInt32(QX2_PAYLOAD)), encrypted ? &cipher : nullptr);
  }
}

packet_ptr answer(std::uint16_t command, const std::string& payload) {
  const packet_ptr frame = packet::createResponsePacket(packet::createCommandPacket(command, TERMINAL));
  frame->write(payload);
  return frame;
}

// Puts answers together as the device service does. There is always somebody who asked.
class Listener : public ConnectionListener {
 public:
  void statusChanged(const DeviceConnectionPtr& link, int status) override {
    if (status == DeviceConnection::Waiting) link->admit();
  }
  void packetReceived(const DeviceConnectionPtr& link, const packet_ptr& part) override {
    if (!part->isResponse()) return;
    if (!question_ || question_->getUInt16(QX2_CMD) != part->getUInt16(QX2_CMD)) {
      question_ = packet::createCommandPacket(part->getUInt16(QX2_CMD), 0);
      request_.pushRequestPacket(TERMINAL, question_);
      request_.sendingOver(question_, link);
    }
    part->setUInt32(QX2_DEVICE, TERMINAL);
    part->setUInt16(QX2_SEQ, question_->getUInt16(QX2_SEQ));
    if (!request_.awaits(part, link.get())) return;
    const packet_ptr piece = request_.handleReceivedPacket(part);
    if (!piece) return;
    if (!piece->isContinuous()) question_ = nullptr;
    request_.setPacketCode(piece, 0);
  }

 private:
  DeviceRequest request_{ServiceTask::createTask(TASK_GET_ALL)};
  packet_ptr question_;
};

}  // namespace

std::vector<std::string> soundInputs() {
  const QX2Event event{1, 2, TERMINAL, "7", 0x1000, 0};
  const packet_ptr live = packet::createCommandPacket(QX2_CMD_NOTIFY_EVENT, TERMINAL);
  live->write(event.write());
  std::string records, user(100, 'u');
  for (int i = 0; i < 1100; ++i) records += event.write();
  writeNumber<std::uint32_t>(user, 4, 92);
  std::string users;
  while (users.size() < 70000) users += user;
  std::vector<std::string> inputs;
  for (const bool encrypted : {false, true}) {
    inputs.push_back(wire(packet::createCommandPacket(QX2_CMD_KEEP_ALIVE, TERMINAL), 1024, encrypted));
    inputs.push_back(wire(packet::createSharedPacket(live), 44, encrypted));
    inputs.push_back(wire(answer(QX2_CMD_GET_LOG, records), 20000, encrypted));
    inputs.push_back(wire(answer(QX2_CMD_GET_USER, users), 20000, encrypted));
    inputs.push_back(wire(answer(QX2_CMD_GET_CONFIG, "0123456789"), 44, encrypted));
  }
  return inputs;
}

int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static asio::io_context context;
  static tcp::acceptor acceptor(context, {asio::ip::address_v4::loopback(), 0});
  Listener listener;

  tcp::socket terminal(context);
  terminal.connect(acceptor.local_endpoint());
  const auto link =
      std::make_shared<DeviceConnection>(acceptor.accept(asio::make_strand(context)), listener, settings);
  link->start();
  const packet_ptr handshake = answer(QX2_CMD_HANDSHAKE, std::string(68, '\x7F'));
  handshake->setUInt32(QX2_PARAM1, TERMINAL);
  boost::system::error_code ended;
  asio::write(terminal, asio::buffer(wire(handshake, 1024, false)), ended);
  std::size_t written = 0;
  while (written < size && !ended) {
    // A little at a time, since nobody else empties the buffers.
    written += asio::write(
        terminal, asio::buffer(data + written, std::min<std::size_t>(size - written, 1 << 16)), ended);
    context.restart();
    context.poll();
  }
  terminal.set_option(asio::socket_base::linger(true, 0), ended);  // leaves no port behind
  terminal.close(ended);
  while (link->status() != DeviceConnection::Closed) {
    context.restart();
    context.run_one();
  }
  context.restart();
  context.poll();
  return 0;
}
