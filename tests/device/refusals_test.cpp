#include "service/device/refusals.h"

#include <gtest/gtest.h>

#include "service/protocol/commands.h"

namespace {

using quorvex::database::SyncKind;
using quorvex::database::Taken;

constexpr int REFUSED = 1014, BROKE = -1;  // the latter: its link ended before it had answered

class RefusalsTest : public testing::Test {
 protected:
  // Three messages of users, whose ids are their versions: 1 to 9, 10 alone, 11 to 20.
  void answer(const std::vector<int>& codes) {
    const Refusals::Plan plan = refusals.planFor(SyncKind::Users, taken, false);
    refusals.sent(SyncKind::Users, taken, plan, 20);
    const std::vector<std::pair<std::uint32_t, std::uint32_t>> messages = {{1, 9}, {10, 10}, {11, 20}};
    std::vector<DeviceRequest::PacketCode> frames;
    for (std::size_t i = 0; i < messages.size(); ++i) {
      const auto [first, last] = messages[i];
      Cargo cargo{SyncKind::Users, Cargo::Rows, {}, first, last};
      for (std::uint32_t id = first; id <= last; ++id) cargo.ids.push_back(std::to_string(id));
      const bool broke = codes[i] == BROKE;
      frames.push_back({200, QX2_CMD_SET_USER, broke ? NotConnected : codes[i],
                        std::make_shared<Cargo>(cargo), true, broke});
    }
    refusals.answered({200, frames, {{SyncKind::Users, taken, 20}}, false}, true);
  }
  std::string planned() {
    const Refusals::Plan plan = refusals.planFor(SyncKind::Users, taken, true);
    std::string text = "from " + std::to_string(plan.from.value_or(0));
    if (plan.aloneBelow > 0) text += ", alone below " + std::to_string(plan.aloneBelow);
    for (const std::string& id : plan.retried) text += ", again " + id;
    return text + (refusals.silent() ? ", silent" : "");
  }

  Refusals refusals;
  Taken taken{200};
};

TEST_F(RefusalsTest, SayHowTheRestIsSent) {
  const struct {
    std::vector<std::vector<int>> answers;
    const char* plan;
  } cases[] = {
      {{{0, 0, 0}}, "from 20"},
      {{{0, REFUSED, 0}}, "from 20, again 10"},
      {{{0, TimedOut, 0}}, "from 20, again 10, silent"},
      {{{0, REFUSED, 0}, {0, 0, 0}}, "from 20"},
      {{{0, 0, REFUSED}}, "from 10, alone below 21"},
      {{{REFUSED, REFUSED, 0}}, "from 0, alone below 10, again 10"},
      {{{0, Busy, 0}}, "from 9"},
      {{{0, 0, Busy}}, "from 10"},
      // Over what a link has ended twice, it may end for ever.
      {{{0, BROKE, BROKE}}, "from 10, again 10, silent"},
      {{{0, BROKE, BROKE}, {0, BROKE, BROKE}}, "from 10, again 10"},
      {{{0, 0, BROKE}}, "from 10"},
      {{{0, 0, BROKE}, {0, 0, BROKE}}, "from 10, alone below 21"},
  };
  for (const auto& each : cases) {
    refusals = {};
    for (const auto& codes : each.answers) answer(codes);
    EXPECT_EQ(planned(), each.plan) << testing::PrintToString(each.answers);
  }
  ++taken.losses;
  EXPECT_EQ(planned(), "from 0") << "it has been emptied";
}

// Else a lost card would go on opening doors while the terminal is left alone.
TEST_F(RefusalsTest, OneBrokenLinkIsNoRefusalOfTheBlacklist) {
  const auto list = std::make_shared<Cargo>(Cargo{SyncKind::Blacklist, Cargo::Rows, {"the blacklist"}, 0});
  const DeviceRequest::PacketCode set{200, QX2_CMD_SET_BLACK_LIST, NotConnected, list, true, true},
      remove{200, QX2_CMD_DEL_BLACK_LIST, NotConnected, list, true, true};
  refusals.answered({200, {set, remove}, {{SyncKind::Blacklist, taken, 1}}, false}, false);
  EXPECT_TRUE(refusals.silent());
}

// While something is being made for a terminal, it may refuse what that follows.
TEST_F(RefusalsTest, WhatFollowsRefusedRecordsDoesNotPassThem) {
  answer({0, 0, 0});
  const Refusals::Plan plan = refusals.planFor(SyncKind::Users, taken, false);
  answer({0, 0, REFUSED});
  refusals.sent(SyncKind::Users, taken, plan, 30);
  EXPECT_EQ(planned(), "from 10, alone below 21");
}

TEST_F(RefusalsTest, WhoWasTooBusyToBeEmptiedIsEmptiedLaterWhateverIsAskedMeanwhile) {
  taken.losses = 1;
  refusals.sent(SyncKind::Users, taken, {}, 1);
  refusals.forget();
  const auto cargo = std::make_shared<Cargo>(Cargo{SyncKind::Users, Cargo::DeleteAll, {}});
  refusals.answered({200, {{200, QX2_CMD_DEL_USER, Busy, cargo}}, {{SyncKind::Users, taken, 1}}, false},
                    false);
  refusals.forget();
  EXPECT_TRUE(refusals.planFor(SyncKind::Users, taken, false).deleteAll);
}

}  // namespace
