#include <functional>
#include <set>

#include "data/access_group.h"
#include "data/device.h"
#include "data/device_group.h"
#include "database/device_group_helper.h"
#include "database/device_helper.h"
#include "database/door_group_helper.h"
#include "database/door_helper.h"
#include "database/last_error.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::Door;
using data::DoorGroup;

// Terminals 10 and 20 with the slaves 11 and 21, and 30 alone.
class DoorStoreTest : public StoreTest {
 protected:
  DoorStoreTest() {
    con->execute(
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, PARENTDEVID) VALUES (10, 1, 'Front', NULL), (20, 1, "
        "'Back', "
        "NULL), (11, 1, 'Front slave', 10), (21, 1, 'Back slave', 20), (30, 1, 'Gate', NULL);"
        "INSERT INTO T_SCH (SCHUID, NM) VALUES (2, 'Office');"
        "INSERT INTO T_OUPSIG (OUPSIGUID, NM, CNT) VALUES (1, 'Blink', 3);"
        "INSERT INTO T_ACSGR (ACSGRUID, NM) VALUES (1, 'Guards'), (2, 'Staff')");
  }

  // The new id, or the code of the refusal.
  int create(const std::string& json) {
    Door door = data::fromJson<Door>(parseJson(json));
    try {
      return DoorHelper::createDoor(con, door) ? door.getValueInt(Door::_ID) : -1;
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  }
  int createAt(int device, const std::string& name, int group = 1) {
    const std::string id = R"({"id":")" + std::to_string(device) + R"("})";
    return create(R"({"name":")" + name + R"(","door_group_id":{"id":")" + std::to_string(group) +
                  R"("},"entry_device_id":)" + id + R"(,"relay_output_id":{"device_id":)" + id + "}}");
  }
  int update(const DoorHelper::Ids& ids, const std::string& json) {
    try {
      return DoorHelper::updateDoors(con, ids, data::fromJson<Door>(parseJson(json)));
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  }
  int createGroup(const std::string& name, int parent) {
    DoorGroup group = data::fromJson<DoorGroup>(
        parseJson(R"({"name":")" + name + R"(","parent_id":{"id":")" + std::to_string(parent) + R"("}})"));
    try {
      return DoorGroupHelper::createDoorGroup(con, group) ? group.getValueInt(DoorGroup::_ID) : -1;
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  }
  int updateGroups(const DoorHelper::Ids& ids, const std::string& json) {
    try {
      return DoorGroupHelper::updateDoorGroups(con, ids, data::fromJson<DoorGroup>(parseJson(json)));
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  }
  bool enrol(const std::string& json) {
    return DeviceHelper::createDevice(
        con, data::fromJson<data::Device>(parseJson(R"({"device_type_id":{"id":"1"},)" + json + "}")));
  }
  bool change(std::uint32_t device, const std::string& json) {
    return DeviceHelper::updateDevice(con, {device}, data::fromJson<data::Device>(parseJson(json)));
  }

  // Every terminal has what the site has.
  void synchronise() {
    for (const SyncKind kind : {SyncKind::Doors, SyncKind::RemovalJobs})
      ASSERT_TRUE(SyncHelper::setLastVersion(con, kind, {10, 20, 30}, SyncHelper::getLastVersion(con, kind)));
  }
  // The doors that a terminal is told to forget, and those that it is sent.
  std::string told(std::uint32_t terminal) {
    const auto taken = [&](SyncKind kind) { return SyncHelper::getTaken(con, kind, {terminal}).front(); };
    const Taken doors = taken(SyncKind::Doors), jobs = taken(SyncKind::RemovalJobs);
    std::set<std::int64_t> lost;
    std::string sent;
    for (const auto& door : SyncHelper::getDeletedRows(con, SyncKind::RemovalJobs, jobs))
      lost.insert(std::stoll(door.id));
    for (const auto& door : SyncHelper::getDeletedByDevice(con, SyncKind::Doors, doors))
      lost.insert(door->getValueInt(Door::_ID));
    for (const std::int64_t door : lost) sent += "-" + std::to_string(door) + " ";
    for (const auto& door : SyncHelper::getUpdatedByDevice(con, SyncKind::Doors, doors))
      sent += std::to_string(door->getValueInt(Door::_ID)) + " ";
    return sent;
  }

  template <class T>
  static std::string saved(const T& entity) {
    if (!entity) return "none";
    ptree tree;
    entity->save(tree);
    const std::string json = writeJson(tree, false);
    return json.substr(0, json.find('\n'));
  }
};

TEST_F(DoorStoreTest, ADoorComesBackWhole) {
  ASSERT_EQ(
      create(
          R"({"id":"9","status":"4","name":"Lobby","door_group_id":{"id":"1"},)"
          R"("entry_device_id":{"id":"10"},"exit_device_id":{"id":"11"},"unlock_schedule_id":{"id":"2"},)"
          R"("open_duration":"5","open_once":"true","relay_output_id":{"device_id":{"id":"10"},"relay_index":"0"},)"
          R"("door_anti_passback":{"apb_type":"2","reset_time":"9"},"exit_button_input_id":{"device_id":{"id":"0"}},)"
          R"("dual_authentication":{"schedule_id":{"id":"0"},"timeout":"7","approval_groups":[{"id":"2"},{"id":"9"},{}]},)"
          R"("trigger_actions":[{"input_event_id":{"code":"22016"},"output_type":"1","output_relay":"0",)"
          R"("output_device_id":{"id":"20"},"output_signal_id":{"id":"1"}}]})"),
      1);
  std::string door = saved(DoorHelper::getDoor(con, 1));
  for (
      const char* part :
      {R"({"id":"1","name":"Lobby","status":"0","description":"","entry_device_id":{"id":"10","name":"Front"},)"
       R"("exit_device_id":{"id":"11","name":"Front slave"},"unlock_schedule_id":{"id":"2","name":"Office"},)"
       R"("lock_schedule_id":{"id":"0","name":""},"open_duration":"5","open_timeout":"0","open_once":"true",)"
       R"("relay_open_condition":"0","door_group_id":{"id":"1","name":"All Doors"},"door_anti_passback":)"
       R"({"apb_type":"2","reset_time":"9"},"dual_authentication":{"schedule_id":{"id":"0","name":""},)"
       R"("timeout":"7","device":"0","approval_type":"0","approval_groups":[{"id":"2","name":"Staff")",
       R"(}]},"trigger_actions":[{"door_id":"1","input_event_id":{"code":"22016","name":"FORCED_OPEN_ALARM"},)"
       R"("output_device_id":{"id":"20","name":"Back"},"output_signal_id":{"id":"1","name":"Blink","delay":"0",)"
       R"("count":"3","on_duration":"0","off_duration":"0"},"output_relay":"0","output_function_mask":"0",)"
       R"("output_type":"1"}],"relay_output_id":{"device_id":{"id":"10","name":"Front"},"relay_index":"0"}})"})
    EXPECT_NE(door.find(part), std::string::npos) << part << "\nin " << door;

  con->execute("UPDATE T_DEV SET DEL = 'Y' WHERE DEVID = 11; UPDATE T_SCH SET DEL = 'Y' WHERE SCHUID = 2");
  door = saved(DoorHelper::getDoor(con, 1));
  EXPECT_EQ(door.find("exit_device_id"), std::string::npos);
  EXPECT_NE(door.find(R"("unlock_schedule_id":{"id":"2","name":""})"), std::string::npos);
}

TEST_F(DoorStoreTest, RefusedDoorsLeaveNothingBehind) {
  ASSERT_EQ(createAt(10, "A"), 1);
  ASSERT_EQ(createGroup("Cellar", 1), 2);
  const auto group = [](const std::string& rest) { return R"({"door_group_id":{"id":"1"},)" + rest + "}"; };
  const std::string relay = R"("relay_output_id":{"device_id":{"id":"30"}})";
  EXPECT_EQ(create("{" + relay + "}"), 131096);
  EXPECT_EQ(create(R"({"door_group_id":{"id":"7"},)" + relay + "}"), 65654);
  EXPECT_EQ(create(group(R"("name":"B")")), 65638);
  EXPECT_EQ(create(group(R"("entry_device_id":{"id":"21"},)" + relay)), 65657);
  EXPECT_EQ(createAt(10, "B"), 65655);
  EXPECT_EQ(createAt(11, "A"), 65652);
  EXPECT_EQ(create(group(relay + R"(,"trigger_actions":[{"input_event_id":{"code":"4097"}}])")), -1);
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_DR"), "1");
  EXPECT_EQ(createAt(11, "A", 2), 2) << "the name is free in another group";
  EXPECT_EQ(create(group(relay)), 3);
  EXPECT_EQ(create(group(relay)), 4) << "nameless doors are no namesakes";

  EXPECT_EQ(update({1, 2}, R"({"entry_device_id":{"id":"30"},"relay_output_id":{"device_id":{}}})"), 65655);
  EXPECT_EQ(update({1}, R"({"exit_device_id":{"id":"30"}})"), 65657);
  EXPECT_EQ(update({2}, R"({"door_group_id":{"id":"1"}})"), 65652);
  EXPECT_EQ(update({2}, R"({"door_group_id":{}})"), 131096);
  EXPECT_EQ(update({1}, R"({"entry_device_id":{}})"), 65644);
  EXPECT_EQ(update({}, "{}"), 0);
  EXPECT_EQ(table("SELECT DRUID, INSDEVUID, LSTMOD FROM T_DR WHERE DRUID < 3"), "1 10 1\n2 11 2");
}

TEST_F(DoorStoreTest, ADoorHasNoLongerListsThanTerminalsCanHold) {
  con->execute(
      "WITH N (I) AS (SELECT 3 UNION ALL SELECT I + 1 FROM N WHERE I < 17) "
      "INSERT INTO T_ACSGR (ACSGRUID, NM) SELECT I, I FROM N");
  ASSERT_EQ(createAt(10, "A"), 1);
  const auto holds = [&](int groups, int actions) {
    std::string approvals, triggers;
    for (int i = 1; i <= groups; ++i)
      approvals += (i > 1 ? "," : "") + (R"({"id":")" + std::to_string(i) + "\"}");
    for (int i = 1; i <= actions; ++i)
      triggers += R"({"input_event_id":{"code":"22016"},"output_device_id":{"id":"20"},"output_type":"2"},)";
    return update({1}, R"({"dual_authentication":{"approval_groups":[)" + approvals +
                           R"(]},"trigger_actions":[)" + triggers +
                           R"({"input_event_id":{"code":"22528"},"output_type":"2"}]})");
  };
  EXPECT_EQ(holds(17, 0), 0);
  EXPECT_EQ(holds(0, 6), 0);
  EXPECT_EQ(holds(16, 5), 1);
}

TEST_F(DoorStoreTest, ATerminalThatLosesADoorIsToldSo) {
  ASSERT_EQ(createAt(10, "A"), 1);
  ASSERT_EQ(update({1}, R"({"id":"8","status":"1","name":"B","entry_device_id":{"id":"11"}})"), 1);
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_RMJB"), "0") << "the same line";
  ASSERT_EQ(update({1}, R"({"entry_device_id":{"id":"21"},"relay_output_id":{"device_id":{"id":"20"}}})"), 1);
  EXPECT_EQ(table("SELECT LSTMOD, DRUID, DEVID FROM T_RMJB"), "1 1 10");
  EXPECT_EQ(table("SELECT DRUID, NM, STA, LSTMOD FROM T_DR"), "1 B - 3");
  EXPECT_EQ(DoorHelper::getMasterDeviceOnDoor(con, 1), 20u);
  con->execute("UPDATE T_DEV SET DEL = 'Y' WHERE DEVID = 20");
  EXPECT_THROW(DoorHelper::getMasterDeviceOnDoor(con, 1), DatabaseException);

  ASSERT_EQ(createAt(10, "C"), 2);
  ASSERT_TRUE(DoorHelper::deleteDoors(con, {2}));
  EXPECT_THROW(DoorHelper::getMasterDeviceOnDoor(con, 2), DatabaseException);
}

TEST_F(DoorStoreTest, ATerminalIsToldSoWhicheverWayADoorLeavesIt) {
  con->execute(
      "INSERT INTO T_DEVGR (DEVGRUID, NM, DEP, PARENTDEVGRUID) VALUES (2, 'Hall', 1, 1);"
      "UPDATE T_DEV SET DEVGRUID = 2 WHERE DEVID = 10");
  ASSERT_EQ(createGroup("Cellar", 1), 2);
  ASSERT_EQ(createAt(11, "A", 2), 1);
  synchronise();
  const std::string slave = R"("id":"11","name":"Front slave")", here = R"(,"parent_device_id":{"id":"10"})",
                    there = R"(,"parent_device_id":{"id":"20"})";
  const auto comesBack = [&] { return enrol(R"("id":"10","name":"Front","device_group_id":{"id":"1"})"); };
  const auto moveTo = [&](const std::string& device) {
    return update({1}, R"({"entry_device_id":{"id":")" + device +
                           R"("},"relay_output_id":{"device_id":{"id":")" + device + R"("}}})") == 1;
  };
  const auto groupWithout = [&] {
    return DeviceGroupHelper::update(con, {2},
                                     data::fromJson<data::DeviceGroup>(parseJson(R"({"devices":[]})")));
  };
  const auto lineWithout = [&] { return change(10, R"({"rs485":{"channels":[{"baudrate":"9600"}]}})"); };
  const struct {
    const char* way;
    std::function<bool()> change;
    const char *former, *other;  // what the terminals 10 and 20 are told
  } cases[] = {
      {"the reader is deleted", [&] { return DeviceHelper::removeDevices(con, {11}); }, "-1 ", ""},
      {"it is left out of the line", lineWithout, "-1 ", ""},
      {"it gets another master", [&] { return change(11, "{" + there.substr(1) + "}"); }, "-1 ", "1 "},
      {"it is on the line of a new terminal",
       [&] {
         return enrol(
                    R"("id":"40","name":"New","device_group_id":{"id":"1"},"rs485":{"channels":[{"slave_devices":[{)" +
                    slave + R"(,"device_type_id":{"id":"1"}}]}]})") &&
                told(40) == "1 ";
       },
       "-1 ", ""},
      {"a reset deletes the slaves", [&] { return DeviceHelper::deleteDevice(con, {11}); }, "-1 ", ""},
      {"and they are registered again",
       [&] { return DeviceHelper::deleteDevice(con, {11}) && enrol(slave + here); }, "1 ", ""},
      {"or elsewhere", [&] { return DeviceHelper::deleteDevice(con, {11}) && enrol(slave + there); }, "-1 ",
       "1 "},
      {"the terminal is deleted", [&] { return DeviceHelper::removeDevices(con, {10}) && comesBack(); },
       "-1 ", ""},
      {"its group is deleted", [&] { return DeviceGroupHelper::remove(con, {2}) && comesBack(); }, "-1 ", ""},
      {"it is left out of its group", [&] { return groupWithout() && comesBack(); }, "-1 ", ""},
      {"all are deleted", [&] { return DeviceGroupHelper::deleteAllDeviceGroups(con) && comesBack(); }, "-1 ",
       ""},
      {"the door moves", [&] { return moveTo("21"); }, "-1 ", "1 "},
      {"and back", [&] { return moveTo("21") && moveTo("11"); }, "1 ", "-1 "},
      {"the door is deleted", [&] { return DoorHelper::deleteDoors(con, {1}); }, "-1 ", ""},
      {"and then the reader",
       [&] { return DoorHelper::deleteDoors(con, {1}) && DeviceHelper::removeDevices(con, {11}); }, "-1 ",
       ""},
      {"its group is deleted", [&] { return DoorGroupHelper::deleteDoorGroups(con, {2}); }, "-1 ", ""},
  };
  for (const auto& each : cases) {
    const Transaction undone(con);
    ASSERT_TRUE(each.change()) << each.way;
    EXPECT_EQ(told(10), each.former) << each.way;
    EXPECT_EQ(told(20), each.other) << each.way;
  }
}

