#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "database/search.h"
#include "database/sync_helper.h"
#include "service/device/connection_listener.h"
#include "service/device/link_frame.h"
#include "service/service_task.h"

class DeviceRequest;
using DeviceRequestPtr = std::shared_ptr<DeviceRequest>;

// What terminals have of a kind once they have taken all frames of it that a request sends them.
struct SyncGoal {
  quorvex::database::SyncKind kind;
  std::uint32_t version;
  std::vector<quorvex::database::Taken> before;
  // Of users, the lowest version in each of their frames: with the third one refused, a terminal has all
  // below.
  std::vector<std::uint32_t> portions{};
};

// What a terminal takes with a frame of settings, and how often they had been edited by then.
struct SentSettings {
  std::uint32_t blocks;
  std::int64_t edits;
};

// One operation on one or more terminals: the frames to send, and what became of each. Every frame ends once:
// answered, refused, or given up because no answer came or its link went away.
class DeviceRequest : public std::enable_shared_from_this<DeviceRequest> {
 public:
  explicit DeviceRequest(ServiceTaskPtr task);
  virtual ~DeviceRequest() = default;

  // Set before the request is sent.
  int timeout = 10;                         // seconds, see timeLeft()
  bool udp = false;                         // over the discovery link
  bool broadcast = false;                   // any number of terminals may answer, until the time is over
  bool openConnection = false;              // no frame: a link to the task's "Device" is the answer
  std::vector<std::uint32_t> closeDevices;  // terminals whose links end with the request
  std::vector<SyncGoal> goals;              // complete before the request can be
  std::set<std::uint32_t> unfinished;       // devices that lack more users than the request sends them
  std::vector<SentSettings> settings;       // one for each frame with settings
  bool brokeOff = false;                    // not all of its frames could be built

  // For what terminals have. Changed while working on the task.
  std::size_t rowsLeft = quorvex::database::mostRows;

  // Adds a frame for the device. It is used up: for another device there are shared ones.
  virtual void pushRequestPacket(std::uint32_t device, const packet_ptr& frame);

  // For who sends the frames: each of them once, in the order of their pushing. The link is named before the
  // frame is given to it, since the answer may come at once.
  std::vector<packet_ptr> requestPackets();
  SendingPtr sendingOver(const packet_ptr& frame, const DeviceConnectionPtr& link);
  void refused(const packet_ptr& frame, int code);
  bool allRefused() const;
  // Whether a frame for the device could not be sent, or not be answered. There is no use in sending it more.
  bool isLost(std::uint32_t device) const;
  std::set<std::uint32_t> devicesWithoutAnswer() const;  // so far

  // Whether the part answers a frame that was sent over that link; null: the discovery link.
  bool awaits(const packet_ptr& part, const DeviceConnection* link) const;
  // What there is to handle now that this part is in, or null: the whole answer, or of a long list what is
  // complete. More follows as long as the piece has the continued bit.
  packet_ptr handleReceivedPacket(const packet_ptr& part);
  // That piece has been handled.
  void setPacketCode(const packet_ptr& piece, int code);
  // The code of its frame so far.
  int packetCode(const packet_ptr& piece) const;

  // Give up frames that are not answered: those sent over a link, or all.
  void failLink(const DeviceConnection* link, int code);
  void failAll(int code);

  struct PacketCode {
    std::uint32_t device;
    std::uint16_t command;
    int code;
  };
  std::vector<PacketCode> packetCodes() const;  // one for each frame

  // While the request is under way, several links may work on its task at once: all go through here, and
  // nobody writes into an answered task.
  void withTask(const std::function<void(ServiceTask&)>& work);
  void setTaskCode(int code);  // a failure stays, whatever follows

  bool isEmpty() const;
  bool isComplete() const;
  bool finish();  // true once: the caller then owns the task
  // Until the request counts as unanswered: the time runs from the last sign of a terminal, and only once all
  // is sent and nothing is being handled. For somebody who waits for a door it runs from the request.
  std::chrono::milliseconds timeLeft(std::chrono::milliseconds second);

  const ServiceTaskPtr& task() const { return task_; }
  int sequence() const { return task_->sequence(); }
  std::string str() const;

 protected:
  void setOpen(bool open);  // more frames follow

 private:
  struct Frame {
    std::uint32_t device;
    std::uint16_t sequence;
    std::uint16_t command;
    packet_ptr unsent;
    SendingPtr sending{};
    DeviceConnectionPtr link{};  // null: the discovery link
    packet_ptr answer{};         // as far as it has come
    bool answered = false;       // wholly
    int inWork = 0;              // pieces of the answer
    bool done = false;
    int code = 0;
  };
  using Key = std::pair<std::uint32_t, std::uint16_t>;  // device and sequence

  const Frame* find(const packet_ptr& frame) const;
  Frame* find(const packet_ptr& frame) {
    return const_cast<Frame*>(static_cast<const DeviceRequest*>(this)->find(frame));
  }
  bool expires() const;
  void end(Frame& frame, int code);
  void putTaskCode(int code);

  const ServiceTaskPtr task_;
  const Sending::Clock::time_point made_ = Sending::Clock::now();

  mutable std::mutex mutex_;  // guards what follows, and the task
  std::vector<Frame> frames_;
  std::map<Key, std::size_t> byKey_;
  std::size_t given_ = 0;         // frames that were given out for sending
  std::size_t refused_ = 0;       // frames that no link has taken
  std::size_t pending_ = 0;       // frames that are not done
  std::set<std::uint32_t> lost_;  // devices
  bool open_ = false;
  bool finished_ = false;
  Sending::Clock::time_point lastSign_ = made_;
};

// A request that is sent while it is being built. Between transaction(true) and transaction(false) it is
// never complete.
class DeviceCallbackRequest : public DeviceRequest {
 public:
  // Called with each frame that is pushed, and with null and the code when there are no more.
  using Callback = std::function<void(const DeviceRequestPtr&, const packet_ptr& frame, int code)>;

  DeviceCallbackRequest(ServiceTaskPtr task, Callback callback)
      : DeviceRequest(std::move(task)), callback_(std::move(callback)) {}

  void pushRequestPacket(std::uint32_t device, const packet_ptr& frame) override;
  void transaction(bool open, int code = 0);

 private:
  const Callback callback_;
};
