#include "service/device/device_sync.h"

#include <boost/algorithm/string/case_conv.hpp>
#include <future>

#include "common/configuration.h"
#include "common/logger.h"
#include "data/access_group.h"
#include "data/card.h"
#include "database/access_level_helper.h"
#include "database/card_helper.h"
#include "database/device_helper.h"
#include "database/user_helper.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/protocol/device_packet_builder.h"

using quorvex::Configuration;
using quorvex::ptree;
using quorvex::data::AccessGroup;
using quorvex::data::BlackList;
using quorvex::database::AccessLevelHelper;
using quorvex::database::CardHelper;
using quorvex::database::DeviceHelper;
using quorvex::database::inOnePiece;
using quorvex::database::requireStored;
using quorvex::database::SyncHelper;
using quorvex::database::SyncKind;
using quorvex::database::syncKinds;
using quorvex::database::SyncTraits;
using quorvex::database::Taken;
using quorvex::database::UserHelper;
using Devices = SyncHelper::Devices;
using Entities = SyncTraits::Entities;

namespace {

constexpr std::size_t USERS_IN_A_FRAME = 500;
// That a request brings to a terminal. More would fill the memory, and others' changes would wait for them.
constexpr std::size_t MOST_USERS = 5000;
constexpr std::size_t NEWEST_USERS = 50;
constexpr std::size_t ALL_USERS = 0xFFFFFFFF;

bool wantsCleanStart(const ptree& parameter) {
  return parameter.get("SyncOption.clean", false);
}

std::string lowerName(SyncKind kind) {
  return boost::to_lower_copy(std::string(traitsOf(kind).name));
}

// What terminals are to have, and what they have now: this counts from here on, whatever is recorded while
// they are being sent the rest. Those that lose everything first have nothing until they have taken all of
// it.
SyncGoal goalOf(SyncKind kind, const ptree& parameter) {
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
  if (wantsCleanStart(parameter) && !devices.empty())
    requireStored(SyncHelper::setLastVersion(connection(), kind, devices, std::nullopt));

  SyncGoal goal{kind, 0, SyncHelper::getTaken(connection(), kind, devices)};
  // Read last: when the versions start anew, what the terminals have had before counts no more.
  goal.version = std::min(upTo, SyncHelper::getLastVersion(connection(), kind));
  log(Debug, "SYS") << "last " << lowerName(kind) << " version: " << goal.version;
  log(Debug, "SYS") << "num of device to sync: " << devices.size();
  return goal;
}

// Terminals that are equally far behind, and so are sent the same frames.
using Groups = std::map<std::optional<std::uint32_t>, Devices>;

// The same frames of one kind for all these terminals, with one payload.
class Sender {
 public:
  Sender(SyncKind kind, Devices devices, DeviceRequest& request)
      : kind_(kind), traits_(traitsOf(kind)), devices_(std::move(devices)), request_(request) {}

  void deleteAll() { deleteAll(traits_.command + 2); }
  void deleteAll(std::uint16_t command) {
    for (const std::uint32_t device : devices_) pushForAll(command, device, request_);
  }

  bool update(const Entities& entities) { return send(traits_.command, 1, treeOf(entities)); }
  void updateMembers(const Entities& accessGroups) {
    for (const auto& entity : accessGroups) {
      auto& group = dynamic_cast<AccessGroup&>(*entity);
      group.getUsers() =
          UserHelper::getAllUsersByAccessGroup(connection(), group.getValueInt(AccessGroup::_ID));
    }
    send(QX2_CMD_SET_ACCESS_GROUP_MEMBERS, 0, treeOf(accessGroups));
  }
  void remove(const Entities& entities) { send(traits_.command + 2, 0, treeOf(entities)); }

 private:
  ptree treeOf(const Entities& entities) const {
    const bool blacklist = kind_ == SyncKind::Blacklist;
    ptree tree;
    ptree& rows = tree.put_child(
        blacklist ? "BlackListCollection" : traits_.name + std::string("Collection.rows"), ptree());
    for (const auto& entity : entities) entity->save(rows.push_back({"", ptree()})->second);
    return tree;
  }

