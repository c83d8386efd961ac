#include <filesystem>

#include "common/configuration.h"
#include "database/access_group_helper.h"
#include "database/access_level_helper.h"
#include "database/door_helper.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::AccessGroup;
using data::AccessLevel;
using Ids = std::vector<std::int64_t>;
using Terms = std::vector<std::string>;

// Doors 1 and 2, each of its own terminal, and door 3 in the door group 2; the schedule 2; the users 7 and 8,
// of whom 8 is in the user group 100.
class AccessStoreTest : public StoreTest {
 protected:
  AccessStoreTest() {
    con->execute(
        "INSERT INTO T_SCH (SCHUID, NM) VALUES (2, 'Office'), (3, 'Night');"
        "INSERT INTO T_DRGR (DRGRUID, NM, DEP, PARENTDRGRUID) VALUES (2, 'Cellar', 1, 1);"
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (10, 1, 'A'), (20, 1, 'B'), (30, 1, 'C');"
        "INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID) VALUES (1, 'Front', 1, 10), (2, 'Back', 1, 20),"
        " (3, 'Safe', 2, 30);"
        "INSERT INTO T_USRGR (USRGRUID, NM, DEP, PARENTUSRGRUID) VALUES (100, 'Guards', 1, 1);"
        "INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID, ISUSRGR) VALUES"
        " (100, '_user_group_100', 'Guards', 1, 'Y')");
    for (const char* user :
         {R"({"user_id":"7","user_group_id":{"id":"1"}})", R"({"user_id":"8","user_group_id":{"id":"100"}})"})
      EXPECT_TRUE(UserHelper::enrollUser(con, data::fromJson<data::User>(parseJson(user))));
  }

