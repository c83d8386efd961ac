#include "common/configuration.h"
#include "common/crypto/encoding.h"
#include "device/device_site.h"
#include "service/device/device_tasks.h"
#include "service/device/late_terminals.h"

namespace {

// The frames that a task becomes, without any terminal.
class DeviceTaskTest : public DeviceSite {
 protected:
  DeviceTaskTest() {
    add({200, 300});
    add({201}, 200);
    sql("INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID, OUSDEVUID) VALUES (5, 'Lobby', 1, 200, 201), "
        "(6, 'Gate', 1, 300, NULL), (7, 'Bricked up', 1, NULL, NULL)");
  }

  // "60s 200 511 0 1 0 05000000": time-out, then for each frame device, command, option, param1, param2,
  // payload.
  std::string frames(int command, const std::string& parameter) {
    const auto task = ServiceTask::createTask(command);
    task->setParameter(quorvex::parseJson(parameter));
    DeviceRequestPtr request;
    try {
      const DeviceCommand& row = deviceCommandOf(command);
      LateTerminals late(std::chrono::minutes(1));
      if (row.make) request = row.make({task, row, links_, late, [](const DeviceRequestPtr&) {}});
    } catch (...) {
      task->setResponseCode(logException());
    }
    std::ostringstream text;
    if (task->responseCode() != 0) text << "code " << task->responseCode() << " ";
    if (!request) return text.str();
    text << request->timeout << "s" << (request->udp ? " udp" : "");
    for (const packet_ptr& frame : request->requestPackets()) {
      text << "\n"
           << frame->getUInt32(QX2_DEVICE) << " " << std::hex << frame->getUInt16(QX2_CMD) << std::dec << " "
           << frame->getUInt16(QX2_OPTION) << " " << frame->getUInt32(QX2_PARAM1) << " "
           << frame->getUInt32(QX2_PARAM2);
      if (frame->payload().size() > 100)
        text << " [" << frame->payload().size() << "]";
      else if (!frame->payload().empty())
        text << " " << quorvex::crypto::convertByteToChar(frame->payload());
    }
    return text.str();
  }

  struct Case {
    int command;
    std::string parameter, frames;
  };
  void expect(std::initializer_list<Case> cases) {
    for (const Case& each : cases)
      EXPECT_EQ(frames(each.command, each.parameter), each.frames)
          << std::hex << each.command << " " << each.parameter;
  }