  // False without a record: a list of none would mean all of them.
  bool send(std::uint16_t command, std::uint16_t option, const ptree& tree) {
    const packet_ptr frame = packet::createCommandPacket(command, 0);
    frame->setUInt16(QX2_OPTION, option);
    if (!DevicePacketBuilder().build(frame, tree, 0xFFFFFFFF) || frame->getUInt32(QX2_PARAM1) == 0)
      return false;
    for (const std::uint32_t device : devices_)
      request_.pushRequestPacket(device, packet::createSharedPacket(frame));
    return true;
  }

  const SyncKind kind_;
  const SyncTraits& traits_;
  const Devices devices_;
  DeviceRequest& request_;
};

void syncRules(SyncKind kind, const Devices& devices, std::optional<std::uint32_t> before,
               std::uint32_t version, bool clean, bool members, DeviceRequest& request) {
  const Taken taken{devices.front(), before};
  const Entities updated = SyncHelper::getUpdatedByDevice(connection(), kind, taken, version);
  if (kind == SyncKind::AccessLevels && AccessLevelHelper::haveManyDoors(updated)) {
    if (devices.size() > 1) {  // each is sent those that it serves
      for (const std::uint32_t device : devices)
        syncRules(kind, {device}, before, version, clean, members, request);
      return;
    }
    AccessLevelHelper::keepServedDoors(connection(), taken.device, updated);
  }
  Sender sender(kind, devices, request);
  if (clean) sender.deleteAll();
  sender.update(updated);
  if (members && kind == SyncKind::AccessGroups) sender.updateMembers(updated);
  if (!clean) sender.remove(SyncHelper::getDeletedByDevice(connection(), kind, taken, version));
}

void syncDoors(const Taken& taken, std::uint32_t version, bool clean, DeviceRequest& request) {
  Sender sender(SyncKind::Doors, {taken.device}, request);
  if (clean) {
    sender.deleteAll();
    sender.deleteAll(QX2_CMD_DEL_APB_ZONE);
  }
  sender.update(SyncHelper::getUpdatedByDevice(connection(), SyncKind::Doors, taken, version));
  if (!clean) sender.remove(SyncHelper::getDeletedByDevice(connection(), SyncKind::Doors, taken, version));
}

// Doors that terminals have lost to others are told them in jobs with versions of their own.
void syncLostDoors(const SyncGoal& doors, bool clean, DeviceRequest& request) {
  constexpr SyncKind kind = SyncKind::RemovalJobs;
  SyncGoal goal{kind, 0, SyncHelper::getTaken(connection(), kind, devicesOf(doors.before))};
  goal.version = SyncHelper::getLastVersion(connection(), kind);
  for (const Taken& taken : goal.before) {
    if (clean) break;  // they lose all of them
    const auto lost = SyncHelper::getRemovalJobToSyncByDevice(connection(), taken, goal.version);
    Sender(SyncKind::Doors, {taken.device}, request).remove({lost.begin(), lost.end()});
  }
  request.goals.push_back(goal);
}

// The whole list, and what has left it. When none is left a terminal forgets them all.
void syncBlacklist(const Devices& devices, std::uint32_t before, bool clean, DeviceRequest& request) {
  const auto entities = [](const std::vector<BlackList>& list) {
    Entities pointers;
    for (const BlackList& entry : list) pointers.push_back(std::make_shared<BlackList>(entry));
    return pointers;
  };
  Sender sender(SyncKind::Blacklist, devices, request);
  if (clean) sender.deleteAll();
  int total = 0;
  const bool any =
      sender.update(entities(inOnePiece(CardHelper::getBlacklists(connection(), {}, 0, 0, total))));
  if (clean) return;
  if (any)
    sender.remove(entities(CardHelper::getUnblocked(connection(), before)));
  else
    sender.deleteAll();
}

}  // namespace

