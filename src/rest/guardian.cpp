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

bool always(const ptree&) {
  return true;
}

// Whether the body gives a user a permission, or takes one.
bool namesPermission(const ptree& body) {
  if (body.get_child_optional("User.permission")) return true;
  const auto rows = body.get_child_optional("UserCollection.rows");
  return rows && std::any_of(rows->begin(), rows->end(),
                             [](const auto& row) { return row.second.count("permission") != 0; });
}

// Paths are /api/CATEGORY/SUBCATEGORY/...
struct Rule {
  std::string_view category;
  std::string_view subCategory;  // "" for all
  bool post, put, del;
  bool (*concerns)(const ptree& body) = always;
};

constexpr Rule rules[] = {
    {"permissions", "", true, true, true},
    {"users", "", true, true, false, namesPermission},
    {"setting", "", false, true, true},
    {"setting", "wiegand_formats", true, true, true},
    {"setting", "blacklist", true, true, true},
    {"setting", "card_layouts", true, true, true},
    {"setting", "output_signals", true, true, true},
    {"setting", "alarm_messages", true, true, true},
    {"setting", "alarm_sounds", true, true, true},
    {"setting", "alarm_smtps", true, true, true},
    {"setting", "alarm_emails", true, true, true},
    {"setting", "quorvex", true, true, true},
};

std::string_view takeSegment(std::string_view& path) {
  path.remove_prefix(path.empty() ? 0 : 1);
  const std::string_view segment = path.substr(0, path.find('/'));
  path.remove_prefix(segment.size());
  return segment;
}

bool isProtected(const WebRequest& request) {
  std::string_view path = request.uri();
  takeSegment(path);
  const std::string_view category = takeSegment(path), subCategory = takeSegment(path);
  return std::any_of(std::begin(rules), std::end(rules), [&](const Rule& rule) {
    const WebRequest::Method method = request.methodType();
    const bool covered = (method == WebRequest::Post && rule.post) ||
                         (method == WebRequest::Put && rule.put) ||
                         (method == WebRequest::Delete && rule.del);
    return covered && rule.category == category &&
           (rule.subCategory.empty() || rule.subCategory == subCategory) && rule.concerns(request.json());
  });
}

}  // namespace

bool Guardian::permit(const WebRequest& request) {
  if (!request.session || request.session->userId().empty()) return false;
  return !isProtected(request) ||
         PermissionHelper::havePermissionId(connection(), request.session->userId(), {administrator});
}
