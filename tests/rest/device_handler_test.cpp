#include "rest/device_handler.h"

#include <gmock/gmock.h>

#include "data/device.h"
#include "database/device_helper.h"
#include "database/statement.h"
#include "requests.h"
#include "rest/device_search_handler.h"
#include "service/service_manager.h"
#include "support/site_test.h"

namespace {

using namespace quorvex::database;
using quorvex::parseJson;
using quorvex::data::Device;

// The services that get tasks without being asked for an answer.
struct Outbox : ServiceBase {
  explicit Outbox(int id) : id_(id) {}
  int id() const override { return id_; }
  void request(ServiceTaskPtr task) override { tasks.push_back(textOf(task)); }
  void response(ServiceTaskPtr) override {}

  const int id_;
  std::vector<std::string> tasks;
};

// A master with two slaves, of which one opens a door that an access group may pass, and a gate.
class Devices : public SiteTest {
 protected:
  Devices() {
    dispatcher.registerHandler(std::make_unique<DeviceHandler>());
    dispatcher.registerHandler(std::make_unique<DeviceSearchHandler>());
    for (const auto& service : {devices, browsers}) ServiceManager::instance()->registerService(service);
    for (const char* device :
         {R"({"id":10,"name":"Line","device_type_id":{"id":1},"device_group_id":{"id":1},"rs485":{"mode":1,
              "channels":[{"baudrate":9600,"slave_devices":[{"id":11,"name":"In","device_type_id":{"id":2},"rs485":{"mode":2}},
                                            {"id":12,"name":"Out","device_type_id":{"id":2}}]}]}})",
          R"({"id":20,"name":"Gate","device_type_id":{"id":1},"device_group_id":{"id":1},
              "lan":{"ip":"10.0.0.2","device_port":51211},"wlan":{"essid":"x","auth_key":"secret"}})"})
      EXPECT_TRUE(
          DeviceHelper::createDevice(connection(), quorvex::data::fromJson<Device>(parseJson(device))));
    connection()->execute(
        "INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID) VALUES (1, 'Door', 1, 11);"
        "INSERT INTO T_ACSGR (ACSGRUID, LSTMOD) VALUES (1, 1); INSERT INTO T_ACSLVL (ACSLVLUID) VALUES (1);"
        "INSERT INTO T_ACSGRLVLS VALUES (1, 1); INSERT INTO T_ACSLVLITM (ACSLVLITMUID) VALUES (1);"
        "INSERT INTO T_ACSLVLITMS VALUES (1, 1); INSERT INTO T_ACSLVLITMDRS VALUES (1, 1)");
  }
  ~Devices() override {
    for (const auto& service : {devices, browsers})
      ServiceManager::instance()->unregisterService(service->id());
  }

  WebRequest send(const std::string& line, const std::string& body = "") {
    WebRequest request = requestOf(line, body);
    EXPECT_TRUE(dispatcher.dispatch(request)) << line;
    return request;
  }

  // What remains of a request: its code and task.
  struct Case {
    const char* line;
    std::string body;
    int code;
    std::string task = "";
  };
  void check(const std::vector<Case>& cases) {
    for (const Case& each : cases) {
      const WebRequest request = send(each.line, each.body);
      EXPECT_EQ(request.response.errorCode(), each.code) << each.line << each.body;
      EXPECT_EQ(textOf(request.task), each.task) << each.line << each.body;
    }
  }

  std::string valueOf(const char* sql) { return (Statement(connection()) << Sql{sql}).value<std::string>(); }
  std::string trail() {
    return valueOf("SELECT group_concat(MODFLG || ' ' || TARGET || ' ' || DSCR, '; ') FROM T_ADT");
  }

  UriDispatcher dispatcher;
  const std::shared_ptr<Outbox> devices = std::make_shared<Outbox>(ServiceBase::Device),
                                browsers = std::make_shared<Outbox>(ServiceBase::Websocket);
};

std::string operators(int count) {
  std::string list;
  while (count-- > 0) list += std::string(list.empty() ? "" : ",") + R"({"user_id":{"user_id":"1"}})";
  return R"({"Device":{"authentication":{"operators":[)" + list + "]}}}";
}

