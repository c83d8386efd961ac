#include "data/device_group.h"
#include "database/device_group_helper.h"
#include "database/device_helper.h"
#include "database/masked_device.h"
#include "support/store_test.h"

namespace quorvex::database {

using data::Device;
using data::DeviceGroup;
using Ids = DeviceHelper::Ids;

class DeviceStoreTest : public StoreTest {
 protected:
  DeviceStoreTest() {
    con->execute(
        "INSERT INTO T_DEVGR (DEVGRUID, NM, DEP, PARENTDEVGRUID) VALUES"
        " (2, 'Floor_1', 1, 1), (3, 'Floor-1', 1, 1), (4, 'Gates', 2, 2);"
        "INSERT INTO T_SCH (SCHUID, NM, DEL) VALUES (5, 'Night', 'N'), (6, 'Old', 'Y');"
        "INSERT INTO T_OUPSIG (OUPSIGUID, NM, CNT) VALUES (1, 'Short', 1)");
  }

  // 1 for success, 0 for a refusal, or the code of the exception.
  template <class Operation>
  static int outcome(Operation&& operation) {
    try {
      return operation();
    } catch (const DatabaseException& e) {
      return e.errorCode();
    }
  }
  int create(const std::string& json) {
    return outcome(
        [&] { return DeviceHelper::createDevice(con, data::fromJson<Device>(parseJson("{" + json + "}"))); });
  }
  int create(int id, const std::string& name, int group) {
    return create("\"id\":" + std::to_string(id) + ",\"name\":\"" + name +
                  "\",\"device_type_id\":{\"id\":1},\"device_group_id\":{\"id\":" + std::to_string(group) +
                  "}");
  }
  int update(const Ids& ids, const std::string& json) {
    return outcome([&] {
      return DeviceHelper::updateDevice(con, ids, data::fromJson<Device>(parseJson("{" + json + "}")));
    });
  }
  std::string saved(std::uint32_t id) {
    ptree tree;
    const data::DevicePtr found = DeviceHelper::getDevice(con, id);
    if (!found) return "none";
    found->save(tree);
    return writeJson(tree, false);
  }

