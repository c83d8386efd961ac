#pragma once

#include <sys/types.h>

#include <csignal>
#include <string>
#include <utility>

#include "scratch.h"

// The program in a site folder of its own, as it is installed. What waits throws after half a minute.
class RunningServer {
 public:
  RunningServer();   // lays out the folder; nothing runs yet
  ~RunningServer();  // ends what still runs

  // The program may be given by any path that is right in the folder it is started from.
  void start() { start(site_.path(), "./quorvex"); }
  void start(const std::string& folder, const std::string& program);
  int stop(int signal = SIGTERM);  // the exit status; below 0: the signal that ended it

  void startNginx();

  void tell(const std::string& line);                  // as the launcher does
  std::string told() const { return read("stdout"); }  // what the launcher has been told
  void waitForLog(const std::string& text) const;

  std::string path(const std::string& name) const { return site_ / name; }
  std::string read(const std::string& name) const;  // "" for a missing file
  std::string log() const;                          // since the last start
  int megabytes() const;                            // of memory that it takes now
  // The first operator's login id and password.
  std::pair<std::string, std::string> firstLogin() const;

 private:
  ScratchFolder site_;
  pid_t server_ = 0;
  pid_t nginx_ = 0;
  int input_ = -1;  // the server's standard input
  std::size_t logBefore_ = 0;
};
