#include "service/device/sender.h"

#include <algorithm>
#include <future>

#include "data/access_group.h"
#include "database/access_level_helper.h"
#include "database/user_helper.h"
#include "service/device/device_tasks.h"
#include "service/protocol/device_packet_builder.h"

using quorvex::ptree;
using quorvex::data::AccessGroup;
using quorvex::database::ServedDoors;
using quorvex::database::SyncHelper;
using quorvex::database::SyncTraits;
using quorvex::database::UserHelper;

namespace {

constexpr std::size_t MOST_DELETIONS = 5000;  // in a frame: no longer than one with users may be
// That a request brings to terminals. More would fill the memory.
constexpr std::size_t MOST_ALONE = 500;     // rows that go each by itself, to one
constexpr std::size_t MOST_FRAMES = 20000;  // with them, or with deletions, to all

}  // namespace

Sender::DueRows::const_iterator Sender::endOfAlone(const DueRows& rows, std::uint32_t below,
                                                   std::size_t terminals) {
  const std::size_t most = std::clamp<std::size_t>(MOST_FRAMES / terminals, 20, MOST_ALONE);
  if (rows.size() > most) below = std::min(below, rows[most - 1].version + 1);
  return std::partition_point(rows.begin(), rows.end(),
                              [below](const auto& row) { return row.version < below; });
}

void Sender::deleteAll() {
  const auto cargo = std::make_shared<Cargo>(Cargo{kind_, Cargo::DeleteAll, {}});
  for (const std::uint32_t device : devices_) pushForAll(commands_.remove, device, request_, cargo);
  if (kind_ == SyncKind::Doors)
    for (const std::uint32_t device : devices_) pushForAll(QX2_CMD_DEL_APB_ZONE, device, request_);
}

void Sender::remove(const DueRows& rows, std::uint32_t alone, std::size_t receivers, bool contiguous) {
  if (devices_.empty()) return;
  // More only where there would be too many frames: a slow terminal does not answer long ones in time.
  const std::ptrdiff_t inAFrame =
      std::clamp(rows.size() * receivers / MOST_FRAMES, ROWS_IN_A_FRAME, MOST_DELETIONS);
  const auto divided = endOfAlone(rows, alone, receivers);
  for (auto row = rows.begin(); row != divided; ++row) pushDeletions({row, row + 1}, contiguous);
  for (auto row = divided; row != rows.end();) {
    const auto end = row + std::min(inAFrame, rows.end() - row);
    pushDeletions({row, end}, contiguous);
    row = end;
  }
}

std::vector<std::string> Sender::update(const DueRows& rows, std::size_t inAFrame, bool contiguous) {
  std::vector<std::string> gone;
  std::future<void> pushing;  // some rows, while the next ones are being read
  for (std::size_t begin = 0; begin < rows.size() && !devices_.empty(); begin += ROWS_IN_A_FRAME) {
    const std::size_t end = std::min(begin + ROWS_IN_A_FRAME, rows.size());
    auto records = read({rows.begin() + begin, rows.begin() + end}, gone);
    if (pushing.valid()) pushing.get();
    dropLost();
    const auto push = [this, inAFrame, contiguous, records = std::move(records)] {
      for (std::size_t first = 0; first < records.size(); first += inAFrame)
        pushRows(records, first, std::min(first + inAFrame, records.size()), contiguous);
    };
    if (kind_ != SyncKind::Users || rows.size() <= ROWS_IN_A_FRAME)
      push();
    else
      pushing = std::async(std::launch::async, push);
  }
  if (pushing.valid()) pushing.get();
  return gone;
}

Sender::Records Sender::read(const DueRows& rows, std::vector<std::string>& gone) const {
  SyncHelper::Texts ids;
  SyncTraits::Ids numbers;
  for (const auto& row : rows)
    kind_ == SyncKind::Users ? ids.push_back(row.id) : numbers.push_back(std::stoll(row.id));
  std::map<std::string, std::shared_ptr<quorvex::data::Entity>> found;
  if (kind_ == SyncKind::Users)
    for (const auto& user : SyncHelper::getUsers(connection(), ids))
      found[user->getValueString(quorvex::data::User::_USER_ID)] = user;
  else
    for (const auto& entity : traitsOf(kind_).read(connection(), numbers))
      found[std::to_string(entity->getValueInt(quorvex::data::entityId))] = entity;
  Records records;
  for (const auto& row : rows)
    if (const auto entity = found.find(row.id); entity != found.end())
      records.push_back({row, entity->second});
    else
      gone.push_back(row.id);
  return records;
}

// There is no use in sending more to whom nothing can be sent.
void Sender::dropLost() {
  devices_.erase(std::remove_if(devices_.begin(), devices_.end(),
                                [&](std::uint32_t device) { return request_.isLost(device); }),
                 devices_.end());
}

ptree& Sender::rowsOf(ptree& tree) const {
  return tree.put_child(
      kind_ == SyncKind::Users ? "UserCollection" : traitsOf(kind_).name + std::string("Collection.rows"),
      ptree());
}

