#include "data/access_group.h"
#include "database/door_helper.h"
#include "database/schedule_helper.h"
#include "database/sync_helper.h"
#include "database/user_helper.h"
#include "support/store_test.h"

namespace quorvex::database {

using Devices = SyncHelper::Devices;

// Terminals 7 and 8, of which 7 has the slave 9, and 8 was a slave elsewhere.
class SyncStoreTest : public StoreTest {
 protected:
  SyncStoreTest() {
    con->execute(
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, PARENTDEVID, RS4MD) VALUES (7, 1, 'A', NULL, NULL), "
        "(8, 1, 'B', NULL, 'S'), (9, 1, 'C', 7, 'S')");
  }

  void createSchedule() {
    data::Schedule schedule;
    EXPECT_TRUE(ScheduleHelper::createSchedule(con, schedule));
  }
  Taken taken(SyncKind kind, std::uint32_t device) {
    return SyncHelper::getTaken(con, kind, {device}).front();
  }
  // The ids of the rows that the terminal is sent, and of those that it deletes.
  std::string due(SyncKind kind, std::uint32_t device, std::uint32_t upTo = 0) {
    std::string ids;
    for (const auto& entity : SyncHelper::getUpdatedByDevice(con, kind, taken(kind, device), upTo))
      ids += std::to_string(entity->getValueInt(0)) + " ";
    for (const auto& entity : SyncHelper::getDeletedByDevice(con, kind, taken(kind, device), upTo))
      ids += "-" + std::to_string(entity->getValueInt(0)) + " ";
    return ids;
  }
  Devices behind(SyncKind kind) {
    return SyncHelper::getDevicesToSync(con, kind, SyncHelper::getLastVersion(con, kind));
  }
};

TEST_F(SyncStoreTest, ATerminalIsSentWhatItHasNotTaken) {
  const SyncKind kind = SyncKind::Schedules;
  EXPECT_EQ(SyncHelper::getLastVersion(con, kind), 0u);
  for (int i = 0; i < 3; ++i) createSchedule();
  ASSERT_TRUE(ScheduleHelper::deleteSchedule(con, {3}));
  EXPECT_EQ(SyncHelper::getLastVersion(con, kind), 4u);
  EXPECT_EQ(behind(kind), (Devices{7, 8}));
  EXPECT_EQ(due(kind, 7), "2 4 -3 ") << "never the predefined one";

  ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {7}, 4));
  EXPECT_EQ(behind(kind), Devices{8});
  EXPECT_EQ(due(kind, 7), "");
  ASSERT_TRUE(ScheduleHelper::updateSchedules(con, {2}, {}));
  createSchedule();
  EXPECT_EQ(due(kind, 7, 5), "2 ") << "later changes wait";
  EXPECT_EQ(due(kind, 7), "2 5 ");
  EXPECT_EQ(due(kind, 8, 1), "");

  ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {7, 8}, 6));
  EXPECT_TRUE(behind(kind).empty());
  EXPECT_EQ(table("SELECT * FROM T_LSTSYNSTA"), "7 - - - 6 - - - -\n8 - - - 6 - - - -");
  ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {8}, {}));
  EXPECT_EQ(due(kind, 8), "4 2 5 -3 ") << "as they were changed";
  EXPECT_THROW((void)SyncHelper::setLastVersion(con, kind, {}, 6), DatabaseException);
}

TEST_F(SyncStoreTest, VersionsStartAnew) {
  createSchedule();
  createSchedule();
  const SyncKind kind = SyncKind::Schedules;
  ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {7}, 2));
  ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {8}, 1));
  ASSERT_TRUE(SyncHelper::resetLastModifiedVersion(con));
  EXPECT_EQ(due(kind, 7), "");
  EXPECT_EQ(due(kind, 8), "2 3 ") << "it was behind";
  ASSERT_TRUE(ScheduleHelper::deleteSchedule(con, {2}));
  EXPECT_EQ(due(kind, 7), "-2 ");
  ASSERT_TRUE(SyncHelper::resetLastSyncStatus(con, {7}));
  EXPECT_EQ(due(kind, 7), "3 -2 ");
  con->execute("UPDATE T_DEV SET DEL = 'Y' WHERE DEVID = 7");
  ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {7, 99}, 1));
  EXPECT_EQ(table("SELECT DEVID FROM T_LSTSYNSTA"), "8") << "once registered, the others will need all";
  ASSERT_TRUE(SyncHelper::resetLastSyncStatus(con, {}));
  EXPECT_EQ(table("SELECT DEVID FROM T_LSTSYNSTA"), "");
}

