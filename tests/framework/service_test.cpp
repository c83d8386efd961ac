#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "service/service_manager.h"
#include "service/work_queue.h"

namespace {

using quorvex::ptree;
using namespace std::chrono_literals;

struct RecordingService : ServiceBase {
  explicit RecordingService(int id) : id_(id) {}
  int id() const override { return id_; }
  void start() override { calls.push_back("start"); }
  void stop() override { calls.push_back("stop"); }
  void request(ServiceTaskPtr task) override {
    calls.push_back("request " + std::to_string(task->command()));
  }
  void response(ServiceTaskPtr task) override {
    calls.push_back("response " + std::to_string(task->command()));
  }

  const int id_;
  std::vector<std::string> calls;
};

using Calls = std::vector<std::string>;

TEST(ServiceManager, TakesTasksToTheServiceOfTheirCommandAndBack) {
  ServiceManager manager;
  std::map<int, std::shared_ptr<RecordingService>> services;
  for (int id : {1, 2, 3, 4}) {
    services[id] = std::make_shared<RecordingService>(id);
    manager.registerService(services[id]);
  }
  EXPECT_EQ(manager.str(), "[ServiceManager] count=4");

  const std::vector<std::pair<int, int>> routes = {
      {TASK_SYNC_USER, 2}, {TASK_NOTIFY_EVENT, 3}, {TASK_EXPORT_USERS_TO_CSV, 1}, {0, 0}, {0x301, 0},
      {0x1119, 0}};
  for (const auto& [command, target] : routes) {
    SCOPED_TRACE(command);
    for (auto& [id, service] : services) service->calls.clear();
    const auto task = ServiceTask::createTask(command);
    manager.postRequest(task);
    manager.postResponse(task);  // nobody asked
    for (const auto& [id, service] : services)
      EXPECT_EQ(service->calls, id == target ? Calls{"request " + std::to_string(command)} : Calls{});
  }

  const auto task = ServiceTask::createTask(TASK_GET_CONFIG);
  task->setRequester(4);
  manager.postResponse(task);
  EXPECT_EQ(services[4]->calls, Calls{"response " + std::to_string(TASK_GET_CONFIG)});
}

TEST(ServiceManager, KeepsOneServiceForEachId) {
  ServiceManager manager;
  const auto first = std::make_shared<RecordingService>(1);
  const auto second = std::make_shared<RecordingService>(1);
  manager.registerService(first);
  manager.registerService(second);
  EXPECT_EQ(manager.findService(1), second);
  manager.unregisterService(9);
  EXPECT_EQ(manager.str(), "[ServiceManager] count=1");

  manager.unregisterService(1);
  EXPECT_EQ(manager.findService(1), nullptr);
  manager.postRequest(ServiceTask::createTask(TASK_BACKUP_DB));  // dropped
}

TEST(ServiceTask, NamesItselfForTheLog) {
  const auto task = ServiceTask::createTask(TASK_IMPORT_USERS_FROM_CSV);
  task->setRequester(4);
  EXPECT_EQ(task->str(), "[ServiceTask] cmd=0x40a,seq=" + std::to_string(task->sequence()) + ",req=4,res=0");
  EXPECT_GT(ServiceTask::createTask(0)->sequence(), task->sequence());
}

TEST(ServiceTask, MergesPartialResults) {
  ServiceTask task;
  task.addResult(quorvex::parseJson(R"({"a": 1, "b": {"c": 1}})"));
  task.addResult(quorvex::parseJson(R"({"b": {"d": 2}})"));
  EXPECT_EQ(task.result(), quorvex::parseJson(R"({"b": {"d": 2}})"));

  task.setResult({});
  task.addResultRows("Users", quorvex::parseJson(R"({"total": 9})"), 0);
  EXPECT_TRUE(task.result().empty());
  task.addResultRows("Users", quorvex::parseJson(R"({"rows": []})"), 0);
  EXPECT_EQ(task.result(), quorvex::parseJson(R"({"Users": {"rows": [], "total": 0}})"));
  task.addResultRows("Users", quorvex::parseJson(R"({"rows": [{"id": 1}, {"id": 2}]})"), 0);
  task.addResultRows("Users", quorvex::parseJson(R"({"rows": [{"id": 3}]})"), 0);
  EXPECT_EQ(task.result(),
            quorvex::parseJson(R"({"Users": {"rows": [{"id": 1}, {"id": 2}, {"id": 3}], "total": 3}})"));
  task.addResultRows("Users", quorvex::parseJson(R"({"rows": []})"), 40);
  EXPECT_EQ(task.result().get<int>("Users.total"), 40);

  task.setResult({});
  task.addDoorStatuses(
      quorvex::parseJson(R"([{"door_id": {"id": 7}, "status": 1}, {"door_id": {"id": 5}}])"));
  task.addDoorStatuses(
      quorvex::parseJson(R"([{"door_id": {"id": 6}}, {"door_id": {"id": 7}, "status": 2}])"));
  EXPECT_EQ(task.result(), quorvex::parseJson(R"({"DoorStatusCollection": {"total": 3, "rows": [
    {"door_id": {"id": 5}}, {"door_id": {"id": 6}}, {"door_id": {"id": 7}, "status": 2}]}})"));

  task.setResult({});
  task.addResult(0x401, 5, quorvex::parseJson(R"({"plain": 1})"));
  EXPECT_TRUE(task.result().empty());
  task.addResult(0x401, 5, quorvex::parseJson(R"({"rows": [{"id": 1}]})"));
  task.addResult(0x401, 6, quorvex::parseJson(R"({"rows": [{"id": 2}]})"));
  task.addResult(0x300, 5, quorvex::parseJson(R"({"x": {"id": 3}})"));
  const auto others = task.result();
  for (const auto& [device, user] : {std::pair(5, "1"), {6, "2"}, {5, "3"}})
    task.addResult(
        0x301, device,
        quorvex::parseJson(R"({"UserCollection": {"rows": [{"id": )" + std::string(user) + "}]}}"));
  EXPECT_EQ(task.result(), quorvex::parseJson(R"({"ACInfoInDevice": {
    "AccessGroupCollection": {"rows": [{"id": 1}]}, "AccessGroupCollection": {"rows": [{"id": 2}]},
    "Unknown": {"x": {"id": 3}},
    "UserCollection": {"UserCollection": {"rows": [{"id": 1}, {"id": 3}]}},
    "UserCollection": {"UserCollection": {"rows": [{"id": 2}]}}}})"));
  EXPECT_EQ(task.dropUsers(), 3u);
  EXPECT_EQ(task.result(), others);
}

TEST(WorkQueue, StopsInEveryState) {
  WorkQueue queue;
  queue.stop();  // never started

  std::atomic<int> done{0};
  queue.start(3);
  queue.post([&] { throw std::runtime_error("expected by a test"); });
  queue.post([&] { throw 1; });
  for (int i = 0; i < 100; ++i) queue.post([&] { ++done; });
  queue.postAfter(1ms, [&] { ++done; });
  while (done < 101) std::this_thread::yield();

  queue.postAfter(1h, [&] { ADD_FAILURE(); });
  queue.stop();
  queue.stop();
  EXPECT_TRUE(queue.stopped());

  queue.post([&] { ++done; });
  EXPECT_EQ(done, 101);
  queue.start(1);
  while (done < 102) std::this_thread::yield();
  queue.post([&queue] { queue.postAfter(1h, [] {}); });
  // and its end stops it once more
}

}  // namespace