const std::string fullAccess = R"({"Device":{"authentication":{"enable_full_access":"true"}}})";
const std::string renamed = R"({"Device":{"name":"New"}})";
const std::string language = R"({"Device":{"display":{"language":"1"}}})";

TEST_F(Devices, CheckWhichOnesAndThenWhat) {
  check({
      {"PUT /api/devices", "", 103},
      {"PUT /api/devices?id=+", renamed, 103},
      {"PUT /api/devices?id=99", "", 700},
      {"PUT /api/devices?id=99", R"({"Device":{}})", 702},
      {"PUT /api/devices?id=20+99", fullAccess, 301},
      {"PUT /api/devices?id=x", renamed, 301},
      {"PUT /api/devices?id=*&query=nothing", renamed, 301},
      {"PUT /api/devices/99999999999", renamed, 301},
      {"PUT /api/devices?id=20+11", fullAccess, 302},
      {"PUT /api/devices/20", operators(11), 303},
      {"PUT /api/devices?id=10+20", renamed, 800},
      {"PUT /api/devices/20", R"({"Device":{"name":"Line"}})", 800},
      {"DELETE /api/devices?id=20+x", "", 1000},
      {"DELETE /api/devices?id=20+99", "", 301},
      {"DELETE /api/devices?id=*&query=nothing", "", 301},
      {"DELETE /api/devices?id=*&group_id=0", "", 301},
      {"POST /api/devices/20", renamed, 400},
      {"PATCH /api/devices/20", renamed, 103},
      {"POST /api/devices", R"({"DeviceCollection":{"rows":[]}})", 700},
      {"POST /api/devices", R"({"Device":{"name":"No id"}})", 304},
  });
  EXPECT_EQ(valueOf("SELECT group_concat(NM) FROM T_DEV WHERE DEL = 'N'"), "Line,In,Out,Gate");
  EXPECT_EQ(trail(), "");
  EXPECT_THAT(devices->tasks, testing::IsEmpty());
}

TEST_F(Devices, AreToldWhatHasChanged) {
  const std::string listed = R"(117 {"DeviceCollection":{"total":"1","rows":[{"id":"20"}]},"mask":")";
  check({
      {"PUT /api/devices/20", renamed, 0},
      {"PUT /api/devices/20", operators(10), 0, listed + R"(32"})"},
      {"PUT /api/devices/20", fullAccess, 0, listed + R"(32"})"},
      {"PUT /api/devices?id=*&query=new", language, 0, listed + R"(12"})"},
      {"PUT /api/devices?id=10+20", R"({"Device":{"rs485":{"mode":"1"}}})", 0,
       R"(117 {"DeviceCollection":{"total":"2","rows":[{"id":"10"},{"id":"20"}]},"mask":"12"})"},
      {"PUT /api/devices/12", R"({"Device":{"rs485":{"mode":"2"}}})", 0,
       R"(117 {"DeviceCollection":{"total":"1","rows":[{"id":"12"}]},"mask":"8"})"},
  });
  EXPECT_EQ(trail(),
            "U Device ids:{20},columns{name}; U Device ids:{20},columns{authentication}; "
            "U Device ids:{20},columns{authentication}; U Device ids:{*},columns{display}; "
            "U Device ids:{10 20},columns{rs485}; U Device ids:{12},columns{rs485}");
  EXPECT_THAT(devices->tasks,
              testing::ElementsAre(R"(14a {"Device":{"id":"10"}})", R"(14a {"Device":{"id":"20"}})",
                                   R"(14a {"Device":{"id":"12"}})"))
      << "no door has moved, and only their links say which of them are there";
  devices->tasks.clear();

  connection()->execute("UPDATE T_DEV SET RS4BRT = 9600 WHERE DEVID = 20");
  check({{"PUT /api/devices/11", R"({"Device":{"parent_device_id":{"id":"20"}}})", 0}});
  EXPECT_THAT(devices->tasks,
              testing::ElementsAre(R"(111 {"DeviceCollection":{"total":"1","rows":[{"id":"11"}]}})",
                                   testing::AllOf(testing::StartsWith("117 "), testing::HasSubstr(R"("10")"),
                                                  testing::HasSubstr(R"("20")")),
                                   "11c {}", "11d {}"))
      << "its door goes with it, and both masters have other slaves";
}

