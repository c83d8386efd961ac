// The smallest REST request that needs a session, from eight browsers at once; and beside it, behind the same
// nginx, a program that does nothing but answer with as many bytes on as many threads.

#include <arpa/inet.h>
#include <fcgiapp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <future>
#include <stdexcept>
#include <thread>

#include "support/browser.h"
#include "support/own_network.h"
#include "support/running_server.h"
#include "table.h"

namespace {

void answerBarely(int socket) {
  const std::string reply =
      "Status: 500 Internal Server Error\r\ncontent-type: application/json\r\n\r\n" + std::string(280, 'x');
  FCGX_Request request;
  FCGX_InitRequest(&request, socket, 0);
  while (FCGX_Accept_r(&request) == 0) FCGX_PutStr(reply.data(), static_cast<int>(reply.size()), request.out);
}

void startBareProgram() {
  FCGX_Init();
  const int socket = FCGX_OpenSocket(":9100", 1024);
  for (int i = 0; i < 5; ++i) std::thread(answerBarely, socket).detach();
}

int connectToNginx() {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(80);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  const int connection = socket(AF_INET, SOCK_STREAM, 0);
  if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    throw std::runtime_error("nginx does not answer");
  return connection;
}

void ask(const std::string& request, int times) {
  const std::string end = "\r\n0\r\n\r\n";  // of a chunked reply
  const int connection = connectToNginx();
  for (int i = 0; i < times; ++i) {
    if (write(connection, request.data(), request.size()) < 0) throw std::runtime_error("nginx has gone");
    std::string reply;
    char buffer[4096];
    while (reply.size() < end.size() || reply.compare(reply.size() - end.size(), end.size(), end) != 0) {
      const ssize_t n = read(connection, buffer, sizeof buffer);
      if (n <= 0) throw std::runtime_error("nginx has hung up");
      reply.append(buffer, n);
    }
    if (reply.rfind("HTTP/1.1 500", 0) != 0) throw std::runtime_error("not the expected answer");
  }
  close(connection);
}

void askAtOnce(const std::string& path, const std::string& session) {
  const std::string request =
      "GET " + path + " HTTP/1.1\r\nHost: localhost\r\nqx-session-id: " + session + "\r\n\r\n";
  std::vector<std::future<void>> browsers;
  for (int i = 0; i < 8; ++i) browsers.push_back(std::async(std::launch::async, ask, request, 125));
  for (auto& browser : browsers) browser.get();
}

}  // namespace

int main(int, char** argv) {
  enterOwnNetwork(argv);
  RunningServer server;
  std::ofstream(server.path("nginx/conf/nginx_http.conf"))
      << "listen 80; location /bare/ { include /etc/nginx/fastcgi_params; fastcgi_pass 127.0.0.1:9100; }";
  startBareProgram();
  server.startNginx();
  server.start();
  server.waitForLog("fastcgi service is started");
  const auto [name, password] = server.firstLogin();
  RestClient client;
  client.logIn(name, password);
  compare(
      "Answer 1,000 requests, eight at a time",
      [&] { askAtOnce("/api/pending_request/1", client.session()); },
      [&] { askAtOnce("/bare/", client.session()); });
}
