#include "service/web/fastcgi_service.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <boost/regex.hpp>
#include <cerrno>
#include <cstdlib>
#include <system_error>
#include <thread>

#include "common/configuration.h"
#include "common/crypto/symmetric.h"
#include "common/logger.h"
#include "rest/access_group_handler.h"
#include "rest/access_level_handler.h"
#include "rest/alarm_handler.h"
#include "rest/card_handler.h"
#include "rest/dashboard_handler.h"
#include "rest/device_group_handler.h"
#include "rest/device_handler.h"
#include "rest/device_search_handler.h"
#include "rest/device_type_handler.h"
#include "rest/door_group_handler.h"
#include "rest/door_handler.h"
#include "rest/event_handler.h"
#include "rest/holiday_group_handler.h"
#include "rest/log_config_handler.h"
#include "rest/permission_handler.h"
#include "rest/preference_handler.h"
#include "rest/resource.h"
#include "rest/schedule_handler.h"
#include "rest/server_setting_handler.h"
#include "rest/session_handler.h"
#include "rest/sync_handler.h"
#include "rest/user_group_handler.h"
#include "rest/user_handler.h"
#include "rest/web_session.h"
#include "rest/wiegand_format_handler.h"
#include "service/service_manager.h"

using quorvex::Configuration;
using quorvex::crypto::keys::getSessionEncryptKey;
using quorvex::crypto::symmetric::DecryptContents;
using quorvex::crypto::symmetric::EncryptContents;

