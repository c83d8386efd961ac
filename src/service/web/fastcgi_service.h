#pragma once

#include <fcgiapp.h>

#include <condition_variable>
#include <list>
#include <map>
#include <memory>
#include <mutex>

#include "rest/uri_dispatcher.h"
#include "service/service_base.h"
#include "service/work_queue.h"

// Answers the REST requests that the front web server passes on. Two threads take them in and five serve
// them, and one those with large bodies, but commands to doors wait for none of these. A request that waits
// for a task, whichever service answers it, holds no thread: a few others write its reply.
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

  // Whether a request with this task still waits for the answer.
  bool isPending(int task) const;

 private:
  // One connection of the front web server brings one request and takes its reply. Only one thread at a time
  // works with it: the one that took it in, then, when the request has waited, the one that replies.
  struct Channel {
    FCGX_Request fcgi;
    int thread;           // that took it in, for the log
    bool served = false;  // only the reply is left
  };
  struct Waiting {
    WebRequestPtr request;
    Channel* channel;       // null once its reply says that the answer comes later
    bool replying = false;  // just now: the answer must not overtake it
    bool answered = false;  // meanwhile
  };

  void registerRequestHandlers();
  void acceptTask(int thread);
  Channel* openChannel(int thread);
  void closeChannel(Channel& channel);

  void handleWebRequest(Channel& channel);
  void serve(WebRequest& request);
  void reply(WebRequest& request, Channel& channel);

  void waitForAnswer(const WebRequestPtr& request, Channel& channel);
  void handleResponse(const ServiceTaskPtr& task);
  void giveUp(int task);

  UriDispatcher dispatcher_;
  int socket_ = -1;

  mutable std::mutex mutex_;  // guards what follows
  std::list<Channel> channels_;
  std::condition_variable channelClosed_;
  std::map<int, Waiting> waiting_;  // by the task
  bool stopping_ = false;

  WorkQueue accepting_;  // also serves what doors wait for
  WorkQueue serving_;    // the rest, which may wait for the database
  WorkQueue large_;      // one body after the other, or they would take all memory
  WorkQueue queue_;
};