TEST_F(Devices, SayWhichDoorsTheyTearApart) {
  connection()->execute("UPDATE T_DR SET OUSDEVUID = 12, RELDEVIDX = 11");
  const auto moveTo20 = [&](const std::string& device) {
    WebRequest request = send("PUT /api/devices/" + device, R"({"Device":{"parent_device_id":{"id":"20"}}})");
    return quorvex::writeJson(request.response.withResponse(), false);
  };
  EXPECT_THAT(moveTo20("11"), testing::AllOf(testing::HasSubstr(R"("code":"1")"),
                                             testing::HasSubstr("lines and must be edited: Door\"")));
  EXPECT_THAT(moveTo20("12"), testing::HasSubstr(R"("code":"0")")) << "now it is whole again";
}

TEST_F(Devices, AreListedWithoutSecrets) {
  const auto list = [&](const std::string& query) {
    const WebRequest request = send("GET /api/devices?" + query);
    EXPECT_THAT(quorvex::writeJson(request.response.json()), testing::Not(testing::HasSubstr("secret")));
    std::string names = request.response.json().get("DeviceCollection.total", "") + ":";
    for (const auto& [key, row] : request.response.json().get_child("DeviceCollection.rows"))
      names += " " + row.get("name", "");
    return names;
  };
  EXPECT_EQ(list("order_by=name:false&limit=3"), "4: Gate In Line");
  EXPECT_EQ(list("query=nothing"), "0:");
}

TEST_F(Devices, AreRegistered) {
  const std::string body =
      R"({"DeviceCollection":{"rows":[{"id":"30","name":"A","device_type_id":{"id":"1"},"device_group_id":{"id":"1"}},)"
      R"({"id":"31","name":"B"},{"id":"32","name":"C","device_type_id":{"id":"2"},"parent_device_id":{"id":"20"}}]}})";
  const WebRequest some = send("POST /api/devices", body);
  EXPECT_EQ(some.response.errorCode(), 1);
  EXPECT_EQ(some.response.json().get("DeviceCollection.total", 0), 2);
  EXPECT_EQ(textOf(some.task), "111 " + body);

  const std::string device =
      R"({"id":"33","name":"D","device_type_id":{"id":"1"},"device_group_id":{"id":"1"}})";
  const WebRequest one = send("POST /api/devices", R"({"Device":)" + device + "}");
  EXPECT_EQ(one.response.errorCode(), 0);
  EXPECT_THAT(textOf(one.task), testing::HasSubstr(R"("DeviceCollection":{"rows":[)" + device + "]}"));
  EXPECT_EQ(trail(),
            "C DeviceCollection ids:{30,32},columns{rows}; C Device "
            "ids:{33},columns{id,name,device_type_id,device_group_id}");

  ASSERT_EQ(send("DELETE /api/devices/11").response.errorCode(), 0);
  // The second one has the name of the first: that one is in service all the same.
  const std::string again =
      R"({"DeviceCollection":{"rows":[{"id":"34","name":"E","device_type_id":{"id":"1"},"device_group_id":{"id":"1"}},)"
      R"({"id":"35","name":"E","device_type_id":{"id":"1"},"device_group_id":{"id":"1"}}]}})";
  check({{"POST /api/devices", again, 65664, "111 " + again},
         {"POST /api/devices", R"({"Device":)" + device + "}", 65663}});
  EXPECT_THAT(trail(), testing::EndsWith("C DeviceCollection ids:{34},columns{rows}"));
}