TEST_F(DoorStoreTest, ADoorWithoutARelayIsOnNoTerminal) {
  ASSERT_EQ(createAt(10, "A"), 1);
  const std::string atSlave = R"({"relay_output_id":{"device_id":{"id":"11"}}})";
  ASSERT_EQ(update({1}, atSlave), 1);
  EXPECT_EQ(update({1}, R"({"relay_output_id":{"device_id":{}}})"), 65638);
  EXPECT_EQ(update({1}, R"({"relay_output_id":{"device_id":{"id":"99"}}})"), 65638);
  synchronise();

  ASSERT_TRUE(DeviceHelper::removeDevices(con, {11}));
  EXPECT_EQ(told(10), "-1 ");
  synchronise();
  EXPECT_EQ(update({1}, R"({"name":"B","relay_output_id":{"device_id":{}}})"), 1);
  EXPECT_EQ(told(10), "-1 ");
  EXPECT_EQ(update({1}, R"({"relay_output_id":{"device_id":{"id":"10"}}})"), 1);
  EXPECT_EQ(told(10), "1 ");
}

TEST_F(DoorStoreTest, DeletedDoorsLeaveTheAccessLevels) {
  for (int device : {10, 20, 30}) createAt(device, std::to_string(device));
  con->execute(
      "INSERT INTO T_ACSLVLITM VALUES (1, NULL, 1), (2, NULL, 1), (3, 1, 1);"
      "INSERT INTO T_ACSLVLITMS VALUES (1, 1), (1, 2), (1, 3);"
      "INSERT INTO T_ACSLVLITMDRS VALUES (1, 1), (1, 2), (2, 1)");
  ASSERT_TRUE(DoorHelper::deleteDoors(con, {1}));
  EXPECT_EQ(table("SELECT DRUID, DEL, DELDT IS NOT NULL, LSTMOD FROM T_DR"), "1 Y 1 4\n2 N 0 2\n3 N 0 3");
  EXPECT_EQ(table("SELECT ACSLVLITMUID FROM T_ACSLVLITM"), "1\n3");
  EXPECT_EQ(table("SELECT ACSLVLITMUID FROM T_ACSLVLITMS"), "1\n3");
  EXPECT_EQ(saved(DoorHelper::getDoor(con, 1)), "none");
  EXPECT_EQ(DoorHelper::getDoorIds(con), (DoorHelper::Ids{2, 3}));
  EXPECT_EQ(createAt(10, "10"), 4) << "name and device are free again";
}

