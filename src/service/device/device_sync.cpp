#include "service/device/device_sync.h"

#include <algorithm>
#include <boost/algorithm/string/case_conv.hpp>

#include "common/configuration.h"
#include "common/logger.h"
#include "data/card.h"
#include "database/card_helper.h"
#include "service/device/device_tasks.h"
#include "service/device/late_terminals.h"
#include "service/device/sender.h"
#include "service/protocol/device_packet_builder.h"

using quorvex::Configuration;
using quorvex::ptree;
using quorvex::data::BlackList;
using quorvex::database::CardHelper;
using quorvex::database::inOnePiece;
using quorvex::database::requireStored;
using quorvex::database::SyncHelper;
using quorvex::database::Taken;
using Devices = SyncHelper::Devices;
using DueRows = SyncHelper::DueRows;
using Plan = LateTerminals::Plan;

namespace {

// That a request brings to a terminal. More would fill the memory, and others' changes would wait for them.
constexpr std::size_t MOST_USERS = 5000;
constexpr std::size_t NEWEST_USERS = 50;

std::string lowerName(SyncKind kind) {
  return boost::to_lower_copy(std::string(traitsOf(kind).name));
}

// Terminals that are to have a kind of records up to a version.
struct Wanted {
  std::vector<Taken> terminals;
  std::uint32_t version;
  bool clean;
};

// What they have now counts from here on, whatever is recorded while they are being sent the rest. Those that
// lose everything first have nothing until they have taken all of it.
Wanted wantedOf(SyncKind kind, const ptree& parameter) {
  const bool clean = parameter.get("SyncOption.clean", false);
  Devices devices;
  std::uint32_t upTo = 0xFFFFFFFF;
  if (const ptree* rows = findChild(parameter, "DeviceCollection.rows")) {
    devices = idsOf(*rows);
  } else if (const std::uint32_t device = idOf(parameter, "SyncHelper.device_id")) {
    devices = {device};
    if (const std::uint32_t named = idOf(parameter, "SyncHelper.last_version")) upTo = named;
  } else {
    devices =
        SyncHelper::getDevicesToSync(connection(), kind, SyncHelper::getLastVersion(connection(), kind));
  }
  if (clean && !devices.empty())
    requireStored(SyncHelper::setLastVersion(connection(), kind, devices, std::nullopt));

  Wanted wanted{SyncHelper::getTaken(connection(), kind, devices), 0, clean};
  // Read last: when the versions start anew, what the terminals have had before counts no more.
  wanted.version = std::min(upTo, SyncHelper::getLastVersion(connection(), kind));
  log(Debug, "SYS") << "last " << lowerName(kind) << " version: " << wanted.version;
  log(Debug, "SYS") << "num of device to sync: " << devices.size();
  return wanted;
}

// Those that have the same plan, unless something else sets them apart. Each is sent doors of its own.
using Groups = std::map<std::pair<Plan, std::uint32_t>, std::vector<Taken>>;

Groups groupsOf(SyncKind kind, const Wanted& wanted, const DeviceTask& task, DeviceRequest& request) {
  const bool ownRows = kind == SyncKind::Doors || kind == SyncKind::RemovalJobs;
  const bool change = followsAChange(*task.task);
  Groups groups;
  for (Taken taken : wanted.terminals) {
    if (change && task.late.isFilled(taken.device)) request.dontWaitFor(taken.device);
    Plan plan = task.late.planFor(kind, taken, change);
    if (plan.deleteAll) {  // it had no time for that before
      requireStored(SyncHelper::setLastVersion(connection(), kind, {taken.device}, std::nullopt));
      taken = SyncHelper::getTaken(connection(), kind, {taken.device}).front();
      plan = {};
      plan.deleteAll = true;
    }
    plan.deleteAll |= wanted.clean;
    log(Debug, "SYS") << "sync " << lowerName(kind) << " for device: " << taken.device;
    if (plan.deleteAll || !plan.retried.empty() || plan.from < wanted.version)
      groups[{plan, ownRows ? taken.device : 0}].push_back(taken);
    else
      request.addGoal({kind, {taken.device, plan.from, taken.losses}, wanted.version});
  }
  return groups;
}

// They are on their way to all rows up to the version.
void setGoals(SyncKind kind, const Plan& plan, const std::vector<Taken>& terminals, std::uint32_t version,
              const DeviceTask& task, DeviceRequest& request) {
  for (const Taken& taken : terminals) {
    if (request.isLost(taken.device)) continue;  // and so has not been sent everything
    task.late.sent(kind, taken, plan, version);
    request.addGoal({kind, {taken.device, plan.from, taken.losses}, version});
  }
}

void syncRules(SyncKind kind, const Wanted& wanted, bool members, const DeviceTask& task,
               DeviceRequest& request) {
  for (const auto& [key, terminals] : groupsOf(kind, wanted, task, request)) {
    const Plan& plan = key.first;
    const Taken from{terminals.front().device, plan.from};
    Sender sender(kind, devicesOf(terminals), request);
    sender.members = members && kind == SyncKind::AccessGroups;
    if (plan.deleteAll && kind != SyncKind::RemovalJobs) sender.deleteAll();
    const DueRows rows = SyncHelper::getUpdatedRows(connection(), kind, from, wanted.version);
    const auto alone = std::partition_point(rows.begin(), rows.end(),
                                            [&](const auto& row) { return row.version < plan.aloneBelow; });
    sender.update({rows.begin(), alone}, 1, true);
    sender.update({alone, rows.end()}, Sender::ROWS_IN_A_FRAME, true);
    if (!plan.deleteAll)
      sender.remove(SyncHelper::getDeletedRows(connection(), kind, from, wanted.version), plan.aloneBelow,
                    wanted.terminals.size());
    setGoals(kind, plan, terminals, wanted.version, task, request);
  }
}

// The whole list, and what has left it. When none is left a terminal forgets them all.
// A card that was deleted stays on the list of a terminal that is to have users until that has taken the
// record of its last holder, who could pass with it again.
void syncBlacklist(const Wanted& wanted, const DeviceTask& task, DeviceRequest& request) {
  constexpr SyncKind kind = SyncKind::Blacklist;
  const Devices asked = devicesOf(wanted.terminals);
  const Devices owed =
      Configuration::instance().sendsUsers() ? asked : SyncHelper::getDevicesOwedUsers(connection(), asked);
  std::map<std::uint32_t, std::optional<std::uint32_t>> users;
  for (const Taken& taken : SyncHelper::getTaken(connection(), SyncKind::Users, asked))
    users[taken.device] = taken.version;
  const auto treeOf = [](const std::vector<BlackList>& list) {
    ptree tree;
    ptree& rows = tree.put_child("BlackListCollection", ptree());
    for (const BlackList& entry : list) entry.save(rows.push_back({"", ptree()})->second);
    return tree;
  };
  Groups groups;
  for (const auto& [key, terminals] : groupsOf(kind, wanted, task, request)) {
    const std::uint32_t version = key.first.taken.value_or(0);
    const std::size_t all = CardHelper::getUnblocked(connection(), version).size();
    for (const Taken& taken : terminals) {
      const bool keeps = all > 0 && std::count(owed.begin(), owed.end(), taken.device) > 0 &&
                         CardHelper::getUnblocked(connection(), version, users[taken.device]).size() < all;
      groups[{key.first, keeps ? taken.device : 0}].push_back(taken);
    }
  }
  for (const auto& [key, terminals] : groups) {
    const Plan& plan = key.first;
    const bool keeps = key.second != 0 && !plan.deleteAll;
    const Devices devices = devicesOf(terminals);
    const auto cargo = std::make_shared<Cargo>(Cargo{kind, Cargo::Rows, {"the blacklist"}, 0});
    const auto send = [&](std::uint16_t command, const std::vector<BlackList>& list) {
      const packet_ptr frame = packet::createCommandPacket(command, 0);
      frame->setUInt16(QX2_OPTION, command == QX2_CMD_SET_BLACK_LIST);
      if (list.empty() || !DevicePacketBuilder().build(frame, treeOf(list), 0xFFFFFFFF)) return false;
      for (const std::uint32_t device : devices)
        request.pushRequestPacket(device, packet::createSharedPacket(frame), cargo);
      return true;
    };
    if (plan.deleteAll) Sender(kind, devices, request).deleteAll();
    int total = 0;
    const bool any =
        send(QX2_CMD_SET_BLACK_LIST, inOnePiece(CardHelper::getBlacklists(connection(), {}, 0, 0, total)));
    if (keeps)
      send(QX2_CMD_DEL_BLACK_LIST,
           CardHelper::getUnblocked(connection(), plan.taken.value_or(0), users[devices.front()]));
    else if (!plan.deleteAll && any)
      send(QX2_CMD_DEL_BLACK_LIST, CardHelper::getUnblocked(connection(), plan.taken.value_or(0)));
    else if (!plan.deleteAll)
      for (const std::uint32_t device : devices) pushForAll(QX2_CMD_DEL_BLACK_LIST, device, request, cargo);
    if (!keeps) setGoals(kind, plan, terminals, wanted.version, task, request);
  }
}

DueRows withoutVersion(const std::vector<std::string>& ids) {
  DueRows rows;
  for (const std::string& id : ids) rows.push_back({id, 0});
  return rows;
}

// Users of one plan. Whoever lacks very many is sent the newest of them, since somebody may have lost a
// right, then the first, and the rest when he has taken these. After a change, which must not send him all of
// that once more, he gets the newest ones alone.
void syncUsers(const Plan& plan, const std::vector<Taken>& terminals, const Wanted& wanted,
               const DeviceTask& task, DeviceRequest& request) {
  const std::uint32_t version = wanted.version;
  constexpr SyncKind kind = SyncKind::Users;
  const auto begin = std::chrono::steady_clock::now();
  const Taken from{0, plan.from};
  Sender sender(kind, devicesOf(terminals), request);
  sender.replaced = SyncHelper::getReplacedUsers(connection(), {0, plan.taken});
  if (plan.deleteAll)
    sender.deleteAll();
  else
    sender.remove(SyncHelper::getDeletedRows(connection(), kind, from, version), plan.aloneBelow,
                  wanted.terminals.size());

  DueRows due = SyncHelper::getUpdatedRows(connection(), kind, from, version, MOST_USERS);
  bool unfinished = due.size() >= MOST_USERS && due.back().version < version;
  auto alone = Sender::endOfAlone(due, plan.aloneBelow, terminals.size());
  if (alone != due.end() && alone->version < plan.aloneBelow) {
    unfinished = true;
    due.erase(alone, due.end());
    alone = due.end();
  }
  if (unfinished) {
    for (const Taken& taken : terminals) request.leaveUnfinished(taken.device);
    const bool change = followsAChange(*task.task);
    // Those who are furthest behind come first, until others have caught up and share their frames.
    if (!change && std::exchange(request.full, true)) return;
    sender.update(SyncHelper::getNewestUsers(connection(), NEWEST_USERS, MOST_USERS),
                  plan.aloneBelow > 0 ? 1 : Sender::ROWS_IN_A_FRAME, false);
    if (change) return;
  }
  sender.update({due.cbegin(), alone}, 1, true);
  sender.update({alone, due.cend()}, Sender::ROWS_IN_A_FRAME, true);
  sender.remove(withoutVersion(sender.update(withoutVersion(plan.retried), 1, false)), 1, terminals.size(),
                false);
  if (task.command.task == TASK_SYNC_ALL && due.size() > Sender::ROWS_IN_A_FRAME)
    task.late.sentStep(devicesOf(terminals), std::chrono::steady_clock::now() - begin);
  setGoals(kind, plan, terminals, unfinished ? due.back().version : version, task, request);
}

}  // namespace

