#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "database/search.h"
#include "database/sync_helper.h"
#include "service/device/connection_listener.h"
#include "service/device/link_frame.h"
#include "service/service_task.h"

class DeviceRequest;
using DeviceRequestPtr = std::shared_ptr<DeviceRequest>;

// What a task does to the records of terminals: users and rules.
enum class Records {
  Untouched,
  Sent,    // these frames leave while the next ones are being built
  Removed  // what the frames delete is no longer theirs from before they leave
};

// What a frame brings a terminal of a kind, or deletes there.
struct Cargo {
  enum What { Rows, Deletions, DeleteAll };

  quorvex::database::SyncKind kind;
  What what;
  std::vector<std::string> ids;
  // The versions of its first and its last row. Whoever refuses the frame has all rows below the first;
  // without it nothing is said of others.
  std::optional<std::uint32_t> first{};
  std::uint32_t last = 0;
  packet_ptr frame = nullptr;  // of deletions: names them also for the question whether they are gone
};
using CargoPtr = std::shared_ptr<const Cargo>;

// What a terminal has of a kind once it has taken all frames of it that a request sends it.
struct SyncGoal {
  quorvex::database::SyncKind kind;
  quorvex::database::Taken before;
  std::uint32_t version;
};

// What a terminal takes with a frame of settings, and how often they had been edited by then.
struct SentSettings {
  std::uint32_t blocks;
  std::int64_t edits;
};

// One operation on one or more terminals: the frames to send, and what became of each. Every frame ends once:
// answered, refused, or given up because no answer came or its link went away. A terminal leaves the request
// when its last frame has ended, and waits for no other one.
class DeviceRequest : public std::enable_shared_from_this<DeviceRequest> {
 public:
  explicit DeviceRequest(ServiceTaskPtr task);

  // Set before the request is sent.
  int timeout = 10;  // seconds without a sign of a terminal, see giveUpSilent()
  Records records = Records::Untouched;
  bool udp = false;                         // over the discovery link
  bool broadcast = false;                   // any number of terminals may answer, until the time is over
  bool openConnection = false;              // no frame: a link to the task's "Device" is the answer
  std::vector<std::uint32_t> closeDevices;  // terminals whose links end with the request
  std::vector<SentSettings> settings;       // one for each frame with settings
  bool brokeOff = false;                    // not all of its frames could be built

  // Of those that bring records, set while they are being built.
  bool untilAll = false;  // the task is answered when its terminals have everything
  bool full = false;      // carries as many users as a request may
  void addGoal(const SyncGoal& goal);
  void leaveUnfinished(std::uint32_t device);  // it lacks more users than the request sends it

  // For what terminals have. Changed while working on the task.
  std::size_t rowsLeft = quorvex::database::mostRows;

  // Adds a frame for the device. It is used up: for another device there are shared ones.
  void pushRequestPacket(std::uint32_t device, const packet_ptr& frame, CargoPtr cargo = nullptr);
  // Until it is closed more frames follow, and each is given to `pushed`.
  void open(std::function<void()> pushed);
  void close();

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
  void showSign(std::uint32_t device);  // it has answered something else
  // That piece has been handled.
  void setPacketCode(const packet_ptr& piece, int code);
  // The code of its frame so far.
  int packetCode(const packet_ptr& piece) const;
  CargoPtr cargoOf(const packet_ptr& piece) const;
  // A deletion was refused: the question for these records that takes its place, with that command.
  packet_ptr askInstead(const packet_ptr& answer, std::uint16_t command);

  // Give up frames that are not answered: those sent over a link, or all.
  void failLink(const DeviceConnection* link, int code);
  void failAll(int code);
  // Gives up those of terminals that have shown no sign for too long: the time runs only once all is sent,
  // and nothing is being handled. For somebody who waits for a door it runs from the request. Returns when to
  // look again.
  std::chrono::milliseconds giveUpSilent(std::chrono::milliseconds second);

  struct PacketCode {
    std::uint32_t device;
    std::uint16_t command;
    int code;
    CargoPtr cargo;
    bool ended = true;
    bool brokeOff = false;  // its link ended when the terminal had it, and had not answered
  };
  std::vector<PacketCode> packetCodes() const;  // one for each frame, at least

  // Terminals leave. Whether there is something to do for that; asked after each change.
  bool hasChanged();
  // Those that have left since the last call, each with what became of its frames and what it may have now.
  struct Leaver {
    std::uint32_t device;
    std::vector<PacketCode> frames;
    std::vector<SyncGoal> goals;
    bool unfinished;
  };
  std::vector<Leaver> takeLeavers();
  void letGo(const std::vector<Leaver>& leavers);  // what they have taken is noted
  // They get the rest in other requests, and this one ends only when they have it, or with the code that
  // keeps them from it.
  void waitFor(std::uint32_t device);
  bool endWait(std::uint32_t device, int code);  // false: it is not waited for
  std::set<std::uint32_t> awaited() const;
  std::set<std::uint32_t> devices() const;  // that have not left

  // While the request is under way, several links may work on its task at once: all go through here, and
  // nobody writes into an answered task.
  void withTask(const std::function<void(ServiceTask&)>& work);
  void setTaskCode(int code);  // a failure stays, whatever follows

  bool isEmpty() const;
  // True once, when nothing is left to wait for: the caller then owns the task. What terminals that nobody
  // waits for answer is still noted.
  bool finish();
  void dontWaitFor(std::uint32_t device);
  bool isOver() const;

  const ServiceTaskPtr& task() const { return task_; }
  int sequence() const { return task_->sequence(); }
  std::string str() const;

 private:
  struct Frame {
    std::uint32_t device;
    std::uint16_t sequence;
    std::uint16_t command;
    packet_ptr unsent;
    CargoPtr cargo;
    SendingPtr sending{};
    DeviceConnectionPtr link{};  // null: the discovery link
    packet_ptr answer{};         // as far as it has come
    bool answered = false;       // wholly
    int inWork = 0;              // pieces of the answer
    bool done = false;
    bool brokeOff = false;
    int code = 0;
  };
  struct Terminal {
    std::vector<std::size_t> frames;
    std::vector<SyncGoal> goals;
    std::size_t pending = 0;  // frames that are not done
    bool unfinished = false;
    bool lost = false;
    bool leaves = false, left = false;
    bool waitedFor = false;
    bool answersLater = false;  // and the task does not wait
    int laterCode = 0;          // of what it was sent in other requests
    Sending::Clock::time_point lastSign{};
  };
  using Key = std::pair<std::uint32_t, std::uint16_t>;  // device and sequence

  const Frame* find(const packet_ptr& frame) const;
  Frame* find(const packet_ptr& frame) {
    return const_cast<Frame*>(static_cast<const DeviceRequest*>(this)->find(frame));
  }
  bool expires() const;
  void end(Frame& frame, int code);
  void giveUp(Frame& frame, int code);
  PacketCode codeOf(const Frame& frame) const;
  void putTaskCode(int code);

  const ServiceTaskPtr task_;
  const Sending::Clock::time_point made_ = Sending::Clock::now();
  std::function<void()> pushed_;

  mutable std::mutex mutex_;  // guards what follows, and the task
  std::vector<Frame> frames_;
  std::map<Key, std::size_t> byKey_;
  std::map<std::uint32_t, Terminal> terminals_;
  std::size_t given_ = 0;    // frames that were given out for sending
  std::size_t refused_ = 0;  // frames that no link has taken
  std::size_t pending_ = 0;  // frames that are not done
  bool open_ = false;
  bool changed_ = false;
  bool finished_ = false;
};
