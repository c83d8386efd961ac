#include "service/device/device_packet_handler.h"

#include <algorithm>
#include <set>

#include "common/configuration.h"
#include "common/logger.h"
#include "data/card.h"
#include "database/card_helper.h"
#include "database/device_helper.h"
#include "database/due_settings.h"
#include "database/schedule_helper.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"
#include "service/device/device_status.h"
#include "service/device/device_tasks.h"
#include "service/device/record_kinds.h"
#include "service/device/terminal_events.h"
#include "service/protocol/commands.h"

using namespace quorvex::database;
using quorvex::Configuration;
using quorvex::ptree;
using quorvex::data::Card;
using quorvex::data::Device;
using quorvex::data::DeviceType;
using quorvex::data::User;

// Stored data

std::optional<QX2User> StoredSite::user(const std::string& userId) const {
  QX2User header;
  return UserHelper::getUserHeader(connection(), userId, header) ? std::optional(header) : std::nullopt;
}
bool StoredSite::deviceExists(std::uint32_t id) const {
  return DeviceHelper::stillExist(connection(), id);
}
bool StoredSite::scheduleExists(std::uint32_t id) const {
  return ScheduleHelper::stillExist(connection(), id);
}
std::optional<int> StoredSite::deviceType(std::uint32_t deviceId) const {
  const auto type = DeviceHelper::getDeviceType(connection(), deviceId);
  return type->isSet(DeviceType::_TYPE_UID) ? std::optional<int>(type->getValueInt(DeviceType::_TYPE_UID))
                                            : std::nullopt;
}
std::string StoredSite::deviceTypeName(std::uint32_t type) const {
  return DeviceHelper::getDeviceTypeName(connection(), type);
}

