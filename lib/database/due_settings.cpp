#include "database/due_settings.h"

#include <set>

#include "common/logger.h"
#include "database/device_helper.h"
#include "database/last_error.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::Device;
using data::Field;

namespace {

const Sql dueBlocks{"(D.CFGDUE & IFNULL(T.JSNMSK, 0) & ~" + std::to_string(Device::ReadOnlyBlocks) + ")"};
const Sql typedDevices{"T_DEV D JOIN T_DEVTYP T ON T.DEVTYPUID = D.DEVTYPUID"};

template <class Wanted>
bool addFields(Connection* connection, std::uint32_t device, const Device& values, Wanted wanted) {
  int blocks = 0;
  std::string fields;
  for (const Field& field : Device::fields().rows()) {
    if (!Device::blockOf(field) || !values.isSet(field.index) || !wanted(field)) continue;
    blocks |= Device::blockOf(field);
    fields += field.json + " ";
  }
  Statement that(connection);
  that << "DEVID = " << device;
  return blocks == 0 || addDueSettings(connection, that, blocks, fields);
}

bool differ(const Device& one, const Device& other, const Field& field) {
  if (const data::Part* part = field.part()) {
    ptree first, second;
    part->save(one, first, *part);
    part->save(other, second, *part);
    return first != second;
  }
  return one.getValueInt(field.index) != other.getValueInt(field.index) ||
         one.getValueString(field.index) != other.getValueString(field.index);
}

bool store(Connection* connection, std::uint32_t device, const Device& values) {
  try {
    return DeviceHelper::updateDevice(connection, {device}, values, false);
  } catch (const std::exception& e) {
    log(Error, "SYS") << "error : " << e.what();
    return false;
  }
}

// What the terminal tells and the site has otherwise makes the block due, but only once, until it tells
// something else: some terminals tell only those slaves that answer.
bool addOnce(Connection* connection, const Statement& device, int block, const Sql& lastTold,
             const std::string& told) {
  Statement differs(connection), note(connection);
  differs << device << " AND " << lastTold << " <> " << told;
  note << "UPDATE T_DEV SET " << lastTold << " = " << told << " WHERE " << device;
  return (told.empty() || addDueSettings(connection, differs, block, "")) && note.run();
}

// Called before what the terminal says of its line is stored: the site's mode and rate are those with which
// its slaves answer.
bool addSlaves(Connection* connection, std::uint32_t device, Device& values) {
  if (!values.isSet(Device::_SLAVE_DEVICES)) return true;
  std::set<std::uint32_t> told;
  for (const data::DevicePtr& slave : values.getSlaveDevices())
    told.insert(slave->getValueInt(Device::_DEVICE_ID));
  const auto textOf = [](const auto& ids) {
    std::string text;
    for (const std::uint32_t id : ids) text += std::to_string(id) + " ";
    return text;
  };
  const std::string its = textOf(told), known = textOf(DeviceHelper::getSlaveDeviceIds(connection, device));
  Statement master(connection);  // a block without a rate cannot be sent
  master << "DEVID = " << device << " AND (RS4BRT IS NOT NULL";
  if (values.isSet(Device::_BAUDRATE)) master << " OR CFGSET IS NOT NULL";
  return addOnce(connection, master << ")", Device::Rs485Block, {"TLDSLV"},
                 its == known ? "" : its + "for " + known);
}

}  // namespace

bool DueSettings::has(const Field& field) const {
  return (Device::blockOf(field) & blocks) &&
         (!fields || fields->find(" " + field.json + " ") != std::string::npos);
}

DueSettings getDueSettings(Connection* connection, std::uint32_t device) {
  Statement due(connection);
  due << "SELECT " << dueBlocks << " AS DUE, D.CFGEDT, D.CFGSET FROM " << typedDevices
      << " WHERE D.DEL = 'N' AND D.DEVID = " << device;
  const std::optional<Row> row = due.first();
  if (!row) return {};
  DueSettings found{row->get<std::uint32_t>("DUE"), row->get<std::int64_t>("CFGEDT"), std::nullopt};
  if (!row->isNull("CFGSET")) found.fields = row->get<std::string>("CFGSET");
  return found;
}