namespace {

// The library's own way ends the process when the port is taken.
int listenOn(std::uint16_t port) {
  const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // Connections inherit this, so that one that stays silent does not hold a thread for ever.
  const timeval idle{10, 0};
  for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
    setsockopt(socket, SOL_SOCKET, option, &idle, sizeof idle);

  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  if (bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 && listen(socket, 1024) == 0)
    return socket;
  const int reason = errno;
  close(socket);
  throw std::system_error(reason, std::generic_category(),
                          "failed to open fastcgi socket on port " + std::to_string(port));
}

// Plain HTTP hides the bodies from the network, but not their headers.
bool isEnciphered(const WebRequest& request) {
  return !request.isHttps() && Configuration::instance().isHttpEncryptionEnabled();
}

auto keyOf(const WebRequest& request) {
  return getSessionEncryptKey(request.sessionId.empty() ? request.sessionKey() : request.sessionId);
}

// A stranger sends no more than his log-in. Parsed, a text may take a hundred and fifty times its size.
bool isTooMuchFromAStranger(const WebRequest& request) {
  constexpr int longestLogin = 64 * 1024;
  return request.contentLength() > longestLogin && !WebSessionManager::get()->getSession(request.sessionId);
}

// False when the length is refused. A body that cannot be read counts as missing.
bool receiveBody(FCGX_Request& channel, WebRequest& request) {
  const int length = request.contentLength();
  if (length <= 0) return true;
  if (length >= WebRequest::MAX_CONTENT_LENGTH) return false;

  std::string body(length, '\0');
  if (FCGX_GetStr(body.data(), length, channel.in) != length) {
    log(Warning, "WEB") << "the body ends too soon: " << request.str();
    return true;
  }
  if (isTooMuchFromAStranger(request)) return true;
  if (isEnciphered(request)) {
    const auto key = keyOf(request);
    if (!key) return true;
    const auto plain = DecryptContents(body, *key);
    if (!plain) {
      log(Error, "SYS") << "failed to decrypt";
      return true;
    }
    body = *plain;
  }
  request.parseContent(body);
  return true;
}

// Whatever fails, the browser gets a reply.
void fail(WebRequest& request, const std::exception& e) {
  log(Error, "WEB") << request.str() << ": " << e.what();
  request.response = WebResponse();
  request.response.setErrorCode(1000);
}

void writeContent(WebRequest& request, const WebResponse::Write& write) {
  WebResponse& response = request.response;
  if (!isEnciphered(request)) return response.writeContent(write);
  if (const auto key = keyOf(request)) {
    EncryptContents encrypt(*key);
    response.writeContent([&](const std::string& text) { write(encrypt(text)); });
    return write(encrypt.finish());
  }
  // Nobody has named a key: say what went wrong, and nothing else.
  response.setJsonContent({});
  response.writeContent(write);
}

// A long list leaves while it is read. Throws when that fails half-way, or when the browser has gone.
void writeReply(WebRequest& request, FCGX_Stream* out) {
  bool begun = false;
  const auto write = [&](const std::string& text) {
    const std::string all = begun ? text : request.response.getHeader() + text;
    begun = true;
    if (FCGX_PutStr(all.data(), static_cast<int>(all.size()), out) < 0)
      throw std::runtime_error("nobody reads the reply");
  };
  try {
    writeContent(request, write);
  } catch (const std::exception& e) {
    if (begun) throw;
    fail(request, e);
    write(request.response.getContent());
  }
}

void addAnswer(WebRequest& request) {
  try {
    request.response.setErrorCode(request.task->responseCode());
    request.response.addTaskResult(request.task->result());
  } catch (const std::exception& e) {
    fail(request, e);
  }
}

// The browser has been told to wait: it hears the answer over its WebSocket.
void pushAnswer(WebRequest& request) {
  quorvex::ptree answer = request.response.withResponse();
  answer.put("uri", request.uri());
  answer.put("qx-session-id", request.sessionId);
  answer.put("method", request.method());
  ServiceManager::instance()->postRequest(ServiceTask::createTask(TASK_PENDING_RESPONSE, std::move(answer)));
}

// Whether the front web server asks on behalf of a browser that reads a file. A link in a page sends no
// header with the session, so it is enough that somebody has logged in from there.
bool isForReading(const WebRequest& request) {
  const std::string method = rest::getParameter(request, "method");
  return request.uri() == "/api/session" && (method == "GET" || method == "HEAD");
}

std::string parameterOf(const FCGX_Request& channel, const char* name) {
  const char* const value = FCGX_GetParam(name, channel.envp);
  return value ? value : "";
}

// These only pass on a command, and a door must not wait until others have written or read.
bool opensOrLocks(const FCGX_Request& channel) {
  static const boost::regex commands(
      "/api/((doors|devices)/(open|lock|unlock|clear_alarm)|devices/[0-9]+/set_fire_alarm)");
  return boost::regex_match(parameterOf(channel, "DOCUMENT_URI"), commands);
}

// While it is worked on, a body may take four hundred times its size.
bool isLarge(const FCGX_Request& channel) {
  constexpr long large = 64 * 1024;
  return std::atol(parameterOf(channel, "CONTENT_LENGTH").c_str()) > large;
}

// Somebody who loads a page again and again leaves a question behind each time. Work on all of them would
// hold up everybody else, and each keeps a file open until its turn.
bool isForNobody(const FCGX_Request& channel) {
  pollfd browser{channel.ipcFd, POLLRDHUP, 0};
  return parameterOf(channel, "REQUEST_METHOD") == "GET" && poll(&browser, 1, 0) > 0;
}

// Finds the session of the request, or begins one for a log-in. False when the request may not go on.
bool findSession(WebRequest& request) {
  request.session = WebSessionManager::get()->getSession(request.sessionId);
  if (!request.session && isForReading(request)) {
    WebSessionManager::get()->endSessionsWithoutOperator(rest::connection());  // another one may live there
    request.session = WebSessionManager::get()->getSessionAt(request.address());
  }
  if (request.session && !request.session->hasOperator(rest::connection())) {
    request.session->stop();
    request.session = nullptr;
  }
  if (!request.session && request.uri() == "/api/login") {
    request.session = std::make_shared<WebSession>();
    request.session->generateId();
    request.session->setAddress(request.address());
    request.sessionId = request.session->id();
  }
  if (!request.session) {
    log(Info, "WEB") << "not authorized: " << request.str();
    request.response.setErrorCode(10);
    return false;
  }
  if (request.session->status() == WebSession::Expired) {
    log(Warning, "WEB") << "session has been expired: " << request.session->str();
    request.response.setErrorCode(11);
    WebSessionManager::get()->unregisterSession(request.sessionId);
    return false;
  }
  return true;
}

// Tells a browser whether it may still wait for the answer of a request that took too long.
class PendingRequestHandler : public WebRequestHandler {
 public:
  explicit PendingRequestHandler(const FastcgiService& service) : service_(service) {}
  bool verifyPermission(const WebRequest&) const override { return true; }

  void assignMapper() override {
    const auto find = [this](WebRequest& request) {
      const auto task = static_cast<int>(rest::toNumber(request.id, 30));
      rest::require(task != 0, 103);
      request.response.setTaskId(task);
      rest::require(service_.isPending(task), 1024);
    };
    assign(".*/api/pending_request.*", rest::anyMethod(find));
  }

 private:
  const FastcgiService& service_;
};

}  // namespace

FastcgiService::FastcgiService() {
  registerRequestHandlers();
}

