#include "rest/preference_handler.h"

#include "data/preference.h"
#include "database/preference_helper.h"
#include "database/user_helper.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::Preference;
using quorvex::database::UserHelper;
using Store = quorvex::database::PreferenceHelper;

namespace {

// The users that the request names: here "*" is no more than a user id.
Ids named(const WebRequest& request) {
  Ids ids = getId(request);
  require(!ids.empty(), 103);
  return ids;
}

void create(WebRequest& request) {
  const auto preference = load<Preference>(request, "Preference");
  require(!UserHelper::uidsOf(connection(), {preference.getValueString(Preference::_USER_ID)}).empty(), 201);
  require(Store::createPreference(connection(), preference), 800);
  answer(request, "Preference", preference, inShort);
}

void list(WebRequest& request) {
  const auto preferences = Store::getPreferences(connection(), named(request));
  answerList(request, "Preference", preferences.size(), preferences);
}

void show(WebRequest& request) {
  const auto preference = Store::getPreference(connection(), getIdFromUri(request));
  if (preference) return answer(request, "Preference", *preference);
  answer(request, "Preference", Preference(), [](auto&, ptree& tree) { Preference::getDefault(tree); });
}

void requireStored(const Ids& ids) {
  for (const std::string& id : ids) require(Store::stillExist(connection(), id), 608);
}

void update(WebRequest& request, const Ids& ids) {
  const auto preference = load<Preference>(request, "Preference", 702);
  requireStored(ids);
  require(Store::updatePreference(connection(), ids, preference), 800);
}

void updateOne(WebRequest& request) {
  update(request, {getIdFromUri(request)});
}

void updateMany(WebRequest& request) {
  update(request, named(request));
}

void remove(const Ids& ids) {
  requireStored(ids);
  require(Store::deletePreference(connection(), ids), 800);
}

void removeOne(WebRequest& request) {
  remove({getIdFromUri(request)});
}

void removeMany(WebRequest& request) {
  remove(named(request));
}

}  // namespace

void PreferenceHandler::assignMapper() {
  assign("/api/preferences", {create, list, updateMany, removeMany});
  assign("/api/preferences/\\w+", {400, show, updateOne, removeOne});
}
