#include "data/permission.h"

#include "data/user.h"

namespace quorvex::data {

const Fields& Permission::fields() {
  static const Fields fields{
      {_ID, "PERMUID", Int32, "id", Short | Always},
      {_NAME, "NM", Text, "name", Short, characters(48, "invalid length of name")},
      {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, "invalid length of description")},
      {_OPERATORS, "", Relation, "operators", 0, part<&Permission::operators_>(anyHeld, Brief)},
      {_PERMISSION_ITEMS, "PERMITM", Text, "permission_items", NoLoad | NoSave}};
  return fields;
}

void Permission::load(const ptree& tree) {
  Entity::load(tree);
  if (const auto items = tree.get_child_optional("permission_items"))
    setValue(_PERMISSION_ITEMS, Value(items->empty() ? "" : writeJson(*items)));
}

void Permission::save(ptree& tree) const {
  Entity::save(tree);
  const std::string items = getValueString(_PERMISSION_ITEMS);
  if (!items.empty()) tree.put_child("permission_items", parseJson(items));
}

}  // namespace quorvex::data