TEST_F(DoorStoreTest, DeletedDevicesLeaveTheDoors) {
  createAt(10, "A");
  createAt(20, "B");
  ASSERT_EQ(
      update(
          {1},
          R"({"door_anti_passback":{"apb_type":"1"},"trigger_actions":[{"input_event_id":{"code":"22528"},)"
          R"("output_type":"0","output_function_mask":"1","output_device_id":{"id":"30"}}]})"),
      1);
  ASSERT_TRUE(DoorHelper::deleteDeviceInDoors(con, {30}));
  EXPECT_EQ(table("SELECT (SELECT COUNT(*) FROM T_DRTRGACT), LSTMOD, APBTYP FROM T_DR"), "0 4 S\n0 2 -");
  ASSERT_TRUE(DoorHelper::deleteDeviceInDoors(con, {10, 11}));
  EXPECT_EQ(table("SELECT INSDEVUID, RELDEVIDX, APBTYP FROM T_DR"), "- - -\n20 20 -");
  EXPECT_EQ(table("SELECT LSTMOD FROM T_DR WHERE DRUID = 1"), "5");
  EXPECT_FALSE(DoorHelper::deleteDeviceInDoors(con, {}));
}

TEST_F(DoorStoreTest, StatusBitsAreSetAndClearedWithoutANewVersion) {
  createAt(10, "A");
  EXPECT_TRUE(DoorHelper::updateDoorStatus(con, 1, 1));
  EXPECT_TRUE(DoorHelper::updateDoorStatus(con, 1, 6, 1));
  EXPECT_EQ(table("SELECT STA, LSTMOD FROM T_DR"), "6 1");
}

