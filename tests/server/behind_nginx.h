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
    const std::string line = server.read("first_login");
    const std::size_t blank = line.find(' ');
    name = line.substr(0, blank);
    password = line.substr(blank + 1, line.size() - blank - 2);
  }

  void start() {
    server.start();
    server.waitForLog("fastcgi service is started");
  }

  RunningServer server;
  std::string name, password;
};