TEST_F(SyncStoreTest, AnAnswerCountsOnlyForWhatTheTerminalStillHas) {
  createSchedule();
  createSchedule();
  const SyncKind kind = SyncKind::Schedules;
  const auto before = SyncHelper::getTaken(con, kind, {7, 8});
  ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {8}, {})) << "emptied while its answer was on the way";
  ASSERT_TRUE(SyncHelper::took(con, kind, before, 2));
  EXPECT_EQ(taken(kind, 7).version, 2u);
  EXPECT_EQ(taken(kind, 8).version, std::nullopt);
  ASSERT_TRUE(SyncHelper::took(con, kind, {before[0]}, 1));
  EXPECT_EQ(taken(kind, 7).version, 2u) << "an earlier answer that comes late";
  // Who has taken the rows behind the third version may still lack that one.
  ASSERT_TRUE(SyncHelper::took(con, kind, {{7, 3, before[0].losses}}, 4));
  EXPECT_EQ(taken(kind, 7).version, 2u);
  ASSERT_TRUE(SyncHelper::resetLastSyncStatus(con, {}));
  ASSERT_TRUE(SyncHelper::took(con, kind, {before[0]}, 2));
  EXPECT_EQ(taken(kind, 7).version, std::nullopt);
}

TEST_F(SyncStoreTest, DoorsGoToTheTerminalThatServesThem) {
  const auto door = [](const std::string& device) {
    return data::fromJson<data::Door>(parseJson(R"({"door_group_id":{"id":"1"},"entry_device_id":{"id":")" +
                                                device + R"("},"relay_output_id":{"device_id":{"id":")" +
                                                device + R"("}}})"));
  };
  for (const char* device : {"7", "8", "9"}) {
    data::Door created = door(device);
    ASSERT_TRUE(DoorHelper::createDoor(con, created));
  }
  const SyncKind kind = SyncKind::Doors;
  EXPECT_EQ(due(kind, 7), "1 3 ");
  EXPECT_EQ(due(kind, 8), "2 ");
  ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {7, 8}, 3));
  EXPECT_EQ(behind(kind), (Devices{7, 8})) << "no removals taken yet";
  ASSERT_TRUE(SyncHelper::setLastVersion(con, SyncKind::RemovalJobs, {7, 8}, 3));
  EXPECT_TRUE(behind(kind).empty());
  ASSERT_TRUE(SyncHelper::setLastVersion(con, SyncKind::RemovalJobs, {7, 8}, 0));

  ASSERT_TRUE(DoorHelper::deleteDoors(con, {2}));
  ASSERT_TRUE(DoorHelper::updateDoors(con, {3}, door("8")));
  EXPECT_EQ(due(kind, 7), "");
  EXPECT_EQ(due(kind, 8), "3 -2 ");
  const SyncKind jobs = SyncKind::RemovalJobs;
  const auto lost = [&](std::uint32_t device) {
    return SyncHelper::getDeletedRows(con, jobs, taken(jobs, device)).size();
  };
  EXPECT_EQ(lost(7), 1u);
  EXPECT_EQ(lost(8), 0u);
  ASSERT_TRUE(SyncHelper::setLastVersion(con, jobs, {7}, SyncHelper::getLastVersion(con, jobs)));
  EXPECT_EQ(lost(7), 0u);
}

