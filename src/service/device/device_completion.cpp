#include "service/device/device_completion.h"

#include <algorithm>

#include "database/device_helper.h"
#include "database/sync_helper.h"
#include "service/device/device_status.h"
#include "service/device/device_sync.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"

using quorvex::ptree;
using quorvex::database::DeviceHelper;
using quorvex::database::SyncHelper;
using quorvex::database::SyncKind;
using quorvex::database::syncKinds;
using quorvex::database::SyncTraits;
using Devices = SyncHelper::Devices;
using PacketCodes = std::vector<DeviceRequest::PacketCode>;

namespace {

// The terminals that were sent such frames and took all of them.
template <class Counts>
Devices succeeded(const PacketCodes& codes, Counts counts) {
  std::map<std::uint32_t, bool> took;
  for (const auto& [device, command, code] : codes)
    if (counts(command)) took.insert({device, true}).first->second &= code == 0;
  Devices devices;
  for (const auto& [device, all] : took)
    if (all) devices.push_back(device);
  return devices;
}

Devices succeeded(const PacketCodes& codes) {
  return succeeded(codes, [](std::uint16_t) { return true; });
}

// A version is recorded only for terminals that took everything of its kind; what one refused stays due.
void record(SyncKind kind, const Devices& devices, const ptree& known, const std::string& path) {
  const auto version = known.get_optional<std::uint32_t>(path);
  if (version && !devices.empty()) SyncHelper::setLastVersion(connection(), kind, devices, *version);
}

void completeSync(const DeviceRequest& request, const PacketCodes& codes) {
  const ptree& known = request.parameter();
  for (const SyncKind kind : syncKinds) {
    const SyncTraits& traits = traitsOf(kind);
    const Devices devices = succeeded(codes, [&](std::uint16_t command) {
      return command == traits.command || command == traits.command + 2 ||
             (kind == SyncKind::AccessGroups && command == QX2_CMD_SET_ACCESS_GROUP_MEMBERS);
    });
    // Alone, a kind has the notes for itself.
    const std::string path =
        request.task()->command() == traits.syncTask ? "" : traits.name + std::string(".");
    record(kind, devices, known, path + "version");
    if (kind == SyncKind::Doors)
      record(SyncKind::RemovalJobs, devices, known, path + "version_for_removal_job");
  }
}

// Without notes the building of frames broke off, and the task keeps the code that says why.
void completeSyncAll(const DeviceRequest& request, const PacketCodes& codes) {
  if (request.parameter().empty()) return;
  const bool anyFailed = std::any_of(codes.begin(), codes.end(),
                                     [](const DeviceRequest::PacketCode& each) { return each.code != 0; });
  const bool anyLeftOut = request.task()->parameter().get("DeviceCollectionExcluded.total", 0) != 0;
  request.task()->setResponseCode(anyFailed || anyLeftOut ? 1 : 0);
  if (request.parameter().get("InitialUpdate", false))
    for (const std::uint32_t device : succeeded(codes)) DeviceHelper::setUpdateCount(connection(), device, 1);
}

void addAnswers(const PacketCodes& codes, ServiceTask& task) {
  ptree answers;
  ptree& rows = answers.put_child("DeviceResponse.rows", ptree());
  bool good = true;
  for (const auto& [device, command, code] : codes) {
    ptree& row = rows.push_back({"", ptree()})->second;
    row.put("id", device);
    row.put("code", code);
    good = good && code == 0;
  }
  answers.put("DeviceResponse.result", good);
  task.addResult(answers);
}

}  // namespace

Devices completeTask(const DeviceRequest& request, const DeviceConnectionManager& links) {
  ServiceTask& task = *request.task();
  const PacketCodes codes = request.packetCodes();
  addAnswers(codes, task);
  switch (task.command()) {
    case TASK_SYNC_ALL:
      completeSyncAll(request, codes);
      [[fallthrough]];
    case TASK_SYNC_USER:
    case TASK_SYNC_ACCESS_GROUP:
    case TASK_SYNC_USER_ACCESS_GROUP:
    case TASK_SYNC_ACCESS_LEVEL:
    case TASK_SYNC_DOOR:
    case TASK_SYNC_SCHEDULE:
    case TASK_SYNC_HOLIDAY_GROUP:
    case TASK_SYNC_BLACKLIST:
      completeSync(request, codes);
      return succeeded(codes);
    case TASK_FACTORY_RESET_DEVICE:
      return succeeded(codes);
    case TASK_IMPORT_USERS_FROM_DEVICE:
      return links.getConnectedDevices();
    case TASK_FINGERPRINT_FORMAT_CHANGED:
      // Their users are gone, so they are to be sent all of them.
      if (const Devices devices = succeeded(codes); !devices.empty())
        SyncHelper::setLastVersion(connection(), SyncKind::Users, devices, std::nullopt);
  }
  return {};
}
