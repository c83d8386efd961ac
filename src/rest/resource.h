#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "data/entity.h"
#include "data/query.h"
#include "database/audit_helper.h"
#include "database/connection_manager.h"
#include "database/pieces.h"
#include "database/search.h"
#include "rest/web_request_handler.h"
#include "service/service_manager.h"

// What the operations of resources are made of. An operation reads as its checks in their order; the first
// one that fails ends it with a result code:
//
//   void updateSchedule(WebRequest& request) {
//     const auto schedule = load<Schedule>(request, "Schedule", 702);
//     const auto id = toNumber(getIdFromUri(request));
//     require(ScheduleHelper::stillExist(connection(), id), 604);
//     require(ScheduleHelper::updateSchedules(connection(), {id}, schedule), 800);
//     attach(request, TASK_SYNC_SCHEDULE);
//   }
namespace rest {

using quorvex::ptree;
using quorvex::database::connection;

// 800 says that the store has refused: the reply then gives the store's reason.
void require(bool ok, int code);

const std::string& operatorOf(const WebRequest& request);  // the user id of whoever has logged in
bool isAdministrator(const WebRequest& request);

// Passes the body on to a service, and the service's answer back.
Operation passOn(int command);

// A resource that does the same whatever the method is, one that takes GET or POST alone, and one that passes
// that on.
Methods anyMethod(Operation operation);
Methods getOnly(Operation operation);
Methods postOnly(Operation operation);
Methods postTask(int command);

// --- Which ones

using Ids = std::vector<std::string>;
using Numbers = std::vector<std::int64_t>;

std::string getIdFromUri(const WebRequest& request);  // the last part of the path
bool hasParameter(const WebRequest& request, const std::string& name);
std::string getParameter(const WebRequest& request, const std::string& name);  // "" when it is missing
// The words of the parameter, none when it is missing.
Ids getId(const WebRequest& request, const std::string& name = "id");
bool isAll(const Ids& ids);  // one of them is "*"

// Numbers of 32 bits without a sign. Anything else ends the operation with the code.
std::int64_t toNumber(const std::string& id, int code = 1000);
Numbers toNumbers(const Ids& ids, int code = 1000);

// The same for ids that need not be numbers: such a one is -1, which no row has.
std::int64_t toRow(const std::string& id);
Numbers namedRows(const WebRequest& request);  // by the parameter "id"
// The rows that the parameter "id" names, or for "*" those that the words of "query" find.
using Find = Numbers(quorvex::database::Connection*, const std::vector<std::string>& terms);
Numbers chosen(const WebRequest& request, Find find);
// Whether a deletion leaves nothing: it names no ids, or "*" without words to search for.
bool meansEverything(const WebRequest& request);

using Exists = bool(quorvex::database::Connection*, std::int64_t id);
void requireAll(const Numbers& ids, Exists exists, int code);

// Does to the one thing that the path names what the operation does to all of these ids. `named` is what the
// audit trail calls them.
using NamedOperation = void(WebRequest& request, const Ids& ids, const std::string& named);
Operation onItem(NamedOperation operation);

// --- Lists

using quorvex::database::mostRows;

// What a list is asked for, as the stores take it. What makes no sense counts as missing. Without a limit it
// has the first `mostRows` rows, whatever the offset is.
struct ListQuery {
  std::vector<std::string> terms;  // LIKE patterns of the search words, with '/' as escape
  unsigned offset = 0;
  unsigned limit = 0;
  std::int64_t group = 0;  // 0: all, when none is named; -1, which no group has, for 0 and what is no number
  std::vector<quorvex::data::SortOrder> orders;
};
ListQuery getListQuery(const WebRequest& request);  // from the parameters

// What the body of a search asks for, with the same limit, if it has that object.
std::optional<quorvex::data::Query> findQuery(const WebRequest& request, const char* root = "Query");
quorvex::data::Query loadQuery(const WebRequest& request);  // without one the operation ends with 103

// Lists and searches that are shown on pages and printed as reports.
using ListOperation = void(WebRequest& request, const ListQuery& query);
using SearchOperation = void(WebRequest& request, const quorvex::data::Query& query);
Operation listOf(ListOperation list);
Operation searchOf(SearchOperation search);

// --- Bodies

// Loads the object under the root key. Without one, or with a bad one, the operation ends with 700, or 701
// when the fault is the program's own; with an empty one it ends with `emptyCode`, unless that is 0.
void load(const ptree& body, const std::string& root, int emptyCode,
          quorvex::data::IJSONSerializable& entity);

template <class T>
T load(const WebRequest& request, const std::string& root, int emptyCode = 0) {
  T entity;
  load(request.json(), root, emptyCode, entity);
  return entity;
}

// The same for a body that may hold one {"Door": {...}} or many {"DoorCollection": {"rows": [...]}}.
template <class T>
std::vector<T> loadEach(const WebRequest& request, const std::string& root, int emptyCode = 0) {
  const auto rows = request.json().get_child_optional(root + "Collection.rows");
  if (!rows) return {load<T>(request, root, emptyCode)};
  std::vector<T> entities;
  entities.reserve(rows->size());
  for (const auto& [key, row] : *rows) load(row, "", 0, entities.emplace_back());
  return entities;
}

// --- Replies

// How an entity is written; a resource may have its own way.
constexpr auto inFull = [](const auto& entity, ptree& tree) { entity.save(tree); };
constexpr auto inShort = [](const auto& entity, ptree& tree) { entity.saveMandatory(tree); };
// For users: no operator needs the PINs of others, and all digests of such short numbers are soon tried.
constexpr auto withoutPin = [](bool withLists) {
  return [withLists](const auto& user, ptree& tree) {
    user.save(tree, withLists);
    tree.erase("pin");
  };
};

template <class T, class Save = decltype(inFull)>
void answer(WebRequest& request, const std::string& root, const T& entity, Save save = inFull) {
  ptree reply;
  save(entity, reply.put_child(root, ptree()));
  request.response.setJsonContent(std::move(reply));
}

template <class T>
const T& entityOf(const std::shared_ptr<T>& entity) {
  return *entity;
}
template <class T>
const T& entityOf(const T& entity) {
  return entity;
}

// Whether a list without rows has "rows" at all.
enum EmptyRows { LeaveOut, Keep };

template <class List, class Save = decltype(inFull)>
ptree toRows(const List& list, Save save = inFull, std::size_t most = mostRows) {
  ptree rows;
  for (const auto& element : list) {
    if (rows.size() == most) break;
    ptree& row = rows.push_back({"", ptree()})->second;
    save(entityOf(element), row);
    if (row.empty()) rows.pop_back();
  }
  return rows;
}

// Adds "DoorCollection": {"total": ..., "rows": [...]} from a list of entities or of pointers to them.
template <class List, class Save = decltype(inFull)>
void putList(ptree& reply, const std::string& root, std::size_t total, const List& list, Save save = inFull,
             EmptyRows empty = LeaveOut) {
  ptree& collection = reply.put_child(root + "Collection", ptree());
  collection.put("total", total);
  ptree rows = toRows(list, save);
  if (!rows.empty() || empty == Keep) collection.put_child("rows", ptree()).swap(rows);
}

template <class List, class Save = decltype(inFull)>
void answerList(WebRequest& request, const std::string& root, std::size_t total, const List& list,
                Save save = inFull, EmptyRows empty = LeaveOut) {
  ptree reply;
  putList(reply, root, total, list, save, empty);
  request.response.setJsonContent(std::move(reply));
}

// The same for a list that may be long: it is read while the reply is written.
template <class T, class Save = decltype(inFull)>
void answerList(WebRequest& request, const std::string& root, std::size_t total,
                const quorvex::database::Pieces<T>& next, Save save = inFull, EmptyRows empty = LeaveOut) {
  answerList(request, root, total, next(), save, empty);
  request.response.setMoreRows([next, save] { return toRows(next(), save); });
}

// The same for an operation on several things, with those for which it has succeeded. When some are missing
// the code is 1, when all are the operation ends with `noneCode`.
template <class List, class Save = decltype(inShort)>
void answerDone(WebRequest& request, const std::string& root, std::size_t asked, const List& done,
                int noneCode, Save save = inShort) {
  answerList(request, root, done.size(), done, save);
  require(!done.empty() || asked == 0, noneCode);
  if (done.size() < asked) request.response.setErrorCode(1);
}

// --- What follows a change

// A line in the audit trail. Without a target it names what the body holds. The change stands without it, so
// a failure is only logged.
using quorvex::database::AuditHelper;
void audit(const WebRequest& request, AuditHelper::Change change, const std::string& ids);
void audit(const WebRequest& request, AuditHelper::Change change, const std::string& target,
           const std::string& ids);
void noteAudit(bool written);

// Calls `create` for the numbers below `count`, a hundred in a transaction, until it throws. Returns those
// for which it has succeeded: they are stored, whatever happens to later ones.
struct Stored {
  std::vector<std::size_t> numbers;
  std::exception_ptr failure;
};
Stored storeEach(std::size_t count, const std::function<bool(std::size_t number)>& create);

// Stores each of the entities and answers with those that `create` has stored. When it refuses some the code
// is 1, when it refuses all the operation ends with `noneCode`. Their ids, from the field `id`, go into the
// trail, and `follow` tells the services. Both happen also when the store ends the operation half-way, since
// what it has stored by then stays.
template <class T, class Create, class Follow>
void createEach(WebRequest& request, const std::string& root, std::vector<T> entities, int id, int noneCode,
                Create create, Follow follow) {
  const Stored stored = storeEach(entities.size(), [&](std::size_t i) { return create(entities[i]); });
  std::vector<T> created;
  std::string ids;
  for (const std::size_t i : stored.numbers) {
    const std::string text = entities[i].getValueString(id);
    ids += (ids.empty() ? "" : ",") + (text.empty() ? std::to_string(entities[i].getValueInt(id)) : text);
    created.push_back(std::move(entities[i]));
  }
  if (!stored.failure) answerDone(request, root, entities.size(), created, noneCode);
  if (!created.empty()) audit(request, AuditHelper::Created, ids);
  if (!created.empty() || !stored.failure) follow(request);
  if (stored.failure) std::rethrow_exception(stored.failure);
}

// Sends a task to its service when the operation has ended; a second one takes its place. The reply waits for
// the answer and takes its code and results, unless the task is made asynchronous.
ServiceTask& attach(WebRequest& request, int command, ptree parameter);
// The same with the body as parameter, or with what a synchronisation needs of it.
ServiceTask& attach(WebRequest& request, int command);

}  // namespace rest