  WorkQueue queue_;
  struct : ConnectionListener {
    void statusChanged(const DeviceConnectionPtr&, int) override {}
    void packetReceived(const DeviceConnectionPtr&, const packet_ptr&) override {}
  } nobody_;
  DeviceConnectionManager links_{queue_, nobody_};
};

TEST_F(DeviceTaskTest, AskOneTerminal) {
  const std::string device = R"({"Device": {"id": 4000000000}})";
  expect({
      {TASK_GET_CONFIG, device, "10s\n4000000000 101 0 0 4294967295"},
      {TASK_GET_CONFIG, R"({"Device": {"name": "?"}})", "code 104 "},
      {TASK_UPDATE_DEVICE, "{}", "code 103 "},
      {TASK_UDP_GET_CONFIG, device, "10s udp\n4000000000 1001 0 0 4"},
      {TASK_UDP_SET_CONFIG, device, "code 104 "},
      {TASK_SCAN_CARD, device, "30s\n4000000000 180 0 0 0"},
      {TASK_SCAN_FINGERPRINT,
       R"({"Device": {"id": 5}, "ScanFingerprintOption": {"enroll_quality": 60, "raw_image": true}})",
       "30s\n5 190 1 60 0"},
      {TASK_VERIFY_FINGERPRINT, R"({"Device": {"id": 5}, "FingerprintTemplate": {"template0": "YQ=="}})",
       "code 104 "},
      {TASK_SET_DEVICE_TIME, R"({"Device": {"id": 5}, "DeviceTime": {"datetime": 4000000000}})",
       "10s\n5 127 0 4000000000 0"},
      {TASK_SET_DEVICE_TIME, device, "code 104 "},
      {TASK_SET_FIRE_ALARM, R"({"Device": {"id": 7}, "activate": true})", "60s\n7 623 1 0 0 01000000"},
      {TASK_DISCOVER_SLAVES, R"({"Device": {"id": 7}, "DiscoverOption": {"timeout": 0}})",
       "60s\n7 129 0 60 0"},
      {TASK_UDP_DISCOVER, R"({"UdpSearchOption": {"timeout": 2}})", "2s udp\n0 1000 0 0 0"},
      {TASK_UDP_DISCOVER, R"({"UdpSearchOption": {"timeout": 2000000000}})", "600s udp\n0 1000 0 0 0"},
      {TASK_KEEP_ALIVE, device, ""},
  });
}

TEST_F(DeviceTaskTest, ListAndDeleteTheUsersOfATerminal) {
  const std::string ids = R"("UserCollection": [{"user_id": "42"}])", device = R"({"Device": {"id": 5})";
  const std::string payload = " 0000000020000000" + std::string("3432") + std::string(60, '0');
  expect({
      {TASK_GET_DEVICE_USERS, device + R"(, "Query": {"page": 2, "limit": 50}})", "60s\n5 301 255 131122 3"},
      {TASK_GET_DEVICE_USERS, device + R"(, "Query": {"page": 2, "limit": 50, "flag": 1}})",
       "60s\n5 301 255 0 3"},
      {TASK_GET_DEVICE_USERS, device + ", " + ids + "}", "60s\n5 301 255 1 3" + payload},
      {TASK_DELETE_DEVICE_USERS, device + R"(, "Query": {"flag": 3}})", "60s\n5 302 3 0 0"},
      {TASK_DELETE_DEVICE_USERS, device + R"(, "UserCollection": [{}]})", "code 104 "},
      {TASK_IMPORT_USERS_FROM_DEVICE, device + R"(, "Query": {"flag": 3}})", "60s\n5 301 255 0 65535"},
      {TASK_IMPORT_USERS_FROM_DEVICE, device + R"(, "Query": {"flag": 3}, )" + ids + "}",
       "60s\n5 301 3 1 65535" + payload},
  });
}

TEST_F(DeviceTaskTest, ActOnDoorsThroughTheirTerminals) {
  const auto doors = [](const std::string& rows) {
    return R"({"DoorCollection": {"rows": [)" + rows + "]}}";
  };
  expect({
      {TASK_OPEN_DOOR, doors(R"({"id": 5}, {"id": 6})"),
       "10s\n200 511 0 1 0 05000000\n300 511 0 1 0 06000000"},
      {TASK_UNLOCK_DOOR, doors(R"({"id": 5})"), "10s\n200 511 4 1 0 05000000"},
      {TASK_CLEAR_APB, doors(R"({"id": 6})"), "10s\n300 603 1 0 6"},
      {TASK_OPEN_DOOR, doors(R"({"id": 5}, {"id": 7})"), "code 65644 "},
      {TASK_OPEN_DOOR, doors(""), "code 601 "},
      {TASK_OPEN_DOOR, "{}", "code 601 "},
      {TASK_GET_DOOR_STATUS, doors(R"({"id": 5}, {"id": 7}, {"id": 6})"),
       "10s\n200 512 1 0 0\n300 512 1 0 0"},
      {TASK_GET_DOOR_STATUS, doors(""), "10s\n200 512 1 0 0\n300 512 1 0 0"},
      {TASK_GET_DOOR_STATUS, "{}", "10s\n200 512 1 0 0\n300 512 1 0 0"},
      {TASK_RUN_ACTION,
       R"({"ActionCollection": {"rows": [{"output_type": 0}, {"output_device_id": {"id": 300}, "output_function_mask": 4097}]}})",
       "60s\n300 140 0 0 0 2c01000001" + std::string(54, '0')},
  });
}

TEST_F(DeviceTaskTest, ReadAndDeleteRules) {
  sql("INSERT INTO T_SCH (SCHUID, NM, DEL, LSTMOD) VALUES (8, 'Gone', 'Y', 3), (9, 'Office', 'N', 4)");
  const std::string device = R"("DeviceCollection": {"rows": [{"id": 300}]})";
  expect({
      {TASK_GET_SCHEDULE, "{" + device + "}", "60s\n300 431 1 0 0"},
      {TASK_GET_SCHEDULE, "{}", "code 104 "},
      {TASK_DELETE_SCHEDULE, "{" + device + "}", "60s\n300 432 0 1 0 08000000"},
      {TASK_DELETE_HOLIDAY_GROUP, "{" + device + "}", "60s"},
      {TASK_DELETE_SCHEDULE, R"({"DeviceCollection": {"rows": [{"id": 1}]}, "SyncHelper": {)" + device + "}}",
       "60s\n300 432 1 0 0"},
      {TASK_DELETE_SCHEDULE,
       R"({"SyncHelper": {"ScheduleCollection": {"rows": [{"id": 9}]}, )" + device + "}}",
       "60s\n300 432 0 1 0 09000000"},
      {TASK_DELETE_ALL,
       R"({"SyncHelper": {"device": {"id": 300}, "access_control": {"user": true, "schedule": false, "door": true}}})",
       "60s\n300 302 1 0 0\n300 502 1 0 0"},
      {TASK_GET_ALL, R"({"ACInfoInServer": [{"Device": {"id": 300}}, {}]})",
       "60s\n300 301 255 65535 0\n300 401 1 0 0\n300 421 1 0 0\n300 501 1 0 0\n300 441 1 0 0\n300 431 1 0 "
       "0\n300 451 1 0 0"},
  });
}

TEST_F(DeviceTaskTest, AskForTheEventsFromTheLastKnownOneOn) {
  sql("UPDATE T_DEV SET LSTLGID = 17 WHERE DEVID = 300");
  expect({
      {TASK_UPLOAD_LOG, "{}", "60s\n200 200 0 0 0\n300 200 0 16 0"},
      {TASK_UPLOAD_LOG, R"({"Device": {"id": 300}, "limit": 1000})", "60s\n300 200 0 16 1000"},
      {TASK_UPLOAD_LOG, R"({"Device": {"id": 300}, "limit": 1})", "60s\n300 200 0 16 2"},
      {TASK_UPLOAD_LOG, R"({"Device": {"id": 300}, "limit": 1000, "goes_on": true})",
       "60s\n300 200 0 17 1000"},
      {TASK_UPLOAD_LOG, R"({"Device": {"id": 300}, "DeviceCollection": {"rows": [{"id": 0}, {"id": 201}]}})",
       "60s"},
      {TASK_START_LOG_MONITORING, R"({"Device": {"id": 300}})", ""},
  });
}

TEST_F(DeviceTaskTest, SendWhatTerminalsLackOfOneKind) {
  sql("INSERT INTO T_SCH (SCHUID, NM, DEL, LSTMOD) VALUES (8, 'Gone', 'Y', 3), (9, 'Office', 'N', 4);"
      "INSERT INTO T_LSTSYNSTA (DEVID, SCH, DR) VALUES (200, 2, 0), (300, 4, 0);"
      "INSERT INTO T_RMJB (DRUID, DEVID) VALUES (5, 300)");
  const auto to = [](int device) {
    return R"("DeviceCollection": {"rows": [{"id": )" + std::to_string(device) + "}]}";
  };
  expect({
      {TASK_SYNC_SCHEDULE, "{}", "60s\n200 430 1 1 0 [2432]\n200 432 0 1 0 08000000"},
      {TASK_SYNC_SCHEDULE, "{" + to(300) + "}", "60s"},
      {TASK_SYNC_SCHEDULE, R"({"SyncHelper": {"device_id": 200, "last_version": 3}})",
       "60s\n200 432 0 1 0 08000000"},
      // Everything anew, though nothing has changed. Until that is done the terminal counts as having
      // nothing.
      {TASK_SYNC_SCHEDULE, "{" + to(300) + R"(, "SyncOption": {"clean": true}})",
       "60s\n300 432 1 0 0\n300 430 1 1 0 [2432]"},
      {TASK_SYNC_SCHEDULE, "{" + to(300) + "}", "60s\n300 430 1 1 0 [2432]\n300 432 0 1 0 08000000"},
      // Terminal 300 has lost door 5 to 200.
      {TASK_SYNC_DOOR, "{}", "60s\n300 502 0 1 0 05000000"},
      {TASK_SYNC_DOOR, "{" + to(200) + R"(, "SyncOption": {"clean": true}})",
       "60s\n200 502 1 0 0\n200 602 1 0 0"},
      {TASK_SYNC_BLACKLIST, "{" + to(200) + "}", "60s\n200 452 1 0 0"},
      {TASK_SYNC_ACCESS_GROUP, "{}", "300s"},
  });
  // Card 2 is blocked. Card 1 was, as terminal 200 may still think.
  sql("INSERT INTO T_CRD (CRDUID, CRDCSN) VALUES (2, '2'); INSERT INTO T_BLKL (CRDUID) VALUES (2);"
      "INSERT INTO T_RMBLKL (BLKID, ISSDCNT, LSTMOD) VALUES ('1', 0, 1)");
  const std::string zeros(62, '0'), blocked = "200 450 1 1 0 " + zeros + "020000";
  expect(
      {{TASK_SYNC_BLACKLIST, "{" + to(200) + "}", "60s\n" + blocked + "\n200 452 0 1 0 " + zeros + "010000"},
       {TASK_SYNC_BLACKLIST, "{" + to(200) + R"(, "SyncOption": {"clean": true}})",
        "60s\n200 452 1 0 0\n" + blocked}});

  // Its last holder was deleted. Whoever is to hear of that keeps it blocked until he has.
  sql("INSERT INTO T_USR (DELUSRID, USRGRUID, DEL, LSTMOD) VALUES ('7', 1, 'Y', 9);"
      "UPDATE T_RMBLKL SET USRMOD = 9");
  const std::string kept = "60s\n" + blocked, freed = kept + "\n200 452 0 1 0 " + zeros + "010000";
  auto& settings = quorvex::Configuration::instance();
  expect({{TASK_SYNC_BLACKLIST, "{" + to(200) + "}", kept}});
  settings.setUserSyncMethod(0);
  expect({{TASK_SYNC_BLACKLIST, "{" + to(200) + "}", freed}});
  sql("UPDATE T_DEV SET USRDUE = 9 WHERE DEVID = 200");
  expect({{TASK_SYNC_BLACKLIST, "{" + to(200) + "}", kept}});
  settings.setUserSyncMethod(1);
}

// A slow terminal needs its time for each of them, and memory must do for all.
TEST_F(DeviceTaskTest, DeleteVeryManyUsersWithLongerMessagesWhereThereAreVeryManyTerminals) {
  const std::string numbers = "WITH N (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM N WHERE I < ";
  sql(numbers +
      "12000) INSERT INTO T_USR (DELUSRID, USRGRUID, DEL, LSTMOD) SELECT 1000 + I, 1, 'Y', I FROM N");
  sql(numbers + "998) INSERT INTO T_DEV (DEVID, NM, DEVTYPUID) SELECT 1000 + I, 'at door ' || I, 1 FROM N");
  const auto deletions = [&](const std::string& parameter) {
    std::istringstream lines(frames(TASK_SYNC_USER, parameter));
    std::map<std::string, int> number;  // by what stands behind the device
    for (std::string line; std::getline(lines, line);)
      if (const auto found = line.find(" 302 "); found != std::string::npos) ++number[line.substr(found + 5)];
    return number;
  };
  EXPECT_EQ(deletions("{}"), (std::map<std::string, int>{{"0 600 0 [19208]", 20 * 1000}}));
  EXPECT_EQ(deletions(R"({"DeviceCollection": {"rows": [{"id": 200}]}})"),
            (std::map<std::string, int>{{"0 500 0 [16008]", 24}}));
}

}  // namespace
