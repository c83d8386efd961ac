#include "service/device/device_sync.h"

#include <boost/algorithm/string/case_conv.hpp>
#include <future>

#include "common/configuration.h"
#include "common/logger.h"
#include "data/access_group.h"
#include "data/card.h"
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
using quorvex::database::CardHelper;
using quorvex::database::DeviceHelper;
using quorvex::database::SyncHelper;
using quorvex::database::SyncKind;
using quorvex::database::syncKinds;
using quorvex::database::SyncTraits;
using quorvex::database::UserHelper;
using Devices = SyncHelper::Devices;
using Entities = SyncTraits::Entities;

namespace {

constexpr std::size_t USERS_IN_A_FRAME = 500;

bool wantsCleanStart(const ptree& parameter) {
  return parameter.get("SyncOption.clean", false);
}

std::string lowerName(SyncKind kind) {
  return boost::to_lower_copy(std::string(traitsOf(kind).name));
}

struct Due {
  Devices devices;
  std::uint32_t version;
  bool single = false;  // the task names one terminal and a version
};

Due dueOf(SyncKind kind, const ptree& parameter) {
  const std::uint32_t version = SyncHelper::getLastVersion(connection(), kind);
  Due due{{}, version};
  if (const ptree* rows = findChild(parameter, "DeviceCollection.rows")) {
    due.devices = idsOf(*rows);
  } else if (const std::uint32_t device = idOf(parameter, "SyncHelper.device_id")) {
    // A terminal must not count as having what is still to come.
    const std::uint32_t upTo = idOf(parameter, "SyncHelper.last_version");
    due = {{device}, upTo == 0 ? version : std::min(upTo, version), true};
  } else {
    due.devices = SyncHelper::getDevicesToSync(connection(), kind, version);
  }
  log(Debug, "SYS") << "last " << lowerName(kind) << " version: " << due.version;
  log(Debug, "SYS") << "num of device to sync: " << due.devices.size();
  return due;
}

// The frames of one kind for one terminal.
class Sender {
 public:
  Sender(SyncKind kind, std::uint32_t device, DeviceRequest& request)
      : kind_(kind), traits_(traitsOf(kind)), device_(device), request_(request) {}

  // Before the terminal is sent everything anew. Should that fail, it counts as never synchronised.
  void startAnew() {
    SyncHelper::setLastVersion(connection(), kind_, {device_}, std::nullopt);
    deleteAll();
  }
  void deleteAll() { deleteAll(traits_.command + 2); }
  void deleteAll(std::uint16_t command) {
    const packet_ptr frame = packet::createCommandPacket(command, device_);
    frame->setUInt16(QX2_OPTION, 1);
    push(frame);
  }

  void update(const Entities& entities) { send(traits_.command, 1, treeOf(entities)); }
  void updateMembers(const Entities& accessGroups) {
    for (const auto& entity : accessGroups) {
      auto& group = dynamic_cast<AccessGroup&>(*entity);
      group.getUsers() =
          UserHelper::getAllUsersByAccessGroup(connection(), group.getValueInt(AccessGroup::_ID));
    }
    send(QX2_CMD_SET_ACCESS_GROUP_MEMBERS, 0, treeOf(accessGroups));
  }
  void remove(const Entities& entities) { send(traits_.command + 2, 0, treeOf(entities)); }

  bool anySent() const { return anySent_; }

 private:
  ptree treeOf(const Entities& entities) const {
    const bool blacklist = kind_ == SyncKind::Blacklist;
    ptree tree;
    ptree& rows = tree.put_child(
        blacklist ? "BlackListCollection" : traits_.name + std::string("Collection.rows"), ptree());
    for (const auto& entity : entities) entity->save(rows.push_back({"", ptree()})->second);
    return tree;
  }

  // Without a record there is nothing to send: a list of none would mean all of them.
  void send(std::uint16_t command, std::uint16_t option, const ptree& tree) {
    const packet_ptr frame = packet::createCommandPacket(command, device_);
    frame->setUInt16(QX2_OPTION, option);
    if (DevicePacketBuilder().build(frame, tree, 0xFFFFFFFF) && frame->getUInt32(QX2_PARAM1) > 0) push(frame);
  }

  void push(const packet_ptr& frame) {
    request_.pushRequestPacket(device_, frame);
    anySent_ = true;
  }

