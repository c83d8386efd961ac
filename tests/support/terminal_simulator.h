#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "service/device/link_frame.h"

// A terminal as the server sees it: it shakes hands, answers what it is asked, and says what a test tells it
// to. Requests without a script of their own it answers with success and an empty payload.
class TerminalSimulator {
 public:
  struct Options {
    std::uint32_t id = 200;
    std::uint16_t type = 1;
    std::uint32_t maxFrame = 1024;
    std::size_t handshakeSize = 68;
    bool mute = false;               // answers nothing
    std::string host = "127.0.0.1";  // to connect to
    int port = 51212;                // 0: it only listens
    bool listen = false;             // waits to be dialled, at `listenPort` or any free one
    int listenPort = 0;
    bool udp = false;           // hears the server's broadcasts
    int receiveBuffer = 0;      // bytes that it takes before it reads them; 0: as many as this system likes
    std::vector<QX2Event> log;  // its events go there, too
    std::string config = {};    // as it travels; by default only an address
    bool keep = true;           // what it hears, for next() and parts()
    std::function<void(const packet_ptr&)> heard = [](const packet_ptr&) {};
    std::function<void()> away = nullptr;  // called when it has no link; it then dials until it has one
  };

  // The server asks at once, so what the terminal does from the start is said in `prepare`.
  using Prepare = std::function<void(TerminalSimulator&)>;
  explicit TerminalSimulator(Options options, const Prepare& prepare = nullptr);
  ~TerminalSimulator();
  TerminalSimulator(const TerminalSimulator&) = delete;
  TerminalSimulator& operator=(const TerminalSimulator&) = delete;

  // A test fails by what these return, so they are patient.
  bool waitLinked();                       // has shaken hands
  bool waitClosed();                       // the server has hung up
  bool waitUnread();                       // something has come that it does not read yet
  packet_ptr next(std::uint16_t command);  // the next message of that command, put together; null: none came
  bool heardNothing(std::uint16_t command) const;  // since the last next()
  // The headers of all parts of that command, as they came; of any command for 0.
  std::vector<packet_ptr> parts(std::uint16_t command = 0) const;
  int listenPort() const { return listenPort_; }

  // From now on.
  void reply(std::uint16_t command, std::int16_t result, std::string payload = "", std::uint32_t param1 = 0);
  void silent(std::uint16_t command, bool on = true);

  void event(const QX2Event& event, const std::string& image = "");
  void send(const packet_ptr& message);  // in parts, and enciphered if the server does so
  void raw(const std::string& bytes);
  void close();

 private:
  struct Script {
    std::int16_t result = 0;
    std::string payload;
    std::uint32_t param1 = 0;
  };

  void keep(const packet_ptr& message);
  void run();
  bool dial();
  void take(int link);
  void hangUp();
  void write(const std::string& bytes);
  bool readPart();
  bool readBytes(char* to, std::size_t size);
  void readDatagram();
  void answer(const packet_ptr& request);
  Script scriptFor(const packet_ptr& request);
  std::string eventsFor(const packet_ptr& request) const;

  const Options options_;
  int listening_ = -1;
  int udp_ = -1;
  int listenPort_ = 0;
  int wake_[2] = {-1, -1};  // a pipe that ends the thread

  quorvex::Crypto cipher_{quorvex::Crypto::DEFAULT_COMMUNICATION_ENC_KEY};
  packet_ptr message_;  // being received

  mutable std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  int link_ = -1;
  std::vector<QX2Event> log_;
  bool encrypt_ = false;
  bool linked_ = false;
  bool closed_ = false;
  std::list<packet_ptr> messages_;
  std::vector<packet_ptr> parts_;
  std::map<std::uint16_t, Script> scripts_;
  std::set<std::uint16_t> silent_;

  std::thread thread_;
};
