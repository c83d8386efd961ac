#include <gtest/gtest.h>

#include <future>

#include "common/crypto/encoding.h"
#include "service/device/device_connection.h"
#include "service/device/device_connection_manager.h"
#include "service/device/device_request.h"
#include "service/protocol/commands.h"
#include "service/work_queue.h"
#include "support/terminal_simulator.h"

namespace {

using namespace std::chrono_literals;
using quorvex::crypto::convertByteToChar;

// A server that lets every terminal in but one.
class Server : public ConnectionListener {
 public:
  explicit Server(bool encrypt = true, std::chrono::milliseconds second = 1s) {
    manager.listen("127.0.0.1", 0, {quorvex::Crypto::DEFAULT_COMMUNICATION_ENC_KEY, encrypt, second});
    manager.accept();
    queue.start(2);
  }
  ~Server() override {
    queue.stop();
    manager.stop();
  }

  void statusChanged(const DeviceConnectionPtr& link, int status) override {
    if (status == DeviceConnection::Waiting && manager.addSession(link) && link->id() != unregistered)
      link->admit();
    if (status == DeviceConnection::Closed) manager.removeLink(link);
    note();
  }
  void packetReceived(const DeviceConnectionPtr& link, const packet_ptr& frame) override {
    note([&] {
      frames.push_back(frame);
      if (received) received(link);
    });
  }

  void note(const std::function<void()>& change = [] {}) {
    const std::lock_guard<std::mutex> lock(mutex);
    change();
    changed.notify_all();
  }
  template <class Condition>
  bool wait(Condition condition) {
    std::unique_lock<std::mutex> lock(mutex);
    return changed.wait_for(lock, 30s, condition);
  }
  bool waitReady(std::uint32_t id) {
    return wait([&] { return manager.isConnectedDevice(id); });
  }

  TerminalSimulator::Options to(std::uint32_t id = 200, std::uint32_t maxFrame = 1024) const {
    TerminalSimulator::Options options;
    options.id = id;
    options.maxFrame = maxFrame;
    options.port = manager.port();
    return options;
  }

