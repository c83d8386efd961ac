#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/websocket.hpp>

#include "browser.h"

namespace beast = boost::beast;

struct WebSocketClient::Impl {
  boost::asio::io_context context;
  // false: no compression, in which GCC 12 sees a fault on 32-bit ARM that is none.
  beast::websocket::stream<beast::tcp_stream, false> stream{context};

  // Ends early when the server closes the connection.
  beast::error_code read(beast::flat_buffer& buffer) {
    beast::error_code result;
    stream.async_read(buffer, [&](beast::error_code error, std::size_t) { result = error; });
    context.restart();
    context.run();
    return result;
  }
};

WebSocketClient::WebSocketClient() : impl_(std::make_unique<Impl>()) {
  auto& tcp = beast::get_lowest_layer(impl_->stream);
  tcp.connect({boost::asio::ip::address_v4::loopback(), 9002});
  impl_->stream.handshake("localhost", "/");
}

WebSocketClient::~WebSocketClient() = default;

void WebSocketClient::send(const std::string& text) {
  impl_->stream.write(boost::asio::buffer(text));
}

void WebSocketClient::ping(int times, int size) {
  // With a mask of zeros. None is longer than 125.
  const std::string frame = '\x89' + std::string(1, static_cast<char>(0x80 + size)) + std::string(4, '\0') +
                            std::string(size, 'x');
  std::string frames;
  for (int i = 0; i < 1000; ++i) frames += frame;
  for (int i = 0; i < times; i += 1000) write(impl_->stream.next_layer(), boost::asio::buffer(frames));
}

std::string WebSocketClient::readBytes(std::size_t size) {
  std::string bytes(size, '\0');
  boost::asio::read(impl_->stream.next_layer(), boost::asio::buffer(bytes));
  return bytes;
}

quorvex::ptree WebSocketClient::receive() {
  beast::flat_buffer buffer;
  beast::get_lowest_layer(impl_->stream).expires_after(std::chrono::seconds(30));
  if (const auto error = impl_->read(buffer)) throw beast::system_error(error);
  return quorvex::parseJson(beast::buffers_to_string(buffer.data()));
}

std::string WebSocketClient::waitForClose() {
  beast::flat_buffer buffer;
  beast::get_lowest_layer(impl_->stream).expires_after(std::chrono::seconds(30));
  const auto error = impl_->read(buffer);
  if (error != beast::websocket::error::closed) throw std::runtime_error("the connection was not closed");
  return impl_->stream.reason().reason.c_str();
}

int WebSocketClient::bind(const std::string& session) {
  send("QX-SESSION-ID=" + session);
  return receive().get("Response.code", -1);
}
