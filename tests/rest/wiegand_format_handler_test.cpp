#include "rest/wiegand_format_handler.h"

#include "handler_test.h"

namespace {

// Device 10 reads cards by format 4.
class WiegandFormats : public HandlerTest<WiegandFormatHandler> {
 protected:
  WiegandFormats() {
    connection()->execute(
        "INSERT INTO T_WGDFMT (WGDFMUID, NM, LEN) VALUES (4, 'Own', 40), (5, 'Old', 26);"
        "INSERT INTO T_DEV (DEVID, NM, DEVTYPUID) VALUES (10, 'A', 1); INSERT INTO T_USR (USRID, PERMUID) "
        "VALUES "
        "('2', 2);"
        "INSERT INTO T_DEVWGD (DEVUID, WGDFMUID) VALUES (10, 4)");
  }
  std::string formats() { return stored("SELECT group_concat(WGDFMUID) FROM T_WGDFMT"); }
};

TEST_F(WiegandFormats, AreCreatedAndRead) {
  expect({
      {"POST /api/setting/wiegand_formats", "", "700"},
      {"POST /api/setting/wiegand_formats", R"({"WiegandFormat": {}})", "702"},
      {"POST /api/setting/wiegand_formats", R"({"WiegandFormat": {"id": 2, "name": "New"}})",
       R"(0 {"WiegandFormat":{"id":"6","name":"New","description":"","length":"0",)"},
      {"PUT /api/setting/wiegand_formats", "", "103"},
      {"POST /api/setting/wiegand_formats/4", "", "103"},
      {"GET /api/setting/wiegand_formats", "",
       R"(0 {"WiegandFormatCollection":{"total":"7","rows":[{"id":"0",)"},
      {"GET /api/setting/wiegand_formats/4", "", R"(0 {"WiegandFormat":{"id":"4","name":"Own",)"},
      {"GET /api/setting/wiegand_formats/9", "", R"(0 {"WiegandFormat":""})"},
  });
}

TEST_F(WiegandFormats, ReachTheDevicesThatUseThem) {
  const char* const longer = R"({"WiegandFormat": {"id": 2, "name": "Own", "length": 41}})";
  expect({
      {"PUT /api/setting/wiegand_formats/3", "", "106"},
      {"PUT /api/setting/wiegand_formats/4", "", "700"},
      {"PUT /api/setting/wiegand_formats/4", R"({"WiegandFormat": {}})", "702"},
      {"PUT /api/setting/wiegand_formats/9", longer, "800"},
      {"PUT /api/setting/wiegand_formats/5", longer, "0"},
      {"PUT /api/setting/wiegand_formats/4", longer, "0 117"},
  });
  EXPECT_EQ(stored("SELECT WGDFMUID FROM T_WGDFMT WHERE LEN = 41"), "4; 5");
}

TEST_F(WiegandFormats, AreDeleted) {
  const std::string all = "/api/setting/wiegand_formats/delete";
  const auto rows = [](const std::string& rows) {
    return R"({"WiegandFormatCollection": {"rows": [)" + rows + "]}}";
  };
  expect({
      {"DELETE /api/setting/wiegand_formats/3", "", "106"},
      {"POST " + all, "", "104"},
      {"PUT " + all, rows(""), "104"},
      {"GET " + all, rows(R"({"id": 4}, {"id": 2})"), "106"},
      {"DELETE " + all, rows(R"({"id": 4}, {})"), "1000"},
  });
  expect({{"GET " + all, rows(R"({"id": 4})"), "20"}, {"PATCH " + all, rows(R"({"id": 4})"), "20"}}, "2");
  EXPECT_EQ(formats(), "0,1,2,3,4,5");
  expect({{"GET " + all, rows(R"({"id": 4})"), "0"}, {"DELETE /api/setting/wiegand_formats/5", "", "0"}});
  EXPECT_EQ(formats(), "0,1,2,3");
  EXPECT_EQ(stored("SELECT DEVUID FROM T_DEVWGD"), "");
}

}  // namespace
