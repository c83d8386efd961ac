#include "rest/device_type_handler.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "common/charset.h"
#include "common/configuration.h"
#include "common/qx2_records.h"
#include "database/device_helper.h"
#include "rest/resource.h"

using namespace rest;
using quorvex::Configuration;
using quorvex::database::DeviceHelper;

namespace {

void listTypes(WebRequest& request) {
  const auto types = DeviceHelper::getDeviceTypes(connection());
  answerList(request, "DeviceType", types.size(), types, inFull, Keep);
}

struct File {
  std::string name;
  QX2FileTrailer trailer;
};

void save(const File& file, ptree& row) {
  const auto& [tag, type, major, minor, patch, revision] = file.trailer;
  row.put("filename", file.name);
  row.put("device_type", type);
  row.put("version", std::to_string(major) + "." + std::to_string(minor) + "." + std::to_string(patch));
  row.put("revision", revision);
}

// With any other name in it, browsers could not read the list.
bool isUtf8(const std::string& name) {
  try {
    quorvex::charset::converter("UTF-8", "UTF-8").convert(name);
    return true;
  } catch (const std::runtime_error&) {
    return false;
  }
}

// The files with that tag, by name. Of each only the end is read.
std::vector<File> filesIn(const std::string& directory, const std::string& tag) {
  std::vector<File> files;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(directory, error)) {
    const std::string name = entry.path().filename();
    std::string end(QX2FileTrailer::SIZE, '\0');
    if (name.find(".bin") == std::string::npos || !isUtf8(name) || !entry.is_regular_file(error) ||
        !std::ifstream(entry.path(), std::ios::binary)
             .seekg(-static_cast<int>(end.size()), std::ios::end)
             .read(end.data(), end.size()))
      continue;
    File file{name, QX2FileTrailer::read(end)};
    if (file.trailer.tag == tag) files.push_back(std::move(file));
  }
  std::sort(files.begin(), files.end(), [](const File& a, const File& b) { return a.name < b.name; });
  return files;
}

Methods filesOf(std::string (Configuration::*directory)() const, const char* tag, const char* root) {
  return {103, [=](WebRequest& request) {
            const std::string path = (Configuration::instance().*directory)();
            std::error_code error;
            if (std::filesystem::is_regular_file(path, error))
              return;  // which is not the same as an empty directory
            const auto files = filesIn(path, tag);
            answerList(request, root, files.size(), files, save, Keep);
          }};
}

}  // namespace

void DeviceTypeHandler::assignMapper() {
  assign("/api/device_types", {103, listTypes});
  assign("/api/firmwares",
         filesOf(&Configuration::firmwareDirectory, QX2FileTrailer::FIRMWARE, "FirmwareFile"));
  assign("/api/resources",
         filesOf(&Configuration::resourceDirectory, QX2FileTrailer::RESOURCE, "ResourceFile"));
}
