#include "service/web/fastcgi_service.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <thread>

#include "common/configuration.h"
#include "common/crypto/symmetric.h"
#include "common/logger.h"
#include "rest/access_group_handler.h"
#include "rest/access_level_handler.h"
#include "rest/card_handler.h"
#include "rest/device_handler.h"
#include "rest/device_search_handler.h"
#include "rest/door_handler.h"
#include "rest/event_handler.h"
#include "rest/resource.h"
#include "rest/schedule_handler.h"
#include "rest/session_handler.h"
#include "rest/sync_handler.h"
#include "rest/user_handler.h"
#include "rest/web_session.h"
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

std::string replyTo(WebRequest& request) {
  WebResponse& response = request.response;
  if (!isEnciphered(request)) return response.toString();
  if (const auto key = keyOf(request))
    return response.getHeader() + EncryptContents(response.getContent(), *key);
  // Nobody has named a key: say what went wrong, and nothing else.
  response.setJsonContent({});
  return response.toString();
}

// Finds the session of the request, or begins one for a log-in. False when the request may not go on.
bool findSession(WebRequest& request) {
  request.session = WebSessionManager::get()->getSession(request.sessionId);
  if (!request.session && request.uri() == "/api/login") {
    request.session = std::make_shared<WebSession>();
    request.session->generateId();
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
  dispatcher_.registerHandler(std::make_unique<CardHandler>());
  dispatcher_.registerHandler(std::make_unique<DeviceSearchHandler>());
  dispatcher_.registerHandler(std::make_unique<ScheduleHandler>());
  dispatcher_.registerHandler(std::make_unique<AccessGroupHandler>());
  dispatcher_.registerHandler(std::make_unique<AccessLevelHandler>());
  dispatcher_.registerHandler(std::make_unique<PendingRequestHandler>(*this));  // last
}

void FastcgiService::start() {
  ServiceBase::start();
  FCGX_Init();
  socket_ = listenOn(9000);
  const int threads = static_cast<int>(channels_.size());
  for (int thread = 0; thread < threads; ++thread) {
    FCGX_InitRequest(&channels_[thread], socket_, 0);
    accepting_.post([this, thread] { acceptTask(thread); });
  }
  accepting_.start(threads);
  queue_.start(1);
  ServiceManager::instance()->registerService(shared_from_this());
  log(Info, "SYS") << "fastcgi service is started";
}

void FastcgiService::stop() {
  ServiceBase::stop();
  // Wakes the threads that accept and, since the library has no call for it, those that read a request.
  if (socket_ >= 0) {
    shutdown(socket_, SHUT_RDWR);
    for (const FCGX_Request& channel : channels_) shutdown(channel.ipcFd, SHUT_RD);
  }
  accepting_.stop();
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
  while (!accepting_.stopped()) {
    const int result = FCGX_Accept_r(&channels_[thread]);
    if (result == 0)
      handleWebRequest(channels_[thread], thread);
    else if (result != -EAGAIN)  // not just an idle while: the socket is shut, or files have run out
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
}

void FastcgiService::handleWebRequest(FCGX_Request& channel, int thread) {
  const auto request = std::make_shared<WebRequest>();
  ServiceTask::Lock answering;  // holds back a late answer until this reply has gone
  std::string reply;
  try {
    request->parse(channel.envp);
    if (receiveBody(channel, *request)) {
      log(Info, "WEB") << "request(" << thread << "): " << request->str();
      if (findSession(*request)) serve(request, answering);
    } else {
      request->response.setErrorCode(104);
    }
    reply = replyTo(*request);
  } catch (const std::exception& e) {
    log(Error, "WEB") << request->str() << ": " << e.what();
    WebResponse failure;
    failure.setErrorCode(1000);
    reply = failure.toString();
  }
  FCGX_PutStr(reply.data(), static_cast<int>(reply.size()), channel.out);
  if (answering) {
    FCGX_FFlush(channel.out);
    answering.unlock();
  }
  FCGX_Finish_r(&channel);
  log(Info, "WEB") << "response(" << thread << "): " << request->str();
}

void FastcgiService::serve(const WebRequestPtr& request, ServiceTask::Lock& answering) {
  if (!dispatcher_.dispatch(*request)) {
    log(Warning, "WEB") << "failed to dispatch: " << request->str();
    request->response.setErrorCode(103);
  }
  if (request->session) request->session->updateTimestamp();
  if (request->task) perform(request, answering);
}

void FastcgiService::perform(const WebRequestPtr& request, ServiceTask::Lock& answering) {
  const ServiceTaskPtr task = request->task;
  if (!task->sync()) {
    ServiceManager::instance()->postRequest(task);
    return;
  }
  answering = task->lock();
  task->setRequester(id());
  ServiceManager::instance()->postRequest(task);
  const std::chrono::seconds timeout(Configuration::instance().webRequestTimeout());
  if (task->waitForAnswer(answering, timeout, accepting_)) {
    request->response.setErrorCode(task->responseCode());
    request->response.addTaskResult(task->result());
  } else {
    log(Error, "WEB") << "task timeout: " << task->str();
    request->response.setErrorCode(4);
    request->response.setTaskId(task->sequence());
    park(request);
  }
}

// Some tasks are never answered: their requests go when the browser has gone.
void FastcgiService::park(const WebRequestPtr& request) {
  const std::lock_guard<std::mutex> lock(mutex_);
  for (auto entry = pendingRequests_.begin(); entry != pendingRequests_.end();)
    entry = WebSessionManager::get()->getSession(entry->second->sessionId) ? std::next(entry)
                                                                           : pendingRequests_.erase(entry);
  pendingRequests_[request->task->sequence()] = request;
}

bool FastcgiService::isPending(int task) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  return pendingRequests_.count(task) != 0;
}

void FastcgiService::handleResponse(const ServiceTaskPtr& task) {
  const auto answering = task->lock();
  WebRequestPtr request;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    if (auto entry = pendingRequests_.extract(task->sequence())) request = entry.mapped();
  }
  if (!request) {
    task->setAnswered(answering);
    return;
  }

  // The browser has been told to wait: it hears the answer over its WebSocket.
  request->response.setErrorCode(task->responseCode());
  request->response.addTaskResult(task->result());
  quorvex::ptree answer = request->response.withResponse();
  answer.put("uri", request->uri());
  answer.put("qx-session-id", request->sessionId);
  answer.put("method", request->method());
  const auto push = ServiceTask::createTask(TASK_PENDING_RESPONSE);
  push->setParameter(std::move(answer));
  ServiceManager::instance()->postRequest(push);
}
