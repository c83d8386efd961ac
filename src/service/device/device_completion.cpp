#include "service/device/device_completion.h"

#include <algorithm>

#include "common/logger.h"
#include "database/device_helper.h"
#include "database/sync_helper.h"
#include "service/device/device_sync.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/service_base.h"

using quorvex::ptree;
using quorvex::database::DeviceHelper;
using quorvex::database::SyncHelper;
using quorvex::database::SyncKind;
using quorvex::database::SyncTraits;
using quorvex::database::Taken;
using PacketCodes = std::vector<DeviceRequest::PacketCode>;

namespace {

std::map<std::uint32_t, PacketCodes> byDevice(const PacketCodes& codes) {
  std::map<std::uint32_t, PacketCodes> devices;
  for (const auto& code : codes) devices[code.device].push_back(code);
  return devices;
}

// What becomes of the frames to each device as a whole.
Outcome outcomeOf(const PacketCodes& codes) {
  Outcome outcome;
  for (const auto& [device, command, code] : codes) {
    int& first = outcome.insert({device, 0}).first->second;
    if (first == 0) first = code;
  }
  return outcome;
}

bool isOfKind(std::uint16_t command, SyncKind kind) {
  // Lost doors are deleted like others.
  const SyncTraits& traits = traitsOf(kind == SyncKind::RemovalJobs ? SyncKind::Doors : kind);
  return command == traits.command || command == traits.command + 2 ||
         (kind == SyncKind::AccessGroups && command == QX2_CMD_SET_ACCESS_GROUP_MEMBERS);
}

// The version up to which a terminal has everything now. Where it refused something of which nothing can be
// said, it is no further than before.
std::optional<std::uint32_t> reached(const SyncGoal& goal, const PacketCodes& frames) {
  std::size_t portion = 0;
  for (const auto& [device, command, code] : frames) {
    if (!isOfKind(command, goal.kind)) continue;
    if (command == QX2_CMD_SET_USER) ++portion;
    if (code == 0) continue;
    if (command != QX2_CMD_SET_USER || portion == 1 || goal.portions[portion - 1] == 0) return {};
    return std::min(goal.version, goal.portions[portion - 1] - 1);
  }
  return goal.version;
}

// Also for terminals that were sent nothing, since they lacked nothing of that kind.
void recordGoals(const DeviceRequest& request, const std::map<std::uint32_t, PacketCodes>& frames,
                 Outcome& outcome) {
  for (const SyncGoal& goal : request.goals) {
    std::map<std::uint32_t, std::vector<Taken>> versions;
    for (const Taken& before : goal.before) {
      outcome.insert({before.device, 0});
      const auto sent = frames.find(before.device);
      if (const auto version = reached(goal, sent == frames.end() ? PacketCodes() : sent->second))
        versions[*version].push_back(before);
    }
    for (const auto& [version, devices] : versions) {
      if (SyncHelper::took(connection(), goal.kind, devices, version)) continue;
      log(Info, "SYS") << "will be sent again: " << traitsOf(goal.kind).name;
      // Not at once: a step that cannot be noted would be sent for ever.
      for (const Taken& now : SyncHelper::getTaken(connection(), goal.kind, devicesOf(devices)))
        if (int& code = outcome[now.device];
            code == 0 && now.version < version && request.unfinished.count(now.device))
          code = 1003;
    }
  }
}

void completeSyncAll(const DeviceRequest& request, const Outcome& outcome) {
  if (request.brokeOff) return;  // the task's code says why
  ServiceTask& task = *request.task();
  const bool allGood =
      std::all_of(outcome.begin(), outcome.end(), [](const auto& each) { return each.second == 0; });
  const bool anyLeftOut = task.parameter().get("DeviceCollectionExcluded.total", 0) != 0;
  const bool goodSoFar = task.responseCode() == 0;  // in earlier steps
  task.setResponseCode(allGood && !anyLeftOut && goodSoFar ? 0 : 1);
  for (const auto& [device, code] : outcome)
    if (code == 0 && request.unfinished.count(device) == 0 &&
        DeviceHelper::needToSyncDevice(connection(), device) &&
        !DeviceHelper::setUpdateCount(connection(), device, 1))
      log(Info, "SYS") << "counts as never synchronised: " << device;  // until the next time
}

void addAnswers(const PacketCodes& codes, ServiceTask& task) {
  ptree answers;
  ptree& rows = answers.put_child("DeviceResponse.rows", ptree());
  std::set<std::uint32_t> answered;
  for (const auto& [device, command, code] : codes) {
    ptree& row = rows.push_back({"", ptree()})->second;
    row.put("id", device);
    row.put("code", code);
    answered.insert(device);
  }
  // Those who had no part in this step.
  if (const ptree* earlier = findChild(task.result(), "DeviceResponse.rows"))
    for (const auto& row : *earlier)
      if (answered.count(idOf(row.second)) == 0) rows.push_back(row);
  const bool good =
      std::all_of(rows.begin(), rows.end(), [](const auto& row) { return row.second.get("code", 0) == 0; });
  answers.put("DeviceResponse.result", good);
  task.addResult(answers);
}

}  // namespace

std::vector<std::uint32_t> devicesOfNextStep(const DeviceRequest& request, const Outcome& outcome) {
  const ServiceTask& task = *request.task();
  std::vector<std::uint32_t> devices;
  if (request.brokeOff || followsAChange(task) || task.requester() == ServiceBase::Device) return devices;
  for (const std::uint32_t device : request.unfinished)
    if (const auto found = outcome.find(device); found != outcome.end() && found->second == 0)
      devices.push_back(device);
  return devices;
}

bool recordsWhatItDid(const DeviceRequest& request) {
  const int command = request.task()->command();
  return !request.goals.empty() || concernsRecords(command) || command == TASK_UPDATE_DEVICE ||
         command == TASK_SET_CONFIG;
}

Outcome completeTask(const DeviceRequest& request, const DeviceConnectionManager& links) {
  ServiceTask& task = *request.task();
  const PacketCodes codes = request.packetCodes();
  addAnswers(codes, task);
  const std::vector<std::uint32_t> set = completeSettings(request, links);
  if (concernsRecords(task.command())) {
    Outcome outcome = outcomeOf(codes);
    recordGoals(request, byDevice(codes), outcome);
    if (task.command() == TASK_SYNC_ALL) completeSyncAll(request, outcome);
    return outcome;
  }
  if (task.command() == TASK_UPDATE_DEVICE) return outcomeOf(codes);
  if (task.command() == TASK_REGISTER_DEVICE)  // only now masters know their new slaves
    for (const std::uint32_t device : idsOf(task.parameter().get_child("DeviceCollection.rows")))
      sendDueSettings(device);
  Outcome outcome;
  for (const std::uint32_t device : set) outcome[device] = 0;
  if (task.command() == TASK_IMPORT_USERS_FROM_DEVICE)  // all of them lack the new users
    for (const std::uint32_t device : links.getConnectedDevices()) outcome[device] = 0;
  return outcome;
}
