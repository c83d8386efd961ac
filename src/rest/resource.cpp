#include "rest/resource.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <sstream>

#include "common/logger.h"
#include "database/last_error.h"
#include "database/permission_helper.h"
#include "database/transaction.h"
#include "rest/web_session.h"

using namespace quorvex::database;
using quorvex::data::IJSONSerializable;
using quorvex::data::Query;
using quorvex::data::SortOrder;

namespace rest {
namespace {

Ids wordsOf(const std::string& text) {
  std::istringstream in(text);
  Ids words;
  for (std::string word; std::getline(in, word, ' ');)
    if (!word.empty()) words.push_back(word);
  return words;
}

std::optional<std::int64_t> numberIn(const std::string& text) {
  std::uint32_t number = 0;
  const char* const last = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), last, number);
  if (error != std::errc() || end != last) return std::nullopt;
  return number;
}

// "name" and "name:true" sort from the last to the first, "name:false" from the first to the last.
SortOrder orderOf(const std::string& word) {
  const std::size_t colon = word.find(':');
  std::string flag = colon == std::string::npos ? "true" : word.substr(word.rfind(':') + 1);
  std::transform(flag.begin(), flag.end(), flag.begin(), ::tolower);
  SortOrder order;
  order.setColumn(word.substr(0, colon));
  order.setDescending(flag == "true");
  return order;
}

// The first values of a body, without what nobody may read in the log.
ptree withoutSecrets(const ptree& tree, int& most) {
  ptree copy(tree.data());
  for (const auto& [key, child] : tree) {
    if (--most < 0) break;
    copy.push_back({key, isSecret(key) ? ptree("***") : withoutSecrets(child, most)});
  }
  return copy;
}

}  // namespace

void require(bool ok, int code) {
  if (ok) return;
  const LastError& error = *LastError::getInstance();
  throw Refusal(code, code == 800 && error.occured() ? error.message() : "");
}

const std::string& operatorOf(const WebRequest& request) {
  return request.session->userId();
}

bool isAdministrator(const WebRequest& request) {
  return PermissionHelper::havePermissionId(connection(), operatorOf(request), {1});
}

Operation passOn(int command) {
  return [command](WebRequest& request) { attach(request, command); };
}

Methods anyMethod(Operation operation) {
  return {operation, operation, operation, operation, operation};
}

Methods getOnly(Operation operation) {
  return {102, std::move(operation), 102, 102, 102};
}

Methods postOnly(Operation operation) {
  return {std::move(operation), 102, 102, 102, 102};
}

Methods postTask(int command) {
  return postOnly(passOn(command));
}

std::string getIdFromUri(const WebRequest& request) {
  return request.uri().substr(request.uri().rfind('/') + 1);
}

bool hasParameter(const WebRequest& request, const std::string& name) {
  return request.getQueryParameters().count(name) != 0;
}

std::string getParameter(const WebRequest& request, const std::string& name) {
  const auto found = request.getQueryParameters().find(name);
  return found == request.getQueryParameters().end() ? "" : found->second;
}

Ids getId(const WebRequest& request, const std::string& name) {
  return wordsOf(getParameter(request, name));
}

bool isAll(const Ids& ids) {
  return std::find(ids.begin(), ids.end(), "*") != ids.end();
}

std::int64_t toNumber(const std::string& id, int code) {
  const auto number = numberIn(id);
  require(number.has_value(), code);
  return *number;
}

Numbers toNumbers(const Ids& ids, int code) {
  Numbers numbers;
  for (const std::string& id : ids) numbers.push_back(toNumber(id, code));
  return numbers;
}

std::int64_t toRow(const std::string& id) {
  return numberIn(id).value_or(-1);
}

Numbers namedRows(const WebRequest& request) {
  Numbers rows;
  for (const std::string& id : getId(request)) rows.push_back(toRow(id));
  return rows;
}

Numbers chosen(const WebRequest& request, Find find) {
  return isAll(getId(request)) ? find(connection(), getListQuery(request).terms) : namedRows(request);
}

bool meansEverything(const WebRequest& request) {
  const Ids ids = getId(request);
  return ids.empty() || (isAll(ids) && getListQuery(request).terms.empty());
}

void requireAll(const Numbers& ids, Exists exists, int code) {
  for (const std::int64_t id : ids) require(exists(connection(), id), code);
}

