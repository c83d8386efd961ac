#include "data/json_serializable.h"

#include "common/logger.h"
#include "data/data_exception.h"

namespace quorvex::data {

thread_local bool IJSONSerializable::errorLogic_ = false;

bool IJSONSerializable::deserialize(const char* name, IJSONSerializable& object, const ptree& tree) {
  errorLogic_ = false;
  const auto child = tree.get_child_optional(name);
  if (!child) return false;
  try {
    object.load(*child);
    return true;
  } catch (const DataException& e) {
    log(Error, "SYS") << "refused " << name << ": " << e.errorCode() << ' ' << e.what();
    throw;
  } catch (const std::logic_error& e) {
    errorLogic_ = true;
    log(Error, "SYS") << e.what();
  } catch (const std::exception& e) {
    log(Error, "SYS") << e.what();
  }
  return false;
}

bool IJSONSerializable::deserialize(const char* name, IJSONSerializable& object, const std::string& text) {
  ptree tree;
  try {
    tree = parseJson(text);
  } catch (const std::exception& e) {
    errorLogic_ = false;
    log(Error, "SYS") << e.what();
    return false;
  }
  return deserialize(name, object, tree);
}

}  // namespace quorvex::data
