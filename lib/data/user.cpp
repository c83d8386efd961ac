#include "data/user.h"

#include <algorithm>
#include <boost/regex.hpp>

#include "data/access_group.h"
#include "data/card.h"
#include "data/credentials.h"

namespace quorvex::data {
namespace {

enum Refusal : int {
  LongUserId = 0x20000,
  BadUserId = 0x20001,
  LongName = 0x20002,
  LongTitle = 0x20003,
  LongPhone = 0x20004,
  BadPhone = 0x20005,
  LongEmail = 0x20006,
  BadEmail = 0x20007,
  LongPin = 0x20008,
  LongLoginId = 0x2000A,
  BadLoginId = 0x2000B,
  LongPassword = 0x2000C,
  BadPeriod = 0x2000D,
  ExpiryBeforeStart = 0x2000E,
  LongDisplayMessage = 0x2000F,
  ManyFingerprints = 0x20010,
  ManyFaces = 0x20011,
  ManyAccessGroups = 0x20012,
  BadSecurityLevel = 0x20013
};

void checkEmail(const std::string& email) {
  static const boost::regex pattern(R"((\w+)(\.|_)?(\w*)@(\w+)(\.(\w+))+)");
  if (!email.empty() && !boost::regex_match(email, pattern)) throw DataException(BadEmail);
}

// The terminals count from the year 2000 to 2030.
const ptime firstTime(boost::gregorian::date(1999, 12, 31)),
    lastTime(boost::gregorian::date(2031, 1, 1), boost::posix_time::time_duration(23, 59, 59));

void checkPeriodTime(const ptime& time) {
  if (time.is_special() || time != User::nearestPeriodTime(time)) throw DataException(BadPeriod);
}

bool consistsOf(const std::string& text, const std::string& characters) {
  return text.find_first_not_of(characters) == std::string::npos;
}

}  // namespace

User::User() = default;
User::User(const User& other) = default;
User::User(User&& other) noexcept = default;
User& User::operator=(const User& other) = default;
User& User::operator=(User&& other) noexcept = default;
User::~User() = default;

const Fields& User::fields() {
  static const Fields fields{
      {_ID, "USRUID", Int32, "id", NoSave},
      {_USER_ID, "USRID", Text, "user_id", Short | Always, bytes(32, LongUserId)},
      {_NM, "NM", Text, "name", Short | Always, characters(48, LongName)},
      {_GENDER, "GEN", Code, "gender", 0, codes({"N", "M", "W"})},
      {_TITLE, "TIT", Text, "title", 0, characters(32, LongTitle)},
      {_PHONE, "PH", Text, "phone", 0, bytes(128, LongPhone)},
      {_EMAIL, "EML", Text, "email", 0, bytes(320, LongEmail)},
      {_BIRTHDAY, "BTH", Time, "birthday"},
      {_PHOTO, "", Text, "photo"},
      {_PIN, "PIN", PinText, "pin", 0, bytes(44, LongPin)},
      {_LOGIN_ID, "LGNID", Text, "login_id", 0, characters(32, LongLoginId)},
      {_PASSWORD, "PW", PasswordText, "password", NoSave, characters(32, LongPassword)},
      {_UPDATED_COUNT, "UDTCNT", Int32, "updated_count", NoLoad},
      {_START_DATETIME, "STTDT", Time, "start_datetime"},
      {_EXPIRY_DATETIME, "EXPDT", Time, "expiry_datetime"},
      {_SECURITY_LEVEL, "SECLVL", Int16, "security_level"},
      {_PRIVATE_OPERATION_MODES, "", Relation, "private_operation_modes", 0, part<&User::operationModes_>()},
      {_DISPLAY_DURATION, "DISDRT", Int16, "display_duration"},
      {_DISPLAY_COUNT, "DISCNT", Int16, "display_count"},
      {_DISPLAY_MESSAGE, "DISMSG", Text, "display_message", 0, characters(64, LongDisplayMessage)},
      {_PERMISSION_ID, "", Relation, "permission", 0, part<&User::permission_>()},
      {_INHERITED, "IHR", Flag, "inherited", Strict},
      {_USER_GROUP_ID, "USRGRUID", Reference, "user_group_id", 0, part<&User::userGroup_>(anyHeld, Brief)},
      {_SHIFT_GROUP_ID, "SHFGRUID", Int32, "shift_group_id", Joined},
      {_DISABLED, "DSBDUSR", Flag, "disabled", Strict},
      {_FINGERPRINT_TEMPLATES, "", Relation, "fingerprint_templates", 0,
       part<&User::fingerprints_>().atMost(10, ManyFingerprints)},
      {_FACE_TEMPLATES, "", Relation, "face_templates", 0,
       part<&User::faceTemplates_>().atMost(25, ManyFaces)},
      {_CARDS, "", Relation, "cards", 0, part<&User::cards_>(anyHeld, Brief)},
      {_ACCESS_GROUPS, "", Relation, "access_groups", 0,
       part<&User::accessGroups_>(anyHeld, Brief).atMost(16, ManyAccessGroups)},
      {_ACCESS_GROUPS_IN_USER_GROUP, "", Relation, "access_groups_in_user_group", NoLoad,
       part<&User::accessGroupsInUserGroup_>(anyHeld, Brief)},
      {_PIN_EXISTS, "", Flag, "pin_exists", NoLoad | Always},
      {_PASSWORD_EXISTS, "", Flag, "password_exists", NoLoad | Always},
      {_FINGERPRINT_TEMPLATE_COUNT, "", Int32, "fingerprint_template_count", NoLoad | Always},
      {_FACE_TEMPLATE_COUNT, "", Int32, "face_template_count", NoLoad | Always},
      {_CARD_COUNT, "", Int32, "card_count", NoLoad | Always}};
  return fields;
}

Value User::getValue(int index) const {
  const auto number = [](auto value) { return Value(static_cast<std::int64_t>(value)); };
  switch (index) {
    case _PIN_EXISTS:
      return number(isSet(_PIN));
    case _PASSWORD_EXISTS:
      return number(isSet(_PASSWORD));
    case _FINGERPRINT_TEMPLATE_COUNT:
      return number(fingerprints_.size());
    case _FACE_TEMPLATE_COUNT:
      return number(faceTemplates_.size());
    case _CARD_COUNT:
      return number(cards_.size());
    default:
      return Entity::getValue(index);
  }
}

void User::checkUserId(const std::string& id) {
  if (id.empty() || id[0] == '0' || !consistsOf(id, "0123456789")) throw DataException(BadUserId);
  if (id.size() > 10 || std::stoull(id) > 0xFFFFFFFF)
    throw std::runtime_error("user_id is out of range: " + id);
}

ptime User::nearestPeriodTime(const ptime& time) {
  return std::clamp(time, firstTime, lastTime);
}

void User::check(int index) {
  switch (index) {
    case _USER_ID:
      return checkUserId(getValueString(_USER_ID));
    case _PHONE:
      if (!consistsOf(getValueString(_PHONE), "0123456789-+")) throw DataException(BadPhone);
      break;
    case _EMAIL:
      return checkEmail(getValueString(_EMAIL));
    case _LOGIN_ID:
      if (!consistsOf(getValueString(_LOGIN_ID),
                      "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_-"))
        throw DataException(BadLoginId);
      break;
    case _START_DATETIME:
      return checkPeriodTime(getValueDateTime(_START_DATETIME));
    case _EXPIRY_DATETIME:
      checkPeriodTime(getValueDateTime(_EXPIRY_DATETIME));
      if (isSet(_START_DATETIME) && getValueDateTime(_EXPIRY_DATETIME) < getValueDateTime(_START_DATETIME))
        throw DataException(ExpiryBeforeStart);
      break;
    case _SECURITY_LEVEL:
      if (const auto level = getValueInt(_SECURITY_LEVEL); level < 0 || level > 5)
        throw DataException(BadSecurityLevel);
      break;
  }
}

void User::save(ptree& tree, bool withLists) const {
  write(tree, [&](const Field& field) {
    const bool list = field.index == _PHOTO || field.index == _FINGERPRINT_TEMPLATES ||
                      field.index == _FACE_TEMPLATES || field.index == _CARDS;
    return withLists || !list;
  });
}

void User::save(ptree& tree, const std::vector<std::string>& keys) const {
  const auto wanted = [&](const std::string& key) {
    return std::find(keys.begin(), keys.end(), key) != keys.end();
  };
  write(tree, [&](const Field& field) {
    switch (field.index) {
      case _PIN_EXISTS:
      case _PASSWORD_EXISTS:
      case _UPDATED_COUNT:
        return true;
      case _FINGERPRINT_TEMPLATE_COUNT:  // a count goes with its list
        return wanted("fingerprint_templates");
      case _FACE_TEMPLATE_COUNT:
        return wanted("face_templates");
      case _CARD_COUNT:
        return wanted("cards");
      default:
        return (field.rules & Short) || wanted(field.json);
    }
  });
}

void User::saveMandatory(ptree& tree) const {
  if (member_.id) tree.put("id", member_.id);
  Entity::saveMandatory(tree);
  if (member_.ownerId) tree.put("owner_id", member_.ownerId);
}

}  // namespace quorvex::data