namespace {

// What terminals say of their own, as the server's codes.
constexpr std::pair<int, int> results[] = {
    {2, Busy},        {256, 1013},  {-600, 1013}, {-2003, 1016}, {-1306, TimedOut}, {-1110, TimedOut},
    {-305, TimedOut}, {-309, 1014}, {-307, 1015}, {-306, 1018},  {-304, 1018},
};

// None: an answer that has no meaning for the server.
std::optional<int> codeOf(const packet_ptr& answer) {
  const int result = static_cast<std::int16_t>(answer->getUInt16(QX2_OPTION));
  if (result == 0) return 0;
  for (const auto& [known, code] : results)
    if (known == result) return code;
  return {};
}

// Terminals are also told to delete what they never had, and how they say so is not known.
bool asksForDeleted(const CargoPtr& cargo, const packet_ptr& answer) {
  return cargo && cargo->frame && answer->getUInt16(QX2_CMD) != cargo->frame->getUInt16(QX2_CMD);
}

// Whether the terminal still has one of the records that it was to delete.
int codeOfDeletion(const Cargo& cargo, const ptree& found) {
  const ptree* users = findChild(found, "UserCollection.rows");
  for (const auto& [key, row] : users ? *users : found.get_child("rows", ptree()))
    if (std::count(cargo.ids.begin(), cargo.ids.end(), row.get(users ? "user_id" : "id", "")))
      return NotAccepted;
  return 0;
}

// Users

// Cards go by their numbers. One that cannot be stored, or given to him, is left out.
void findCards(User& user) {
  const auto unusable = [&](Card& card) {
    card.getUser().setValue(User::_USER_ID, user.getValue(User::_USER_ID));
    try {
      if (!CardHelper::isExistCard(connection(), card))
        return !CardHelper::createBulkCard(connection(), card);
      if (CardHelper::mayBeGiven(connection(), card)) return false;
      log(Warning, "SYS") << "not given out: card " << card.getValueString(Card::_CARD_ID);
      return true;
    } catch (const std::exception& e) {
      log(Error, "SYS") << "already exist cards: " << e.what();
      return true;
    }
  };
  std::vector<Card>& cards = user.getCards();
  cards.erase(std::remove_if(cards.begin(), cards.end(), unusable), cards.end());
}

// False for a user whom the operator may not change.
bool addUser(const std::string& id, const ptree& row, std::int64_t group, const std::string& operatorId) {
  const bool known = UserHelper::stillExist(connection(), id);
  if (known && UserHelper::getEditableUserIds(connection(), {id}, operatorId).empty()) return false;
  User user = quorvex::data::fromJson<User>(row);
  findCards(user);
  // The terminal doesn't tell a user's own access groups from those of his user group.
  if (known)
    user.reset(User::_ACCESS_GROUPS);
  else
    user.setValue(User::_USER_GROUP_ID, group);
  if (known ? !UserHelper::editBulkUser(connection(), user) : !UserHelper::enrollBulkUser(connection(), user))
    throw DeviceRequestException("user " + id + " is refused");
  return true;
}

// Those of whom the terminal has not heard for too long: they would get back what they have lost since, at
// every door. If terminals are not told of changes, only who was deleted.
std::set<std::string> changedSince(const ptree& parameter, const ptree& users) {
  std::vector<std::string> ids;
  for (const auto& [key, row] : users) ids.push_back(row.get("user_id", ""));
  const auto changed = SyncHelper::getUsersChangedSince(
      connection(), ids, parameter.get<std::int64_t>("version", -1), !Configuration::instance().sendsUsers());
  return {changed.begin(), changed.end()};
}

// All users of a piece, or none of them, but for those who are to stay as they are.
int importUsers(DeviceRequest& request, const ptree& found) {
  const std::string operatorId = request.task()->parameter().get("operator_id", "");
  ptree added;
  int code = 0;
  Transaction transaction(connection());
  const std::set<std::string> outdated = changedSince(request.task()->parameter(), found);
  const std::int64_t group = UserGroupHelper::getDefaultUserGroupId(connection());
  for (const auto& [key, row] : found) {
    const std::string id = row.get("user_id", "");
    if (id.empty()) {
      log(Debug, "SYS") << "no user id";
      continue;
    }
    if (outdated.count(id)) {
      log(Warning, "SYS") << "user " << id
                          << " has been deleted or changed since the terminal was told of him";
      code = 1;
      continue;
    }
    try {
      if (!addUser(id, row, group, operatorId)) {
        log(Warning, "SYS") << "user " << id << " is above operator " << operatorId << ", and stays as he is";
        code = 1;
        continue;
      }
    } catch (...) {
      log(Error, "SYS") << "unhandled exception on user bulk insert: " << id;
      throw;
    }
    ptree& entry = added.push_back({"", ptree()})->second;
    entry.put("user_id", id);
    entry.put("name", row.get("name", ""));
  }
  transaction.finish();
  request.withTask([&](ServiceTask& task) { task.appendResult("UserCollection", added); });
  return code;
}

// The browser wants a page of those users that the terminal has and the server has not, or not like this.
int addPageOfUsers(DeviceRequest& request, ptree& found) {
  for (auto& [key, row] : found.get_child("rows")) row.erase("pin");  // which no operator needs
  request.withTask([&](ServiceTask& task) {
    const ptree query = task.parameter().get_child("Query", ptree());
    const int limit = query.get("limit", 0);
    if (query.get<std::uint8_t>("flag", ANY_FLAG) == ANY_FLAG) {
      // The terminal has been asked for one page, and may send more all the same.
      const ptree* const before = findChild(task.result(), "UserCollection.rows");
      const std::size_t count = before ? before->size() : 0;
      ptree& rows = found.get_child("rows");
      while (limit > 0 && !rows.empty() && count + rows.size() > static_cast<std::size_t>(limit))
        rows.pop_back();
      return task.addResultRows("UserCollection", found, found.get("total", 0));
    }
    constexpr int DIFFERENT = 2;
    const int first = query.get("page", 0) * limit;
    int count = task.result().get("UserCollection.total", 0);
    ptree page;
    ptree& rows = page.put_child("rows", ptree());
    for (const auto& [key, row] : found.get_child("rows")) {
      if (row.get("flag", 0) != DIFFERENT) continue;
      if (limit == 0 || (count >= first && count < first + limit)) rows.push_back({"", row});
      ++count;
    }
    task.addResultRows("UserCollection", page, count);
  });
  return 0;
}

// Everything else

// A diagnosis has all users on both sides, or none: else terminals would seem to lack some.
bool comparesUsers(const ServiceTask& task) {
  const ptree* shown = findChild(task.result(), "ACInfoInServer");
  if (!shown) shown = findChild(task.parameter(), "ACInfoInServer");
  return shown && !shown->empty() && shown->front().second.count("UserCollection") != 0;
}

std::size_t leaveOutUsers(ServiceTask& task) {
  ptree server;
  for (auto& [key, device] : server.put_child("ACInfoInServer", task.parameter().get_child("ACInfoInServer")))
    device.erase("UserCollection");
  task.addResult(server);
  return task.dropUsers();
}

// What a terminal has, but for the PINs of its users and what is large. Users have the room that everything
// else leaves.
int addHeld(DeviceRequest& request, const packet_ptr& answer, ptree& found) {
  const std::uint16_t command = answer->getUInt16(QX2_CMD);
  ptree& rows = found.get_child(command == QX2_CMD_GET_USER ? "UserCollection.rows" : "rows");
  for (auto& [key, row] : rows)
    for (const char* left : {"pin", "photo", "fingerprint_templates", "face_templates"}) row.erase(left);
  request.withTask([&](ServiceTask& task) {
    std::size_t& room = request.rowsLeft;
    room = std::min(room, mostCompared);
    if (countCompared(rows) > room && comparesUsers(task)) room += leaveOutUsers(task);
    if (command == QX2_CMD_GET_USER && !comparesUsers(task)) return;
    room = fitCompared(rows, room);
    task.addResult(command, answer->getUInt32(QX2_DEVICE), found);
  });
  return 0;
}

// The frames for several doors of one terminal have each brought all its doors.
int addDoorStatus(DeviceRequest& request, const ptree& found) {
  request.withTask([&](ServiceTask& task) { task.addDoorStatuses(found.get_child("rows")); });
  return 0;
}

int addDiscovered(DeviceRequest& request, const ptree& found) {
  constexpr std::size_t most = 2000;  // whoever hears the search may answer as often as he likes
  request.withTask([&](ServiceTask& task) {
    const ptree* rows = findChild(task.result(), "DeviceCollection.rows");
    if (rows && rows->size() >= most) return;
    const bool onlyNew = task.parameter().get("UdpSearchOption.hide_known_devices", false);
    if (!onlyNew || !DeviceHelper::stillExist(connection(), idOf(found, "rows..id")))
      task.addResultRows("DeviceCollection", found, 0);
  });
  return 0;
}

// A section that the site cannot read must not keep out the others.
Device readSettings(const ptree& told) {
  ptree sound;
  for (const auto& section : told) {
    ptree alone;
    alone.push_back(section);
    try {
      quorvex::data::fromJson<Device>(alone);
      sound.push_back(section);
    } catch (const std::exception& e) {
      log(Warning, "SYS") << "device " << idOf(told) << " tells an odd " << section.first << ": " << e.what();
    }
  }
  return quorvex::data::fromJson<Device>(sound);
}

// Takes those whom the site does not know out of the terminal's operators. One of them would refuse all the
// rest.
std::string takeStrangers(ptree& device) {
  std::string strangers;
  const auto operators = device.get_child_optional("authentication.operators");
  if (!operators) return strangers;
  for (auto each = operators->begin(); each != operators->end();) {
    const std::string id = each->second.get("user_id.user_id", "");
    const bool known = UserHelper::stillExist(connection(), id);
    if (!known) strangers += id + " ";
    each = known ? std::next(each) : operators->erase(each);
  }
  return strangers;
}

// What a terminal says of itself when its link is ready is what the site knows of it from then on, but for
// what it still has to take.
int storeConfiguration(ptree found) {
  ptree& tree = found.get_child("Device");
  const std::uint32_t id = idOf(tree);
  const std::string strangers = takeStrangers(tree);
  if (storeOwnSettings(connection(), id, readSettings(tree), strangers)) handleOwnSettings(id, tree);
  notifyConfiguration(id);
  return 0;
}

// Some masters tell only those slaves that answer. A form brings back what it was shown, and who is missing
// from its list is deleted.
void addSilentSlaves(ptree& device) {
  const auto channels = device.get_child_optional("rs485.channels");
  if (!channels || channels->empty()) return;
  std::set<std::uint32_t> told;
  for (const auto& [name, channel] : *channels)
    if (const auto slaves = channel.get_child_optional("slave_devices"))
      for (const auto& [key, slave] : *slaves) told.insert(idOf(slave));
  ptree& first = channels->front().second;
  if (!first.get_child_optional("slave_devices")) first.put_child("slave_devices", ptree());
  for (const std::uint32_t id : DeviceHelper::getSlaveDeviceIds(connection(), idOf(device)))
    if (!told.count(id)) first.get_child("slave_devices").push_back({"", ptree()})->second.put("id", id);
}

}  // namespace

