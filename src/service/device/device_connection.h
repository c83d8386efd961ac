#pragma once

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "service/device/connection_listener.h"
#include "service/device/link_frame.h"

// One TCP link to a terminal. The socket's executor is a strand; everything but the public functions runs
// there, and these may be called from any thread.
class DeviceConnection : public std::enable_shared_from_this<DeviceConnection> {
 public:
  enum Status {
    Closed,      // for good: a terminal that comes back has a new link
    Connecting,  // the server dials
    Connected,   // waits for the answer to its handshake
    Waiting,     // the terminal has named itself, but is not registered
    Ready,
  };
  using Opened = std::function<void(int code)>;

  DeviceConnection(boost::asio::ip::tcp::socket socket, ConnectionListener& listener,
                   const LinkSettings& settings, std::uint32_t id = 0);

  void start();  // on a connected socket
  void dial(const boost::asio::ip::tcp::endpoint& terminal);
  // Calls back with 0 once the terminal has shaken hands, or with 1005 if the link ends before.
  void whenOpened(Opened opened);

  // Queues a whole message. False unless the terminal is ready and can take a message of this length.
  bool send(const packet_ptr& message, const SendingPtr& sending = std::make_shared<Sending>());
  // Nobody waits for the message any more, and it must not arrive from now on.
  void recall(const SendingPtr& message);

  // So many bytes from the terminal are still to be dealt with, for as long as somebody holds the result.
  // With too many of them the link reads no more, and the terminal has to wait.
  std::shared_ptr<void> backlog(std::size_t bytes);

  bool admit() { return changeStatus(Waiting, Ready); }
  bool expel() { return changeStatus(Ready, Waiting); }
  void checkAlive();  // now, and not only after some silence
  void close();
  void hangUp();  // at once; for the time when no thread runs the strand

  int status() const { return status_; }
  std::uint32_t id() const { return id_; }  // before the handshake that of the terminal that was dialled
  std::uint32_t type() const { return type_; }
  bool dialled() const { return dialled_; }
  std::string ip() const;

  // Notes of the service.
  std::atomic<bool> untold{false};  // the terminal was busy or silent when it was last asked for its settings
  // Logged once, else whoever poses as a terminal pushes everything else out of the log.
  std::atomic<bool> oddMessage{false}, oddEvent{false};

 private:
  using Clock = std::chrono::steady_clock;

  bool changeStatus(int from, int to) { return status_.compare_exchange_strong(from, to); }
  template <class Next>
  auto then(Next next);
  template <class Work>
  void post(Work work);
  void end(const std::string& reason);

  void connected();

  std::size_t maxPayload() const;
  void readHeader();
  void readPayload();
  void received();
  void sayAlive();
  void shakeHands(const packet& answer);

  struct Message {
    packet_ptr frame;
    SendingPtr sending;
  };

  void put(const packet_ptr& message, const SendingPtr& sending = std::make_shared<Sending>());
  bool beginNext(bool writing);
  std::string nextBytes();
  void write();
  void goOn();
  void takeTurn();
  bool hasArrived(const Sending& message);
  bool owesAnAlarm();

  void watch(std::chrono::milliseconds time);
  void check();
  void askAlive();

  boost::asio::ip::tcp::socket socket_;
  boost::asio::steady_timer timer_;
  ConnectionListener& listener_;
  const LinkSettings settings_;
  quorvex::Crypto cipher_;
  std::string passPhrase_;
  std::vector<Opened> opened_;
  packet_ptr frame_;    // being received
  packet_ptr message_;  // that the terminal began, as far as it has come
  Clock::time_point lastActive_ = Clock::now();
  Clock::time_point asked_{};        // whether it is alive; zero: not now
  Clock::time_point writeBegan_{};   // zero: nothing is being written
  bool paused_ = false;              // reads no more for now
  bool waitsForTurn_ = false;        // to write on
  std::string out_;                  // being written
  Message begun_;                    // but not all of it is in there
  std::vector<SendingPtr> leaving_;  // messages that end in there
  std::uint64_t sent_ = 0;           // bytes, so far
  SendingPtr alarm_;                 // the last message that must arrive, however late
  std::deque<SendingPtr> alive_;     // answers to who asks whether the server lives
  bool longMessageSent_ = false;

  std::atomic<int> status_{Connecting};
  std::atomic<std::uint32_t> id_;
  std::atomic<std::uint32_t> type_{0};
  std::atomic<std::uint32_t> maxPartSize_{0};
  std::atomic<bool> dialled_{false};
  std::atomic<std::size_t> backlog_{0};

  mutable std::mutex mutex_;  // guards what follows
  std::deque<Message> urgent_, queue_;
  bool writing_ = false;
  std::string ip_;
};
