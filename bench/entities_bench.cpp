// Reads a list of users from JSON and writes it again: through the entities, and by the bare property tree
// and JSON parser. The entities may cost as much again.

#include <boost/property_tree/json_parser.hpp>
#include <sstream>
#include <stdexcept>

#include "data/access_group.h"
#include "data/card.h"
#include "data/user.h"
#include "table.h"

using namespace quorvex;
using data::User;

namespace {

std::string userList() {
  std::string rows;
  for (int i = 1; i <= 1000; ++i) {
    const std::string id = std::to_string(i);
    if (i > 1) rows += ',';
    rows +=
        R"({"user_id":")" + id + R"(","name":"Kim Minjun )" + id +
        R"(","gender":"1","title":"Engineer","phone":"+82-2-555-)" + id + R"(","email":"kim)" + id +
        R"(@example.org","birthday":"1980-02-29T00:00:00.00Z","login_id":"kim)" + id +
        R"(","start_datetime":"2001-01-01T00:00:00.00Z","expiry_datetime":"2030-12-31T23:59:00.00Z",)"
        R"("security_level":"3","inherited":"false","user_group_id":{"id":"7","name":"Research"},)"
        R"("disabled":"false","cards":[{"id":")" +
        id + R"(","card_id":"1000)" + id +
        R"(","card_type":{"id":"0","name":"CSN","type":"1"}}],"access_groups":[{"id":"4","name":"Doors"},)"
        R"({"id":"5","name":"Gates"}],"pin_exists":"false","password_exists":"false",)"
        R"("fingerprint_template_count":"0","face_template_count":"0","card_count":"1"})";
  }
  return R"({"UserCollection":{"total":"1000","rows":[)" + rows + "]}}\n";
}

void bareTree(const std::string& text) {
  std::istringstream in(text);
  ptree tree;
  read_json(in, tree);
  std::ostringstream out;
  write_json(out, tree, false);
}

// As in a request, whose body stays until the reply is written.
void entities(const std::string& text) {
  const ptree body = parseJson(text);
  const ptree& list = body.get_child("UserCollection.rows");
  std::vector<User> users;
  users.reserve(list.size());
  for (const auto& [key, row] : list) users.push_back(data::fromJson<User>(row));

  ptree reply;
  reply.put("UserCollection.total", users.size());
  ptree& rows = reply.put_child("UserCollection.rows", ptree());
  for (const User& user : users) user.save(rows.push_back({"", ptree()})->second);
  if (writeJson(reply, false) != text) throw std::runtime_error("the list is not written as it was read");
}

}  // namespace

int main() {
  const std::string text = userList();
  compare(
      "A list of 1,000 users read and written as JSON", [&] { entities(text); }, [&] { bareTree(text); });
}
