#pragma once

#include "data/entity.h"

namespace quorvex::data {

class User;

// An operator role. Its items are the browser's own document: kept and given back, never read here.
class Permission : public EntityOf<Permission> {
 public:
  enum : int { _ID, _NAME, _DESCRIPTION, _OPERATORS, _PERMISSION_ITEMS };
  static const Fields& fields();

  using Entity::save;
  void load(const ptree& tree) override;
  void save(ptree& tree) const override;

  std::vector<std::shared_ptr<User>>& getOperators() { return operators_; }

 private:
  std::vector<std::shared_ptr<User>> operators_;
};
using PermissionPtr = std::shared_ptr<Permission>;

}  // namespace quorvex::data