  static constexpr std::uint32_t unregistered = 9999;
  WorkQueue queue;
  DeviceConnectionManager manager{queue, *this};
  std::mutex mutex;
  std::condition_variable changed;
  std::vector<packet_ptr> frames;
  std::function<void(const DeviceConnectionPtr& link)> received;
};

TerminalSimulator::Options listening() {
  TerminalSimulator::Options options;
  options.listen = true;
  return options;
}

TEST(LinkFrame, TravelsAsTerminalsExpectIt) {
  std::string key(32, '\0');
  for (int i = 0; i < 32; ++i) key[i] = i;
  const quorvex::Crypto cipher(quorvex::crypto::keys::toKey(key));
  const auto frame = packet::createCommandPacket(QX2_CMD_UNLOCK_DOOR, 200);
  frame->setUInt16(QX2_SEQ, 7);
  frame->setUInt32(QX2_PARAM1, 1);
  frame->write(std::string("\5\0\0\0", 4));
  EXPECT_EQ(convertByteToChar(sealPart(frame->header(), frame->payload(), nullptr)),
            "7b7b3c3c00000000c80000000000070000000000040000000000110501000000"
            "0000000005000000");
  EXPECT_EQ(convertByteToChar(sealPart(frame->header(), frame->payload(), &cipher)),
            "7b7b3c3c00000000c80000000100070000000000"
            "16e8dc6cc2ce17c9569c431e88d570c956ec888e434cc0dae6cc39e0e17b0199");
}

TEST(Link, CarriesMessagesInPartsWhoeverDialsAndWithAndWithoutCipher) {
  for (const bool encrypt : {true, false}) {
    for (const bool dialled : {true, false}) {
      SCOPED_TRACE(testing::Message() << "encrypt " << encrypt << ", dialled " << dialled);
      Server server(encrypt);
      auto options = dialled ? listening() : server.to();
      options.maxFrame = 44;
      TerminalSimulator terminal(options);
      if (dialled) server.manager.connect(200, "127.0.0.1", terminal.listenPort());
      ASSERT_TRUE(server.waitReady(200));
      EXPECT_EQ(server.manager.getDevices(DeviceConnection::Ready)
                    .get<int>("DeviceCollection.rows..lan.connection_mode"),
                dialled ? 0 : 1);

      const auto message = packet::createCommandPacket(QX2_CMD_SET_TIME, 200);
      message->write("0123456789abcdef");
      ASSERT_TRUE(server.manager.findSession(200).link->send(message));
      const auto heard = terminal.next(QX2_CMD_SET_TIME);
      ASSERT_TRUE(heard);
      EXPECT_EQ(heard->payload(), "0123456789abcdef");
      EXPECT_EQ(terminal.parts(QX2_CMD_SET_TIME).size(), 3u);  // 8, 8 and 0 bytes

      terminal.event({1, 2, 200, "7", 0x1000, 0}, "image");
      ASSERT_TRUE(server.wait([&] { return server.frames.size() == 2; }));
      EXPECT_EQ(server.frames[0]->getUInt16(QX2_CMD), QX2_CMD_SET_TIME);
      EXPECT_EQ(server.frames[1]->payload(), QX2Event({1, 2, 200, "7", 0x1000, 0}).write() + "image");
    }
  }
}

TEST(Link, EndsWithPeersThatAreNoTerminals) {
  Server server(true, 20ms);
  TerminalSimulator sound(server.to(1));
  ASSERT_TRUE(server.waitReady(1));

  const auto frame = [](const std::string& payloadSize) {
    return "{{<<" + std::string(16, '\0') + payloadSize + std::string(12, '\0');
  };
  struct Peer {
    const char* what;
    std::function<void(TerminalSimulator::Options&)> change;
    std::string says;
  };
  const Peer peers[] = {
      {"mute", [](auto& peer) { peer.mute = true; }, ""},
      {"id 0", [](auto& peer) { peer.id = 0; }, ""},
      {"no room for a payload", [](auto& peer) { peer.maxFrame = 36; }, ""},
      {"short handshake", [](auto& peer) { peer.handshakeSize = 64; }, ""},
      {"not a frame", [](auto& peer) { peer.mute = true; }, std::string(36, 'A')},
      {"half a frame", [](auto& peer) { peer.mute = true; }, "{{<<"},
      {"half a payload", [](auto& peer) { peer.mute = true; }, frame({68, 0, 0, 0})},
      {"too much before the handshake", [](auto& peer) { peer.mute = true; }, frame({69, 0, 0, 0})},
      {"huge payload", [](auto&) {}, frame("\xFF\xFF\xFF\xFF")},
  };
  for (const Peer& peer : peers) {
    SCOPED_TRACE(peer.what);
    auto options = server.to();
    peer.change(options);
    TerminalSimulator terminal(options);
    terminal.raw(peer.says);
    EXPECT_TRUE(terminal.waitClosed());
  }
  EXPECT_TRUE(server.manager.isConnectedDevice(1));
}

TEST(Link, EndsWithTheOldestOfTooManyStrangers) {
  Server server;
  TerminalSimulator terminal(server.to());
  ASSERT_TRUE(server.waitReady(200));
  auto silent = server.to();
  silent.mute = true;
  TerminalSimulator oldest(silent), second(server.to(Server::unregistered));
  ASSERT_TRUE(second.waitLinked());
  boost::asio::io_context context;
  std::vector<boost::asio::ip::tcp::socket> others;
  for (int i = 0; i < 1024; ++i)
    others.emplace_back(context).connect(
        {boost::asio::ip::address_v4::loopback(), static_cast<std::uint16_t>(server.manager.port())});
  EXPECT_TRUE(oldest.waitClosed());
  EXPECT_TRUE(second.waitClosed());
  EXPECT_TRUE(server.manager.isConnectedDevice(200));
}

TEST(Link, IsKeptAliveAndEndsWithSilence) {
  Server server(true, 10ms);
  TerminalSimulator alive(server.to(1));
  TerminalSimulator dead(server.to(2));
  dead.silent(QX2_CMD_KEEP_ALIVE);
  const auto question = alive.next(QX2_CMD_KEEP_ALIVE);
  ASSERT_TRUE(question);
  EXPECT_EQ(question->getUInt32(QX2_DEVICE), 1u);
  EXPECT_NEAR(question->getUInt32(QX2_PARAM1), std::time(nullptr), 30);
  EXPECT_TRUE(dead.waitClosed());

  alive.send(packet::createCommandPacket(QX2_CMD_KEEP_ALIVE, 1));
  const auto answer = alive.next(QX2_CMD_KEEP_ALIVE);
  ASSERT_TRUE(answer);
}

TEST(Link, OutlivesABusyServer) {
  Server server(true, 10ms);
  TerminalSimulator terminal(server.to());
  ASSERT_TRUE(server.waitReady(200));
  terminal.silent(QX2_CMD_KEEP_ALIVE);
  const auto question = terminal.next(QX2_CMD_KEEP_ALIVE);
  ASSERT_TRUE(question);
  std::atomic<int> busy{0};
  for (int thread = 0; thread < 2; ++thread)
    server.queue.post([&] {
      ++busy;
      std::this_thread::sleep_for(300ms);  // twice the time for an answer
    });
  while (busy < 2) std::this_thread::yield();
  terminal.send(packet::createResponsePacket(question));
  EXPECT_TRUE(terminal.next(QX2_CMD_KEEP_ALIVE)) << "asked again later";
}

TEST(Link, OutlivesATerminalThatIsBusyWithALongMessage) {
  Server server(true, 10ms);
  auto options = server.to(200, 1 << 16);
  options.heard = [](const packet_ptr& message) {
    if (message->getUInt16(QX2_CMD) == QX2_CMD_SET_TIME) std::this_thread::sleep_for(300ms);
  };
  TerminalSimulator terminal(options);
  ASSERT_TRUE(server.waitReady(200));
  const auto link = server.manager.findSession(200).link;
  const auto firmware = packet::createCommandPacket(QX2_CMD_UPDATE_FIRMWARE, 200);
  firmware->write(std::string(15 << 20, 'x'));  // more than fits on the way
  ASSERT_TRUE(link->send(packet::createCommandPacket(QX2_CMD_SET_TIME, 200)) && link->send(firmware));
  link->checkAlive();
  EXPECT_TRUE(terminal.next(QX2_CMD_UPDATE_FIRMWARE));
  EXPECT_TRUE(terminal.next(QX2_CMD_KEEP_ALIVE));
}

TEST(Link, ReadsNoFasterThanTheServerWorks) {
  Server server(false, 10ms);
  TerminalSimulator terminal(server.to());
  ASSERT_TRUE(server.waitReady(200));
  std::vector<std::shared_ptr<void>> work;
  server.received = [&](const DeviceConnectionPtr& link) { work.push_back(link->backlog(100 << 10)); };
  auto said = std::async(std::launch::async, [&] {
    for (int i = 0; i < 1000; ++i) terminal.event({}, std::string(20 << 10, 'x'));
  });
  ASSERT_TRUE(server.wait([&] { return server.frames.size() == 11; }));  // for one megabyte
  EXPECT_EQ(said.wait_for(300ms), std::future_status::timeout);
  server.note([&] {
    EXPECT_EQ(server.frames.size(), 11u);
    server.received = {};
  });
  work.clear();
  EXPECT_TRUE(server.wait([&] { return server.frames.size() == 1000; }));
}

void waitUntilSent(const SendingPtr& message) {
  while (!message->ended()) std::this_thread::yield();
}

// A terminal that reads nothing for as long as it is busy with a QX2_CMD_SET_TIME.
class BusyTerminal {
 public:
  explicit BusyTerminal(Server& server) {
    auto options = server.to();
    options.receiveBuffer = 4096;
    options.heard = [this](const packet_ptr& message) {
      if (message->getUInt16(QX2_CMD) == QX2_CMD_SET_TIME) done_.get_future().wait();
    };
    terminal_ = std::make_unique<TerminalSimulator>(options);
    EXPECT_TRUE(server.waitReady(200));
    link_ = server.manager.findSession(200).link;
    waitUntilSent(send(QX2_CMD_SET_TIME));
  }
  ~BusyTerminal() { finish(); }
  void finish() {
    if (!std::exchange(finished_, true)) done_.set_value();
  }

