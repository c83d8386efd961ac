#include "data/user.h"

#include "data/access_group.h"
#include "data/card.h"
#include "support/entity_cases.h"

namespace quorvex::data {
namespace {

std::string repeat(const std::string& text, int times) {
  std::string all;
  for (int i = 0; i < times; ++i) all += text;
  return all;
}

std::string list(const std::string& key, int elements) {
  std::string text = repeat("{\"id\":\"1\"},", elements);
  text.pop_back();
  return "{\"" + key + "\":[" + text + "]}";
}

const std::string rest =
    R"("pin_exists":"false","password_exists":"false","fingerprint_template_count":"0","face_template_count":"0","card_count":"0"})";

}  // namespace

TEST(User, RulesAndTheirCodes) {
  const std::string accepted = R"({"user_id":"","name":"",)" + rest;
  expectCases<User>({
      {R"({"user_id":"4294967295"})", R"({"user_id":"4294967295","name":"",)" + rest},
      {R"({"user_id":"0"})", "code 131073"},
      {R"({"user_id":"007"})", "code 131073"},
      {R"({"user_id":""})", "code 131073"},
      {R"({"user_id":"-1"})", "code 131073"},
      {R"({"user_id":")" + repeat("1", 33) + "\"}", "code 131072"},
      {R"({"user_id":"4294967296"})", "user_id is out of range: 4294967296"},
      {R"({"name":")" + repeat("한", 48) + "\"}",
       R"({"user_id":"","name":")" + repeat("한", 48) + "\"," + rest},
      {R"({"name":")" + repeat("a", 49) + "\"}", "code 131074"},
      {R"({"title":")" + repeat("a", 33) + "\"}", "code 131075"},
      {R"({"phone":"(02) 123"})", "code 131077"},
      {R"({"email":"a@b"})", "code 131079"},
      {R"({"email":"a.b@c.org"})", R"({"user_id":"","name":"","email":"a.b@c.org",)" + rest},
      {R"({"pin":")" + repeat("1", 45) + "\"}", "code 131080"},
      {R"({"login_id":"a.b"})", "code 131083"},
      {R"({"password":")" + repeat("é", 33) + "\"}", "code 131084"},
      {R"({"start_datetime":""})", "code 131085"},
      {R"({"start_datetime":"1999-12-30T23:59:59.00Z"})", "code 131085"},
      {R"({"expiry_datetime":"2031-01-02T00:00:00.00Z"})", "code 131085"},
      {R"({"start_datetime":"2015-03-04T05:06:07.00Z","expiry_datetime":"2015-03-04T05:06:06.00Z"})",
       "code 131086"},
      {R"({"security_level":"6"})", "code 131091"},
      {R"({"security_level":"-1"})", "code 131091"},
      {R"({"security_level":"high"})", accepted},
      {R"({"birthday":""})", accepted},
      {R"({"name":{"first":"Kim"}})", accepted},
      {list("fingerprint_templates", 11), "code 131088"},
      {list("face_templates", 26), "code 131089"},
      {list("access_groups", 17), "code 131090"},
  });
}

TEST(User, EverythingSurvivesLoadAndSave) {
  expectCases<User>(
      {{R"({"user_id":"7","name":"Kim","gender":"2","title":"Guard","phone":"+82-2","email":"k@x.org",)"
        R"("birthday":"1980-02-29T00:00:00.00Z","photo":"AAAA","pin":"1234","login_id":"kim",)"
        R"("start_datetime":"2001-01-01T00:00:00.00Z","expiry_datetime":"2030-12-31T23:59:00.00Z",)"
        R"("security_level":"5","private_operation_modes":[{"operation_method":"1","index":"0",)"
        R"("operation_mode":"2"}],"display_duration":"5","display_count":"1","display_message":"Hi",)"
        R"("permission":{"id":"1","name":"Administrator","permission_items":{"a":["1","2"]}},)"
        R"("inherited":"true","user_group_id":{"id":"3","name":"Guards"},"disabled":"false",)"
        R"("fingerprint_templates":[{"finger_index":"1","finger_mask":"true","template0":"AA==",)"
        R"("template1":"BB=="}],"face_templates":[{"face_index":"0","template_index":"1","template":)"
        R"("CC=="}],"cards":[{"id":"9","card_id":"123","card_type":{"id":"1","name":"CSN","type":"10"},)"
        R"("wiegand_format_id":{"id":"2","name":"26 bit"}}],"access_groups":[{"id":"4","name":"All"}],)"
        R"("pin_exists":"true","password_exists":"false","fingerprint_template_count":"1",)"
        R"("face_template_count":"1","card_count":"1"})"}});
}