  // A master with two slaves in the group Gates.
  void createLine() {
    ASSERT_EQ(
        create(R"("id":10,"name":"Master","device_type_id":{"id":1},"device_group_id":{"id":4},"rs485":)"
               R"({"mode":1,"channels":[{"baudrate":9600,"slave_devices":[)"
               R"({"id":11,"name":"Slave A","device_type_id":{"id":2},"rs485":{"mode":2}},)"
               R"({"id":12,"name":"Slave B","device_type_id":{"id":2},"rs485":{"mode":2}}]}]})"),
        1);
  }
};

const std::string lists =
    R"("authentication":{"operation_modes":[{"mode":2,"schedule_id":{"id":5}},{"mode":3,"schedule_id":{"id":6}}],)"
    R"("operators":[{"user_id":{"user_id":"1"},"level":2}]},"tna":{"tna_keys":[)"
    R"({"enabled":true,"label":"In","icon":3,"schedule_id":{"id":0}},{"enabled":false,"schedule_id":{"id":5}}]},)"
    R"("output_signals":[{"status":4,"led":{"count":-1,"signals":[{"color":1,"duration":100,"delay":50}]},)"
    R"("buzzer":{"count":1,"signals":[{"tone":2,"fadeout":true,"duration":5},{"tone":1}]}}],)"
    R"("wiegand":{"wiegand_in_out":1,"format_id":{"id":2}})";

TEST_F(DeviceStoreTest, ADeviceComesBackWhole) {
  createLine();
  ASSERT_EQ(
      update({10}, lists + R"(,"trigger_actions":[{"input_type":0,"input_device_id":{"id":11},)"
                           R"("input_port":1,"input_switch":0,"input_schedule_id":{"id":6},)"
                           R"("output_type":1,"output_device_id":{"id":10},"output_signal_id":{"id":1}}])"),
      1);
  const std::string device = saved(10);
  for (
      const char* part :
      {R"("rs485":{"mode":"1","channels":[{"baudrate":"9600","slave_devices":[{"id":"11","name":"Slave A")",
       R"("device_group_id":{"id":"4","name":"Gates"})",
       R"("fingerprint":{"security_level":"0","fast_mode":"0")",
       R"("operation_modes":[{"device_id":"10","mode":"2","schedule_id":{"id":"5","name":"Night"}}])",
       R"("operators":[{"user_id":{"user_id":"1","name":"Administrator")", R"("level":"2"}])",
       R"("tna_keys":[{"enabled":"true","label":"In","icon":"3"},{"enabled":"false","label":"","icon":"0","schedule_id":{"id":"5"}}])",
       R"("output_signals":[{"status":"4","led":{"count":"-1","signals":[{"color":"1","duration":"100","delay":"50"}]},)"
       R"("buzzer":{"count":"1","signals":[{"tone":"2","fadeout":"true","duration":"5"},{"tone":"1","fadeout":"false"}]}}])",
       R"("input_device_id":{"id":"11","name":"Slave A"},"input_type":"0","input_port":"1","input_switch":"0")",
       R"("input_schedule_id":{"id":"0","name":""},"output_device_id":{"id":"10","name":"Master"})",
       R"("output_signal_id":{"id":"1","name":"Short","count":"1"})", R"("wiegand":{"wiegand_in_out":"1")"})
    EXPECT_NE(device.find(part), std::string::npos) << part << "\nin " << device;
  EXPECT_NE(saved(11).find(R"("device_group_id":{"id":"4","name":"Gates"},"parent_device_id":{"id":"10")"),
            std::string::npos);
}

TEST_F(DeviceStoreTest, RefusedDevicesLeaveNothingBehind) {
  ASSERT_EQ(create(1, "Gate", 1), 1);
  con->execute("UPDATE T_DEVGR SET DEL = 'Y' WHERE DEVGRUID = 4");
  const std::string typed = R"("device_type_id":{"id":1},)",
                    grouped = typed + R"("device_group_id":{"id":1})";
  const std::pair<std::string, int> cases[] = {
      {R"("name":"A",)" + grouped, 0},
      {R"("id":2,"name":"A",)" + typed + R"("status":1)", 0},
      {R"("id":2,"name":"A","parent_device_id":{"id":1},)" + grouped, 0},
      {R"("id":1,"name":"A",)" + grouped, 65663},
      {R"("id":2,"name":"Gate",)" + grouped, 65664},
      {R"("id":2,"name":"A","authentication":{"operators":[{"user_id":{"user_id":"99"}}]},)" + grouped, 0},
      {R"("id":2,"name":"A","trigger_actions":[{"input_type":0}],)" + grouped, 65661},
      {R"("id":2,"name":"A","device_type_id":{"id":99},"device_group_id":{"id":1})", 65665},
      {R"("id":2,"name":"A",)" + typed + R"("device_group_id":{"id":4})", 65665},
      {R"("id":2,"name":"A","fingerprint":{"sensitivity":8},)" + grouped, 65665},
      {R"("id":2,"name":"A","rs485":{"channels":[{"slave_devices":[{"id":3,"name":"Gate",)"
       R"("device_type_id":{"id":1}}]}]},)" +
           grouped,
       65665},
      {R"("id":2,"name":"A","rs485":{"channels":[{"slave_devices":[{"id":2,"name":"A","device_type_id":{"id":1}}]}]},)" +
           grouped,
       65665}};
  for (const auto& [json, code] : cases) EXPECT_EQ(create(json), code) << json;
  EXPECT_EQ(table("SELECT DEVID, NM FROM T_DEV"), "1 Gate");
}

TEST_F(DeviceStoreTest, ADeletedDeviceGivesUpItsNameAndComesBackWithoutItsLists) {
  createLine();
  ASSERT_EQ(update({10}, lists + R"(,"lan":{"ip":"10.0.0.1"})"), 1);
  ASSERT_TRUE(DeviceHelper::setUpdateCount(con, 10, 1));
  con->execute("INSERT INTO T_LSTSYNSTA (DEVID, USR) VALUES (10, 7)");

  EXPECT_FALSE(DeviceHelper::deleteDevice(con, {}));
  ASSERT_TRUE(DeviceHelper::deleteDevice(con, {10}));
  EXPECT_EQ(table("SELECT DEVID, DEL, PARENTDEVID, DEVGRUID, UDTCNT, RS4MD FROM T_DEV"),
            "10 Y - - 0 D\n11 Y - - 0 S\n12 Y - - 0 S");
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_LSTSYNSTA"), "0");
  EXPECT_EQ(saved(10), "none");

  EXPECT_EQ(create(20, "Master", 1), 1);
  EXPECT_EQ(create(10, "Back", 1), 1);
  EXPECT_EQ(table("SELECT DEVID, NM, DEL, DELDT, IP FROM T_DEV WHERE DEVID IN (10, 20)"),
            "10 Back N - 10.0.0.1\n20 Master N - -");
  for (const char* list : {"operation_modes", "operators", "tna_keys", "output_signals", "wiegand_in"})
    EXPECT_EQ(saved(10).find(list), std::string::npos) << list;
  EXPECT_TRUE(DeviceHelper::needToSyncDevice(con, 10));
  EXPECT_EQ(table("SELECT * FROM T_LSTSYNSTA"), "10 - - - - - - - -")
      << "it has been here, and may hold old users";
}

TEST_F(DeviceStoreTest, AnUpdateChangesWhatItNamesOrNothing) {
  createLine();
  ASSERT_EQ(create(20, "Other", 1), 1);
  ASSERT_EQ(create(30, "Gone", 1), 1);
  ASSERT_TRUE(DeviceHelper::deleteDevice(con, {30}));
  ASSERT_EQ(update({10, 20}, lists), 1);
  con->execute("UPDATE T_DEVGR SET DEL = 'Y' WHERE DEVGRUID = 3");

  const std::string before = saved(10);
  for (const auto& [ids, json] : {std::pair(Ids{10, 20}, R"("name":"X")"),
                                  {{20}, R"("name":"Slave A")"},
                                  {{10}, R"("parent_device_id":{"id":10})"},
                                  {{10}, R"("parent_device_id":{"id":11})"},
                                  {{10}, R"("parent_device_id":{"id":20})"},
                                  {{20}, R"("parent_device_id":{"id":30})"},
                                  {{20}, R"("device_group_id":{"id":3})"},
                                  {{20}, R"("device_group_id":"1")"},
                                  {{10}, R"("rs485":{"channels":[{"slave_devices":["11"]}]})"},
                                  {{10}, R"("lan":{"ip":"10.0.0.9"},"fingerprint":{"sensitivity":8})"},
                                  {{10, 20}, R"("rs485":{"channels":[{"slave_devices":[{"id":11}]}]})"},
                                  {{10},
                                   R"("lan":{"ip":"10.0.0.9"},"authentication":{"operators":[)"
                                   R"({"user_id":{"user_id":"99"},"level":1}]})"},
                                  {{}, R"("lan":{"ip":"10.0.0.9"})"}})
    EXPECT_EQ(update(ids, json), 0) << json;
  EXPECT_EQ(update({10}, R"("trigger_actions":[{"input_type":0}],"lan":{"ip":"10.0.0.9"})"), 65661);
  EXPECT_EQ(saved(10), before);

  EXPECT_EQ(
      update({10},
             R"("name":"Gate","tna":{"tna_keys":[]},"rs485":{"channels":[{"slave_devices":[{"id":11}]}]})"),
      1);
  EXPECT_EQ(table("SELECT DEVID, NM, DEL FROM T_DEV"),
            "10 Gate N\n11 Slave A N\n12 Slave B Y\n20 Other N\n30 Gone Y");
  EXPECT_EQ(table("SELECT DEVUID, COUNT(*) FROM T_TAKEY GROUP BY DEVUID"), "20 2");
  EXPECT_EQ(table("SELECT DEVUID FROM T_LEDOUP"), "10\n20");
  EXPECT_EQ(update({11}, R"("parent_device_id":{"id":0})"), 1);
  EXPECT_EQ(table("SELECT DEVGRUID FROM T_DEV WHERE DEVID = 11"), "1") << "no more in its master's group";

  // Edits before the first synchronisation don't stand for it.
  EXPECT_TRUE(DeviceHelper::needToSyncDevice(con, 10));
  ASSERT_TRUE(DeviceHelper::setUpdateCount(con, 10, 1));
  EXPECT_EQ(update({10}, R"("lan":{"ip":"10.0.0.1"})"), 1);
  EXPECT_EQ(table("SELECT UDTCNT, IP FROM T_DEV WHERE DEVID = 10"), "2 10.0.0.1");
}

TEST_F(DeviceStoreTest, ATerminalThatIsEditedBeforeItsFirstConnectionStillNeedsAllData) {
  ASSERT_EQ(create(1, "Gate", 1), 1);
  const data::DevicePtr shown = DeviceHelper::getDevice(con, 1);
  EXPECT_EQ(shown->getValueInt(Device::_RS485_MODE), 0);
  ASSERT_EQ(
      update({1}, R"("rs485":{"mode":)" + std::to_string(shown->getValueInt(Device::_RS485_MODE)) + "}"), 1);
  EXPECT_TRUE(DeviceHelper::needToSyncDevice(con, 1));
  ASSERT_EQ(update({1}, R"("rs485":{"mode":2})"), 1);
  EXPECT_TRUE(DeviceHelper::needToSyncDevice(con, 1)) << "it was somebody's slave, and has no master now";
}

TEST_F(DeviceStoreTest, ListsHoldMastersWithTheirSlaves) {
  createLine();
  ASSERT_EQ(create(20, "Gate_1", 2), 1);
  ASSERT_EQ(create(21, "Gate-1", 3), 1);
  const auto list = [&](const DeviceHelper::Terms& terms, int group, unsigned offset = 0,
                        unsigned limit = 0) {
    data::SortOrder byName;
    byName.setColumn("name");
    byName.setDescending(true);
    int total = 0;
    std::string ids;
    for (const auto& device :
         inOnePiece(DeviceHelper::getDevices(con, terms, offset, limit, group, {byName}, total)))
      ids += std::to_string(device->getValueInt(Device::_DEVICE_ID)) + " ";
    return ids + "of " + std::to_string(total);
  };
  EXPECT_EQ(list({}, 0), "12 11 10 20 21 of 5");
  EXPECT_EQ(list({}, 0, 1, 2), "11 10 of 5");
  EXPECT_EQ(list({}, 2), "12 11 10 20 of 4");
  EXPECT_EQ(list({"%Gates%", "%aster%"}, 0), "12 11 10 of 3");
  EXPECT_EQ(list({"Gate/_1"}, 0), "20 of 1");
  EXPECT_EQ(list({"21"}, 0), "21 of 1");
  EXPECT_EQ(DeviceHelper::getDeviceIds(con, {"%Gates%"}, 0).size(), 3u);

  data::SortOrder unknown;
  unknown.setColumn("nothing");
  int total = 0;
  EXPECT_EQ(outcome([&] { return DeviceHelper::getDevices(con, {}, 0, 0, 0, {unknown}, total)().size(); }),
            65638);

  EXPECT_EQ(DeviceHelper::getAllParentDeviceIds(con), (Ids{10, 20, 21}));
  EXPECT_EQ(DeviceHelper::getSlaveDevices(con, 10).size(), 2u);
  EXPECT_EQ(DeviceHelper::getDevicesToConnect(con).size(), 3u);
  ASSERT_TRUE(DeviceHelper::deleteAllDevices(con));
  EXPECT_EQ(outcome([&] { return DeviceHelper::getAllDeviceIds(con).size(); }), 65701);
  EXPECT_TRUE(DeviceHelper::getAllParentDeviceIds(con).empty()) << "what is sent to all then goes nowhere";
}

TEST_F(DeviceStoreTest, AnUnreachableDeviceHasNothingToSynchronise) {
  ASSERT_EQ(create(1, "Gate", 1), 1);
  con->execute("INSERT INTO T_DR (DRUID, NM, STA) VALUES (1, 'Door', 4)");
  ASSERT_TRUE(DeviceHelper::setDeviceDoorStatus(con, 0));
  const auto status = [&] { return table("SELECT STA FROM T_DEV"); };
  EXPECT_TRUE(DeviceHelper::updateDeviceStatus(con, 1, 2));
  EXPECT_EQ(status(), "0");
  EXPECT_TRUE(DeviceHelper::updateDeviceStatus(con, 1, 2, true));
  EXPECT_FALSE(DeviceHelper::updateDeviceStatus(con, 1, 3, true));
  EXPECT_EQ(status(), "2");
  EXPECT_EQ(table("SELECT STA FROM T_DR"), "0");
}

TEST_F(DeviceStoreTest, AccessGroupsUseDevicesThroughDoors) {
  con->execute(
      "INSERT INTO T_DRGR (DRGRUID, NM, PARENTDRGRUID) VALUES (2, 'Hall', 1);"
      "INSERT INTO T_DR (DRUID, DRGRUID, INSDEVUID, OUSDEVUID) VALUES (1, 1, 1, NULL), (2, 2, NULL, 2), (3, "
      "1, 3, 3);"
      "INSERT INTO T_ACSGR (ACSGRUID) VALUES (1); INSERT INTO T_ACSLVL (ACSLVLUID) VALUES (1), (2);"
      "INSERT INTO T_ACSGRLVLS VALUES (1, 1); INSERT INTO T_ACSLVLITMS VALUES (1, 1), (1, 2), (2, 3);"
      "INSERT INTO T_ACSLVLITM (ACSLVLITMUID, DRGRUID) VALUES (1, NULL), (2, 2), (3, NULL);"
      "INSERT INTO T_ACSLVLITMDRS VALUES (1, 1), (3, 3)");
  EXPECT_TRUE(DeviceHelper::includedInAccessGroup(con, {3, 1}));
  EXPECT_TRUE(DeviceHelper::includedInAccessGroup(con, {2}));
  EXPECT_FALSE(DeviceHelper::includedInAccessGroup(con, {3}));  // in a level that no group has
  EXPECT_FALSE(DeviceHelper::includedInAccessGroup(con, {}));
}

TEST_F(DeviceStoreTest, BrowsersGetTheSectionsOfTheType) {
  const auto masked = [&](const std::string& json) {
    ptree tree;
    saveMaskedDevice(con, data::fromJson<Device>(parseJson(json)), tree);
    return writeJson(tree, false);
  };
  const std::string sections = R"("lan":{"ip":"10.0.0.1"},"wlan":{"essid":"x","auth_key":"secret"},)"
                               R"("videophone":{"voip_password":"secret"},"face":{"sensitivity":1}})";
  EXPECT_EQ(masked(R"({"id":1,"device_type_id":{"id":8},)" + sections),
            R"({"id":"1","device_type_id":{"id":"8"},"lan":{"ip":"10.0.0.1"},"wlan":{"essid":"x"}})"
            "\n");
  EXPECT_EQ(masked(R"({"id":1,"rs485":{"mode":2},"parent_device_id":{"id":2},)" + sections),
            R"({"id":"1","rs485":{"mode":"2"},"parent_device_id":{"id":"2"},"face":{"sensitivity":"1"}})"
            "\n");
}

// Groups

class DeviceGroupStoreTest : public DeviceStoreTest {
 protected:
  static DeviceGroup group(const std::string& json) { return data::fromJson<DeviceGroup>(parseJson(json)); }
  int create(const std::string& json) {
    DeviceGroup created = group(json);
    return outcome([&] { return DeviceGroupHelper::create(con, created); });
  }
  int update(const DeviceGroupHelper::Ids& ids, const std::string& json) {
    return outcome([&] { return DeviceGroupHelper::update(con, ids, group(json)); });
  }
  std::string groups() {
    return table("SELECT DEVGRUID, NM, DEP, PARENTDEVGRUID FROM T_DEVGR WHERE DEL = 'N'");
  }
};

TEST_F(DeviceGroupStoreTest, GroupsStayATreeWithDifferentNames) {
  const std::string before = groups();
  EXPECT_EQ(create(R"({"name":"Gates","parent_id":{"id":2}})"), 65645);
  EXPECT_EQ(create(R"({"name":"Hall","parent_id":{"id":99}})"), 0);
  EXPECT_EQ(create(R"({"name":"Hall"})"), 0);
  EXPECT_EQ(update({2}, R"({"name":"Floor-1"})"), 65645);
  EXPECT_EQ(update({2}, R"({"parent_id":{"id":4}})"), 65706);
  EXPECT_EQ(update({4}, R"({"device_groups":[{"id":2}]})"), 65706);
  EXPECT_EQ(update({2}, R"({"parent_id":{"id":99}})"), 0);
  EXPECT_EQ(update({}, R"({"name":"x"})"), 0);
  EXPECT_EQ(groups(), before);

  EXPECT_EQ(create(R"({"name":"Gates","parent_id":{"id":3}})"), 1);
  EXPECT_EQ(update({4}, R"({"parent_id":{"id":3}})"), 65645);
  EXPECT_EQ(update({4}, R"({"name":"Hall","parent_id":{"id":5}})"), 1);
  EXPECT_EQ(groups(), "1 All Devices 0 -\n2 Floor_1 1 1\n3 Floor-1 1 1\n4 Hall 3 5\n5 Gates 2 3");
}

TEST_F(DeviceGroupStoreTest, WhatALeftOutDeviceOrGroupLeaves) {
  createLine();
  ASSERT_EQ(DeviceStoreTest::create(20, "Gate", 2), 1);
  ASSERT_EQ(DeviceStoreTest::create(21, "Exit", 3), 1);
  EXPECT_EQ(update({2, 3}, R"({"devices":[{"id":20}]})"), 1);
  EXPECT_EQ(DeviceHelper::getDeviceIds(con, {}, 1), (Ids{10, 11, 12, 20, 21}));
  EXPECT_EQ(update({2}, R"({"devices":[{"id":21}]})"), 1);
  EXPECT_EQ(DeviceHelper::getDeviceIds(con, {}, 2), (Ids{10, 11, 12, 21}));
  EXPECT_FALSE(DeviceHelper::stillExist(con, 20));

  // The group that stays is below one that goes.
  EXPECT_EQ(update({1}, R"({"device_groups":[{"id":4}]})"), 1);
  EXPECT_EQ(groups(), "1 All Devices 0 -\n4 Gates 1 1");
  EXPECT_EQ(DeviceHelper::getAllDeviceIds(con), (Ids{10, 11, 12}));
}

TEST_F(DeviceGroupStoreTest, DeletingTakesWhatIsBelowAndNothingElse) {
  createLine();
  ASSERT_EQ(DeviceStoreTest::create(20, "Gate", 3), 1);
  ASSERT_TRUE(DeviceGroupHelper::remove(con, {2}));
  EXPECT_EQ(groups(), "1 All Devices 0 -\n3 Floor-1 1 1");
  EXPECT_EQ(DeviceHelper::getAllDeviceIds(con), (Ids{20}));
  ASSERT_EQ(DeviceStoreTest::create(21, "At the root", 1), 1);
  ASSERT_TRUE(DeviceGroupHelper::remove(con, {1}));
  EXPECT_EQ(groups(), "1 All Devices 0 -");
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_DEV WHERE DEL = 'N'"), "0");
  EXPECT_FALSE(DeviceGroupHelper::remove(con, {}));
}

TEST_F(DeviceGroupStoreTest, TreesAndPages) {
  createLine();
  ASSERT_EQ(DeviceStoreTest::create(20, "Gate", 2), 1);
  const auto tree = [&](int id, bool recursive) {
    ptree saved;
    const data::DeviceGroupPtr found = DeviceGroupHelper::getDeviceGroup(con, id, recursive);
    if (!found) return std::string("none");
    found->saveRecursive(saved);
    return writeJson(saved, false);
  };
  const std::string gate =
      R"("devices":[{"id":"20","name":"Gate","device_type_id":{"id":"1","name":"Terminal 1"},"status":"0",)"
      R"("rs485":{"mode":"0"}}])";
  EXPECT_EQ(tree(2, false), R"({"id":"2","name":"Floor_1","depth":"1",)" + gate +
                                R"(,"device_groups":[{"id":"4","name":"Gates","depth":"2"}]})"
                                "\n");
  const std::string all = tree(1, true);
  EXPECT_LT(all.find("Floor-1"), all.find("Floor_1"));
  EXPECT_NE(all.find(R"("slave_devices":[{"id":"11","name":"Slave A","device_type_id")"), std::string::npos);
  EXPECT_EQ(tree(99, true), "none");

  int total = 0;
  const auto page = DeviceGroupHelper::getDeviceGroups(con, {"%loor%"}, 1, 1, 1, total);
  ASSERT_EQ(page.size(), 1u);
  EXPECT_EQ(total, 2);
  EXPECT_EQ(page[0]->getParentId()->getValueString(DeviceGroup::_NAME), "All Devices");
  EXPECT_EQ(DeviceGroupHelper::getDeviceGroupIds(con, {"Floor/_1"}), (DeviceGroupHelper::Ids{2}));
}

}  // namespace quorvex::database
