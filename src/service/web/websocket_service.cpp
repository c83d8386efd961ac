#include "service/web/websocket_service.h"

#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <boost/algorithm/string/predicate.hpp>
#include <cstring>
#include <list>
#include <map>
#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/server.hpp>

#include "common/logger.h"
#include "rest/web_session.h"
#include "service/service_manager.h"
#include "service/work_queue.h"

using quorvex::ptree;
using Connection = websocketpp::connection_hdl;
using Message = websocketpp::config::asio::message_type;

namespace {

constexpr std::chrono::seconds pingInterval{30};
constexpr std::chrono::milliseconds laterPong{100};   // for a browser that has not taken enough yet
constexpr std::size_t longestMessage = 1024;          // a browser has no more to say than its session's id
constexpr std::chrono::milliseconds patience{10000};  // with a browser that takes nothing

// What may wait for a browser that takes something now and then, and for a connection without a session.
constexpr std::size_t mostUnread = 64 * 1024 * 1024;
constexpr std::size_t mostUnreadByStrangers = 4 * 1024;
constexpr std::size_t mostStrangers = 256;  // each takes an open file, of which terminals need theirs

std::string responseText(int code) {
  ptree tree;
  tree.put("Response.code", code);
  return quorvex::writeJson(tree);
}

// One message serves all connections, however many: an alarm may bring a sound of megabytes.
Message::ptr messageOf(const std::string& text) {
  using namespace websocketpp::frame;
  // A browser would hang up.
  if (!websocketpp::utf8_validator::validate(text)) throw std::invalid_argument("a notice is not UTF-8");
  const auto message = std::make_shared<Message>(nullptr, opcode::text, 0);
  message->set_header(
      prepare_header(basic_header(opcode::text, text.size(), true, false), extended_header(text.size())));
  message->set_payload(text);
  message->set_prepared(true);
  return message;
}

// As much of a session's id as the log may show.
std::string beginningOf(const std::string& id) {
  return id.substr(0, 8);
}

}  // namespace

// Everything runs on the one thread of the queue, the library's own work too, so nothing is locked.
struct WebsocketService::Impl {
  WorkQueue queue;
  websocketpp::server<websocketpp::config::asio> endpoint;
  std::map<Connection, std::string, std::owner_less<Connection>> sessions;  // the ids of bound connections
  std::list<Connection> strangers;  // without a session when the last one came, the oldest first
  std::map<Connection, std::string, std::owner_less<Connection>> pings;  // the last of each, until its pong

  Impl();
  void makeRoom();
  void handleMessage(const Connection& connection, const std::string& text);
  void handleClose(const Connection& connection);
  void answerPing(const Connection& connection);
  void handleRequest(ServiceTask& task);

  void broadcast(const ptree& tree, bool toAll);
  void sendPendingResponse(const ptree& tree);
  void setMonitoring(ServiceTask& task, bool on);
  void ping();

  void send(const Connection& connection, const Message::ptr& message);
  void close(const Connection& connection);
  std::size_t unread(const Connection& connection);
};

