#pragma once

#include <string>

#include "common/json_file.h"

namespace quorvex::data {

class IJSONSerializable {
 public:
  virtual ~IJSONSerializable() = default;

  virtual void load(const ptree& tree) = 0;
  virtual void save(ptree& tree) const = 0;
  virtual void saveMandatory(ptree& tree) const = 0;  // the short form, for use inside another entity

  // Loads the object from the member of that name ("User", or a dotted path). Only a DataException passes;
  // any other failure is logged and false.
  static bool deserialize(const char* name, IJSONSerializable& object, const ptree& tree);
  static bool deserialize(const char* name, IJSONSerializable& object, const std::string& text);

  // Whether this thread's last failure was a fault of the program's and not of the text.
  static thread_local bool errorLogic_;
};

}  // namespace quorvex::data
