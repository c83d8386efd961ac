#include "data/access_group.h"

#include "data/access_level.h"
#include "data/user.h"
#include "data/user_group.h"

namespace quorvex::data {

const Fields& AccessGroup::fields() {
  static const Fields fields{
      {_ID, "ACSGRUID", Int32, "id", Short | Always},
      {_NAME, "NM", Text, "name", Short | Always, characters(48, "invalid length of name")},
      {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, "invalid length of description")},
      {_USERS, "", Relation, "users", 0, part<&AccessGroup::users_>(anyHeld, Brief)},
      {_USER_COUNT, "", Int32, "user_count", NoLoad | Always},
      {_USER_GROUPS, "", Relation, "user_groups", 0, part<&AccessGroup::userGroups_>()},
      {_ACCESS_LEVELS, "", Relation, "access_levels", 0, part<&AccessGroup::accessLevels_>()},
      {_USER_UID, "USRUID", Int32, "", NoLoad | NoSave | Joined}};
  return fields;
}

Value AccessGroup::getValue(int index) const {
  return index == _USER_COUNT ? Value(static_cast<std::int64_t>(users_.size())) : Entity::getValue(index);
}

void AccessGroup::save(ptree& tree, bool detail) const {
  write(tree, [&](const Field& field) { return detail || field.index != _USER_GROUPS; });
  if (!detail)
    saveList(tree, "user_groups", userGroups_,
             [](const UserGroup& group, ptree& node) { group.save(node, false, true); });
}

}  // namespace quorvex::data