std::uint16_t DevicePacketHandler::questionAfter(const DeviceRequest& request,
                                                 const packet_ptr& answer) const {
  const CargoPtr cargo = request.cargoOf(answer);
  if (!cargo || !cargo->frame || asksForDeleted(cargo, answer) || codeOf(answer)) return 0;
  return findCommands(&RecordCommands::kind, cargo->kind)->get;
}

int DevicePacketHandler::handlePacket(DeviceRequest& request, const packet_ptr& answer) const {
  const int task = request.task()->command();
  const std::uint16_t command = answer->getUInt16(QX2_CMD);
  const bool search = command == QX2_CMD_UDP_DISCOVER;  // anybody can answer, so nonsense is no failure
  const CargoPtr cargo = request.cargoOf(answer);
  if (answer->getUInt16(QX2_OPTION) != 0) {
    if (search) return 0;
    if (const std::optional<int> code = codeOf(answer)) return *code;
    log(Warning, "SYS") << "a device answers: " << answer->str();
    const bool gone = asksForDeleted(cargo, answer) || command == QX2_CMD_DEL_APB_ZONE ||
                      (command == QX2_CMD_DEL_BLACK_LIST && cargo && cargo->what != Cargo::DeleteAll);
    return gone ? 0 : NotAccepted;
  }
  if (command == QX2_CMD_GET_LOG || command == QX2_CMD_START_LOG_MON) return events_.store(request, answer);

  ptree found;
  if (!parser_.parse(answer, found)) return search ? 0 : 1012;
  if (asksForDeleted(cargo, answer)) return codeOfDeletion(*cargo, found);
  if (search) return addDiscovered(request, found);
  if (command == QX2_CMD_GET_DOOR_STATUS) return addDoorStatus(request, found);
  if (task == TASK_UPDATE_DEVICE) return storeConfiguration(found);
  if (task == TASK_GET_CONFIG) addSilentSlaves(found.get_child("Device"));
  if (task == TASK_GET_DEVICE_USERS) return addPageOfUsers(request, found.get_child("UserCollection"));
  if (task == TASK_IMPORT_USERS_FROM_DEVICE)
    return importUsers(request, found.get_child("UserCollection.rows"));
  if (task == TASK_GET_ALL) return addHeld(request, answer, found);
  request.withTask([&](ServiceTask& each) {
    if (each.result().empty()) each.setResult(found);
  });
  return 0;
}