// The first route that matches decides.
void FastcgiService::registerRequestHandlers() {
  dispatcher_.registerHandler(std::make_unique<SyncHandler>());
  dispatcher_.registerHandler(std::make_unique<UserHandler>());
  dispatcher_.registerHandler(std::make_unique<DeviceHandler>());
  dispatcher_.registerHandler(std::make_unique<DoorHandler>());
  dispatcher_.registerHandler(std::make_unique<EventHandler>());
  dispatcher_.registerHandler(std::make_unique<SessionHandler>());
  dispatcher_.registerHandler(std::make_unique<ServerSettingHandler>());
  dispatcher_.registerHandler(std::make_unique<CardHandler>());
  dispatcher_.registerHandler(std::make_unique<AlarmHandler>());
  dispatcher_.registerHandler(std::make_unique<DashboardHandler>());
  dispatcher_.registerHandler(std::make_unique<DeviceTypeHandler>());
  dispatcher_.registerHandler(std::make_unique<DeviceSearchHandler>());
  dispatcher_.registerHandler(std::make_unique<ScheduleHandler>());
  dispatcher_.registerHandler(std::make_unique<AccessGroupHandler>());
  dispatcher_.registerHandler(std::make_unique<AccessLevelHandler>());
  dispatcher_.registerHandler(std::make_unique<HolidayGroupHandler>());
  dispatcher_.registerHandler(std::make_unique<DoorGroupHandler>());
  dispatcher_.registerHandler(std::make_unique<DeviceGroupHandler>());
  dispatcher_.registerHandler(std::make_unique<WiegandFormatHandler>());
  dispatcher_.registerHandler(std::make_unique<LogConfigHandler>());
  dispatcher_.registerHandler(std::make_unique<UserGroupHandler>());
  dispatcher_.registerHandler(std::make_unique<PreferenceHandler>());
  dispatcher_.registerHandler(std::make_unique<PermissionHandler>());
  dispatcher_.registerHandler(std::make_unique<PendingRequestHandler>(*this));  // last
}

void FastcgiService::start() {
  ServiceBase::start();
  // Whoever gets through to this port is believed, and can end the process: the library aborts on nonsense.
  setenv("FCGI_WEB_SERVER_ADDRS", "127.0.0.1", 0);
  FCGX_Init();
  socket_ = listenOn(9000);
  stopping_ = false;
  queue_.start(4);
  serving_.start(5);
  large_.start(1);
  constexpr int threads = 2;
  for (int thread = 0; thread < threads; ++thread) accepting_.post([this, thread] { acceptTask(thread); });
  accepting_.start(threads);
  ServiceManager::instance()->registerService(shared_from_this());
  log(Info, "SYS") << "fastcgi service is started";
}

void FastcgiService::stop() {
  ServiceBase::stop();
  {
    std::unique_lock<std::mutex> lock(mutex_);
    stopping_ = true;
    for (const auto& entry : waiting_) queue_.post([this, task = entry.first] { giveUp(task); });
    if (socket_ >= 0) shutdown(socket_, SHUT_RDWR);  // wakes the threads that accept
    // The library has no call that ends the reading of a request. Replies have a second to leave.
    for (int how = SHUT_RD; !channels_.empty(); how = SHUT_RDWR) {
      for (const Channel& channel : channels_) shutdown(channel.fcgi.ipcFd, channel.served ? how : SHUT_RD);
      channelClosed_.wait_for(lock, std::chrono::seconds(1), [this] { return channels_.empty(); });
    }
  }
  accepting_.stop();
  serving_.stop();
  large_.stop();
  queue_.stop();
  if (socket_ >= 0) close(socket_);
  socket_ = -1;
  ServiceManager::instance()->unregisterService(id());
}

void FastcgiService::request(ServiceTaskPtr task) {
  ServiceManager::instance()->postResponse(task);  // this service takes no commands
}

void FastcgiService::response(ServiceTaskPtr task) {
  queue_.post([this, task] { handleResponse(task); });
}