TEST_F(Devices, LeaveWithTheirSlaves) {
  connection()->execute("CREATE TRIGGER broken BEFORE UPDATE ON T_DR BEGIN SELECT RAISE(ABORT, 'door'); END");
  WebRequest failed = send("DELETE /api/devices/10");
  EXPECT_EQ(failed.response.errorCode(), 800);
  EXPECT_THAT(failed.response.withResponse().get("Response.message", ""), testing::HasSubstr("door"));
  EXPECT_EQ(valueOf("SELECT COUNT(*) FROM T_DEV WHERE DEL = 'N'"), "4");
  EXPECT_THAT(devices->tasks, testing::IsEmpty());
  connection()->execute("DROP TRIGGER broken");

  check(
      {{"DELETE /api/devices/10", "", 0, R"(112 {"DeviceCollection":{"total":"1","rows":[{"id":"10"}]}})"}});
  EXPECT_THAT(devices->tasks, testing::ElementsAre("11c {}", "11d {}"));
  EXPECT_EQ(valueOf("SELECT group_concat(DEVID) FROM T_DEV WHERE DEL = 'N'"), "20");
  EXPECT_EQ(valueOf("SELECT COUNT(*) FROM T_DR WHERE INSDEVUID IS NULL"), "1");

  check({{"DELETE /api/devices?id=", "", 0, R"(112 {"DeviceCollection":{"total":"1","rows":[{"id":"20"}]}})"},
         {"DELETE /api/devices", "", 0}});
  EXPECT_EQ(valueOf("SELECT COUNT(*) FROM T_DEV WHERE DEL = 'N'"), "0");
  EXPECT_EQ(trail(), "D Device ids:{10}; D Device ids:{all}; D Device ids:{all}");
}

TEST_F(Devices, LeaveWhenTheirMasterIsGivenASlaveListWithoutThem) {
  ASSERT_EQ(
      send("PUT /api/devices/10", R"({"Device":{"rs485":{"channels":[{"slave_devices":[{"id":12}]}]}}})")
          .response.errorCode(),
      0);
  EXPECT_EQ(valueOf("SELECT group_concat(DEVID) FROM T_DEV WHERE DEL = 'N'"), "10,12,20");
  EXPECT_EQ(valueOf("SELECT COUNT(*) FROM T_DR WHERE INSDEVUID IS NULL"), "1");
  EXPECT_THAT(devices->tasks,
              testing::Contains(R"(112 {"DeviceCollection":{"total":"1","rows":[{"id":"11"}]}})"))
      << "it takes no commands any more";
}