WebsocketService::Impl::Impl() {
  endpoint.clear_access_channels(websocketpp::log::alevel::all);
  endpoint.clear_error_channels(websocketpp::log::elevel::all);
  endpoint.init_asio(&queue.context());
  endpoint.set_reuse_addr(true);  // the server that is started again must not fail on its old connections
  endpoint.set_tcp_pre_init_handler([this](const Connection& connection) {
    makeRoom();
    strangers.push_back(connection);
  });
  endpoint.set_open_handler([this](const Connection& connection) {
    const int socket = endpoint.get_con_from_hdl(connection)->get_socket().native_handle();
    const auto set = [&](int option, int value) {
      return setsockopt(socket, IPPROTO_TCP, option, &value, sizeof value) == 0;
    };
    // Else a notice waits until the browser has confirmed the one before, which may take 40 ms.
    if (!set(TCP_NODELAY, 1)) log(Warning, "WSS") << "notices may come late: " << std::strerror(errno);
    // The system ends a connection whose other side takes nothing for so long.
    if (!set(TCP_USER_TIMEOUT, patience.count()))
      log(Warning, "WSS") << "a browser that is gone may stay: " << std::strerror(errno);
  });
  // The library would answer each by itself: it reads thousands before it writes, and counts only the content
  // of what it keeps, so that an empty pong is nothing.
  endpoint.set_ping_handler([this](const Connection& connection, const std::string& content) {
    const bool first = pings.insert_or_assign(connection, content).second;
    if (first) queue.post([this, connection] { answerPing(connection); });
    return false;
  });
  endpoint.set_max_http_body_size(0);  // a handshake has none
  endpoint.set_max_message_size(longestMessage);
  endpoint.set_message_handler([this](const Connection& connection, const auto& message) {
    handleMessage(connection, message->get_payload());
  });
  // Posted, since closing a connection may call this while `sessions` is being walked.
  endpoint.set_close_handler(
      [this](const Connection& connection) { queue.post([this, connection] { handleClose(connection); }); });
}

// Hangs up on the one who has been silent for longest.
void WebsocketService::Impl::makeRoom() {
  strangers.remove_if(
      [this](const Connection& connection) { return connection.expired() || sessions.count(connection); });
  if (strangers.size() < mostStrangers) return;
  websocketpp::lib::error_code gone;
  if (const auto oldest = endpoint.get_con_from_hdl(strangers.front(), gone))
    shutdown(oldest->get_socket().native_handle(), SHUT_RDWR);
  strangers.pop_front();
}

void WebsocketService::Impl::handleMessage(const Connection& connection, const std::string& text) {
  const std::size_t equals = text.find('=');
  if (equals == std::string::npos || !boost::iequals(text.substr(0, equals), "QX-SESSION-ID")) return;
  const std::string id = text.substr(equals + 1);
  const WebSessionPtr session = WebSessionManager::get()->getSession(id);
  const bool live = session && !session->hasExpired();
  if (live) sessions[connection] = id;
  send(connection, messageOf(responseText(live ? 0 : 1101)));
}

void WebsocketService::Impl::handleClose(const Connection& connection) {
  const auto bound = sessions.find(connection);
  if (bound == sessions.end()) return;
  log(Info, "WSS") << "close connection : " << beginningOf(bound->second);
  sessions.erase(bound);
}

// One pong for all pings that came together, with the content of the last.
void WebsocketService::Impl::answerPing(const Connection& connection) {
  if (unread(connection) > mostUnreadByStrangers)
    return queue.postAfter(laterPong, [this, connection] { answerPing(connection); });
  const auto ping = pings.extract(connection);
  websocketpp::lib::error_code gone;
  endpoint.pong(connection, ping.mapped(), gone);
}

void WebsocketService::Impl::handleRequest(ServiceTask& task) {
  switch (task.command()) {
    case TASK_NOTIFY_ALERT:
    case TASK_NOTIFY_TRIGGER_ACTION:
    case TASK_NOTIFY_DEVICE_STATUS:
    case TASK_BROADCAST:
      return broadcast(task.parameter(), true);
    case TASK_NOTIFY_EVENT:
      return broadcast(task.parameter(), false);
    case TASK_START_MONITORING:
      return setMonitoring(task, true);
    case TASK_STOP_MONITORING:
      return setMonitoring(task, false);
    case TASK_PENDING_RESPONSE:
      return sendPendingResponse(task.parameter());
  }
}

// To every bound connection, or only to those whose sessions want live events.
void WebsocketService::Impl::broadcast(const ptree& tree, bool toAll) {
  const Message::ptr message = messageOf(quorvex::writeJson(tree));
  for (const auto& [connection, id] : sessions) {
    const WebSessionPtr session = WebSessionManager::get()->getSession(id);
    if (!session) {
      log(Info, "WSS") << "session not found! : " << beginningOf(id);
      close(connection);
    } else if (toAll || session->startMonitoring()) {
      if (session->hasExpired()) {
        log(Info, "WSS") << "session expired! : " << beginningOf(id);
        close(connection);
      } else {
        send(connection, message);
      }
    }
  }
}

