#include "rest/sync_handler.h"

#include <algorithm>

#include "common/logger.h"
#include "database/card_helper.h"
#include "database/device_helper.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "database/user_helper.h"
#include "rest/resource.h"

using namespace rest;
using namespace quorvex::database;

namespace {

// Those that the parameter "item" names: one, or without it all.
std::vector<SyncKind> kindsOf(const WebRequest& request) {
  const std::string item = getParameter(request, "item");
  std::vector<SyncKind> kinds;
  for (const SyncKind kind : {SyncKind::AccessGroups, SyncKind::AccessLevels, SyncKind::Schedules,
                              SyncKind::HolidayGroups, SyncKind::Doors})
    if (item.empty() || item == traitsOf(kind).item) kinds.push_back(kind);
  return kinds;
}

// The tasks that send one kind to terminals, read it there and delete it.
struct KindTasks {
  SyncKind kind;
  int sync, get, remove;
};
constexpr KindTasks kindTasks[] = {
    {SyncKind::AccessGroups, TASK_SYNC_ACCESS_GROUP, TASK_GET_ACCESS_GROUP, TASK_DELETE_ACCESS_GROUP},
    {SyncKind::AccessLevels, TASK_SYNC_ACCESS_LEVEL, TASK_GET_ACCESS_LEVEL, TASK_DELETE_ACCESS_LEVEL},
    {SyncKind::Schedules, TASK_SYNC_SCHEDULE, TASK_GET_SCHEDULE, TASK_DELETE_SCHEDULE},
    {SyncKind::HolidayGroups, TASK_SYNC_HOLIDAY_GROUP, TASK_GET_HOLIDAY_GROUP, TASK_DELETE_HOLIDAY_GROUP},
    {SyncKind::Doors, TASK_SYNC_DOOR, TASK_GET_DOOR, TASK_DELETE_DOOR},
};

const KindTasks& tasksFor(SyncKind kind) {
  return *std::find_if(std::begin(kindTasks), std::end(kindTasks),
                       [kind](const KindTasks& row) { return row.kind == kind; });
}

SyncKind kindOf(const WebRequest& request) {
  const auto kinds = kindsOf(request);
  require(kinds.size() == 1, 30);
  return kinds.front();
}

SyncHelper::Devices devicesOf(const WebRequest& request) {
  const Numbers ids = toNumbers(getId(request, "device_id"));
  return {ids.begin(), ids.end()};
}

// The device service finds what is meant for it beside the request's own body.
void attachSyncTask(WebRequest& request, int command, ptree parameter) {
  ptree body = request.json();
  body.put_child("SyncHelper", std::move(parameter));
  attach(request, command, std::move(body));
}

// --- Versions

void getLastVersion(WebRequest& request) {
  ptree reply;
  for (const SyncKind kind : kindsOf(request))
    reply.put(traitsOf(kind).item + std::string(".last_version"),
              SyncHelper::getLastVersion(connection(), kind));
  request.response.setJsonContent(std::move(reply));
}

void setVersion(WebRequest& request) {
  if (getParameter(request, "device_id").empty() || getParameter(request, "version").empty()) return;
  const SyncHelper::Devices devices = devicesOf(request);
  const std::int64_t version = toNumber(getParameter(request, "version"));
  ptree reply;
  for (const SyncKind kind : kindsOf(request)) {
    const bool succeeded = SyncHelper::setLastVersion(connection(), kind, devices, version);
    ptree& item = reply.put_child(traitsOf(kind).item, ptree());
    item.put("succeeded", succeeded);
    item.put("versions", version);
    if (succeeded) continue;
    request.response.setErrorCode(800);
    break;
  }
  request.response.setJsonContent(std::move(reply));
}

void answerResult(WebRequest& request, bool succeeded) {
  ptree reply;
  reply.put("result", succeeded);
  request.response.setJsonContent(std::move(reply));
}

void reset(WebRequest& request) {
  const SyncHelper::Devices devices = devicesOf(request);
  Transaction transaction(connection());
  answerResult(request, transaction.finish(SyncHelper::resetLastModifiedVersion(connection()) &&
                                           SyncHelper::resetLastSyncStatus(connection(), devices)));
}

void resetTable(WebRequest& request) {
  answerResult(request, SyncHelper::resetLastSyncStatus(connection(), devicesOf(request)));
}

void resetVersions(WebRequest& request) {
  answerResult(request, SyncHelper::resetLastModifiedVersion(connection()));
}

// --- What one terminal holds of one kind

void sendItems(WebRequest& request) {
  ptree parameter;
  parameter.put("device_id", toNumber(getParameter(request, "device_id")));
  const std::string version = getParameter(request, "version");
  const std::int64_t upTo = version.empty() ? 0 : toNumber(version);
  const SyncKind kind = kindOf(request);
  parameter.put("last_version", upTo != 0 ? upTo : SyncHelper::getLastVersion(connection(), kind));

  ptree reply;
  reply.put_child("SyncFor" + std::string(traitsOf(kind).name) + ".parameter", parameter);
  request.response.setJsonContent(std::move(reply));
  attachSyncTask(request, tasksFor(kind).sync, std::move(parameter));
}

ptree rowsOf(const Ids& ids) {
  ptree rows;
  for (const std::string& id : ids) rows.push_back({"", ptree()})->second.put("id", id);
  return rows;
}

ptree toOneDevice(const WebRequest& request) {
  const std::int64_t device = toNumber(getParameter(request, "device_id"));
  ptree parameter;
  parameter.put_child("DeviceCollection.rows", rowsOf({std::to_string(device)}));
  return parameter;
}

void getItems(WebRequest& request) {
  ptree parameter = toOneDevice(request);
  attachSyncTask(request, tasksFor(kindOf(request)).get, std::move(parameter));
}

// Without ids all of them.
void deleteItems(WebRequest& request) {
  ptree parameter = toOneDevice(request);
  const SyncKind kind = kindOf(request);
  const Ids ids = getId(request);
  if (!ids.empty()) parameter.put_child(traitsOf(kind).name + std::string("Collection.rows"), rowsOf(ids));
  attachSyncTask(request, tasksFor(kind).remove, std::move(parameter));
}

void deleteAll(WebRequest& request) {
  const std::string text = getParameter(request, "mask");
  int mask = text.empty() ? 0xFF : ptree(text).get_value<int>();
  ptree parameter;
  parameter.put("device.id", request.id);
  for (const char* data :
       {"user", "accessgroup", "accesslevel", "schedule", "holidays", "door", "blacklist"}) {
    parameter.put(std::string("access_control.") + data, (mask & 1) != 0);
    mask >>= 1;
  }
  attachSyncTask(request, TASK_DELETE_ALL, std::move(parameter));
}

// --- What terminals lack

// The terminals that are behind this version.
void listBehind(WebRequest& request) {
  const std::string version = getParameter(request, "version");
  if (version.empty()) return;
  const bool negative = version.front() == '-';
  const std::int64_t number = toNumber(version.substr(negative));
  ptree reply;
  for (const SyncKind kind : kindsOf(request)) {
    // No version is below 0.
    const auto devices = SyncHelper::getDevicesToSync(connection(), kind, negative ? 0 : number);
    const auto save = [](std::uint32_t id, ptree& row) { row.put("device_id", id); };
    ptree& collection = reply.put_child("DeviceCollectionFor" + std::string(traitsOf(kind).name), ptree());
    collection.put("total", devices.size());
    if (!devices.empty()) collection.put_child("devices", toRows(devices, save));
  }
  request.response.setJsonContent(std::move(reply));
}

// What the first of the named terminals has not taken yet: changed rows or deleted ones.
Operation listDue(decltype(SyncHelper::getUpdatedByDevice)* find) {
  return [find](WebRequest& request) {
    const SyncHelper::Devices devices = devicesOf(request);
    require(!devices.empty(), 30);
    ptree reply;
    for (const SyncKind kind : kindsOf(request)) {
      const auto taken = SyncHelper::getTaken(connection(), kind, {devices.front()});
      const auto items = find(connection(), kind, taken.front(), 0);
      putList(reply, traitsOf(kind).name, items.size(), items);
    }
    request.response.setJsonContent(std::move(reply));
  };
}

// What each terminal should have, beside what it says that it has. The device service takes the users out on
// both sides when those of the terminals do not all fit.
void diagnose(WebRequest& request) {
  SyncHelper::Devices devices = devicesOf(request);
  if (devices.empty()) devices = DeviceHelper::getDeviceIds(connection(), {}, 0);
  if (devices.empty()) return;

  std::size_t room = mostCompared;
  const auto add = [&room](ptree& to, const std::string& name, ptree rows) {
    room = fitCompared(rows, room);
    if (!rows.empty()) to.put_child(name + "Collection", ptree()).swap(rows);
  };
  int total = 0;
  const auto blacklist = inOnePiece(CardHelper::getBlacklists(connection(), {}, 0, mostCompared, total));
  ptree reply;
  ptree& answers = reply.put_child("ACInfoInServer", ptree());
  for (const std::uint32_t device : devices) {
    ptree& answer = answers.push_back({"", ptree()})->second;
    answer.put("Device.id", device);
    for (const SyncKind kind : kindsOf(request)) {
      if (room == 0) break;
      const auto taken = SyncHelper::getTaken(connection(), kind, {device});
      const auto due = SyncHelper::getUpdatedByDevice(connection(), kind, taken.front());
      add(answer, traitsOf(kind).name, toRows(due, inFull, room));
    }
    add(answer, "Blacklist", toRows(blacklist, inFull, room));
  }
  if (room == 0) log(Warning, "SYS") << "a diagnosis ends after " << mostCompared << " rows";

  const auto found =
      UserHelper::listUsers(connection(), {}, 0, mostCompared, 0, total, {},
                            UserHelper::WithCredentials | UserHelper::WithCards | UserHelper::WithGroups);
  if (total * devices.size() <= room) {
    const ptree users = toRows(inOnePiece(found), withoutPin(true));
    if (countCompared(users) * devices.size() <= room)
      for (auto& [key, answer] : answers) add(answer, "User", users);
  }
  attach(request, TASK_GET_ALL, reply);
  request.response.setJsonContent(std::move(reply));
}

}  // namespace

void SyncHandler::assignMapper() {
  assign("/api/sync", {sendItems, getItems, 103, deleteItems});
  assign("/api/sync/getlastversion", {103, getLastVersion});
  assign("/api/sync/setversion", {setVersion});
  assign("/api/sync/reset", anyMethod(reset));
  assign("/api/sync/reset_table", anyMethod(resetTable));
  assign("/api/sync/reset_ac", anyMethod(resetVersions));
  assign("/api/sync/getdevices", {103, listBehind});
  assign("/api/sync/getupdated", {103, listDue(SyncHelper::getUpdatedByDevice)});
  assign("/api/sync/getdeleted", {103, listDue(SyncHelper::getDeletedByDevice)});
  assign("/api/sync/diagnosis", {103, diagnose});
  assign("/api/devices/\\d+/reset_ac", {103, 103, 103, deleteAll});
}
