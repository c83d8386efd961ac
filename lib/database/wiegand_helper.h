#pragma once

#include "data/wiegand_format.h"
#include "database/statement.h"

namespace quorvex::database {

// The store of Wiegand formats. Some are predefined: callers refuse to change or delete them.
class WiegandHelper {
 public:
  using Ids = std::vector<std::int64_t>;

  static bool isPredefined(std::int64_t id) { return id >= 0 && id <= 3; }

  // Writes the new id into the format.
  [[nodiscard]] static bool insertWiegandFormat(Connection* connection, data::WiegandFormat& format);
  // Changes what is set. The devices that use the format still have to take it. False when there is none.
  [[nodiscard]] static bool updateWiegandFormat(Connection* connection, const data::WiegandFormat& format);
  // With the Wiegand settings of the devices that use them. False when one is predefined.
  [[nodiscard]] static bool deleteWiegandFormat(Connection* connection, const Ids& ids);

  static std::vector<data::WiegandFormat> getWiegandFormats(Connection* connection);
  // Empty when there is none.
  static data::WiegandFormat getWiegandFormat(Connection* connection, std::int64_t id);
};

}  // namespace quorvex::database
