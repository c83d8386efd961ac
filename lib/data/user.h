#pragma once

#include "data/entity.h"
#include "data/permission.h"
#include "data/user_group.h"

namespace quorvex::data {

class AccessGroup;
class Card;
class FaceTemplate;
class Fingerprint;

// A person who may pass the doors. The terminals know the user by the user id, a number written as text.
class User : public EntityOf<User> {
 public:
  enum : int {
    _ID,
    _USER_ID,
    _NM,
    _GENDER,
    _TITLE,
    _PHONE,
    _EMAIL,
    _BIRTHDAY,
    _PHOTO,
    _PIN,
    _LOGIN_ID,
    _PASSWORD,
    _START_DATETIME,
    _EXPIRY_DATETIME,
    _SECURITY_LEVEL,
    _PRIVATE_OPERATION_MODES,
    _DISPLAY_DURATION,
    _DISPLAY_COUNT,
    _DISPLAY_MESSAGE,
    _PERMISSION_ID,
    _INHERITED,
    _USER_GROUP_ID,
    _SHIFT_GROUP_ID,
    _DISABLED,
    _FINGERPRINT_TEMPLATES,
    _FACE_TEMPLATES,
    _CARDS,
    _ACCESS_GROUPS,
    _ACCESS_GROUPS_IN_USER_GROUP,
    _UPDATED_COUNT,
    // What the others amount to: only read, never set.
    _PIN_EXISTS,
    _PASSWORD_EXISTS,
    _FINGERPRINT_TEMPLATE_COUNT,
    _FACE_TEMPLATE_COUNT,
    _CARD_COUNT
  };
  static const Fields& fields();

  // Throws a DataException unless the text is a number from 1 to 4294967295 without leading zeros: what the
  // terminals can hold.
  static void checkUserId(const std::string& id);

  User();
  User(const User& other);
  User(User&& other) noexcept;
  User& operator=(const User& other);
  User& operator=(User&& other) noexcept;
  ~User() override;

  void save(ptree& tree) const override { save(tree, true); }
  void save(ptree& tree, bool withLists) const;  // else only their counts, and no photo
  void save(ptree& tree, const std::vector<std::string>& keys) const;
  void saveMandatory(ptree& tree) const override;

  // Lists of members also show the ids of his row and of the group or permission that he is in; 0: not so.
  void setMember(std::int64_t id, std::int64_t ownerId) { member_ = {id, ownerId}; }

  Value getValue(int index) const override;

  void check(int index) override;                     // what a form may give
  static ptime nearestPeriodTime(const ptime& time);  // that it may give as start or expiry

  std::vector<OperationMode>& getOperationModes() { return operationModes_; }
  std::vector<Fingerprint>& getFingerprints() { return fingerprints_; }
  std::vector<FaceTemplate>& getFaceTemplate() { return faceTemplates_; }
  std::vector<Card>& getCards() { return cards_; }
  std::vector<AccessGroup>& getAccessGroup() { return accessGroups_; }
  std::vector<AccessGroup>& getAccessGroupsInUserGroup() { return accessGroupsInUserGroup_; }
  UserGroup& getUserGroup() { return userGroup_; }
  Permission& getPermission() { return permission_; }

 private:
  std::vector<OperationMode> operationModes_;
  std::vector<Fingerprint> fingerprints_;
  std::vector<FaceTemplate> faceTemplates_;
  std::vector<Card> cards_;
  std::vector<AccessGroup> accessGroups_;
  std::vector<AccessGroup> accessGroupsInUserGroup_;
  UserGroup userGroup_;
  Permission permission_;
  struct {
    std::int64_t id = 0, ownerId = 0;
  } member_;
};
using UserPtr = std::shared_ptr<User>;

}  // namespace quorvex::data