// The lowest version that a terminal lacks as long as it has not taken the row.
std::uint32_t Sender::versionOf(const SyncHelper::Due& row) const {
  const auto former = replaced.find(row.id);
  return former == replaced.end() ? row.version : std::min(row.version, former->second);
}

void Sender::pushRows(const Records& records, std::size_t begin, std::size_t end, bool contiguous) {
  if (end - begin == 1 && replaced.count(records[begin].due.id))  // should he be refused, the former one goes
    pushDeletions({{records[begin].due.id, versionOf(records[begin].due)}}, contiguous);
  if (kind_ == SyncKind::AccessLevels) {
    SyncTraits::Entities levels;
    for (std::size_t i = begin; i < end; ++i) levels.push_back(records[i].entity);
    const ServedDoors doors(connection(), levels);
    if (doors.any()) {
      for (const std::uint32_t device : devices_) {
        doors.keep(device);
        pushFrame(records, begin, end, contiguous, {device});
      }
      return;
    }
  }
  pushFrame(records, begin, end, contiguous, devices_);
  if (members) pushMembers(records, begin, end);
}

void Sender::pushFrame(const Records& records, std::size_t begin, std::size_t end, bool contiguous,
                       const Devices& devices) {
  ptree tree;
  ptree& rows = rowsOf(tree);
  for (std::size_t i = begin; i < end; ++i) {
    ptree& row = rows.push_back({"", ptree()})->second;
    if (kind_ == SyncKind::Users)
      SyncHelper::saveUser(dynamic_cast<quorvex::data::User&>(*records[i].entity), row);
    else
      records[i].entity->save(row);
  }
  const packet_ptr frame = packet::createCommandPacket(commands_.set, 0);
  frame->setUInt16(QX2_OPTION, overwrite);
  const bool built = DevicePacketBuilder().build(frame, tree, kind_ == SyncKind::Users ? 0 : 0xFFFFFFFF);
  if (kind_ != SyncKind::Users) {
    if (built && frame->getUInt32(QX2_PARAM1) != 0)  // a list of none would mean all of them
      push(frame, cargoOf(records, begin, end, contiguous), devices);
    return;
  }
  if (!built) throw DeviceRequestException("failed to build packet in user sync");
  for (const packet_ptr& portion : DevicePacketBuilder::portionsOfUsers(frame)) {
    const std::size_t next = begin + portion->getUInt32(QX2_PARAM1);
    push(portion, cargoOf(records, begin, next, contiguous), devices);
    begin = next;
  }
}

// As they come with the users themselves where the server sends these.
void Sender::pushMembers(const Records& records, std::size_t begin, std::size_t end) {
  ptree tree;
  ptree& rows = rowsOf(tree);
  for (std::size_t i = begin; i < end; ++i) {
    auto& group = dynamic_cast<AccessGroup&>(*records[i].entity);
    group.getUsers() =
        UserHelper::getAllUsersByAccessGroup(connection(), group.getValueInt(AccessGroup::_ID));
    group.save(rows.push_back({"", ptree()})->second);
  }
  const packet_ptr frame = packet::createCommandPacket(QX2_CMD_SET_ACCESS_GROUP_MEMBERS, 0);
  if (DevicePacketBuilder().build(frame, tree, 0xFFFFFFFF) && frame->getUInt32(QX2_PARAM1) != 0)
    push(frame, cargoOf(records, begin, end, true), devices_);
}

CargoPtr Sender::cargoOf(const Records& records, std::size_t begin, std::size_t end, bool contiguous) const {
  if (silent) return nullptr;
  const auto cargo = std::make_shared<Cargo>(Cargo{kind_, Cargo::Rows, {}});
  for (std::size_t i = begin; i < end; ++i) {
    cargo->ids.push_back(records[i].due.id);
    if (!contiguous) continue;
    const std::uint32_t version = versionOf(records[i].due);
    cargo->first = std::min(cargo->first.value_or(version), version);
    cargo->last = records[i].due.version;
  }
  return cargo;
}

void Sender::pushDeletions(const DueRows& rows, bool contiguous) {
  ptree tree;
  ptree& list =
      kind_ == SyncKind::RemovalJobs ? tree.put_child("DoorCollection.rows", ptree()) : rowsOf(tree);
  const auto cargo = std::make_shared<Cargo>(Cargo{kind_, Cargo::Deletions, {}});
  for (const auto& row : rows) {
    list.push_back({"", ptree()})->second.put(kind_ == SyncKind::Users ? "user_id" : "id", row.id);
    cargo->ids.push_back(row.id);
  }
  if (contiguous) cargo->first = rows.front().version;
  cargo->last = rows.back().version;
  cargo->frame = packet::createCommandPacket(commands_.remove, 0);
  dropLost();
  if (DevicePacketBuilder().build(cargo->frame, tree, 0xFFFFFFFF)) push(cargo->frame, cargo, devices_);
}

void Sender::push(const packet_ptr& frame, const CargoPtr& cargo, const Devices& devices) {
  for (const std::uint32_t device : devices)
    request_.pushRequestPacket(device, packet::createSharedPacket(frame), cargo);
}
