// A full synchronisation: 5,000 users with a card and two fingers each to ten terminals; and beside it as
// many bytes over the same links, as a sound that needs no more than to be sent.

#include <atomic>
#include <future>

#include "common/crypto/encoding.h"
#include "database/connection_manager.h"
#include "database/database_exception.h"
#include "database/sync_helper.h"
#include "service/device/device_service.h"
#include "service/service_manager.h"
#include "support/own_network.h"
#include "support/scratch.h"
#include "support/terminal_simulator.h"
#include "table.h"

using namespace quorvex::database;

namespace {

constexpr const char* users = R"(BEGIN;
CREATE TEMP TABLE N (I INTEGER PRIMARY KEY);
WITH M (I) AS (VALUES (1) UNION ALL SELECT I + 1 FROM M WHERE I < 5000) INSERT INTO N SELECT I FROM M;
INSERT INTO T_DEV (DEVID, NM, DEVTYPUID, CNCTMD, UDTCNT) SELECT I, 'terminal ' || I, 1, 'D', 1 FROM N WHERE I <= 10;
INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID, LSTMOD) SELECT 1000 + I, 1000 + I, 'user ' || I, 1, I FROM N;
INSERT INTO T_CRD (CRDUID, CRDTYPUID, CRDCSN) SELECT 1000 + I, 2, 100000 + I FROM N;
INSERT INTO T_USRCRD (CRDUID, USRUID, IDX) SELECT 1000 + I, 1000 + I, 0 FROM N;
INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX, TMPL0, TMPL1) SELECT 1000 + I, 0, RANDOMBLOB(384), RANDOMBLOB(384) FROM N;
INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX, TMPL0, TMPL1) SELECT 1000 + I, 1, RANDOMBLOB(384), RANDOMBLOB(384) FROM N;
COMMIT)";

const SyncHelper::Devices devices = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};

// Stands for the services around the device service, and hears its answers, to one question at a time.
class Neighbour : public ServiceBase {
 public:
  explicit Neighbour(Id id) : id_(id) {}
  int id() const override { return id_; }
  void request(ServiceTaskPtr) override {}
  void response(ServiceTaskPtr) override { answered_.set_value(); }

  void ask(int command, const quorvex::ptree& parameter) {
    const auto task = ServiceTask::createTask(command, parameter);
    task->setRequester(id_);
    answered_ = {};
    ServiceManager::instance()->postRequest(task);
    answered_.get_future().wait();
    if (task->responseCode() != 0) throw std::runtime_error("the terminals have not taken it");
  }

 private:
  const Id id_;
  std::promise<void> answered_;
};

}  // namespace

int main(int, char** argv) {
  enterOwnNetwork(argv);
  const ScratchFolder folder;
  ConnectionManager::get()->init(ConnectionManager::sqlite, folder / "db/site.db", "");
  Connection* const connection = quorvex::database::connection();
  connection->execute(users);
  // They have everything when they come, and are sent it when it is measured.
  for (const SyncKind kind : syncKinds)
    quorvex::database::requireStored(
        SyncHelper::setLastVersion(connection, kind, devices, SyncHelper::getLastVersion(connection, kind)));

  const auto browser = std::make_shared<Neighbour>(ServiceBase::Fastcgi);
  for (const auto& each : {browser, std::make_shared<Neighbour>(ServiceBase::Websocket),
                           std::make_shared<Neighbour>(ServiceBase::System)})
    ServiceManager::instance()->registerService(each);
  const auto service = std::make_shared<DeviceService>();
  service->start();
  {
    std::atomic<std::size_t> bytes{0};
    std::list<TerminalSimulator> terminals;
    for (const auto id : devices) {
      TerminalSimulator::Options options;
      options.id = id;
      options.maxFrame = 1 << 16;
      options.keep = false;
      options.heard = [&bytes](const packet_ptr& message) { bytes += message->packetSize(); };
      terminals.emplace_back(options).waitLinked();
    }
    quorvex::ptree receivers;
    quorvex::ptree& rows = receivers.put_child("DeviceCollection.rows", {});
    for (const auto id : devices) rows.push_back({"", {}})->second.put("id", id);
    const auto synchronise = [&] {
      quorvex::database::requireStored(SyncHelper::setLastVersion(connection, SyncKind::Users, devices, {}));
      browser->ask(TASK_SYNC_USER, receivers);
    };
    bytes = 0;
    synchronise();
    quorvex::ptree sound = receivers;
    sound.put("ResourceDataCollection.type", 4);
    sound.put("ResourceDataCollection.total", 1);
    sound.put_child("ResourceDataCollection.rows", {})
        .push_back({"", {}})
        ->second.put("data", quorvex::crypto::base64_encode(std::string(bytes / devices.size(), 'x')));
    compare("Send 5,000 users to each of ten terminals", synchronise,
            [&] { browser->ask(TASK_UPDATE_RESOURCE, sound); });
  }
  service->stop();
  ConnectionManager::get()->clear();
}