  template <class T>
  static std::string json(const std::shared_ptr<T>& entity) {
    if (!entity) return "none";
    ptree tree;
    entity->save(tree);
    std::string text = writeJson(tree, false);
    text.pop_back();
    return text;
  }
  std::int64_t createLevel(const std::string& text) {
    AccessLevel level = data::fromJson<AccessLevel>(parseJson(text));
    return AccessLevelHelper::createAccessLevel(con, level) ? level.getValueInt(AccessLevel::_ID) : 0;
  }
  bool updateLevels(const Ids& ids, const std::string& text) {
    return AccessLevelHelper::updateAccessLevels(con, ids, data::fromJson<AccessLevel>(parseJson(text)));
  }
  // The new id, 0 for a failure, or the code of the refusal.
  std::int64_t createGroup(const std::string& text) {
    AccessGroup group = data::fromJson<AccessGroup>(parseJson(text));
    try {
      return AccessGroupHelper::createAccessGroup(con, group) ? group.getValueInt(AccessGroup::_ID) : 0;
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  }
  bool updateGroups(const Ids& ids, const std::string& text) {
    return AccessGroupHelper::updateAccessGroups(con, ids, data::fromJson<AccessGroup>(parseJson(text)));
  }
  // The doors of a level as a terminal is sent them.
  std::string doorsAtTerminals(std::int64_t level) {
    std::string doors;
    const data::AccessLevelPtr sent = AccessLevelHelper::read(con, {level}).front();
    for (const auto& item : sent->getAccessLevelItems())
      for (const auto& door : item->getDoors())
        doors += door->getValueString(data::Door::_NAME) + ":" +
                 std::to_string(item->getValueInt(data::AccessLevelItem::_SCHEDULE_ID)) + " ";
    return doors;
  }
};

const char* const frontAndCellar =
    R"({"name":"Day","access_level_items":[{"doors":[{"id":"1"},{"id":"2"}],"schedule_id":{"id":"1"}},)"
    R"({"door_group_id":{"id":"2"},"schedule_id":{"id":"2"}}]})";

TEST_F(AccessStoreTest, ALevelComesBackWhole) {
  EXPECT_EQ(createLevel(R"({"name":"x","access_level_items":[{"doors":[{"name":"Front"}]}]})"), 0);
  for (const char* later : {"schedule_id", "door_group_id"})
    EXPECT_EQ(createLevel(R"({"access_level_items":[{")" + std::string(later) + R"(":{"id":"9"}}]})"), 0);
  EXPECT_EQ(createLevel(R"({"access_level_items":[{"doors":[{"id":"1"}],"schedule_id":"1"}]})"), 0);
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_ACSLVL"), "0");
  ASSERT_EQ(createLevel(frontAndCellar), 1);
  EXPECT_EQ(
      json(AccessLevelHelper::getAccessLevel(con, 1)),
      R"({"id":"1","name":"Day","description":"","access_level_items":[)"
      R"({"id":"2","door_group_id":{"id":"2","name":"Cellar"},"schedule_id":{"id":"2","name":"Office"}},)"
      R"({"id":"1","doors":[{"id":"1","name":"Front"},{"id":"2","name":"Back"}],"schedule_id":{"id":"1","name":"Always"}}]})");
  EXPECT_EQ(doorsAtTerminals(1), "Safe:2 Front:1 Back:1 ");

  con->execute("UPDATE T_DR SET DEL = 'Y' WHERE DRUID = 2; UPDATE T_SCH SET DEL = 'Y' WHERE SCHUID = 2");
  EXPECT_EQ(doorsAtTerminals(1), "Front:1 ");
  EXPECT_EQ(AccessLevelHelper::getAccessLevel(con, 1)->getAccessLevelItems().size(), 1u);
  EXPECT_EQ(AccessLevelHelper::getAccessLevel(con, 2), nullptr);
}

TEST_F(AccessStoreTest, LevelsChangeWhatIsSet) {
  ASSERT_TRUE(createLevel(frontAndCellar) && createLevel(R"({"name":"Other"})"));
  ASSERT_TRUE(updateLevels({1}, R"({"id":"9","description":"d"})"));
  EXPECT_EQ(table("SELECT ACSLVLUID, NM, DSCR, LSTMOD FROM T_ACSLVL"), "1 Day d 3\n2 Other - 2");
  EXPECT_EQ(doorsAtTerminals(1), "Safe:2 Front:1 Back:1 ");

  ASSERT_TRUE(
      updateLevels({1, 2}, R"({"access_level_items":[{"doors":[{"id":"2"}],"schedule_id":{"id":"3"}}]})"));
  EXPECT_EQ(doorsAtTerminals(1) + doorsAtTerminals(2), "Back:3 Back:3 ");
  ASSERT_TRUE(updateLevels({2}, R"({"access_level_items":[]})"));
  EXPECT_EQ(doorsAtTerminals(1) + doorsAtTerminals(2), "Back:3 ");
  EXPECT_FALSE(updateLevels({}, "{}"));

  ASSERT_EQ(createGroup(R"({"name":"Staff","access_levels":[{"id":"1"},{"id":"2"}]})"), 1);
  ASSERT_TRUE(AccessLevelHelper::deleteAccessLevel(con, {1}));
  EXPECT_EQ(table("SELECT DEL, LSTMOD FROM T_ACSLVL"), "Y 6\nN 5");
  EXPECT_EQ(AccessGroupHelper::getAccessGroup(con, 1)->getAccessLevels().size(), 1u);
  EXPECT_FALSE(AccessLevelHelper::stillExist(con, 1));
  EXPECT_FALSE(AccessLevelHelper::isDuplicatedName(con, "Day"));
  EXPECT_TRUE(AccessLevelHelper::isDuplicatedName(con, "Other"));
  EXPECT_FALSE(AccessLevelHelper::isDuplicatedName(con, "Other", 2));
  EXPECT_TRUE(AccessLevelHelper::deleteAllAccessLevel(con));
  EXPECT_TRUE(AccessLevelHelper::deleteAllAccessLevel(con)) << "although there is none left";
}

TEST_F(AccessStoreTest, LevelsFollowTheDoors) {
  ASSERT_EQ(createLevel(frontAndCellar), 1);
  const auto version = [&] { return table("SELECT LSTMOD FROM T_ACSLVL"); };
  const auto update = [&](const char* text) {
    return DoorHelper::updateDoors(con, {2}, data::fromJson<data::Door>(parseJson(text)));
  };
  ASSERT_TRUE(update(R"({"name":"Yard","door_group_id":{"id":"1"}})"));
  EXPECT_EQ(version(), "1");
  ASSERT_TRUE(update(R"({"door_group_id":{"id":"2"}})"));
  EXPECT_EQ(version(), "2");
  EXPECT_EQ(doorsAtTerminals(1), "Yard:2 Safe:2 Front:1 Yard:1 ");
  ASSERT_TRUE(update(R"({"door_group_id":{"id":"1"}})"));
  EXPECT_EQ(version(), "3");

  ASSERT_TRUE(DoorHelper::deleteDoors(con, {1}));
  EXPECT_EQ(doorsAtTerminals(1), "Safe:2 Yard:1 ");
  ASSERT_TRUE(DoorHelper::deleteDoors(con, {2}));
  EXPECT_EQ(AccessLevelHelper::getAccessLevel(con, 1)->getAccessLevelItems().size(), 1u)
      << "only the group's";
}

TEST_F(AccessStoreTest, AGroupComesBackWhole) {
  ASSERT_EQ(createLevel(frontAndCellar), 1);
  ASSERT_EQ(createGroup(R"({"name":"Staff","users":[{"user_id":"7"},{"user_id":"999"}],)"
                        R"("user_groups":[{"id":"100"}],"access_levels":[{"id":"1"},{"id":"99"}]})"),
            1);
  EXPECT_EQ(
      json(AccessGroupHelper::getAccessGroup(con, 1)),
      R"({"id":"1","name":"Staff","description":"","users":[{"id":"101","user_id":"7","name":""}],"user_count":"1",)"
      R"("user_groups":[{"id":"100","name":"Guards","parent_id":{"id":"1","name":"All Users"},"depth":"1","user_count":"1"}],)"
      R"("access_levels":[{"id":"1","name":"Day","description":""}]})");
  EXPECT_EQ(AccessGroupHelper::getAccessGroup(con, 2), nullptr);
  EXPECT_EQ(createGroup(R"({"name":"x","access_levels":[{"name":"Day"}]})"), 0);
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_ACSGR"), "1");
}

TEST_F(AccessStoreTest, MembersWhoComeOrGoChangeToo) {
  const auto versions = [&] {
    return table(
        "SELECT (SELECT LSTMOD FROM T_USR WHERE USRID = '7'), (SELECT LSTMOD FROM T_USR WHERE USRID = '8')");
  };
  const std::string before = versions();
  ASSERT_EQ(createGroup(R"({"name":"Staff","users":[{"user_id":"7"}],"user_groups":[{"id":"100"}]})"), 1);
  EXPECT_NE(versions(), before);
  EXPECT_EQ(versions(), "4 4");
  ASSERT_TRUE(updateGroups({1}, R"({"name":"Crew"})"));
  EXPECT_EQ(table("SELECT NM, LSTMOD, (SELECT COUNT(*) FROM T_ACSGRUSS) FROM T_ACSGR"), "Crew 2 2");
  EXPECT_EQ(versions(), "4 4");
  ASSERT_TRUE(updateGroups({1}, R"({"users":[{"user_id":"7"},{"user_id":"8"}],"user_groups":[]})"));
  EXPECT_EQ(versions(), "4 4") << "the group still reaches both";
  ASSERT_TRUE(updateGroups({1}, R"({"users":[{"user_id":"8"}]})"));
  EXPECT_EQ(versions(), "5 4");
}

// Where terminals are sent no users, they learn with the groups who may pass.
TEST_F(AccessStoreTest, GroupsChangeWithTheirMembers) {
  const auto before = std::filesystem::current_path();
  std::filesystem::current_path(folder.path());  // where the settings are kept
  Configuration& settings = Configuration::instance();
  ASSERT_TRUE(createGroup(R"({"name":"a"})") && createGroup(R"({"name":"b","user_groups":[{"id":"100"}]})") &&
              createGroup(R"({"name":"c"})"));
  const auto user = [](const char* json) { return data::fromJson<data::User>(parseJson(json)); };
  // The groups that the change has given a new version.
  const auto changed = [&](auto change) {
    const auto last = (query() << "SELECT MAX(LSTMOD) FROM T_ACSGR").value<int>();
    EXPECT_TRUE(change());
    std::string groups;
    for (int id : (query() << "SELECT ACSGRUID FROM T_ACSGR WHERE LSTMOD > " << last).list<int>())
      groups += std::to_string(id) + " ";
    return groups;
  };
  const auto enrol = [&] {
    return UserHelper::enrollUser(
        con, user(R"({"user_id":"9","user_group_id":{"id":"100"},"access_groups":[{"id":"1"}]})"));
  };
  const auto edit = [&](const char* json) {
    return changed([&] { return UserHelper::editUsers(con, {"7", "9"}, user(json), ""); });
  };
  const auto moveToGuards = [&] {
    return UserGroupHelper::updateUserGroups(
        con, {100}, data::fromJson<data::UserGroup>(parseJson(R"({"users":[{"user_id":"7"}]})")), "");
  };

  EXPECT_EQ(changed(enrol), "") << "users carry their groups with them";
  ASSERT_TRUE(UserHelper::removeUsers(con, {"9"}, ""));
  settings.setUserSyncMethod(2);
  EXPECT_EQ(changed(enrol), "1 2 ");
  EXPECT_EQ(edit(R"({"access_groups":[{"id":"1"}]})"), "1 ") << "7 has joined";
  EXPECT_EQ(edit(R"({"name":"Kim","access_groups":[{"id":"1"}]})"), "");
  EXPECT_EQ(edit(R"({"access_groups":[{"id":"3"}]})"), "1 3 ");
  EXPECT_EQ(edit(R"({"user_group_id":{"id":"1"}})"), "2 ") << "9 has left";
  EXPECT_EQ(changed(moveToGuards), "2 ");
  EXPECT_EQ(changed([&] { return UserHelper::removeUsers(con, {"9"}, ""); }), "3 ");
  EXPECT_EQ(changed([&] { return UserGroupHelper::deleteUserGroups(con, {100}, ""); }), "2 3 ");

  settings.setUserSyncMethod(1);
  std::filesystem::current_path(before);
}

TEST_F(AccessStoreTest, NobodyIsInMoreThan16Groups) {
  for (int i = 1; i <= 16; ++i) ASSERT_EQ(createGroup(R"({"name":"x","users":[{"user_id":"8"}]})"), i);
  EXPECT_EQ(createGroup(R"({"name":"y","user_groups":[{"id":"1"}]})"), 65637);
  EXPECT_EQ(createGroup(R"({"name":"y"})"), 17);
  EXPECT_THROW(updateGroups({1, 17}, R"({"name":"z","users":[{"user_id":"8"}]})"), DatabaseException);
  EXPECT_EQ(table("SELECT DISTINCT NM FROM T_ACSGR"), "x\ny");
  EXPECT_FALSE(con->inTransaction());
}

TEST_F(AccessStoreTest, AGroupHasNoMoreLevelsThanTerminalsCanHold) {
  std::string levels;
  for (int i = 1; i <= 129; ++i)
    levels += (i > 1 ? "," : "") + (R"({"id":")" + std::to_string(createLevel("{}")) + "\"}");
  EXPECT_EQ(createGroup(R"({"access_levels":[)" + levels + "]}"), 0);
  con->execute("UPDATE T_ACSLVL SET DEL = 'Y' WHERE ACSLVLUID = 5");
  EXPECT_EQ(createGroup(R"({"access_levels":[)" + levels + "]}"), 1);
}