void syncKind(SyncKind kind, const ptree& parameter, DeviceRequest& request, bool members) {
  const bool clean = wantsCleanStart(parameter);
  const SyncGoal goal = goalOf(kind, parameter);
  const bool upToAVersion =
      !findChild(parameter, "DeviceCollection.rows") && findChild(parameter, "SyncHelper");
  if (kind == SyncKind::Doors && !upToAVersion) syncLostDoors(goal, clean, request);
  Groups groups;
  for (const Taken& taken : goal.before) {
    if (!clean && taken.version >= goal.version) continue;
    log(Debug, "SYS") << "sync " << lowerName(kind) << " for device: " << taken.device;
    if (kind == SyncKind::Doors)
      syncDoors(taken, goal.version, clean, request);
    else
      groups[taken.version].push_back(taken.device);
  }
  for (const auto& [version, devices] : groups)
    if (kind == SyncKind::Blacklist)
      syncBlacklist(devices, version.value_or(0), clean, request);
    else
      syncRules(kind, devices, version, goal.version, clean, members, request);
  request.goals.push_back(goal);
}

// Users

namespace {

// The same frames to all these terminals, with one payload. The tree has a "UserCollection". A user who
// cannot be put into a frame ends the task. Returns how many frames each terminal gets.
std::size_t pushToAll(std::uint16_t command, std::uint16_t option, const ptree& users, const Devices& devices,
                      DeviceRequest& request) {
  const packet_ptr frame = packet::createCommandPacket(command, 0);
  frame->setUInt16(QX2_OPTION, option);
  if (!DevicePacketBuilder().build(frame, users, 0))
    throw DeviceRequestException("failed to build packet in user sync");
  const std::vector<packet_ptr> portions = command == QX2_CMD_SET_USER
                                               ? DevicePacketBuilder::portionsOfUsers(frame)
                                               : std::vector<packet_ptr>{frame};
  for (const packet_ptr& portion : portions)
    for (const std::uint32_t device : devices)
      request.pushRequestPacket(device, packet::createSharedPacket(portion));
  return portions.size();
}

// Returns for each frame a version that none of its users is below.
std::vector<std::uint32_t> pushUsers(const std::vector<SyncHelper::DueUser>& due, Devices devices,
                                     bool overwrite, DeviceRequest& request) {
  std::vector<std::uint32_t> portions;
  std::future<void> pushing;  // one portion, while the next one is being read
  for (std::size_t begin = 0; begin < due.size() && !devices.empty(); begin += USERS_IN_A_FRAME) {
    const std::size_t end = std::min(begin + USERS_IN_A_FRAME, due.size());
    SyncHelper::Texts ids;
    for (std::size_t i = begin; i < end; ++i) ids.push_back(due[i].id);
    const auto users = std::make_shared<ptree>();  // since trees cannot be moved
    ptree& rows = users->put_child("UserCollection", ptree());
    for (const auto& user : SyncHelper::getUsers(connection(), ids))
      SyncHelper::saveUser(*user, rows.push_back({"", ptree()})->second);
    log(Debug, "SYS") << "count =" << end;
    if (pushing.valid()) pushing.get();
    const auto lost = [&](std::uint32_t device) { return request.isLost(device); };
    devices.erase(std::remove_if(devices.begin(), devices.end(), lost), devices.end());
    if (rows.empty()) continue;  // deleted meanwhile; a list of none would mean all users
    pushing = std::async(std::launch::async, [&, users, devices, version = due[begin].version] {
      const std::size_t frames = pushToAll(QX2_CMD_SET_USER, overwrite, *users, devices, request);
      portions.insert(portions.end(), frames, version);
    });
  }
  if (pushing.valid()) pushing.get();
  return portions;
}

void pushDeletedUsers(const SyncHelper::Texts& ids, const Devices& devices, DeviceRequest& request) {
  log(Debug, "SYS") << "users to delete: " << ids.size();
  for (std::size_t begin = 0; begin < ids.size(); begin += USERS_IN_A_FRAME) {
    ptree users;
    ptree& rows = users.put_child("UserCollection", ptree());
    for (std::size_t i = begin; i < std::min(begin + USERS_IN_A_FRAME, ids.size()); ++i)
      rows.push_back({"", ptree()})->second.put("user_id", ids[i]);
    pushToAll(QX2_CMD_DEL_USER, 0, users, devices, request);
  }
}

}  // namespace

