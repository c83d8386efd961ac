#include "database/wiegand_helper.h"

#include <algorithm>

#include "database/due_settings.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::WiegandFormat;

namespace {

constexpr int wiegandBlock = 0x2000;

Statement devicesWith(Connection* connection, const WiegandHelper::Ids& formats) {
  Statement devices(connection);
  devices << "SELECT DEVUID FROM T_DEVWGD WHERE WGDFMUID IN " << formats;
  return devices;
}

}  // namespace

bool WiegandHelper::insertWiegandFormat(Connection* connection, WiegandFormat& format) {
  const LastErrorHelper errors;
  format.reset(WiegandFormat::_FORMAT_ID);
  if (!Columns(format).set("WGDFMUID", Cell()).insert(connection, "T_WGDFMT")) return false;
  format.setValue(WiegandFormat::_FORMAT_ID, lastInsertId(connection));
  return true;
}

bool WiegandHelper::updateWiegandFormat(Connection* connection, const WiegandFormat& format) {
  const LastErrorHelper errors;
  const std::int64_t id = format.getValueInt(WiegandFormat::_FORMAT_ID);
  Transaction transaction(connection);
  Statement update(connection), users(connection);
  update << "UPDATE T_WGDFMT SET " << Columns(format) << " WHERE WGDFMUID = " << id;
  users << "DEVID IN (" << devicesWith(connection, {id}) << ")";
  if (!update.run()) return false;
  if (!update.changed()) return LastError::refuse("There is no such Wiegand format.");
  return transaction.finish(addDueSettings(connection, users, wiegandBlock, ""));
}

bool WiegandHelper::deleteWiegandFormat(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  if (std::any_of(ids.begin(), ids.end(), isPredefined)) return false;
  Transaction transaction(connection);
  // There is nothing left to send them.
  for (const std::uint32_t device : devicesWith(connection, ids).list<std::uint32_t>())
    if (!removeDueSettings(connection, device, wiegandBlock, getDueSettings(connection, device).edits))
      return false;
  Statement settings(connection), formats(connection);
  settings << "DELETE FROM T_DEVWGD WHERE WGDFMUID IN " << ids;
  formats << "DELETE FROM T_WGDFMT WHERE WGDFMUID IN " << ids;
  return transaction.finish(settings.run() && formats.run());
}

std::vector<WiegandFormat> WiegandHelper::getWiegandFormats(Connection* connection) {
  const LastErrorHelper errors;
  std::vector<WiegandFormat> formats;
  Statement rows(connection);
  rows << "SELECT * FROM T_WGDFMT ORDER BY WGDFMUID";
  rows.each([&](const Row& row) { formats.push_back(entityOf<WiegandFormat>(row)); });
  return formats;
}

WiegandFormat WiegandHelper::getWiegandFormat(Connection* connection, std::int64_t id) {
  const LastErrorHelper errors;
  const std::optional<Row> row =
      (Statement(connection) << "SELECT * FROM T_WGDFMT WHERE WGDFMUID = " << id).first();
  return row ? entityOf<WiegandFormat>(*row) : WiegandFormat();
}

}  // namespace quorvex::database
