#include "rest/access_level_handler.h"

#include "data/access_level.h"
#include "database/access_level_helper.h"
#include "database/transaction.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::AccessLevel;
using quorvex::database::Transaction;
using Store = quorvex::database::AccessLevelHelper;

namespace {

// Within the transaction of the change, or another request could take the name after the test.
void requireFreeName(const AccessLevel& level, std::int64_t except) {
  const std::string name = level.getValueString(AccessLevel::_NAME);
  require(!level.isSet(AccessLevel::_NAME) || !Store::isDuplicatedName(connection(), name, except), 652);
}

void create(WebRequest& request) {
  AccessLevel level = load<AccessLevel>(request, "AccessLevel");
  Transaction transaction(connection());
  requireFreeName(level, -1);
  require(transaction.finish(Store::createAccessLevel(connection(), level)), 800);
  answer(request, "AccessLevel", level, inShort);
  attach(request, TASK_SYNC_ACCESS_LEVEL);
}

void list(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto levels =
      Store::getAccessLevels(connection(), query.terms, query.offset, query.limit, total, query.orders);
  answerList(request, "AccessLevel", total, levels);
}

void show(WebRequest& request) {
  const auto level = Store::getAccessLevel(connection(), toRow(getIdFromUri(request)));
  require(level != nullptr, 30);
  answer(request, "AccessLevel", *level);
}

// Only ever changes one level, although "id" may name several.
void update(WebRequest& request, const Numbers& ids) {
  const auto level = load<AccessLevel>(request, "AccessLevel", 702);
  require(ids.size() < 2, 652);
  require(!ids.empty(), 800);
  Transaction transaction(connection());
  requireFreeName(level, ids.front());
  requireAll(ids, Store::stillExist, 30);
  require(transaction.finish(Store::updateAccessLevels(connection(), ids, level)), 800);
  attach(request, TASK_SYNC_ACCESS_LEVEL);
}

void updateOne(WebRequest& request) {
  update(request, {toRow(getIdFromUri(request))});
}

void updateMany(WebRequest& request) {
  require(!getId(request).empty(), 103);
  update(request, chosen(request, Store::getAccessLevelIds));
}

void remove(WebRequest& request, const Numbers& ids) {
  requireAll(ids, Store::stillExist, 30);
  require(Store::deleteAccessLevel(connection(), ids), 800);
  attach(request, TASK_SYNC_ACCESS_LEVEL);
}

void removeOne(WebRequest& request) {
  remove(request, {toRow(getIdFromUri(request))});
}

void removeMany(WebRequest& request) {
  if (!meansEverything(request)) return remove(request, chosen(request, Store::getAccessLevelIds));
  require(Store::deleteAllAccessLevel(connection()), 800);
  attach(request, TASK_SYNC_ACCESS_LEVEL);
}

}  // namespace

void AccessLevelHandler::assignMapper() {
  assign("/api/access_levels", {create, list, updateMany, removeMany});
  assign("/api/access_levels/\\d+", {400, show, updateOne, removeOne});
}
