#include "rest/device_type_handler.h"

#include <fstream>

#include "handler_test.h"

namespace {

using DeviceTypes = HandlerTest<DeviceTypeHandler>;

void write(const std::string& path, const std::string& bytes) {
  std::ofstream(path) << bytes;
}

std::string trailer(const std::string& tag, const std::string& revision = "r1") {
  std::string bytes = tag + std::string("\x09\0\0\0\x01\x0A\xFF\0", 8) + revision;
  return bytes + std::string(48 - bytes.size(), '\0');
}

TEST_F(DeviceTypes, HaveFirmwareAndResourceFiles) {
  const std::string none = R"(0 {"FirmwareFileCollection":{"total":"0","rows":""}})";
  expect({{"GET /api/device_types", "", R"(0 {"DeviceTypeCollection":{"total":"12","rows":[{"id":"1",)"},
          {"GET /api/firmwares", "", none},
          {"POST /api/firmwares", "", "103"}});
  std::filesystem::create_directories("firmware/folder.bin");
  std::filesystem::create_directory("resource");
  expect({{"GET /api/firmwares", "", none}});

  const std::string longest(32, 'r');
  write("firmware/b.bin", "code" + trailer("FmTg"));
  write("firmware/a.bin.old", trailer("FmTg", longest));
  write("firmware/short.bin", trailer("FmTg").substr(1));
  write("firmware/other.img", trailer("FmTg"));
  write("firmware/c.bin", trailer("RsRc"));
  write("firmware/\xE4.bin", trailer("FmTg"));
  write("resource/c.bin", trailer("RsRc"));
  const auto row = [](const std::string& name, const std::string& revision) {
    return R"({"filename":")" + name + R"(","device_type":"9","version":"1.10.255","revision":")" + revision +
           "\"}";
  };
  expect({{"GET /api/firmwares", "",
           R"(0 {"FirmwareFileCollection":{"total":"2","rows":[)" + row("a.bin.old", longest) + "," +
               row("b.bin", "r1") + "]}}"},
          {"GET /api/resources", "",
           R"(0 {"ResourceFileCollection":{"total":"1","rows":[)" + row("c.bin", "r1") + "]}}"}});
  std::filesystem::remove_all("firmware");
  write("firmware", "");
  expect({{"GET /api/firmwares", "", "0"}});
}

}  // namespace
