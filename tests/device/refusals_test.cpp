#include "service/device/refusals.h"

#include <gtest/gtest.h>

#include "service/protocol/commands.h"

namespace {

using namespace std::chrono_literals;
using quorvex::database::SyncKind;
using quorvex::database::Taken;

constexpr int REFUSED = 1014, BROKE = -1;  // the latter: its link ended before it had answered

class RefusalsTest : public testing::Test {
 protected:
  // Three messages of users, whose ids are their versions: 1 to 9, 10 alone, 11 to 20.
  void answer(const std::vector<int>& codes) {
    const Refusals::Plan plan = refusals.planFor(SyncKind::Users, taken, {});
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
    refusals.answered({200, frames, {{SyncKind::Users, taken, 20}}, false}, true, now);
  }
  // Users who came each by himself: when they were changed, or as those who were tried again.
  void answer(const std::vector<std::string>& users, int code, std::optional<std::uint32_t> version = {}) {
    DeviceRequest::Leaver leaver{200, {}, {{SyncKind::Users, taken, 20}}, false};
    for (const std::string& user : users)
      leaver.frames.push_back({200, QX2_CMD_SET_USER, code,
                               std::make_shared<Cargo>(Cargo{
                                   SyncKind::Users, Cargo::Rows, {user}, version, version.value_or(0)})});
    refusals.answered(leaver, true, now);
  }
  std::vector<std::string> retried() { return refusals.planFor(SyncKind::Users, taken, now).retried; }
  std::string planned() {
    const Refusals::Plan plan = refusals.planFor(SyncKind::Users, taken, now + 1min);
    std::string text = "from " + std::to_string(plan.from.value_or(0));
    if (plan.aloneBelow > 0) text += ", alone below " + std::to_string(plan.aloneBelow);
    for (const std::string& id : plan.retried) text += ", again " + id;
    return text + (refusals.silent() ? ", silent" : "");
  }

  Refusals refusals{1min};
  Refusals::Time now = Refusals::Clock::now();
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
    refusals = Refusals(1min);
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
  refusals.answered({200, {set, remove}, {{SyncKind::Blacklist, taken, 1}}, false}, false, now);
  EXPECT_TRUE(refusals.silent());
  // It would for ever come behind somebody who always ends the link.
  const auto user = std::make_shared<Cargo>(Cargo{SyncKind::Users, Cargo::Rows, {"7"}, 1, 1});
  const DeviceRequest::PacketCode his{200, QX2_CMD_SET_USER, NotConnected, user, true, true};
  EXPECT_EQ(refusals.answered({200, {his, set}, {}, false}, false, now).refused, user->ids);
}

// While something is being made for a terminal, it may refuse what that follows.
TEST_F(RefusalsTest, WhatFollowsRefusedRecordsDoesNotPassThem) {
  answer({0, 0, 0});
  const Refusals::Plan plan = refusals.planFor(SyncKind::Users, taken, {});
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
                    false, now);
  refusals.forget();
  EXPECT_TRUE(refusals.planFor(SyncKind::Users, taken, {}).deleteAll);
}

// Somebody who has just lost a right would go on passing there.
TEST_F(RefusalsTest, NobodyWaitsForThoseWhoAreRefusedForGood) {
  std::vector<std::string> many(8000);
  for (std::size_t i = 0; i < many.size(); ++i) many[i] = std::to_string(i);
  answer(many, REFUSED, 1);
  std::map<std::string, int> tries;
  for (int minute = 1; minute <= 600; ++minute) {
    now += 1min;
    std::vector<std::string> users = retried();
    EXPECT_LE(users.size(), 100u);
    for (const std::string& user : users) ++tries[user];
    if (minute % 100 == 0) {
      const auto shutOut = std::find(users.begin(), users.end(), "shut out");
      ASSERT_NE(shutOut, users.end()) << minute;
      users.erase(shutOut);
      answer({"shut out"}, 0);
    }
    answer(users, REFUSED);
    if (minute % 100 == 99) answer({"shut out"}, REFUSED, minute);
  }
  for (const std::string& user : many) EXPECT_GE(tries[user], 6) << user;
}

TEST_F(RefusalsTest, EachIsTriedAfterLongerPausesUntilThereIsNewsOfHim) {
  answer({"7"}, REFUSED, 1);
  const auto pause = [&] {
    int minutes = 0;
    while (++minutes, now += 1min, retried().empty())
      ;
    return minutes;
  };
  for (const int minutes : {1, 2, 4, 8, 16, 32, 60, 60}) {
    EXPECT_EQ(pause(), minutes);
    answer({"7"}, REFUSED);
  }
  for (int i = 2; i < 8; ++i) answer({"7"}, REFUSED, i);
  EXPECT_EQ(pause(), 1);
}

// A request may have waited for another record's answer, and end after a later one.
TEST_F(RefusalsTest, OnlyWhoHasTakenTheNewsHasThem) {
  const std::vector<std::string> user = {"7"};
  answer(user, REFUSED, 8);
  answer(user, 0, 7);
  now += 1min;
  EXPECT_EQ(retried(), user);
  answer(user, REFUSED);
  answer(user, 0, 7);
  now += 2min;
  EXPECT_EQ(retried(), user);
  answer(user, REFUSED, 9);
  answer(user, 0);
  now += 1min;
  EXPECT_EQ(retried(), user);
  answer(user, 0);
  EXPECT_FALSE(refusals.any());
}

// Who has the id of a former user comes behind that one's deletion.
TEST_F(RefusalsTest, WhoseFormerOneIsDeletedHasNotArrivedByThat) {
  answer({"7"}, REFUSED, 8);
  for (const int code : {int{Busy}, int{NotConnected}, REFUSED}) {
    now += 2min;
    ASSERT_EQ(retried().size(), 1u) << code;
    const auto former = std::make_shared<Cargo>(Cargo{SyncKind::Users, Cargo::Deletions, {"7"}}),
               he = std::make_shared<Cargo>(Cargo{SyncKind::Users, Cargo::Rows, {"7"}});
    refusals.answered(
        {200, {{200, QX2_CMD_DEL_USER, 0, former}, {200, QX2_CMD_SET_USER, code, he}}, {}, false}, true, now);
    EXPECT_TRUE(refusals.any()) << code;
  }
}

}  // namespace
