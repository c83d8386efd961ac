#pragma once

#include <memory>

#include "service/service_base.h"

// Tells the browsers what happens. Each keeps one connection and binds it to its session with the message
// "QX-SESSION-ID=" and the id.
class WebsocketService : public ServiceBase, public std::enable_shared_from_this<WebsocketService> {
 public:
  WebsocketService();
  ~WebsocketService() override;

  int id() const override { return Websocket; }
  void start() override;
  void stop() override;
  void request(ServiceTaskPtr task) override;
  void response(ServiceTaskPtr) override {}  // it asks nobody

 private:
  struct Impl;
  const std::unique_ptr<Impl> impl_;
};
