#include <gtest/gtest.h>

#include <boost/log/core.hpp>

#include "protocol/frames.h"

namespace {

void parseDamaged(const packet_ptr& frame, const std::string& payload) {
  const SmallSite site;
  quorvex::ptree result;
  const auto damaged = reply(frame->getUInt16(QX2_CMD), payload, frame->getUInt32(QX2_PARAM1));
  EXPECT_LE(DevicePacketParser::parsableSizeForUser(damaged), payload.size());
  DevicePacketParser(site).parse(damaged, result);
}

}  // namespace

// No reply, however damaged, makes a parser read beyond it, throw or hang.
class Damage : public testing::Test {
 protected:
  void SetUp() override {
    for (const packet_ptr& frame : frames) EXPECT_NE(parse(frame), "refused") << frame->str();
    boost::log::core::get()->set_logging_enabled(false);  // each damage is a line
  }
  void TearDown() override { boost::log::core::get()->set_logging_enabled(true); }

  const std::vector<packet_ptr> frames = soundReplies();
};

TEST_F(Damage, CutAnywhere) {
  for (const packet_ptr& frame : frames) {
    for (std::size_t i = 0; i < frame->payload().size(); ++i) {
      ASSERT_NO_THROW(parseDamaged(frame, std::string(frame->payload().substr(0, i))))
          << frame->str() << " " << i;
    }
  }
}

TEST_F(Damage, ChangedAnywhere) {
  for (const packet_ptr& frame : frames) {
    std::string payload(frame->payload());
    for (std::size_t i = 0; i < payload.size(); ++i) {
      const char sound = payload[i];
      payload[i] = static_cast<char>(~sound);
      ASSERT_NO_THROW(parseDamaged(frame, payload)) << frame->str() << " " << i;
      payload[i] = static_cast<char>(sound + 1);  // a count or a size that is a little too large
      if (sound) {
        ASSERT_NO_THROW(parseDamaged(frame, payload)) << frame->str() << " " << i;
      }
      payload[i] = sound;
    }
  }
}
