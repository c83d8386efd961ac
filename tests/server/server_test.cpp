#include "service/server.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

struct FakeService : ServiceBase {
  FakeService(int id, std::string& calls, bool failing = false) : id_(id), calls_(calls), failing_(failing) {}
  ~FakeService() override { calls_ += " gone" + std::to_string(id_); }
  int id() const override { return id_; }
  void start() override { act("start"); }
  void stop() override { act("stop"); }
  void request(ServiceTaskPtr) override {}
  void response(ServiceTaskPtr) override {}

  void act(const std::string& what) {
    calls_ += " " + what + std::to_string(id_);
    if (failing_) throw std::runtime_error("expected by a test");
  }

  const int id_;
  std::string& calls_;
  const bool failing_;
};

TEST(Server, StopsEveryServiceEvenWhenOneFails) {
  std::string calls;
  server system;
  system.add(std::make_shared<FakeService>(1, calls));
  EXPECT_THROW(system.add(std::make_shared<FakeService>(2, calls, true)), std::runtime_error);
  system.add(std::make_shared<FakeService>(3, calls));
  system.stop();
  EXPECT_EQ(calls, " start1 start2 start3 stop1 stop2 stop3 gone3 gone2 gone1");
}

}  // namespace