TEST_F(AccessStoreTest, DeletedGroupsLeaveTheDoorsToo) {
  ASSERT_TRUE(createGroup(R"({"name":"a","users":[{"user_id":"7"}]})") && createGroup(R"({"name":"b"})"));
  con->execute("INSERT INTO T_DBLMDACSGRS (DRUID, ACSGRUID) VALUES (1, 1), (2, 2)");
  EXPECT_FALSE(AccessGroupHelper::deleteAccessGroup(con, {}));
  ASSERT_TRUE(AccessGroupHelper::deleteAccessGroup(con, {1}));
  EXPECT_EQ(table("SELECT DEL, LSTMOD FROM T_ACSGR"), "Y 3\nN 2");
  EXPECT_EQ(table("SELECT (SELECT COUNT(*) FROM T_ACSGRUSS), DRUID FROM T_DBLMDACSGRS"), "0 2");
  EXPECT_EQ(table("SELECT DRUID FROM T_DR WHERE LSTMOD > 0"), "1");
  EXPECT_FALSE(AccessGroupHelper::updateModified(con, {}));
  ASSERT_TRUE(AccessGroupHelper::updateModified(con, {2}));
  EXPECT_EQ(table("SELECT LSTMOD FROM T_ACSGR"), "3\n4");
  EXPECT_TRUE(AccessGroupHelper::deleteAllAccessGroup(con));
  EXPECT_TRUE(AccessGroupHelper::getAccessGroupIds(con, {}).empty());
}