  const SyncKind kind_;
  const SyncTraits& traits_;
  const std::uint32_t device_;
  DeviceRequest& request_;
  bool anySent_ = false;
};

void syncRules(SyncKind kind, std::uint32_t device, std::uint32_t version, bool clean, bool members,
               DeviceRequest& request) {
  Sender sender(kind, device, request);
  if (clean) sender.startAnew();
  const Entities updated = SyncHelper::getUpdatedByDevice(connection(), kind, device, version);
  sender.update(updated);
  if (members && kind == SyncKind::AccessGroups) sender.updateMembers(updated);
  if (!clean) sender.remove(SyncHelper::getDeletedByDevice(connection(), kind, device, version));
}

void syncDoors(std::uint32_t device, std::uint32_t version, std::uint32_t jobs, bool clean,
               DeviceRequest& request) {
  Sender sender(SyncKind::Doors, device, request);
  if (clean) {
    sender.startAnew();
    sender.deleteAll(QX2_CMD_DEL_APB_ZONE);
  } else if (jobs != 0) {
    const auto lost = SyncHelper::getRemovalJobToSyncByDevice(connection(), device, jobs);
    sender.remove({lost.begin(), lost.end()});
  }
  sender.update(SyncHelper::getUpdatedByDevice(connection(), SyncKind::Doors, device, version));
  if (!clean) sender.remove(SyncHelper::getDeletedByDevice(connection(), SyncKind::Doors, device, version));
  if (sender.anySent()) return;
  // Most terminals have no changed door, and without an answer nobody else would note that they are up to
  // date.
  SyncHelper::setLastVersion(connection(), SyncKind::Doors, {device}, version);
  if (jobs != 0) SyncHelper::setLastVersion(connection(), SyncKind::RemovalJobs, {device}, jobs);
}

void syncBlacklist(std::uint32_t device, bool clean, DeviceRequest& request) {
  Sender sender(SyncKind::Blacklist, device, request);
  if (clean) sender.startAnew();
  int total = 0;
  Entities entries;
  for (const BlackList& entry : CardHelper::getBlacklists(connection(), {}, 0, 0, total))
    entries.push_back(std::make_shared<BlackList>(entry));
  sender.update(entries);
  if (!sender.anySent()) sender.deleteAll();
}

}  // namespace

ptree syncKind(SyncKind kind, const ptree& parameter, DeviceRequest& request, bool members) {
  const bool clean = wantsCleanStart(parameter);
  const Due due = dueOf(kind, parameter);
  // Doors that a terminal has lost to another one are told it in jobs with versions of their own.
  const std::uint32_t jobs = kind == SyncKind::Doors && !due.single
                                 ? SyncHelper::getLastVersion(connection(), SyncKind::RemovalJobs)
                                 : 0;
  for (const std::uint32_t device : due.devices) {
    log(Debug, "SYS") << "sync " << lowerName(kind) << " for device: " << device;
    if (kind == SyncKind::Doors)
      syncDoors(device, due.version, jobs, clean, request);
    else if (kind == SyncKind::Blacklist)
      syncBlacklist(device, clean, request);
    else
      syncRules(kind, device, due.version, clean, members, request);
  }
  ptree result;
  result.put("version", due.version);
  if (jobs != 0) result.put("version_for_removal_job", jobs);
  return result;
}

// Users