void FastcgiService::acceptTask(int thread) {
  while (Channel* const channel = openChannel(thread)) {
    const int result = FCGX_Accept_r(&channel->fcgi);
    if (result == 0) {
      if (opensOrLocks(channel->fcgi))
        handleWebRequest(*channel);
      else
        (isLarge(channel->fcgi) ? large_ : serving_).post([this, channel] {
          isForNobody(channel->fcgi) ? closeChannel(*channel) : handleWebRequest(*channel);
        });
      continue;
    }
    closeChannel(*channel);
    if (result != -EAGAIN)  // not just an idle while: the socket is shut, or files have run out
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
}

// Null when the service stops.
FastcgiService::Channel* FastcgiService::openChannel(int thread) {
  const std::lock_guard<std::mutex> lock(mutex_);
  if (stopping_) return nullptr;
  Channel& channel = channels_.emplace_back();
  FCGX_InitRequest(&channel.fcgi, socket_, 0);
  channel.thread = thread;
  return &channel;
}

void FastcgiService::closeChannel(Channel& channel) {
  FCGX_Free(&channel.fcgi, 1);  // also closes a connection that the front web server would keep
  const std::lock_guard<std::mutex> lock(mutex_);
  channels_.remove_if([&](const Channel& other) { return &other == &channel; });
  channelClosed_.notify_one();
}

void FastcgiService::handleWebRequest(Channel& channel) {
  const auto request = std::make_shared<WebRequest>();
  try {
    request->parse(channel.fcgi.envp);
    if (receiveBody(channel.fcgi, *request)) {
      log(Info, "WEB") << "request(" << channel.thread << "): " << request->str();
      if (findSession(*request)) serve(*request);
    } else {
      request->response.setErrorCode(104);
    }
  } catch (const std::exception& e) {
    fail(*request, e);
    request->task = nullptr;
  }
  if (request->task && request->task->sync())
    waitForAnswer(request, channel);
  else
    reply(*request, channel);
}

void FastcgiService::serve(WebRequest& request) {
  if (!dispatcher_.dispatch(request)) {
    log(Warning, "WEB") << "failed to dispatch: " << request.str();
    request.response.setErrorCode(103);
  }
  // Whoever asks for a file from an operator's address keeps no session alive by it.
  if (request.session && request.session->id() == request.sessionId) request.session->updateTimestamp();
  if (request.task && !request.task->sync()) ServiceManager::instance()->postRequest(request.task);
}

void FastcgiService::reply(WebRequest& request, Channel& channel) {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    channel.served = true;
  }
  // The front web server would take an orderly end for that of the reply, also when the process is killed.
  const auto breakWhenClosed = [&](bool on) {
    const linger none{on, 0};
    setsockopt(channel.fcgi.ipcFd, SOL_SOCKET, SO_LINGER, &none, sizeof none);
  };
  breakWhenClosed(true);
  try {
    writeReply(request, channel.fcgi.out);
    breakWhenClosed(false);
    FCGX_Finish_r(&channel.fcgi);
    log(Info, "WEB") << "response(" << channel.thread << "): " << request.str();
  } catch (const std::exception& e) {
    log(Warning, "WEB") << "the reply to " << request.str() << " is cut: " << e.what();
    FCGX_Detach(&channel.fcgi);
  }
  closeChannel(channel);
}

// The channel now belongs to whoever ends the wait: the answer, the time-out or a stop.
void FastcgiService::waitForAnswer(const WebRequestPtr& request, Channel& channel) {
  const ServiceTaskPtr task = request->task;
  const int sequence = task->sequence();
  std::chrono::seconds timeout(Configuration::instance().webRequestTimeout());
  timeout = request->patience.value_or(timeout);
  task->setRequester(id());
  request->dropContent();
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    waiting_[sequence] = {request, &channel};
    channel.served = true;
    if (stopping_) timeout = {};
  }
  queue_.postAfter(timeout, [this, sequence] { giveUp(sequence); });
  ServiceManager::instance()->postRequest(task);
}

void FastcgiService::handleResponse(const ServiceTaskPtr& task) {
  Waiting waiting;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto entry = waiting_.find(task->sequence());
    if (entry == waiting_.end()) return;
    entry->second.answered = true;
    if (entry->second.replying) return;
    waiting = std::move(entry->second);
    waiting_.erase(entry);
  }
  addAnswer(*waiting.request);
  if (waiting.channel)
    reply(*waiting.request, *waiting.channel);
  else
    pushAnswer(*waiting.request);
}

void FastcgiService::giveUp(int task) {
  Waiting waiting;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto entry = waiting_.find(task);
    if (entry == waiting_.end() || !entry->second.channel) return;
    waiting = entry->second;
    entry->second.channel = nullptr;
    entry->second.replying = true;
  }
  WebRequest& request = *waiting.request;
  log(Error, "WEB") << "task timeout: " << request.task->str();
  request.response.setErrorCode(4);
  request.response.setTaskId(task);
  reply(request, *waiting.channel);

  const std::lock_guard<std::mutex> lock(mutex_);
  Waiting& told = waiting_[task];
  told.replying = false;
  if (told.answered) queue_.post([this, answer = request.task] { handleResponse(answer); });
  // Some tasks are never answered: their requests go when the browser has gone.
  for (auto entry = waiting_.begin(); entry != waiting_.end();) {
    const Waiting& other = entry->second;
    const bool over = !other.channel && !other.replying && !other.answered &&
                      !WebSessionManager::get()->getSession(other.request->sessionId);
    entry = over ? waiting_.erase(entry) : std::next(entry);
  }
}

bool FastcgiService::isPending(int task) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return waiting_.count(task) != 0;
}
