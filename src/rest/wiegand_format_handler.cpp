#include "rest/wiegand_format_handler.h"

#include "data/device.h"
#include "data/wiegand_format.h"
#include "database/wiegand_helper.h"
#include "rest/device_handler.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::data::WiegandFormat;
using Store = quorvex::database::WiegandHelper;

namespace {

void create(WebRequest& request) {
  auto format = load<WiegandFormat>(request, "WiegandFormat", 702);
  const bool stored = Store::insertWiegandFormat(connection(), format);
  answer(request, "WiegandFormat", format);
  require(stored, 800);
}

void list(WebRequest& request) {
  const auto formats = Store::getWiegandFormats(connection());
  answerList(request, "WiegandFormat", formats.size(), formats, inFull, Keep);
}

// One that doesn't exist must not look like format 0.
void show(WebRequest& request) {
  const auto format = Store::getWiegandFormat(connection(), toNumber(getIdFromUri(request)));
  answer(request, "WiegandFormat", format, [](const WiegandFormat& format, ptree& tree) {
    if (format.isSet(WiegandFormat::_FORMAT_ID)) format.save(tree);
  });
}

std::int64_t own(const std::string& id) {
  const std::int64_t number = toNumber(id);
  require(!Store::isPredefined(number), 106);
  return number;
}

void update(WebRequest& request) {
  const std::int64_t id = own(getIdFromUri(request));
  auto format = load<WiegandFormat>(request, "WiegandFormat", 702);
  format.setValue(WiegandFormat::_FORMAT_ID, id);
  require(Store::updateWiegandFormat(connection(), format), 800);
  DeviceHandler::sendDueSettings(quorvex::data::Device::WiegandBlock);
}

void removeOne(WebRequest& request) {
  require(Store::deleteWiegandFormat(connection(), {own(getIdFromUri(request))}), 800);
}

// Takes every method, and so must ask by itself who may do this.
void removeMany(WebRequest& request) {
  require(isAdministrator(request), 20);
  const auto rows = request.json().get_child_optional("WiegandFormatCollection.rows");
  require(rows && !rows->empty(), 104);
  Numbers ids;
  for (const auto& [key, row] : *rows) ids.push_back(own(row.get("id", "")));
  if (!Store::deleteWiegandFormat(connection(), ids)) throw Refusal(800);
}

}  // namespace

void WiegandFormatHandler::assignMapper() {
  assign("/api/setting/wiegand_formats", {create, list});
  assign("/api/setting/wiegand_formats/\\d+", {103, show, update, removeOne});
  assign("/api/setting/wiegand_formats/delete", anyMethod(removeMany));
}