std::vector<std::uint32_t> getDevicesWithDueSettings(Connection* connection, std::uint32_t blocks) {
  Statement devices(connection);
  devices << "SELECT DEVID FROM T_DEV WHERE DEL = 'N' AND CFGDUE & " << blocks << " ORDER BY DEVID";
  return devices.list<std::uint32_t>();
}

std::vector<std::uint32_t> getDevicesWithDueSettings(Connection* connection,
                                                     const std::vector<std::uint32_t>& devices) {
  Statement due(connection);
  due << "SELECT D.DEVID FROM " << typedDevices << " WHERE D.DEL = 'N' AND " << dueBlocks
      << " <> 0 AND D.DEVID IN " << devices << " ORDER BY D.DEVID";
  return due.list<std::uint32_t>();
}

bool addDueSettings(Connection* connection, const Statement& condition, int blocks,
                    const std::string& fields) {
  Statement update(connection);
  update << "UPDATE T_DEV SET CFGDUE = CFGDUE | " << blocks << ", CFGEDT = CFGEDT + 1, CFGSET = CFGSET || "
         << fields << " WHERE DEL = 'N' AND " << condition;
  return update.run();
}

// Browsers send back whole sections, with 0 for all that the terminal has not told yet. What comes back as it
// was shown is then no edit.
bool addEditedSettings(Connection* connection, std::uint32_t device, const Device& values) {
  if (!getDueSettings(connection, device).fields)
    return addFields(connection, device, values, [](const Field&) { return true; });
  ptree tree;
  if (const data::DevicePtr stored = DeviceHelper::getDevice(connection, device)) stored->save(tree);
  const Device shown = data::fromJson<Device>(tree);
  return addFields(connection, device, values,
                   [&](const Field& field) { return differ(shown, values, field); });
}

// Its network and its line are registered as they were found, which is not how they should be.
bool addFirstSettings(Connection* connection, std::uint32_t device, const Device& values) {
  return addFields(connection, device, values, [](const Field& field) {
    return !(Device::blockOf(field) & (Device::LanBlock | Device::Rs485Block));
  });
}

bool removeDueSettings(Connection* connection, std::uint32_t device, std::uint32_t blocks,
                       std::int64_t edits) {
  const LastErrorHelper errors;
  Statement update(connection);
  update << "UPDATE T_DEV SET CFGDUE = CFGDUE & ~" << blocks << " WHERE DEVID = " << device
         << " AND CFGEDT = " << edits;
  return update.run();
}

bool forgetWhatItTold(Connection* connection, std::uint32_t device) {
  Statement update(connection);
  return (update << "UPDATE T_DEV SET TLDSLV = '', TLDOPR = '' WHERE DEVID = " << device).run();
}

bool storeOwnSettings(Connection* connection, std::uint32_t device, Device values,
                      const std::string& strangers) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  const bool tellsOperators = values.isSet(Device::_ADMIN_USERS);
  if (!addSlaves(connection, device, values)) return false;
  const DueSettings due = getDueSettings(connection, device);
  values.reset(Device::_SLAVE_DEVICES);  // the site decides which devices it has
  for (const Field& field : Device::fields().rows())
    if (due.has(field)) values.reset(field.index);

  if (!store(connection, device, values))
    for (const Field& field : Device::fields().rows()) {
      if (!values.isSet(field.index)) continue;
      Device alone = values;
      for (const Field& other : Device::fields().rows())
        if (other.index != field.index) alone.reset(other.index);
      if (!store(connection, device, alone))
        log(Warning, "SYS") << "failed to store the configuration of device " << device << ": " << field.json;
    }
  Statement told(connection), itself(connection);
  told << "UPDATE T_DEV SET CFGSET = NULL WHERE DEVID = " << device;
  itself << "DEVID = " << device;
  return transaction.finish(
      told.run() &&
      (!tellsOperators || addOnce(connection, itself, Device::AuthenticationBlock, {"TLDOPR"}, strangers)));
}

}  // namespace quorvex::database