namespace {

// The same frame to all these terminals, with one payload. The tree has a "UserCollection". A user who cannot
// be put into the frame ends the task.
void pushToAll(std::uint16_t command, std::uint16_t option, const ptree& users, const Devices& devices,
               DeviceRequest& request) {
  const packet_ptr frame = packet::createCommandPacket(command, 0);
  frame->setUInt16(QX2_OPTION, option);
  if (!DevicePacketBuilder().build(frame, users, 0))
    throw DeviceRequestException("failed to build packet in user sync");
  for (const std::uint32_t device : devices)
    request.pushRequestPacket(device, packet::createSharedPacket(frame));
}

void pushUsers(const SyncHelper::Texts& ids, Devices devices, bool overwrite, DeviceRequest& request) {
  std::future<void> pushing;  // one portion, while the next one is being read
  for (std::size_t begin = 0; begin < ids.size() && !devices.empty(); begin += USERS_IN_A_FRAME) {
    const std::size_t end = std::min(begin + USERS_IN_A_FRAME, ids.size());
    const auto users = std::make_shared<ptree>();  // since trees cannot be moved
    ptree& rows = users->put_child("UserCollection", ptree());
    for (const auto& user : SyncHelper::getUsers(connection(), {ids.begin() + begin, ids.begin() + end}))
      user->save(rows.push_back({"", ptree()})->second);
    log(Debug, "SYS") << "count =" << end;
    if (pushing.valid()) pushing.get();
    const auto lost = [&](std::uint32_t device) { return request.isLost(device); };
    devices.erase(std::remove_if(devices.begin(), devices.end(), lost), devices.end());
    if (rows.empty()) continue;  // deleted meanwhile; a list of none would mean all users
    pushing = std::async(std::launch::async, [&, users, devices] {
      pushToAll(QX2_CMD_SET_USER, overwrite, *users, devices, request);
    });
  }
  if (pushing.valid()) pushing.get();
}

void pushDeletedUsers(const SyncHelper::Texts& ids, const Devices& devices, DeviceRequest& request) {
  log(Debug, "SYS") << "users to delete: " << ids.size();
  ptree users;
  ptree& rows = users.put_child("UserCollection", ptree());
  for (const std::string& id : ids) rows.push_back({"", ptree()})->second.put("user_id", id);
  if (!rows.empty()) pushToAll(QX2_CMD_DEL_USER, 0, users, devices, request);
}

}  // namespace

ptree syncUsers(const ptree& parameter, DeviceRequest& request) {
  const bool clean = wantsCleanStart(parameter);
  const Due due = dueOf(SyncKind::Users, parameter);
  if (clean && !due.devices.empty())
    SyncHelper::setLastVersion(connection(), SyncKind::Users, due.devices, std::nullopt);

  // Terminals that are equally far behind are sent the same frames.
  std::map<std::optional<std::uint32_t>, Devices> groups;
  for (const std::uint32_t device : due.devices)
    groups[SyncHelper::getLastVersionByDevice(connection(), SyncKind::Users, device)].push_back(device);
  for (const auto& [version, devices] : groups) {
    log(Debug, "SYS") << "version :" << version.value_or(0);
    if (clean)
      for (const std::uint32_t device : devices) Sender(SyncKind::Users, device, request).deleteAll();
    else
      pushDeletedUsers(SyncHelper::getDeletedUsersByDevice(connection(), devices.front()), devices, request);
    pushUsers(SyncHelper::getUpdatedUserIdsByDevice(connection(), devices.front()), devices, true, request);
  }
  ptree result;
  result.put("version", due.version);
  return result;
}

void handleSyncAll(const ptree& parameter, DeviceRequest& request) {
  const ptree* rows = findChild(parameter, "DeviceCollection.rows");
  if (wantsCleanStart(parameter) && (!rows || !rows->empty()))
    SyncHelper::resetLastSyncStatus(connection(), rows ? idsOf(*rows) : Devices());
  const bool withUsers = Configuration::instance().userSyncMethod() == 1;
  ptree result;
  result.put("InitialUpdate", parameter.get("SyncOption.InitialUpdate", false));
  for (const SyncKind kind : syncKinds) {
    if (kind != SyncKind::Users)
      result.put_child(traitsOf(kind).name, syncKind(kind, parameter, request, !withUsers));
    else if (withUsers)
      result.put_child(traitsOf(kind).name, syncUsers(parameter, request));
  }
  request.setParameter(result);
}

void handleSyncUser(const ptree& parameter, DeviceRequest& request) {
  request.setParameter(syncUsers(parameter, request));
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
    devices = DeviceHelper::getAllParentDevices(connection());
  }

  SyncHelper::Texts users;
  if (const ptree* rows = findChild(parameter, "UserCollection")) {
    for (const auto& [key, row] : *rows) users.push_back(row.get("user_id", ""));
  } else if (const ptree* query = findChild(parameter, "Query")) {
    SyncHelper::Texts terms;
    if (const ptree* texts = findChild(*query, "query"))
      for (const auto& [key, text] : *texts) terms.push_back(text.data());
    users = UserHelper::getUserIds(connection(), terms, query->get<std::int64_t>("group_id", 0));
  }
  pushUsers(users, devices, parameter.get("ExportOption.overwrite", false), request);
}