  SendingPtr send(std::uint16_t command, std::size_t size = 0, bool expires = false) {
    const auto message = packet::createCommandPacket(command, 200);
    message->write(std::string(size, 'x'));
    const auto sending = std::make_shared<Sending>(expires);
    EXPECT_TRUE(link_->send(message, sending));
    std::promise<void> begun;  // unless it has to wait for others
    link_->whenOpened([&begun](int) { begun.set_value(); });
    begun.get_future().wait();
    return sending;
  }
  void recall(const SendingPtr& message) { link_->recall(message); }
  TerminalSimulator* operator->() { return terminal_.get(); }

 private:
  std::promise<void> done_;
  bool finished_ = false;
  std::unique_ptr<TerminalSimulator> terminal_;
  DeviceConnectionPtr link_;
};

constexpr std::size_t MORE_THAN_FITS = 1 << 20;
constexpr std::size_t FITS_INTO_THE_SYSTEM = 20000;  // but not into the terminal

TEST(Link, LetsDoorsOvertakeAllThatHasNotBegun) {
  Server server;
  BusyTerminal terminal(server);
  terminal.send(QX2_CMD_UPDATE_FIRMWARE, MORE_THAN_FITS);
  for (const std::uint16_t command : {QX2_CMD_SET_USER, QX2_CMD_SET_DOOR, QX2_CMD_RUN_ACTION,
                                      QX2_CMD_UNLOCK_DOOR, QX2_CMD_LOCK_DOOR, QX2_CMD_SET_SCHEDULE})
    terminal.send(command);
  terminal.finish();
  ASSERT_TRUE(terminal->next(QX2_CMD_SET_SCHEDULE));
  std::vector<std::uint16_t> order;
  for (const auto& part : terminal->parts())
    if (!part->isContinuous()) order.push_back(part->getUInt16(QX2_CMD));
  EXPECT_EQ(order, (std::vector<std::uint16_t>{QX2_CMD_HANDSHAKE, QX2_CMD_SET_TIME, QX2_CMD_UPDATE_FIRMWARE,
                                               QX2_CMD_RUN_ACTION, QX2_CMD_UNLOCK_DOOR, QX2_CMD_LOCK_DOOR,
                                               QX2_CMD_SET_USER, QX2_CMD_SET_DOOR, QX2_CMD_SET_SCHEDULE}));
}

// The server takes more from a terminal that reads nothing than it has to say to it.
TEST(Link, OwesATerminalThatIsBeingFilledAHundredAnswersAtMost) {
  Server server;
  BusyTerminal terminal(server);
  terminal.send(QX2_CMD_UPDATE_FIRMWARE, MORE_THAN_FITS);
  const auto ask = [&] { terminal->send(packet::createCommandPacket(QX2_CMD_KEEP_ALIVE, 200)); };
  for (int i = 0; i < 1000; ++i) ask();
  terminal->event({});
  ASSERT_TRUE(server.wait([&] { return !server.frames.empty(); }));
  terminal.send(QX2_CMD_SET_USER);
  terminal.finish();
  ASSERT_TRUE(terminal->next(QX2_CMD_SET_USER));
  EXPECT_EQ(terminal->parts(QX2_CMD_KEEP_ALIVE).size(), 100u);
  ask();
  for (int i = 0; i < 101; ++i) ASSERT_TRUE(terminal->next(QX2_CMD_KEEP_ALIVE)) << i;
}

TEST(Link, NeverBringsACommandThatWasGivenUp) {
  Server server;
  {
    BusyTerminal terminal(server);
    terminal.send(QX2_CMD_UPDATE_FIRMWARE, MORE_THAN_FITS);
    terminal.recall(terminal.send(QX2_CMD_UNLOCK_DOOR, 0, true));
    terminal.send(QX2_CMD_SET_USER);
    terminal.finish();
    EXPECT_TRUE(terminal->next(QX2_CMD_SET_USER)) << "the link stays";
    EXPECT_TRUE(terminal->heardNothing(QX2_CMD_UNLOCK_DOOR));
  }
  ASSERT_TRUE(server.wait([&] { return !server.manager.findSession(200).link; }));
  {
    BusyTerminal terminal(server);
    terminal.send(QX2_CMD_SET_USER, FITS_INTO_THE_SYSTEM);
    const auto door = terminal.send(QX2_CMD_UNLOCK_DOOR, 0, true);
    waitUntilSent(door);
    terminal.recall(door);
    ASSERT_TRUE(server.wait([&] { return !server.manager.findSession(200).link; }));
    terminal.finish();
    EXPECT_TRUE(terminal->waitClosed());
    EXPECT_TRUE(terminal->heardNothing(QX2_CMD_UNLOCK_DOOR));
  }
  {
    BusyTerminal terminal(server);
    terminal.send(QX2_CMD_SET_USER, FITS_INTO_THE_SYSTEM);
    const auto door = terminal.send(QX2_CMD_UNLOCK_DOOR, 0, true);
    waitUntilSent(door);
    terminal.send(QX2_CMD_RUN_ACTION);
    terminal.recall(door);
    terminal.finish();
    EXPECT_TRUE(terminal->next(QX2_CMD_RUN_ACTION)) << "what an alarm has set off is late rather than lost";
  }
}

TEST(Link, StaysWhenAnotherTerminalHasItsId) {
  Server server(true, 20ms);
  TerminalSimulator first(server.to());
  ASSERT_TRUE(server.waitReady(200));
  EXPECT_TRUE(TerminalSimulator(server.to()).waitClosed());
  EXPECT_TRUE(server.manager.isConnectedDevice(200));

  // A terminal that was switched off has left a dead link. It is found out, and the next attempt succeeds.
  first.silent(QX2_CMD_KEEP_ALIVE);
  EXPECT_TRUE(TerminalSimulator(server.to()).waitClosed());
  EXPECT_TRUE(first.waitClosed());
  TerminalSimulator second(server.to());
  EXPECT_TRUE(server.waitReady(200));
}

TEST(Link, ReachesSlavesOverTheirMaster) {
  Server server;
  auto& manager = server.manager;
  EXPECT_FALSE(manager.addRs485Session(5, 200));
  TerminalSimulator master(server.to());
  ASSERT_TRUE(server.waitReady(200));
  EXPECT_TRUE(manager.addRs485Session(5, 200));
  EXPECT_TRUE(manager.addRs485Session(6, 200));
  EXPECT_FALSE(manager.addRs485Session(6, 200));
  EXPECT_FALSE(manager.addRs485Session(7, 6));
  EXPECT_EQ(manager.findSession(5).link, manager.findSession(200).link);
  EXPECT_EQ(manager.getConnectedDevices(), std::vector<std::uint32_t>{200});
  EXPECT_FALSE(manager.removeRs485Session(200));
  EXPECT_TRUE(manager.removeRs485Session(5));

  EXPECT_EQ(manager.removeLink(manager.findSession(200).link), (std::vector<std::uint32_t>{200, 6}));
  EXPECT_FALSE(manager.findSession(6).link);
}

TEST(Request, HasItsTimeFromWhenItWasSentAndForADoorFromItsBeginning) {
  const auto request = [](int requester, std::uint16_t command) {
    const auto task = ServiceTask::createTask(0);
    task->setRequester(requester);
    const auto made = std::make_shared<DeviceRequest>(task);
    made->pushRequestPacket(200, packet::createCommandPacket(command, 200));
    return made;
  };
  const auto user = request(1, QX2_CMD_SET_USER), door = request(1, QX2_CMD_UNLOCK_DOOR),
             alarm = request(0, QX2_CMD_UNLOCK_DOOR);
  std::map<DeviceRequestPtr, SendingPtr> sendings;
  for (const auto& each : {user, door, alarm})
    sendings[each] = each->sendingOver(each->requestPackets().front(), nullptr);
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(user->giveUpSilent(10ms), 100ms);
  EXPECT_EQ(alarm->giveUpSilent(10ms), 100ms);
  EXPECT_LE(door->giveUpSilent(10ms), 80ms);

  for (const auto& [each, sending] : sendings) sending->end();
  std::this_thread::sleep_for(100ms);
  for (const auto& [each, sending] : sendings) {
    each->giveUpSilent(10ms);
    EXPECT_TRUE(each->devicesWithoutAnswer().empty());
  }
  const auto late = request(1, QX2_CMD_SET_USER);
  late->failAll(TimedOut);
  EXPECT_TRUE(late->requestPackets().empty());
}

TEST(Link, TellsWhetherADialSucceeds) {
  Server server;
  TerminalSimulator terminal(listening());
  std::map<std::string, int> codes;
  const auto dial = [&](const std::string& what, std::uint32_t id, const std::string& ip, int port) {
    server.manager.connect(id, ip, port, [&, what](int code) { server.note([&] { codes[what] = code; }); });
    EXPECT_TRUE(server.wait([&] { return codes.count(what) > 0; })) << what;
  };
  dial("first", 200, "127.0.0.1", terminal.listenPort());
  dial("again", 200, "127.0.0.1", terminal.listenPort());
  dial("refused", 201, "127.0.0.1", 1);
  dial("no address", 202, "localhost", terminal.listenPort());
  dial("no port", 203, "127.0.0.1", 0);
  EXPECT_EQ(codes,
            (std::map<std::string, int>{
                {"first", 0}, {"again", 0}, {"refused", 1005}, {"no address", 1005}, {"no port", 1005}}));
}

}  // namespace
