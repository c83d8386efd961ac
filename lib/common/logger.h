#pragma once

#include <memory>
#include <sstream>
#include <string>

// Written as the letters T, D, I, W and E.
enum severity_level { Trace, Debug, Info, Warning, Error };
std::ostream& operator<<(std::ostream& out, severity_level severity);

// One line of the log, written when the statement ends. Costs next to nothing when no sink takes it.
class LogLine {
 public:
  LogLine(severity_level severity, const char* channel);
  ~LogLine();
  LogLine(const LogLine&) = delete;
  LogLine& operator=(const LogLine&) = delete;

  template <class T>
  LogLine& operator<<(const T& value) {
    if (text_) *text_ << value;
    return *this;
  }

 private:
  severity_level severity_;
  const char* channel_;
  std::unique_ptr<std::ostringstream> text_;  // null when the line is not wanted
};

// log(Info, "SYS") << "start quorvex server";
// Channels: SYS (services, stores, REST handlers), NET (terminal links), WEB (FastCGI), WSS (WebSocket) and
// DBG (settings files, diagnostics).
inline LogLine log(severity_level severity, const char* channel) {
  return LogLine(severity, channel);
}

namespace quorvex {

class Logger {
 public:
  // Reads the file and puts the sinks it describes in place of the present ones; may run at any time.
  static void initLog(const std::string& file = "log.conf");
};

}  // namespace quorvex
