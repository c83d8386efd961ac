#include <future>

#include "requests.h"
#include "rest/access_group_handler.h"
#include "rest/access_level_handler.h"
#include "rest/user_handler.h"
#include "support/site_test.h"

namespace {

class Names : public SiteTest {};

TEST_F(Names, AreGivenToOneOfTwoWhoAskAtTheSameMoment) {
  UriDispatcher dispatcher;
  dispatcher.registerHandler(std::make_unique<AccessGroupHandler>());
  dispatcher.registerHandler(std::make_unique<AccessLevelHandler>());
  dispatcher.registerHandler(std::make_unique<UserHandler>());

  const auto bodyOf = [](const std::string& kind, int round, int request) {
    const std::string name = "\"name" + std::to_string(round) + "\"";
    if (kind != "User") return "{\"" + kind + "\": {\"name\": " + name + "}}";
    return R"({"User": {"user_group_id": {"id": 1}, "user_id": )" + std::to_string(round * 10 + request + 2) +
           ", \"login_id\": " + name + "}}";
  };
  for (const auto& [path, kind] : {std::pair("/api/access_groups", "AccessGroup"),
                                   {"/api/access_levels", "AccessLevel"},
                                   {"/api/users", "User"}})
    for (int round = 0; round < 10; ++round) {
      std::vector<std::future<int>> codes;
      for (int i = 0; i < 4; ++i)
        codes.push_back(std::async(std::launch::async, [&, i, path = path, kind = kind] {
          WebRequest request = requestOf(std::string("POST ") + path, bodyOf(kind, round, i));
          dispatcher.dispatch(request);
          return request.response.errorCode();
        }));
      int given = 0;
      for (auto& code : codes) given += code.get() == 0;
      EXPECT_EQ(given, 1) << path;
    }
}

}  // namespace