bool followsAChange(const ServiceTask& task) {
  return task.command() == TASK_SYNC_USER && !findChild(task.parameter(), "DeviceCollection.rows");
}

// A terminal that lacks very many is sent the newest of them, since somebody may have lost a right, then the
// first, and the rest when it has taken these. After a change, which must not send it all of that once more,
// it gets the newest ones alone. All at once where no next step would come: the service sends no users by
// itself, or the terminal refuses one of them, and what is behind him takes rights away.
void syncUsers(const ptree& parameter, DeviceRequest& request) {
  const bool afterAChange = followsAChange(*request.task());
  const bool clean = wantsCleanStart(parameter);
  const bool inSteps =
      !parameter.get("SyncOption.whole", false) && (!afterAChange || Configuration::instance().sendsUsers());
  const std::size_t most = inSteps ? MOST_USERS : ALL_USERS;
  const SyncGoal all = goalOf(SyncKind::Users, parameter);
  // Terminals that are equally far behind are sent the same frames.
  std::map<std::optional<std::uint32_t>, SyncGoal> groups;
  for (const Taken& taken : all.before)
    groups.insert({taken.version, {SyncKind::Users, all.version, {}}}).first->second.before.push_back(taken);
  for (auto& [version, goal] : groups) {
    log(Debug, "SYS") << "version :" << version.value_or(0);
    Devices devices = devicesOf(goal.before);
    if (clean)
      Sender(SyncKind::Users, devices, request).deleteAll();
    else
      pushDeletedUsers(SyncHelper::getDeletedUsers(connection(), version), devices, request);
    auto due = SyncHelper::getUpdatedUsers(connection(), version, most);
    const bool unfinished = due.size() >= most && due.back().version < goal.version;
    if (unfinished) {
      request.unfinished.insert(devices.begin(), devices.end());
      goal.version = due.back().version;
      const auto newest = SyncHelper::getNewestUsers(connection(), NEWEST_USERS, MOST_USERS);
      // Version 0: these say nothing of what is below them.
      goal.portions.assign(pushUsers(newest, devices, true, request).size(), 0);
      if (afterAChange) {
        due.clear();
        goal.before.clear();
      }
    }
    const auto portions = pushUsers(due, std::move(devices), true, request);
    goal.portions.insert(goal.portions.end(), portions.begin(), portions.end());
    request.goals.push_back(goal);
  }
}

void handleSyncAll(const ptree& parameter, DeviceRequest& request) {
  const ptree* rows = findChild(parameter, "DeviceCollection.rows");
  // Without a list all terminals are due, once they count as never synchronised.
  if (wantsCleanStart(parameter) && !rows) requireStored(SyncHelper::resetLastSyncStatus(connection(), {}));
  const bool withUsers = Configuration::instance().sendsUsers();
  for (const SyncKind kind : syncKinds) {
    if (kind != SyncKind::Users)
      syncKind(kind, parameter, request, !withUsers);
    else if (withUsers)
      syncUsers(parameter, request);
  }
}

void handleExportUsersToDevice(const ptree& parameter, DeviceRequest& request) {
  Devices devices;
  if (const ptree* rows = findChild(parameter, "DeviceCollection.rows")) {
    for (const std::uint32_t device : idsOf(*rows)) {
      if (device == 0 || DeviceHelper::isSlaveDevice(connection(), device))
        log(Debug, "SYS") << "export ignored to slave device: " << device;
      else
        devices.push_back(device);
    }
  } else {
    devices = DeviceHelper::getAllParentDeviceIds(connection());
  }

  std::vector<SyncHelper::DueUser> users;
  for (const std::string& id : UserHelper::getUserIds(connection(), parameter)) users.push_back({id, 0});
  pushUsers(users, devices, parameter.get("ExportOption.overwrite", false), request);
}
