#pragma once

#include <gtest/gtest.h>

#include <cstdlib>

#include "support/scratch.h"

// Chromium on a page. It doesn't mind who has signed the server's certificate.
class RealBrowser {
 public:
  explicit RealBrowser(const std::string& address) {
    run("chromium --headless --no-sandbox --disable-gpu --remote-debugging-port=0 --ignore-certificate-errors"
        " --user-data-dir=$PWD '" +
        address + "' >/dev/null 2>&1 & echo $! >pid");
  }
  ~RealBrowser() { run("kill $(cat pid) && while kill -0 $(cat pid) 2>/dev/null; do sleep 0.01; done"); }

 private:
  void run(const std::string& command) const {
    EXPECT_EQ(std::system(("cd " + folder_.path() + " && { " + command + "; }").c_str()), 0);
  }

  const ScratchFolder folder_;
};
