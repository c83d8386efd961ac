#include "service/device/udp_connection.h"

#include <array>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>
#include <mutex>

#include "common/logger.h"
#include "service/device/link_frame.h"
#include "service/work_queue.h"

namespace asio = boost::asio;
using asio::ip::udp;
using boost::system::error_code;

namespace {

constexpr std::uint16_t TERMINAL_PORT = 51210;

}  // namespace

struct UdpConnection::Socket {
  Socket(WorkQueue& queue, UdpConnectionListener& listener, const LinkSettings& settings)
      : socket(queue.context(), udp::endpoint(udp::v4(), 0)), listener(listener), settings(settings) {
    socket.set_option(asio::socket_base::broadcast(true));
  }

  void receive() {
    const std::lock_guard<std::mutex> lock(mutex);
    socket.async_receive_from(asio::buffer(bytes), sender, [this](const error_code& error, std::size_t size) {
      if (error == asio::error::operation_aborted) return;
      if (!error) received(std::string(bytes.data(), size));
      receive();
    });
  }

  void received(const std::string& datagram) {
    try {
      if (const packet_ptr frame = openDatagram(datagram, settings)) return listener.packetReceived(frame);
      log(Debug, "NET") << "no answer of a terminal: " << datagram.size() << " bytes from " << sender;
    } catch (const std::exception& e) {
      log(Error, "NET") << "error : " << e.what();
    }
  }

  std::mutex mutex;  // guards the socket
  udp::socket socket;
  udp::endpoint sender;
  std::array<char, 1 << 16> bytes;
  UdpConnectionListener& listener;
  const LinkSettings settings;
};

UdpConnection::UdpConnection(WorkQueue& queue, UdpConnectionListener& listener)
    : queue_(queue), listener_(listener) {}

UdpConnection::~UdpConnection() = default;

void UdpConnection::open(const LinkSettings& settings) {
  socket_ = std::make_unique<Socket>(queue_, listener_, settings);
  socket_->receive();
}

bool UdpConnection::send(const packet_ptr& frame) {
  const quorvex::Crypto cipher(socket_->settings.key);
  const std::string bytes =
      sealPart(frame->readNextHeader(), frame->payload(), socket_->settings.encrypt ? &cipher : nullptr);
  error_code error;
  const std::lock_guard<std::mutex> lock(socket_->mutex);
  socket_->socket.send_to(asio::buffer(bytes), {asio::ip::address_v4::broadcast(), TERMINAL_PORT}, 0, error);
  if (error) log(Warning, "NET") << "failed to send a datagram: " << error.message();
  return !error;
}

void UdpConnection::stop() {
  socket_.reset();
}

packet_ptr openDatagram(const std::string& bytes, const LinkSettings& settings) {
  if (bytes.size() < QX2_PACKET_HEADER_LEN) return nullptr;
  const packet_ptr frame = packet::createPacket(bytes.size());
  bytes.copy(frame->packetBuffer(), bytes.size());
  if (!frame->isValid() || !frame->isResponse()) return nullptr;
  const quorvex::Crypto cipher(settings.key);
  if (openHeader(*frame, cipher) != bytes.size() - QX2_PACKET_HEADER_LEN) return nullptr;
  openPayload(*frame, cipher);
  return frame;
}
