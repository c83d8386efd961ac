#pragma once

#include <fcgiapp.h>

#include <array>
#include <map>
#include <memory>
#include <mutex>

#include "rest/uri_dispatcher.h"
#include "service/service_base.h"
#include "service/work_queue.h"

// Answers the REST requests that the front web server passes on.
class FastcgiService : public ServiceBase, public std::enable_shared_from_this<FastcgiService> {
 public:
  FastcgiService();

  int id() const override { return Fastcgi; }
  void start() override;
  void stop() override;
  void request(ServiceTaskPtr task) override;
  void response(ServiceTaskPtr task) override;

  // Before the start, in addition to the server's own, which are asked first.
  void registerHandler(std::unique_ptr<WebRequestHandler> handler) {
    dispatcher_.registerHandler(std::move(handler));
  }

  // Whether a request with this task still waits for an answer that was not there in time.
  bool isPending(int task) const;

 private:
  void registerRequestHandlers();
  void acceptTask(int thread);
  void handleWebRequest(FCGX_Request& channel, int thread);
  void serve(const WebRequestPtr& request, ServiceTask::Lock& answering);
  void perform(const WebRequestPtr& request, ServiceTask::Lock& answering);
  void park(const WebRequestPtr& request);
  void handleResponse(const ServiceTaskPtr& task);

  UriDispatcher dispatcher_;
  int socket_ = -1;
  std::array<FCGX_Request, 5> channels_;  // one for each thread that accepts

  mutable std::mutex mutex_;                      // guards the map
  std::map<int, WebRequestPtr> pendingRequests_;  // by the task that was not answered in time

  WorkQueue accepting_;
  WorkQueue queue_;
};
