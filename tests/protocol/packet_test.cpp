#include "service/protocol/packet.h"

#include <gtest/gtest.h>

#include "protocol/frames.h"
#include "service/protocol/commands.h"

namespace {

packet_ptr withPayload(std::size_t size) {
  const auto frame = packet::createCommandPacket(QX2_CMD_SET_USER, 12);
  std::string payload;
  for (std::size_t i = 0; i < size; ++i) payload += static_cast<char>(i);
  frame->write(payload);
  return frame;
}

// Each part as "index/total flag:payload size".
std::string sendAll(packet& frame) {
  std::string parts;
  std::string sent;
  while (!frame.readNextHeader().empty()) {
    const std::uint32_t size = frame.getUInt32(QX2_PAYLOAD);
    const std::string_view payload = frame.read(size);
    EXPECT_EQ(payload.size(), size);
    EXPECT_EQ(frame.isComplete(), !frame.isContinuous());
    sent += payload;
    parts += std::to_string(frame.getUInt16(QX2_INDEX)) + "/" + std::to_string(frame.getUInt16(QX2_TOTAL)) +
             (frame.isContinuous() ? "+" : " ") + std::to_string(size) + " ";
  }
  EXPECT_EQ(sent, frame.payload());
  return parts;
}

}  // namespace

TEST(Packet, OpeningADoorIsExactlyTheseBytes) {
  const auto frame =
      build(QX2_CMD_UNLOCK_DOOR, R"({"DoorCollection": {"rows": [{"id": 5, "name": "Lobby"}]}})");
  ASSERT_TRUE(frame);
  frame->setUInt32(QX2_DEVICE, 200);
  frame->setUInt16(QX2_SEQ, 0x1234);
  EXPECT_EQ(
      hex(std::string(frame->header()) + std::string(frame->payload())),
      hex(bytes(
          "7b7b3c3c 00000000 c8000000 0000 3412 0000 0000 04000000 0000 1105 01000000 00000000 05000000")));
}

TEST(Packet, SplitsIntoPartsOfTheTerminalsSize) {
  const struct {
    std::size_t payload, maxPacketSize;
    std::string parts;
  } cases[] = {
      {0, 46, "0/0 0 "},
      {9, 46, "0/0 9 "},
      {10, 46, "0/1+10 1/1 0 "},  // a full last part is followed by an empty one
      {11, 46, "0/1+10 1/1 1 "},
      {20, 46, "0/2+10 1/2+10 2/2 0 "},
      {2, 37, "0/2+1 1/2+1 2/2 0 "},
  };
  for (const auto& c : cases) {
    const auto frame = withPayload(c.payload);
    ASSERT_TRUE(frame->splitPacket(c.maxPacketSize));
    EXPECT_EQ(sendAll(*frame), c.parts);
  }
  EXPECT_FALSE(withPayload(20)->splitPacket(36));
  EXPECT_TRUE(withPayload(65535)->splitPacket(37));
  EXPECT_FALSE(withPayload(65536)->splitPacket(37));  // the index has 16 bits
}

TEST(Packet, UnsplitFramesAreOnePartWhateverTheirHeaderSays) {
  const auto request = packet::createCommandPacket(QX2_CMD_KEEP_ALIVE, 12);
  request->setUInt16(QX2_TOTAL, 7);
  request->setUInt8(QX2_FLAG, QX2_CONTINUED);
  const auto response = packet::createResponsePacket(request);
  EXPECT_EQ(response->getUInt8(QX2_FLAG), QX2_CONTINUED | QX2_RESPONSE);
  EXPECT_EQ(sendAll(*response), "0/0 0 ");
  EXPECT_EQ(sendAll(*withPayload(100000)), "0/0 100000 ");
}

TEST(Packet, SharedFramesHaveTheirOwnHeaderAndPlace) {
  const auto source = withPayload(500);
  const auto first = packet::createSharedPacket(source);
  const auto second = packet::createSharedPacket(source);
  second->setUInt32(QX2_DEVICE, 13);
  ASSERT_TRUE(first->splitPacket(236) && second->splitPacket(136));
  EXPECT_EQ(sendAll(*first), "0/2+200 1/2+200 2/2 100 ");
  EXPECT_EQ(sendAll(*second).substr(0, 16), "0/5+100 1/5+100 ");
  EXPECT_EQ(first->getUInt32(QX2_DEVICE), 12u);
  EXPECT_EQ(first->write("x"), 0u);
  EXPECT_EQ(first->writeContinuousPacket(source), 0u);
  EXPECT_EQ(first->payloadBuffer(), nullptr);
  EXPECT_EQ(source->payload().size(), 500u);
}

TEST(Packet, ReadsAndDropsNoMoreThanItHolds) {
  const auto frame = withPayload(6);
  frame->setUInt32(QX2_PAYLOAD, 4000000000);  // as a peer may claim
  EXPECT_EQ(frame->read(7).size(), 0u);
  EXPECT_EQ(frame->read(static_cast<std::size_t>(-1)).size(), 0u);
  EXPECT_EQ(hex(frame->read(5)), "0001020304");
  EXPECT_EQ(frame->seek(), 1u);
  EXPECT_FALSE(frame->consume(7));
  EXPECT_TRUE(frame->consume(4));
  EXPECT_EQ(frame->seek(), 0u);
  EXPECT_EQ(hex(frame->payload()), "0405");
  EXPECT_EQ(frame->getUInt32(QX2_PAYLOAD), 2u);
  EXPECT_EQ(hex(packet::createPartialPacket(frame, 1)->payload()), "04");
  EXPECT_EQ(packet::createPartialPacket(frame, 9)->payload().size(), 2u);
}

TEST(Packet, TakesInAnEncipheredPayloadAndItsFollowers) {
  const auto frame = packet::createPacket(QX2_PACKET_HEADER_LEN);
  frame->setUInt32(QX2_PAYLOAD, 18);
  frame->reservePayloadBuffer(32);
  std::fill_n(frame->payloadBuffer(), 32, 'a');
  EXPECT_EQ(frame->payload().size(), 18u);
  frame->reservePayload(18);
  frame->writeContinuousPacket(withPayload(2));
  EXPECT_EQ(hex(frame->payload()), "61*18 0001");
  EXPECT_EQ(frame->getUInt32(QX2_PAYLOAD), 20u);
}

TEST(Packet, TellsItsHeaderAndItsStartCode) {
  const auto frame = reply(QX2_CMD_SET_CONFIG, "", 0, 0, 12);
  frame->setUInt16(QX2_SEQ, 5);
  frame->setUInt16(QX2_OPTION, static_cast<std::uint16_t>(-600));
  EXPECT_EQ(
      frame->str(),
      "[packet] device=12,cmd=0x100,seq=5,payload=0,param1=0,param2=0,flag=2,option=64936,index=0,total=0");
  EXPECT_TRUE(frame->isValid());
  frame->packetBuffer()[3] = '{';
  EXPECT_FALSE(frame->isValid());
}