bool followsAChange(const ServiceTask& task) {
  return task.command() != TASK_SYNC_ALL && !findChild(task.parameter(), "DeviceCollection.rows");
}

void syncUsers(const DeviceTask& task, DeviceRequest& request) {
  ptree parameter = task.parameter();
  if (task.command.task == TASK_SYNC_ALL && !Configuration::instance().sendsUsers()) {
    // Only those who were to have them, and never anew: others of their users may be nowhere else.
    const ptree* named = findChild(parameter, "DeviceCollection.rows");
    const Devices owed = SyncHelper::getDevicesOwedUsers(
        connection(), named ? idsOf(*named) : task.links.getConnectedDevices());
    if (owed.empty()) return;
    ptree rows;
    for (const std::uint32_t device : owed) rows.push_back({"", ptree()})->second.put("id", device);
    parameter.clear();
    parameter.put_child("DeviceCollection.rows", rows);
  }
  const Wanted wanted = wantedOf(SyncKind::Users, parameter);
  for (const auto& [key, terminals] : groupsOf(SyncKind::Users, wanted, task, request))
    syncUsers(key.first, terminals, wanted, task, request);
}

void syncKind(SyncKind kind, const DeviceTask& task, DeviceRequest& request, bool members) {
  const Wanted wanted = wantedOf(kind, task.parameter());
  if (kind == SyncKind::Blacklist) return syncBlacklist(wanted, task, request);
  const bool upToAVersion =
      !findChild(task.parameter(), "DeviceCollection.rows") && findChild(task.parameter(), "SyncHelper");
  if (kind == SyncKind::Doors && !upToAVersion) {
    // Doors that terminals have lost to others are told them in jobs with versions of their own.
    constexpr SyncKind jobs = SyncKind::RemovalJobs;
    const auto taken = SyncHelper::getTaken(connection(), jobs, devicesOf(wanted.terminals));
    syncRules(jobs, {taken, SyncHelper::getLastVersion(connection(), jobs), wanted.clean}, false, task,
              request);
  }
  syncRules(kind, wanted, members, task, request);
}

void sendUsers(const std::vector<std::string>& ids, const Devices& devices, bool overwrite,
               DeviceRequest& request) {
  Sender sender(SyncKind::Users, devices, request);
  sender.silent = true;
  sender.overwrite = overwrite;
  sender.update(withoutVersion(ids), Sender::ROWS_IN_A_FRAME, false);
}
