#pragma once

#include <gtest/gtest.h>

#include "support/browser.h"
#include "support/running_server.h"

// The whole server behind nginx, and the first operator's login id and password.
class BehindNginx : public testing::Test {
 protected:
  BehindNginx() {
    server.startNginx();
    start();
    std::tie(name, password) = server.firstLogin();
  }

  void start() {
    server.start();
    server.waitForLog("fastcgi service is started");
  }

  RunningServer server;
  std::string name, password;
};