TEST_F(AccessStoreTest, GroupsAreFoundByWhatTheyOpen) {
  ASSERT_TRUE(createLevel(frontAndCellar) && createLevel(R"({"name":"Old"})"));
  ASSERT_TRUE(createGroup(R"({"name":"Staff","access_levels":[{"id":"1"}]})") &&
              createGroup(R"({"name":"Guests","access_levels":[{"id":"2"}]})") &&
              createGroup(R"({"name":"Crew"})"));
  ASSERT_TRUE(AccessLevelHelper::deleteAccessLevel(con, {2}));
  const auto find = [&](const Terms& terms, unsigned offset, unsigned limit, const char* key) {
    std::vector<data::SortOrder> orders(1);
    orders[0].setColumn(key);
    int total = 0;
    std::string list;
    for (const auto& group :
         inOnePiece(AccessGroupHelper::getAccessGroups(con, terms, offset, limit, total, orders)))
      list += group->getValueString(AccessGroup::_NAME) + " ";
    return list + "of " + std::to_string(total);
  };
  EXPECT_EQ(find({}, 0, 2, "name"), "Crew Guests of 3");
  EXPECT_EQ(find({}, 5, 0, "users"), "Staff Guests Crew of 3") << "a limit of 0 means all";
  EXPECT_EQ(find({}, 1, 1, ""), "Guests of 3");
  for (const char* term : {"%office%", "%cellar%", "%front%", "%day%", "%staff%"})
    EXPECT_EQ(find({term}, 0, 0, "name"), "Staff of 1") << term;
  EXPECT_EQ(find({"%old%", "%crew%"}, 0, 0, "name"), "Crew of 1") << "the level is deleted";
  int total = 0;
  EXPECT_EQ(AccessLevelHelper::getAccessLevels(con, {"%da%", "%x%"}, 0, 5, total, {}).size(), 1u);
}