// The answer of a REST request that took too long, to the browser that made it.
void WebsocketService::Impl::sendPendingResponse(const ptree& tree) {
  const Message::ptr message = messageOf(quorvex::writeJson(tree));
  const std::string asker = tree.get("qx-session-id", "");
  for (const auto& [connection, id] : sessions)
    if (id == asker && WebSessionManager::get()->getSession(id)) send(connection, message);
}

void WebsocketService::Impl::setMonitoring(ServiceTask& task, bool on) {
  const WebSessionPtr session = WebSessionManager::get()->getSession(task.parameter().get("Session.id", ""));
  const bool bound = session && std::any_of(sessions.begin(), sessions.end(),
                                            [&](const auto& entry) { return entry.second == session->id(); });
  if (bound) session->setStartMonitoring(on);
  const bool done = session && session->startMonitoring() == on;
  if (!done) log(Warning, "WSS") << "session not found: " << task.str();
  task.setResponseCode(done ? 0 : 1100);
}

// Keeps connections open, and sessions alive whose browsers only watch.
void WebsocketService::Impl::ping() {
  for (const auto& [connection, id] : sessions) {
    const WebSessionPtr session = WebSessionManager::get()->getSession(id);
    if (!session || session->hasExpired()) continue;
    websocketpp::lib::error_code error;
    endpoint.ping(connection, "ping", error);
    if (error) log(Error, "WSS") << "failed to ping: " << error.message();
    if (session->startMonitoring()) session->updateTimestamp();
  }
  queue.postAfter(pingInterval, [this] { ping(); });
}

void WebsocketService::Impl::send(const Connection& connection, const Message::ptr& message) {
  websocketpp::lib::error_code error;
  if (unread(connection) > (sessions.count(connection) ? mostUnread : mostUnreadByStrangers)) {
    log(Warning, "WSS") << "a browser reads too little";
    endpoint.close(connection, websocketpp::close::status::try_again_later, "", error);
  } else {
    endpoint.send(connection, message, error);
  }
  if (error) log(Error, "WSS") << "failed to send: " << error.message();
}

// The library keeps what the system no longer takes.
std::size_t WebsocketService::Impl::unread(const Connection& connection) {
  websocketpp::lib::error_code error;
  const auto browser = endpoint.get_con_from_hdl(connection, error);
  int kept = 0;
  if (error || ioctl(browser->get_socket().native_handle(), SIOCOUTQ, &kept) != 0) return 0;
  return kept + browser->get_buffered_amount();
}

void WebsocketService::Impl::close(const Connection& connection) {
  websocketpp::lib::error_code error;
  endpoint.close(connection, websocketpp::close::status::normal, responseText(1101), error);
  if (error) log(Error, "WSS") << "failed to close: " << error.message();
}

WebsocketService::WebsocketService() : impl_(std::make_unique<Impl>()) {}
WebsocketService::~WebsocketService() = default;

void WebsocketService::start() {
  ServiceBase::start();
  websocketpp::lib::error_code error;
  impl_->endpoint.listen(boost::asio::ip::tcp::v4(), 9002, error);
  if (error) throw std::runtime_error("failed to listen on port 9002: " + error.message());
  impl_->endpoint.start_accept();
  impl_->queue.postAfter(pingInterval, [this] { impl_->ping(); });
  impl_->queue.start(1);
  ServiceManager::instance()->registerService(shared_from_this());
  log(Info, "SYS") << "websocket service is started";
}

void WebsocketService::stop() {
  ServiceBase::stop();
  impl_->queue.stop();
  websocketpp::lib::error_code none;  // when it never listened
  impl_->endpoint.stop_listening(none);
  ServiceManager::instance()->unregisterService(id());
}

void WebsocketService::request(ServiceTaskPtr task) {
  impl_->queue.post([this, task] {
    impl_->handleRequest(*task);
    ServiceManager::instance()->postResponse(task);
  });
}