TEST(User, ShorterForms) {
  auto user = fromJson<User>(parseJson(
      R"({"id":"5","user_id":"7","name":"Kim","photo":"AAAA","password":"secret","cards":[{"card_id":"1"}]})"));
  ptree listed, selected, brief;
  user.save(listed, false);
  EXPECT_FALSE(listed.get_child_optional("cards"));
  EXPECT_FALSE(listed.get_child_optional("photo"));
  EXPECT_FALSE(listed.get_child_optional("password"));
  EXPECT_EQ(listed.get<int>("card_count"), 1);
  user.save(selected, std::vector<std::string>{"photo"});
  EXPECT_EQ(writeJson(selected, false),
            R"({"user_id":"7","name":"Kim","photo":"AAAA","pin_exists":"false","password_exists":"true"})"
            "\n");
  user.saveMandatory(brief);
  EXPECT_EQ(writeJson(brief, false), "{\"user_id\":\"7\",\"name\":\"Kim\"}\n");
}

TEST(User, CopiesOwnWhatTheyHold) {
  User user =
      fromJson<User>(parseJson(R"({"name":"Kim","cards":[{"card_id":"1"}],"user_group_id":{"id":"3"}})"));
  User copy = user;
  copy.setValue(User::_NM, "Lee");
  copy.getCards()[0].setValue(Card::_CARD_ID, "2");
  copy.setValue(User::_USER_GROUP_ID, 4);
  EXPECT_EQ(user.getValueString(User::_NM), "Kim");
  EXPECT_EQ(user.getCards()[0].getValueString(Card::_CARD_ID), "1");
  EXPECT_EQ(user.getValueInt(User::_USER_GROUP_ID), 3);
  EXPECT_EQ(copy.getUserGroup().getValueInt(UserGroup::_ID), 4);
}

TEST(Entity, FieldsByIndexAndColumn) {
  User user;
  user.setValue(User::_TITLE, Value(repeat("한", 43)));
  EXPECT_EQ(user.getValueString(User::_TITLE), repeat("한", 42)) << "cut between characters";
  EXPECT_FALSE(user.isSet(-1));
  EXPECT_FALSE(user.isSet(1000));
  user.setValue(1000, 1);
  EXPECT_EQ(User::fields().byColumn("EML")->index, User::_EMAIL);
  EXPECT_EQ(User::fields().byColumn("NONE"), nullptr);
  EXPECT_EQ(User::fields().toDBColumnName("email"), "EML");
  EXPECT_EQ(User::fields().toDBColumnName("cards"), "");
  user.setValue(User::_SHIFT_GROUP_ID, 1);
  ASSERT_EQ(user.getArguments().size(), 1u) << "a column of another table is not stored with the user";
  EXPECT_STREQ(user.getArguments()[0]->column, "TIT");
  user.reset();
  EXPECT_TRUE(user.getArguments().empty());
}

TEST(Deserialize, TellsOneFailureFromAnother) {
  User user;
  const auto load = [&](const char* json) { return IJSONSerializable::deserialize("User", user, json); };
  EXPECT_TRUE(load(R"({"User":{"name":"Kim"}})"));
  EXPECT_FALSE(load(R"({"Card":{}})"));
  EXPECT_FALSE(load("{"));
  EXPECT_FALSE(IJSONSerializable::errorLogic_);
  EXPECT_FALSE(load(R"({"User":{"birthday":"2015-02-30T00:00:00.00Z"}})"));
  EXPECT_TRUE(IJSONSerializable::errorLogic_);
  EXPECT_FALSE(load(R"({"User":{"user_id":"99999999999"}})"));
  EXPECT_FALSE(IJSONSerializable::errorLogic_);
  EXPECT_THROW(load(R"({"User":{"user_id":"0"}})"), DataException);
}

}  // namespace quorvex::data
