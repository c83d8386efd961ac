#include "rest/access_group_handler.h"

#include "common/configuration.h"
#include "data/access_group.h"
#include "data/access_level.h"
#include "database/access_group_helper.h"
#include "database/transaction.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::AccessGroup;
using quorvex::data::AccessLevel;
using quorvex::database::Transaction;
using Store = quorvex::database::AccessGroupHelper;

namespace {

// Terminals keep with each user the groups that reach him, so users who have come or gone are sent too.
void synchronise(WebRequest& request) {
  const bool withUsers = quorvex::Configuration::instance().sendsUsers();
  attach(request, withUsers ? TASK_SYNC_USER_ACCESS_GROUP : TASK_SYNC_ACCESS_GROUP);
}

// Terminals that let everybody pass know no access groups.
void checkAccessLevels(AccessGroup group) {
  Numbers levels;
  for (const auto& level : group.getAccessLevels())
    if (level->isSet(AccessLevel::_ID)) levels.push_back(level->getValueInt(AccessLevel::_ID));
  require(!Store::includedFullAccessDevice(connection(), levels), 650);
}

void create(WebRequest& request) {
  AccessGroup group = load<AccessGroup>(request, "AccessGroup");
  checkAccessLevels(group);
  require(group.isSet(AccessGroup::_NAME), 653);
  Transaction transaction(connection());  // or another request could take the name after the test
  require(!Store::isDuplicatedName(connection(), group.getValueString(AccessGroup::_NAME)), 652);
  require(transaction.finish(Store::createAccessGroup(connection(), group)), 800);
  answer(request, "AccessGroup", group, inShort);
  synchronise(request);
}

void list(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto groups =
      Store::getAccessGroups(connection(), query.terms, query.offset, query.limit, total, query.orders);
  answerList(request, "AccessGroup", total, groups,
             [](const AccessGroup& group, ptree& row) { group.save(row, false); });
}

void show(WebRequest& request) {
  const auto group = Store::getAccessGroup(connection(), toRow(getIdFromUri(request)));
  require(group != nullptr, 30);
  answer(request, "AccessGroup", *group);
}

void update(WebRequest& request, const Numbers& ids) {
  const auto group = load<AccessGroup>(request, "AccessGroup", 702);
  Transaction transaction(connection());
  requireAll(ids, Store::stillExist, 30);
  checkAccessLevels(group);
  if (group.isSet(AccessGroup::_NAME) && !ids.empty()) {
    const std::string name = group.getValueString(AccessGroup::_NAME);
    require(ids.size() == 1 && !Store::isDuplicatedName(connection(), name, ids.front()), 652);
  }
  require(transaction.finish(Store::updateAccessGroups(connection(), ids, group)), 800);
  synchronise(request);
}

void updateOne(WebRequest& request) {
  update(request, {toRow(getIdFromUri(request))});
}

void updateMany(WebRequest& request) {
  require(!getId(request).empty(), 103);
  update(request, chosen(request, Store::getAccessGroupIds));
}

// Doors lose a deleted group as one that may approve entries.
void finishRemoval(WebRequest& request) {
  post(TASK_SYNC_DOOR);
  synchronise(request);
}

void remove(WebRequest& request, const Numbers& ids) {
  requireAll(ids, Store::stillExist, 30);
  require(Store::deleteAccessGroup(connection(), ids), 800);
  finishRemoval(request);
}

void removeOne(WebRequest& request) {
  remove(request, {toRow(getIdFromUri(request))});
}

void removeMany(WebRequest& request) {
  if (!getId(request).empty()) return remove(request, chosen(request, Store::getAccessGroupIds));
  require(Store::deleteAllAccessGroup(connection()), 800);
  finishRemoval(request);
}

}  // namespace

void AccessGroupHandler::assignMapper() {
  assign("/api/access_groups", {create, list, updateMany, removeMany});
  assign("/api/access_groups/\\d+", {400, show, updateOne, removeOne});
}