TEST_F(SyncStoreTest, UsersGoWithTheRightsOfTheirGroups) {
  con->execute(
      "INSERT INTO T_ACSGR (ACSGRUID, NM) VALUES (1, 'x'), (2, 'y');"
      "INSERT INTO T_ACSGRUSS (USRUID, ACSGRUID) VALUES (1, 1), (1, 2), (2, 1)");
  for (const char* id : {"5", "6"})
    ASSERT_TRUE(UserHelper::enrollUser(
        con, data::fromJson<data::User>(
                 parseJson(R"({"user_group_id":{"id":"1"},"user_id":")" + std::string(id) + R"("})"))));
  const auto users = SyncHelper::getUsers(con, {"1", "6", "77"});
  ASSERT_EQ(users.size(), 2u);
  EXPECT_EQ(users[0]->getAccessGroup().size(), 2u) << "each once";
  EXPECT_EQ(users[1]->getAccessGroup().size(), 2u);

  ASSERT_TRUE(UserHelper::removeUsers(con, {"5"}, ""));
  const auto dueNow = [&] {
    std::string ids;
    for (const auto& row : SyncHelper::getUpdatedRows(con, SyncKind::Users, taken(SyncKind::Users, 7)))
      ids += row.id + " ";
    for (const auto& row : SyncHelper::getDeletedRows(con, SyncKind::Users, taken(SyncKind::Users, 7)))
      ids += "-" + row.id + " ";
    return ids;
  };
  EXPECT_EQ(dueNow(), "1 6 -5 ");
  ASSERT_TRUE(SyncHelper::setLastVersion(con, SyncKind::Users, {7},
                                         SyncHelper::getLastVersion(con, SyncKind::Users)));
  EXPECT_EQ(dueNow(), "");
  EXPECT_EQ(behind(SyncKind::Users), Devices{8});
}

TEST_F(SyncStoreTest, KnowsWhatATerminalHasNotHeardOfUsers) {
  con->execute(
      "INSERT INTO T_USR (USRID, DELUSRID, DEL, LSTMOD) VALUES (NULL, '5', 'Y', 2), ('5', NULL, 'N', 3),"
      " (NULL, '6', 'Y', 4), ('7', NULL, 'N', 5)");
  const auto since = [&](std::uint32_t device, bool onlyDeleted = false) {
    std::string ids;
    for (const std::string& id : SyncHelper::getUsersChangedSince(
             con, {"1", "5", "6", "7", "8"}, SyncHelper::getVersionOfItsUsers(con, device), onlyDeleted))
      ids += id;
    return ids;
  };
  con->execute("UPDATE T_DEV SET UDTCNT = 0");
  EXPECT_EQ(since(8), "") << "it was never sent anything";
  ASSERT_TRUE(SyncHelper::setLastVersion(con, SyncKind::Users, {8}, 3));
  EXPECT_EQ(since(8), "67");
  EXPECT_EQ(since(8, true), "6");
  ASSERT_TRUE(SyncHelper::setLastVersion(con, SyncKind::Users, {8}, {}));
  EXPECT_EQ(since(8), "1567") << "it may still have what it had";
  ASSERT_TRUE(SyncHelper::resetLastSyncStatus(con, {8}));
  con->execute("UPDATE T_DEV SET UDTCNT = 1");
  EXPECT_EQ(since(8, true), "56");
}

TEST_F(SyncStoreTest, TellsWhetherATerminalIsBehind) {
  const auto pending = [&](std::uint32_t device, bool withUsers = true) {
    return !SyncHelper::getDevicesWithDataToSync(con, {device}, withUsers).empty();
  };
  EXPECT_TRUE(pending(7) && pending(8)) << "the first operator";
  EXPECT_FALSE(pending(7, false));
  createSchedule();
  EXPECT_TRUE(pending(7, false));
  EXPECT_FALSE(pending(9) || pending(99)) << "a slave, and none";
  for (const SyncKind kind : {SyncKind::Users, SyncKind::Schedules, SyncKind::Blacklist})
    ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {7}, SyncHelper::getLastVersion(con, kind)));
  EXPECT_FALSE(pending(7));
  ASSERT_TRUE(SyncHelper::oweUsers(con));
  EXPECT_EQ(SyncHelper::getDevicesOwedUsers(con, {7, 8}), Devices{8}) << "who has them all is owed nothing";
  con->execute("INSERT INTO T_USR (USRID, LSTMOD) VALUES ('5', 2)");
  EXPECT_TRUE(pending(7));
  EXPECT_FALSE(pending(7, false));
}

}  // namespace quorvex::database