TEST_F(DoorStoreTest, ListsSearchSortAndPage) {
  ASSERT_EQ(createGroup("Cellar", 1), 2);
  ASSERT_EQ(createGroup("Vault", 2), 3);
  createAt(10, "Lobby");
  createAt(20, "Archive", 2);
  createAt(30, "Safe", 3);
  const auto names = [&](const DoorHelper::Terms& terms, unsigned offset, unsigned limit, int group,
                         const char* key) {
    DoorHelper::Orders orders(*key ? 1 : 0);
    if (*key) orders[0].setColumn(key);
    int total = 0;
    std::string list;
    for (const auto& door : inOnePiece(DoorHelper::getDoors(con, terms, offset, limit, group, orders, total)))
      list += door->getValueString(Door::_NAME) + " ";
    return list + "of " + std::to_string(total);
  };
  EXPECT_EQ(names({}, 0, 0, 0, ""), "Archive Lobby Safe of 3");
  EXPECT_EQ(names({}, 1, 1, 0, "id"), "Archive of 3");
  EXPECT_EQ(names({}, 0, 0, 2, "name"), "Archive Safe of 2");
  EXPECT_EQ(names({"%a%", "%Gate%"}, 0, 0, 0, ""), "Safe of 1") << "each term, in any name";
  EXPECT_THROW(names({}, 0, 0, 0, "size"), DatabaseException);
}

