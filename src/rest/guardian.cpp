#include "rest/guardian.h"

#include <algorithm>
#include <string_view>

#include "database/connection_manager.h"
#include "database/permission_helper.h"
#include "rest/web_request.h"
#include "rest/web_session.h"

using quorvex::ptree;
using namespace quorvex::database;

namespace {

constexpr int administrator = 1;

// Whether the body gives a user a permission, or takes one.
bool namesPermission(const ptree& body) {
  if (body.get_child_optional("User.permission")) return true;
  const auto rows = body.get_child_optional("UserCollection.rows");
  return rows && std::any_of(rows->begin(), rows->end(),
                             [](const auto& row) { return row.second.count("permission") != 0; });
}

// Paths are /api/CATEGORY/... Every operator may change what belongs to these categories; all others are for
// administrators alone.
constexpr std::string_view open[] = {"access_groups", "access_levels",  "alerts",       "cards",
                                     "dashboard",     "device_groups",  "device_types", "devices",
                                     "door_groups",   "doors",          "event_types",  "events",
                                     "firmwares",     "holiday_groups", "notices",      "pending_request",
                                     "quorvex",       "resources",      "schedules",    "trigger_actions",
                                     "user_groups",   "users"};

std::string_view takeSegment(std::string_view& path) {
  path.remove_prefix(path.empty() ? 0 : 1);
  const std::string_view segment = path.substr(0, path.find('/'));
  path.remove_prefix(segment.size());
  return segment;
}

bool isProtected(const WebRequest& request) {
  const WebRequest::Method method = request.methodType();
  if (method != WebRequest::Post && method != WebRequest::Put && method != WebRequest::Delete) return false;
  std::string_view path = request.uri();
  takeSegment(path);
  const std::string_view category = takeSegment(path);
  if (category == "users" && method != WebRequest::Delete && namesPermission(request.json())) return true;
  // This only reads the log's settings again.
  if (method == WebRequest::Post && category == "setting" && takeSegment(path) == "log_config") return false;
  return std::find(std::begin(open), std::end(open), category) == std::end(open);
}

}  // namespace

bool Guardian::permit(const WebRequest& request) {
  if (!request.session || request.session->userId().empty()) return false;
  return !isProtected(request) ||
         PermissionHelper::havePermissionId(connection(), request.session->userId(), {administrator});
}
