#include "service/device/sync_progress.h"

#include <algorithm>

#include "common/configuration.h"
#include "common/logger.h"
#include "database/device_helper.h"
#include "database/transaction.h"
#include "service/device/device_connection_manager.h"
#include "service/device/device_status.h"
#include "service/device/device_threads.h"
#include "service/device/device_tools.h"

using quorvex::ptree;
using quorvex::database::DeviceHelper;
using quorvex::database::SyncHelper;
using quorvex::database::SyncKind;
using quorvex::database::Taken;
using quorvex::database::Transaction;

namespace {

// The version up to which a terminal has all that it was sent. Below none: it has no more than before.
std::int64_t reached(const SyncGoal& goal, const std::vector<DeviceRequest::PacketCode>& frames) {
  std::int64_t version = goal.version;
  for (const auto& frame : frames) {
    if (frame.code == 0 || !frame.cargo) continue;
    const bool notEmptied = frame.cargo->what == Cargo::DeleteAll;  // with all doors the lost ones were to go
    if (notEmptied && (frame.cargo->kind == goal.kind ||
                       (frame.cargo->kind == SyncKind::Doors && goal.kind == SyncKind::RemovalJobs)))
      return -1;
    if (frame.cargo->kind == goal.kind && frame.cargo->first)
      version = std::min(version, std::int64_t{*frame.cargo->first} - 1);
  }
  return version;
}

// Who has the id of a former user is sent after that one's deletion. If he does not arrive, the terminal
// lacks him, even if it had taken him with an earlier request.
bool noteLostUsers(const DeviceRequest::Leaver& leaver) {
  for (std::size_t i = 1; i < leaver.frames.size(); ++i) {
    const CargoPtr &former = leaver.frames[i - 1].cargo, &cargo = leaver.frames[i].cargo;
    const int code = leaver.frames[i].code;
    if (code == 0 || !former || !cargo || former->what != Cargo::Deletions || cargo->what != Cargo::Rows ||
        cargo->kind != SyncKind::Users || former->ids != cargo->ids)
      continue;
    std::optional<std::uint32_t> version =
        SyncHelper::getTaken(connection(), SyncKind::Users, {leaver.device}).front().version;
    const bool counted = cargo->first && version >= cargo->last;
    if (counted) version = cargo->last > 0 ? std::optional(cargo->last - 1) : std::nullopt;
    // When the link has ended, the earlier request may still be to be noted.
    if ((code == NotConnected || counted) &&
        !SyncHelper::setLastVersion(connection(), SyncKind::Users, {leaver.device}, version))
      return false;
  }
  return true;
}

}  // namespace

// Those that leave together, in one transaction.
bool SyncProgress::note(const std::vector<DeviceRequest::Leaver>& leavers) const {
  std::map<std::pair<SyncKind, std::uint32_t>, std::vector<Taken>> taken;
  for (const auto& leaver : leavers)
    for (const SyncGoal& goal : leaver.goals)
      if (const std::int64_t version = reached(goal, leaver.frames);
          version >= 0 && (!goal.before.version || version >= *goal.before.version))
        taken[{goal.kind, static_cast<std::uint32_t>(version)}].push_back(goal.before);
  Transaction transaction(connection());
  for (const auto& [what, terminals] : taken)
    if (!SyncHelper::took(connection(), what.first, terminals, what.second)) return false;
  for (const auto& leaver : leavers)
    for (const auto& frame : leaver.frames)
      if (frame.cargo && frame.cargo->what == Cargo::DeleteAll && frame.code != NotConnected &&
          !SyncHelper::setEmptied(connection(), leaver.device, frame.cargo->kind, frame.code == 0))
        return false;
  for (const auto& leaver : leavers)
    if (!noteLostUsers(leaver)) return false;
  return transaction.finish();
}

void SyncProgress::left(DeviceRequest& request, const std::vector<DeviceRequest::Leaver>& leavers) {
  if (request.records == Records::Untouched) return request.letGo(leavers);
  std::vector<std::uint32_t> devices, lacking;
  for (const auto& leaver : leavers) devices.push_back(leaver.device);
  const std::set<std::uint32_t> busy = requests_.busyTerminals(&request);
  bool noted = false;
  try {
    noted = note(leavers);
    lacking = SyncHelper::getDevicesWithDataToSync(connection(), devices,
                                                   quorvex::Configuration::instance().sendsUsers());
  } catch (...) {
    logException();
    noted = false;
  }
  if (!noted) log(Info, "SYS") << "will be sent again: " << request.str();
  const bool sentAll = request.task()->command() == TASK_SYNC_ALL;
  for (const auto& leaver : leavers) {
    if (request.records == Records::Removed) late.startsAnew(leaver.device);
    const bool lacks = std::binary_search(lacking.begin(), lacking.end(), leaver.device);
    const LateTerminals::Next next =
        late.left(leaver, {lacks, noted, sentAll, busy.count(leaver.device) > 0});
    if (noted && !next.wait && next.code == 0 && sentAll &&
        DeviceHelper::needToSyncDevice(connection(), leaver.device) &&
        !DeviceHelper::setUpdateCount(connection(), leaver.device, 1))
      log(Info, "SYS") << "counts as never synchronised: " << leaver.device;  // until the next time
    if (next.wait && next.wait->count() > 0)
      threads_.main.postAfter(*next.wait, [this] { late.bringUpToDate(); });
    if (next.wait && request.untilAll)
      request.waitFor(leaver.device);
    else if (!next.wait)
      requests_.endWaits(leaver.device, next.code);
  }
  request.letGo(leavers);  // only now they are free for what comes next
  late.bringUpToDate();
  updateDeviceStatuses(links_, devices);
}

void SyncProgress::noticeLateTerminals() {
  const std::set<std::uint32_t> busy = requests_.busyTerminals();
  std::set<std::uint32_t> behind;
  for (const std::uint32_t device : SyncHelper::getDevicesWithDataToSync(
           connection(), links_.getConnectedDevices(), quorvex::Configuration::instance().sendsUsers())) {
    if (busy.count(device) > 0) continue;
    late.noticed(device);
    behind.insert(device);
  }
  refreshStatus(behind);
  for (const std::uint32_t device : requests_.awaitedTerminals())
    if (!links_.isConnectedDevice(device)) requests_.endWaits(device, NotConnected);
}

// People who are only on a terminal wait there for their import, so it is never emptied.
bool SyncProgress::fillIn(ServiceTask& task) {
  late.taskBegins();  // first, so that whoever is busy until just now is not forgotten
  const auto due = late.takeDue(requests_.busyTerminals());
  ptree parameter;
  ptree& rows = parameter.put_child("DeviceCollection.rows", ptree());
  try {
    const auto lacking = SyncHelper::getDevicesWithDataToSync(
        connection(), due, quorvex::Configuration::instance().sendsUsers());
    for (const std::uint32_t device : due) {
      const bool connected = links_.isConnectedDevice(device);
      if (connected && (std::binary_search(lacking.begin(), lacking.end(), device) ||
                        DeviceHelper::needToSyncDevice(connection(), device)))
        rows.push_back({"", ptree()})->second.put("id", device);
      else
        requests_.endWaits(device, connected ? 0 : NotConnected);
    }
  } catch (...) {
    for (const std::uint32_t device : due) late.noticed(device);
    throw;
  }
  const bool any = !rows.empty();
  task.setParameter(std::move(parameter));
  return any;
}