TEST_F(DoorStoreTest, GroupsFormATree) {
  ASSERT_EQ(createGroup("Floor_1", 1), 2);
  ASSERT_EQ(createGroup("Floor-1", 1), 3);
  ASSERT_EQ(createGroup("Room", 2), 4);
  createAt(10, "A", 4);
  createAt(20, "B", 3);
  EXPECT_EQ(createGroup("Room", 2), 65653);
  EXPECT_EQ(createGroup("Room", 0), -1);
  EXPECT_EQ(LastError::getInstance()->code(), 1200);
  EXPECT_EQ(createGroup("Room", 77), -1);
  EXPECT_EQ(LastError::getInstance()->message(), "There are no results. (check if exists parent group)");

  EXPECT_EQ(updateGroups({1}, R"({"name":"x"})"), 0);
  EXPECT_EQ(updateGroups({2}, "{}"), 0);
  EXPECT_EQ(updateGroups({2}, R"({"parent_id":{"id":"4"}})"), 65638);
  EXPECT_EQ(updateGroups({2}, R"({"parent_id":{"id":"77"}})"), 0);
  EXPECT_EQ(updateGroups({2, 3}, R"({"name":"x"})"), 65653);
  ASSERT_EQ(updateGroups({2}, R"({"id":"9","depth":"7","description":"d","parent_id":{"id":"3"}})"), 1);
  EXPECT_EQ(table("SELECT DRGRUID, NM, DEP, PARENTDRGRUID FROM T_DRGR"),
            "1 All Doors 0 -\n2 Floor_1 2 3\n3 Floor-1 1 1\n4 Room 3 2");
  EXPECT_EQ(
      saved(DoorGroupHelper::getDoorGroup(con, 2)),
      R"({"id":"2","name":"Floor_1","description":"d","parent_id":{"id":"3","name":"Floor-1"},"depth":"2",)"
      R"("door_groups":[{"id":"4","name":"Room","parent_id":{"id":"2","name":"Floor_1"},"depth":"3",)"
      R"("doors":[{"id":"1","name":"A","status":"0"}]}]})");
  int total = 0;
  const auto all = DoorGroupHelper::getDoorGroups(con, {}, 0, 0, total);
  ASSERT_EQ(all.size(), 1u);
  EXPECT_EQ(all[0]->getDoorGroups().size(), 1u);
  EXPECT_EQ(total, 4);
  EXPECT_EQ(DoorGroupHelper::getDoorGroups(con, {"%Floor-1%", "%Room%"}, 0, 0, total).size(), 2u)
      << "what stands between them is not on the page";
  EXPECT_EQ(DoorGroupHelper::getDoorGroupIds(con, {"%o%"}), (DoorHelper::Ids{2, 3, 4}));

  ASSERT_EQ(updateGroups({2}, R"({"parent_id":{"id":"1"}})"), 1);
  ASSERT_TRUE(DoorGroupHelper::deleteDoorGroups(con, {2}));
  EXPECT_EQ(table("SELECT DRGRUID FROM T_DRGR WHERE DEL = 'N'"), "1\n3") << "names that look alike";
  EXPECT_EQ(table("SELECT NM, LSTMOD FROM T_DR WHERE DEL = 'Y'"), "A 3");
  EXPECT_EQ(saved(DoorGroupHelper::getDoorGroup(con, 4)), "none");
  EXPECT_EQ(createGroup("Room", 2), -1) << "its parent is deleted";
  ASSERT_TRUE(DoorGroupHelper::deleteAllDoorGroups(con));
  EXPECT_EQ(table("SELECT (SELECT COUNT(*) FROM T_DR WHERE DEL = 'N'), DRGRUID FROM T_DRGR WHERE DEL = 'N'"),
            "0 1");
}

}  // namespace quorvex::database
