#include <gtest/gtest.h>

#include "common/web_response_code.h"
#include "requests.h"

namespace {

using quorvex::parseJson;

TEST(WebRequest, ReadsTheQueryString) {
  const std::pair<const char*, std::map<std::string, std::string>> cases[] = {
      {"limit=10&offset=0&query=J%C3%B6rg+K", {{"limit", "10"}, {"offset", "0"}, {"query", "J\xC3\xB6rg K"}}},
      {"a=1&a=2&id=1&id=2+3", {{"a", "2"}, {"id", "1 2 3"}}},
      {"a=&b=2", {{"a", ""}, {"b", "2"}}},
      {"=5", {}},
      {"alone&a.b=1&q=a=b", {{"b", "1"}, {"q", "a=b"}}},
      {"plus=%2B&half=ab%4&none=ab%zz", {{"plus", "+"}, {"half", "ab"}, {"none", "ab"}}},
  };
  for (const auto& [text, parameters] : cases)
    EXPECT_EQ(requestOf(std::string("GET /api/users?") + text).getQueryParameters(), parameters) << text;
}

TEST(WebRequest, ReadsWhatNginxPasses) {
  const char* const parameters[] = {"HTTPS=on",
                                    "CONTENT_LENGTH=+12",
                                    "HTTP_QX_SESSION_ID=abc=",
                                    "REQUEST_METHOD=get",
                                    "DOCUMENT_URI=/api/x\nforged",
                                    "HTTPS=",
                                    "ODD",
                                    nullptr};
  WebRequest request;
  request.parse(parameters);
  EXPECT_TRUE(request.isHttps());
  EXPECT_EQ(request.contentLength(), 12);
  EXPECT_EQ(request.sessionId, "abc=");
  EXPECT_EQ(request.methodType(), WebRequest::Other);
  EXPECT_EQ(request.str(), "[WebRequest] get:/api/x?forged");

  const std::string longUri = "DOCUMENT_URI=/" + std::string(5000, 'x');
  const char* const longParameters[] = {longUri.c_str(), nullptr};
  request.parse(longParameters);
  EXPECT_EQ(request.str(), "[WebRequest] get:/" + std::string(199, 'x'));

  for (const char* length : {"x", "12x", "99999999999", "+"}) {
    const std::string parameter = std::string("CONTENT_LENGTH=") + length;
    const char* const odd[] = {parameter.c_str(), nullptr};
    request.parse(odd);
    EXPECT_GE(request.contentLength(), WebRequest::MAX_CONTENT_LENGTH) << length;
  }
}

TEST(WebResponse, WritesHeadersContentAndResult) {
  WebResponse response;
  response.setJsonContent(parseJson(R"({"Response": "old", "User": {"id": "1"}})"));
  response.setHeaderItem("qx-session-id", "abc=");
  response.addTaskResult(parseJson(R"({"count": "3", "Device": {"id": "2"}})"));
  response.setErrorCode(4);
  response.setTaskId(7);
  EXPECT_EQ(response.getHeader(),
            "Status: 200 OK\r\ncontent-type: application/json\r\nqx-session-id: abc=\r\n\r\n");
  EXPECT_EQ(parseJson(response.getContent()), parseJson(R"({
    "Response": {"task_id": "7", "code": "4", "link": "/help",
                 "message": "Synced Web Request is not respond in timeout period"},
    "User": {"id": "1"}, "Device": {"id": "2"}})"));
}

TEST(WebResponse, DerivesTheStatusFromTheCode) {
  const std::pair<int, int> cases[] = {{0, 200},     {9, 200},     {10, 401},     {12, 401},
                                       {20, 403},    {101, 400},   {800, 400},    {1000, 500},
                                       {65637, 400}, {66637, 500}, {196608, 500}, {-1, 500}};
  for (const auto& [code, status] : cases)
    EXPECT_EQ(quorvex::webservice::WebResponseCode::httpStatus(code), status) << code;
}

}  // namespace
