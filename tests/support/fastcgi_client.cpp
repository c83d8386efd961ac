#include "fastcgi_client.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

namespace fastcgi {
namespace {

enum Type : char { Begin = 1, End = 3, Params = 4, Stdin = 5, Stdout = 6 };

// Version, type, request 1, length in two bytes, no padding, reserved.
std::string record(Type type, const std::string& content) {
  const std::size_t size = content.size();
  return std::string{1, type, 0, 1, static_cast<char>(size >> 8), static_cast<char>(size), 0, 0} + content;
}

std::string length(std::size_t size) {
  return {static_cast<char>(size >> 24 | 0x80), static_cast<char>(size >> 16), static_cast<char>(size >> 8),
          static_cast<char>(size)};
}

// Content of any length, and the empty record that ends it.
std::string stream(Type type, const std::string& content) {
  std::string records;
  for (std::size_t from = 0; from < content.size(); from += 65535)
    records += record(type, content.substr(from, 65535));
  return records + record(type, "");
}

std::string readAll(int socket) {
  std::string text;
  char buffer[65536];
  for (ssize_t n; (n = read(socket, buffer, sizeof buffer)) > 0;) text.append(buffer, n);
  return text;
}

}  // namespace

int connect(const std::string& from) {
  const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = inet_addr(from.c_str());
  if (bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    throw std::runtime_error("no address " + from);
  address.sin_port = htons(9000);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    throw std::runtime_error("nobody listens on port 9000");
  return socket;
}

int ask(const Parameters& parameters, const std::string& body) {
  std::string pairs;
  for (const auto& [name, value] : parameters)
    pairs += length(name.size()) + length(value.size()) + name + value;
  const std::string sent =
      record(Begin, {0, 1, 0, 0, 0, 0, 0, 0}) + stream(Params, pairs) + stream(Stdin, body);

  const int socket = connect();
  send(socket, sent.data(), sent.size(),
       MSG_NOSIGNAL);  // the program may answer before it has read everything
  return socket;
}

std::string request(const Parameters& parameters, const std::string& body) {
  const int socket = ask(parameters, body);
  const std::string records = readAll(socket);
  close(socket);

  std::string answer;
  for (std::size_t at = 0; at + 8 <= records.size();) {
    const auto byte = [&](int i) { return static_cast<unsigned char>(records[at + i]); };
    const std::size_t size = byte(4) << 8 | byte(5);
    if (byte(1) == Stdout) answer += records.substr(at + 8, size);
    at += 8 + size + byte(6);
  }
  return answer;
}

}  // namespace fastcgi