ListQuery getListQuery(const WebRequest& request) {
  const auto count = [&](const char* name) {
    const std::int64_t number = numberIn(getParameter(request, name)).value_or(0);
    return number > INT_MAX ? 0 : static_cast<unsigned>(number);
  };
  ListQuery query;
  for (const std::string& word : wordsOf(getParameter(request, "query")))
    query.terms.push_back(patternOf(word));
  for (const std::string& word : wordsOf(getParameter(request, "order_by")))
    query.orders.push_back(orderOf(word));
  query.limit = count("limit");
  if (query.limit != 0) query.offset = count("offset");
  if (query.limit == 0 || query.limit > mostRows) query.limit = mostRows;
  const std::string group = getParameter(request, "group_id");
  if (!group.empty() && (query.group = toRow(group)) == 0) query.group = -1;
  return query;
}

std::optional<Query> findQuery(const WebRequest& request, const char* root) {
  Query query;
  if (!IJSONSerializable::deserialize(root, query, request.json())) return std::nullopt;
  if (query.getLimit() <= 0) query.setValue(Query::_OFFSET, 0);
  if (query.getLimit() <= 0 || query.getLimit() > mostRows) query.setValue(Query::_LIMIT, mostRows);
  return query;
}

Query loadQuery(const WebRequest& request) {
  const auto query = findQuery(request);
  require(query.has_value(), 103);
  return *query;
}

Operation onItem(NamedOperation operation) {
  return [operation](WebRequest& request) {
    const std::string id = getIdFromUri(request);
    operation(request, {id}, id);
  };
}

Operation listOf(ListOperation list) {
  return [list](WebRequest& request) { list(request, getListQuery(request)); };
}

Operation searchOf(SearchOperation search) {
  return [search](WebRequest& request) { search(request, loadQuery(request)); };
}

void load(const ptree& body, const std::string& root, int emptyCode, IJSONSerializable& entity) {
  if (!IJSONSerializable::deserialize(root.c_str(), entity, body)) {
    constexpr std::size_t enough = 4096;  // the log must not grow as fast as a browser can send
    int values = 1000;
    // A body that is a plain value cannot be written as JSON again.
    const std::string text =
        body.data().empty() ? quorvex::writeJson(withoutSecrets(body, values)) : "no object";
    log(Error, "DBG") << "failed to parse json : " << text.substr(0, enough);
    throw Refusal(IJSONSerializable::errorLogic_ ? 701 : 700);
  }
  if (emptyCode != 0) require(!body.get_child(root).empty(), emptyCode);
}

void audit(const WebRequest& request, AuditHelper::Change change, const std::string& ids) {
  noteAudit(AuditHelper::create(connection(), operatorOf(request), change, ids, request.json()));
}

void audit(const WebRequest& request, AuditHelper::Change change, const std::string& target,
           const std::string& ids) {
  noteAudit(AuditHelper::create(connection(), operatorOf(request), change, target, ids));
}

Stored storeEach(std::size_t count, const std::function<bool(std::size_t number)>& create) {
  constexpr std::size_t portion = 100;
  Stored stored;
  std::size_t next = 0;
  const auto storePortion = [&] {
    Transaction transaction(connection());
    std::vector<std::size_t> numbers;
    try {
      // On a full disk the engine takes back the portion by itself.
      for (const std::size_t end = std::min(next + portion, count);
           next < end && connection()->inTransaction(); ++next)
        if (create(next)) numbers.push_back(next);
    } catch (...) {
      stored.failure = std::current_exception();  // those before it stay
    }
    if (transaction.finish(connection()->inTransaction()))
      stored.numbers.insert(stored.numbers.end(), numbers.begin(), numbers.end());
  };
  try {
    while (next < count && !stored.failure) {
      if (next > 0) letOthersWrite(connection());
      storePortion();
    }
  } catch (...) {
    stored.failure = std::current_exception();
  }
  return stored;
}

void noteAudit(bool written) {
  if (!written) log(Warning, "SYS") << "the audit trail lacks a change";
}

ServiceTask& attach(WebRequest& request, int command, ptree parameter) {
  request.task = ServiceTask::createTask(command, std::move(parameter));
  request.task->setSync(true);
  return *request.task;
}

ServiceTask& attach(WebRequest& request, int command) {
  if (!isSynchronisation(command)) return attach(request, command, request.json());
  // What has changed is in the stores. The task may wait for a while, and keeps no pictures and fingerprints.
  ptree options;
  for (const char* key : {"DeviceCollection", "SyncOption", "SyncHelper"})
    if (const auto child = request.json().get_child_optional(key)) options.add_child(key, *child);
  return attach(request, command, std::move(options));
}

}  // namespace rest
