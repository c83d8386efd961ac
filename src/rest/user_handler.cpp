#include "rest/user_handler.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <set>

#include "common/configuration.h"
#include "common/file.h"
#include "data/card.h"
#include "data/date_time_util.h"
#include "data/device.h"
#include "data/user.h"
#include "data/user_csv.h"
#include "database/card_helper.h"
#include "database/user_helper.h"
#include "rest/device_handler.h"
#include "rest/report.h"
#include "rest/resource.h"

using namespace rest;
using namespace quorvex::database;
using quorvex::Configuration;
using quorvex::data::DateTimeUtil;
using quorvex::data::User;
using quorvex::data::UserGroup;

namespace {

// Terminals that are not sent users learn with the access groups who may pass.
void sendToTerminals(WebRequest& request) {
  const bool withUsers = Configuration::instance().sendsUsers();
  attach(request, withUsers ? TASK_SYNC_USER : TASK_SYNC_ACCESS_GROUP);
}

// "*" stands for those that the search finds.
Ids chosenUsers(const WebRequest& request) {
  require(hasParameter(request, "id"), 30);
  Ids ids = getId(request);
  if (isAll(ids)) {
    const ListQuery query = getListQuery(request);
    ids = UserHelper::getUserIds(connection(), query.terms, query.group);
  }
  require(!ids.empty(), 30);
  return ids;
}

// In one query, since it may be the whole site. Of several, those above the operator stay as they are. When
// there is no other one, nothing is done.
void requireUsers(const WebRequest& request, const Ids& ids) {
  const std::set<std::string> different(ids.begin(), ids.end());
  require(UserHelper::uidsOf(connection(), ids).size() == different.size(), 201);
  require(!UserHelper::getEditableUserIds(connection(), ids, operatorOf(request)).empty(), 20);
}

// No two users have the same id or log-in name.
void requireFree(const std::string& userId, const std::string& loginId) {
  require(userId.empty() || !UserHelper::stillExist(connection(), userId), 202);
  require(loginId.empty() || !UserHelper::loginIdExists(connection(), loginId), 208);
}

void createUsers(WebRequest& request) {
  auto users = loadEach<User>(request, "User", 702);
  require(!users.empty(), 700);
  for (User& user : users) require(user.getUserGroup().isSet(UserGroup::_ID), 600);
  if (users.size() == 1)
    requireFree(users[0].getValueString(User::_USER_ID), users[0].getValueString(User::_LOGIN_ID));
  createEach(
      request, "User", users, User::_USER_ID, 800,
      [](const User& user) { return UserHelper::enrollUser(connection(), user); }, sendToTerminals);
}

void listUsers(WebRequest& request, const ListQuery& query) {
  int total = 0;
  const auto users = UserHelper::listUsers(
      connection(), query.terms, query.offset, query.limit, query.group, total, query.orders,
      UserHelper::WithCredentials | UserHelper::WithCards | UserHelper::WithGroups);
  answerList(request, "User", total, users, withoutPin(false), Keep);
}

void readUser(WebRequest& request) {
  const auto user = UserHelper::getUser(connection(), getIdFromUri(request));
  require(user != nullptr, 201);
  answer(request, "User", *user, withoutPin(true));
}

void update(WebRequest& request, const Ids& ids, const User& user, const std::string& named) {
  // The body may repeat the id of the one user that it changes.
  require(!user.isSet(User::_USER_ID) || ids == Ids{user.getValueString(User::_USER_ID)}, 207);
  requireUsers(request, ids);
  require(UserHelper::editUsers(connection(), ids, user, operatorOf(request)), 800);
  audit(request, AuditHelper::Updated, named);
  sendToTerminals(request);
}

void updateUser(WebRequest& request) {
  const std::string id = getIdFromUri(request);
  update(request, {id}, load<User>(request, "User", 201), id);
}

void updateUsers(WebRequest& request) {
  const Ids ids = chosenUsers(request);
  update(request, ids, load<User>(request, "User", 702), getParameter(request, "id"));
}

void remove(WebRequest& request, const Ids& ids, const std::string& named) {
  requireUsers(request, ids);
  UserHandler::deletePeople(request, "User", named,
                            [&] { return UserHelper::removeUsers(connection(), ids, operatorOf(request)); });
}

// Without ids everybody goes: for an administrator even himself, for others only those whom they may delete.
void deleteUsers(WebRequest& request) {
  if (hasParameter(request, "id")) return remove(request, chosenUsers(request), getParameter(request, "id"));
  if (!isAdministrator(request)) return remove(request, UserHelper::getUserIds(connection(), {}, 0), "all");
  UserHandler::deletePeople(request, "User", "all", [] { return UserHelper::removeAllUsers(connection()); });
}

// The total is that of all users, whatever the query asks for.
void searchUsers(WebRequest& request) {
  const auto users = UserHelper::searchUsers(connection(), loadQuery(request));
  answerList(request, "User", UserHelper::getCountOfUsers(connection(), ""), users, withoutPin(true), Keep);
}

// Ten different digits, which need not be an id.
std::string shuffledDigits() {
  static std::mutex mutex;  // guards the digits
  static std::string alphanum = "0123456789";
  const std::lock_guard<std::mutex> lock(mutex);
  for (std::size_t i = 1; i < alphanum.size(); ++i) std::swap(alphanum[i], alphanum[std::rand() % (i + 1)]);
  return alphanum;
}

// An id that is free now. Nothing keeps it free.
void generateId(WebRequest& request) {
  std::string id;
  do {
    id = shuffledDigits();
  } while (id[0] == '0' || std::stoull(id) > 0xFFFFFFFF || UserHelper::stillExist(connection(), id));
  ptree reply;
  reply.put("User.user_id", id);
  request.response.setJsonContent(std::move(reply));
}

void verifyNames(WebRequest& request) {
  const ptree& body = request.json();
  require(request.hasJson(), 103);
  requireFree(body.get("User.user_id", ""), body.get("User.login_id", ""));
}

void listCardIssues(WebRequest& request) {
  const std::string path = request.uri().substr(0, request.uri().rfind('/'));
  const auto issues = CardHelper::getCardIssueHistory(connection(), path.substr(path.rfind('/') + 1));
  answerList(request, "CardIssueHistory", issues.size(), issues, inFull, Keep);
}

// --- Users from and to files and terminals

const std::string downloads = quorvex::data::UserCsv::directory;

// How a CSV file is written: as the request says if it names columns, else as the site does it.
ptree csvOption(const WebRequest& request) {
  const auto own = request.json().get_child_optional("CsvOption");
  const auto columns = request.json().get_child_optional("CsvOption.columns");
  return columns && !columns->empty() ? *own : Configuration::instance().getDefaultUserCsvOption();
}

void importCsv(WebRequest& request) {
  const std::string name = request.json().get("CsvOption.filename", "");
  require(quorvex::isPlainName(name), 105);
  if (name.find(".csv") == std::string::npos) {
    std::filesystem::remove(downloads + name);
    throw Refusal(211);
  }
  require(request.methodType() == WebRequest::Post, 102);
  ptree parameter = csvOption(request);
  parameter.put("operator_id", operatorOf(request));
  parameter.put("csv_filename", name);
  attach(request, TASK_IMPORT_USERS_FROM_CSV, std::move(parameter));
}

// The body with the users that the request names. The search behind "*" is left to the service.
ptree withUsers(const WebRequest& request) {
  const Ids ids = getId(request);
  require(!ids.empty(), 105);
  ptree parameter = request.json();
  if (!isAll(ids)) {
    const auto save = [](const std::string& id, ptree& row) { row.put("user_id", id); };
    parameter.put_child("UserCollection", toRows(ids, save));
    return parameter;
  }
  ptree query, terms;
  const ListQuery list = getListQuery(request);
  for (const std::string& term : list.terms) terms.push_back({"", ptree(term)});
  query.put_child("query", terms);
  query.put("group_id", list.group);
  parameter.put_child("Query", query);
  return parameter;
}

// user_20260102_030405.csv, and for others in the same second user_20260102_030405_2.csv and so on.
std::string newCsvName() {
  static std::mutex mutex;  // guards the last one
  static std::string last;
  static int count = 0;
  std::string now = DateTimeUtil::getCurrentTimeString();  // 2026-01-02 03:04:05
  now.erase(std::remove_if(now.begin(), now.end(), ::ispunct), now.end());
  std::replace(now.begin(), now.end(), ' ', '_');
  const std::lock_guard<std::mutex> lock(mutex);
  count = now == last ? count + 1 : 1;
  last = now;
  return "user_" + now + (count > 1 ? "_" + std::to_string(count) : "") + ".csv";
}

void exportCsv(WebRequest& request) {
  std::string name = request.json().get("CsvOption.filename", "");
  if (name.empty()) name = newCsvName();
  require(quorvex::isPlainName(name), 105);
  ptree parameter = withUsers(request);
  parameter.put_child("columns", csvOption(request).get_child("columns", ptree()));
  parameter.put("csv_filename", name);
  attach(request, TASK_EXPORT_USERS_TO_CSV, std::move(parameter));
}

void exportToTerminals(WebRequest& request) {
  ptree parameter = withUsers(request);
  ptree option;
  option.put("overwrite", getParameter(request, "overwrite") == "true");
  parameter.put_child("ExportOption", option);
  attach(request, TASK_EXPORT_USERS_TO_DEVICE, std::move(parameter));
}

}  // namespace

void UserHandler::deletePeople(WebRequest& request, const std::string& target, const std::string& named,
                               const std::function<bool()>& remove) {
  sendToTerminals(request);  // when the store fails too: some may be gone by then
  require(remove(), 800);
  DeviceHandler::sendDueSettings(quorvex::data::Device::AuthenticationBlock);
  audit(request, AuditHelper::Deleted, target, named);
}

void UserHandler::assignMapper() {
  assign("/api/users", {createUsers, listOf(listUsers), updateUsers, deleteUsers});
  assign("/api/users/search", anyMethod(searchUsers));
  assign("/api/users/generate", postOnly(generateId));
  assign("/api/users/verify", postOnly(verifyNames));
  assign("/api/users/csv_import", anyMethod(importCsv));
  assign("/api/users/csv_export", postOnly(exportCsv));
  assign("/api/users/export", postOnly(exportToTerminals));
  assign("/api/users/report", {reportOf(listUsers, "report/user_report_view.json")});
  assign("/api/users/[0-9a-zA-Z_\\-]+", {102, readUser, updateUser, onItem(remove)});
  assign("/api/users/[0-9a-zA-Z_\\-]+/card_issue_history", anyMethod(listCardIssues));
}