TEST_F(Devices, DoWhatTheyAreTold) {
  const std::string rows = R"({"DeviceCollection":{"total":"2","rows":[{"id":"10"},{"name":"x"}]}})";
  const auto actions = [](const std::string& function) {
    const std::string row = R"(},"output_type":"0","output_function_mask":")" + function + R"("})";
    return R"(148+ {"ActionCollection":{"total":"2","rows":[{"output_device_id":{"id":"10")" + row +
           R"(,{"output_device_id":{"id":"0")" + row + "]}}";
  };
  const std::string five = R"({"Device":{"id":"5"}})";
  const std::string resource = R"({"DeviceCollection":{"total":"1","rows":[{"id":"10"}]},"ResourceFile":"")";
  check({
      {"GET /api/devices/5", "", 0, "116+ " + five},
      {"GET /api/devices/waiting", "", 0, "113+ {}"},
      {"POST /api/devices/reset", rows, 0, "128+ " + rows},
      {"GET /api/devices/reset", rows, 103},
      {"POST /api/devices/reset_config", rows, 0, "129+ " + rows},
      {"POST /api/devices/factory_reset", rows, 0, "12b+ " + rows},
      {"POST /api/devices/factory_reset", five, 30},
      {"POST /api/devices/lock", rows, 0, actions("4097")},
      {"POST /api/devices/unlock", rows, 0, actions("4098")},
      {"POST /api/devices/clear_alarm", rows, 0, actions("4")},
      {"POST /api/devices/lock", "", 700},
      {"POST /api/devices/sync?clean=true", R"({"DeviceCollection":{"rows":[{"id":"11"},{"id":"20"},{}]}})",
       0,
       R"(118+ {"DeviceCollection":{"total":"1","rows":[{"id":"20"}]},)"
       R"("DeviceCollectionExcluded":{"total":"1","rows":[{"id":"11"}]},"SyncOption":{"clean":"true"}})"},
      {"POST /api/devices/sync", R"({"DeviceCollection":{"rows":[{"id":"11"}]}})", 103},
      {"POST /api/devices/sync", "", 103},
      {"PUT /api/devices/search", "", 0},
      {"PATCH /api/devices/search", "", 103},
      {"POST /api/firmwares/update", rows, 0, "126+ " + rows},
      {"POST /api/resources/update", resource + "}", 0, "127+ " + resource + "}"},
      {"POST /api/resources/update", rows, 30},
      {"POST /api/resources/update", R"({"DeviceCollection":{"rows":[{"id":"10"}]},"ResourceFile":""})", 30},

      {"POST /api/devices/99/connect", "", 301},
      {"POST /api/devices/5/discover", "", 0, "115+ " + five},
      {"POST /api/devices/5/upload_log", "", 0, "121+ " + five},
      {"POST /api/devices/5/set_fire_alarm?activate=true", "", 0,
       R"(147+ {"Device":{"id":"5"},"activate":"true"})"},
      {"POST /api/devices/5/set_fire_alarm?activate=TRUE", "", 0,
       R"(147+ {"Device":{"id":"5"},"activate":"false"})"},
      {"GET /api/devices/5/get_time", "", 0, "124+ " + five},
      {"POST /api/devices/5/get_time", "", 102},
      {"PUT /api/devices/5/set_time", R"({"DeviceTime":{"datetime":"9"}})", 0,
       R"(125+ {"DeviceTime":{"datetime":"9"},"Device":{"id":"5"}})"},
      {"POST /api/devices/5/scan_card", R"({"Device":{"id":"6"}})", 0, "109+ " + five},
      {"GET /api/devices/5/scan_card", "", 102},
      {"POST /api/devices/5/erase_card", "", 0, "10a+ " + five},
      {"POST /api/devices/5/write_card", "", 0, "10b+ " + five},
      {"POST /api/devices/5/scan_fingerprint", "", 0, "10c+ " + five},
      {"POST /api/devices/5/verify_fingerprint", "", 0, "10d+ " + five},

      {"POST /api/devices/udp_search", five, 0, "102+ " + five},
      {"GET /api/devices/udp_search", "", 102},
      {"POST /api/devices/udp_reset", "", 0, "103+ {}"},
      {"POST /api/devices/udp_get", five, 0, "104+ " + five},
      {"POST /api/devices/udp_put", five, 0, "105+ " + five},
      {"POST /api/devices/tcp_search", five, 0, "106+ " + five},
      {"POST /api/devices/discover", "", 0, "114+ {}"},
  });
  const char* const some = R"({"UserCollection":[{"user_id":"3"},{"user_id":"7"}],)";
  check({
      {"GET /api/devices/5/users?id=*", "", 0, R"(142+ {"Query":{"limit":"2000"},"Device":{"id":"5"}})"},
      {"GET /api/devices/5/users?limit=99999&page=1", "", 0,
       R"(142+ {"Query":{"limit":"2000","page":"1"},"Device":{"id":"5"}})"},
      {"GET /api/devices/5/users?id=3+7&limit=50", "", 0,
       std::string("142+ ") + some + R"("Query":{"limit":"50"},"Device":{"id":"5"}})"},
      {"GET /api/devices/5/users?id=+", "", 105},
      {"DELETE /api/devices/5/users", "", 0, R"(143+ {"Query":"","Device":{"id":"5"}})"},
      {"DELETE /api/devices/5/users?id=", "", 105},
      {"PUT /api/devices/5/users", "", 102},
      {"POST /api/devices/5/users/export", "", 0,
       R"(144+ {"Device":{"id":"5"},"operator_id":"1","version":"-1"})"},
      {"POST /api/devices/5/users/export?id=*&page=2", "", 0,
       R"(144+ {"Query":{"page":"2"},"Device":{"id":"5"},"operator_id":"1","version":"-1"})"},
      {"POST /api/devices/5/users/export?id=3+7&page=2", "", 0,
       std::string("144+ ") + some + R"("Device":{"id":"5"},"operator_id":"1","version":"-1"})"},
      {"POST /api/devices/5/users/export?id=+", "", 105},
      {"GET /api/devices/5/users/export", "", 102},
  });
  for (const auto& [action, command] :
       {std::pair("connect", TASK_CONNECT_DEVICE), {"disconnect", TASK_DISCONNECT_DEVICE}}) {
    const WebRequest request = send(std::string("POST /api/devices/20/") + action);
    EXPECT_EQ(request.task->command(), command);
    EXPECT_FALSE(request.task->sync());
    EXPECT_EQ(request.task->parameter().get("Device.lan.ip", ""), "10.0.0.2");
  }
}

}  // namespace