TEST_F(AccessStoreTest, LevelsOfFullAccessDevicesAreKnown) {
  ASSERT_EQ(createLevel(frontAndCellar), 1);
  const auto full = [&](int device, const Ids& levels = {1}) {
    con->execute("UPDATE T_DEV SET ENBFLLACS = CASE DEVID WHEN " + std::to_string(device) +
                 " THEN 'Y' ELSE 'N' END");
    return AccessGroupHelper::includedFullAccessDevice(con, levels);
  };
  EXPECT_FALSE(full(0));
  EXPECT_TRUE(full(20)) << "by a door";
  EXPECT_TRUE(full(30)) << "by a door group";
  EXPECT_FALSE(full(30, {}));
  ASSERT_TRUE(AccessLevelHelper::deleteAccessLevel(con, {1}));
  EXPECT_FALSE(full(30));
}

// A terminal keeps 128 doors of a level.
TEST_F(AccessStoreTest, TerminalsHaveTheirOwnDoorsOfLargeLevels) {
  // Doors 101 to 240, each with a terminal of the same number, and the free terminal 241. Those up to 105 are
  // slaves of 101.
  con->execute(
      "WITH N (I) AS (VALUES (101) UNION ALL SELECT I + 1 FROM N WHERE I < 241)"
      " INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, PARENTDEVID)"
      " SELECT I, 1, I, CASE WHEN I BETWEEN 102 AND 105 THEN 101 END FROM N;"
      "INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID) SELECT DEVID, DEVID, 2, DEVID FROM T_DEV"
      " WHERE DEVID BETWEEN 101 AND 240");
  const std::int64_t large =
      createLevel(R"({"access_level_items":[{"door_group_id":{"id":"2"},"schedule_id":{"id":"2"}},)"
                  R"({"doors":[{"id":"1"},{"id":"101"}],"schedule_id":{"id":"3"}}]})");
  const std::int64_t small =
      createLevel(R"({"access_level_items":[{"doors":[{"id":"1"},{"id":"150"}],"schedule_id":{"id":"2"}}]})");
  const auto doorsAt = [&](std::uint32_t device) {
    const std::vector<data::AccessLevelPtr> levels = AccessLevelHelper::read(con, {large, small});
    ServedDoors(con, {levels.begin(), levels.end()}).keep(device);
    std::string doors;
    for (const auto& level : levels) {
      for (const auto& item : level->getAccessLevelItems())
        for (const auto& door : item->getDoors()) doors += door->getValueString(data::Door::_NAME) + " ";
      doors += "| ";
    }
    return doors;
  };
  EXPECT_EQ(doorsAt(101), "101 102 103 104 105 101 | Front 150 | ");
  EXPECT_EQ(doorsAt(150), "150 | Front 150 | ");
  EXPECT_EQ(doorsAt(20), "| Front 150 | ");

  const auto versions = [&] { return table("SELECT LSTMOD FROM T_ACSLVL ORDER BY ACSLVLUID"); };
  const auto update = [&](const char* door) {
    return DoorHelper::updateDoors(con, {150}, data::fromJson<data::Door>(parseJson(door)));
  };
  ASSERT_EQ(versions(), "1\n2");
  ASSERT_TRUE(update(R"({"description":"d","entry_device_id":{"id":"150"}})"));
  EXPECT_EQ(versions(), "1\n2");
  ASSERT_TRUE(update(R"({"entry_device_id":{"id":"241"}})"));
  EXPECT_EQ(versions(), "3\n3");
  EXPECT_EQ(doorsAt(150) + doorsAt(241), "| Front 150 | 150 | Front 150 | ");
}

}  // namespace quorvex::database
