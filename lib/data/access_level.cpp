#include "data/access_level.h"

#include "data/door.h"

namespace quorvex::data {

const Fields& AccessLevelItem::fields() {
  static const Fields fields{{_ID, "ACSLVLITMUID", Int32, "id", Short | Always},
                             {_DOORS, "", Relation, "doors", 0, part<&AccessLevelItem::doors_>()},
                             {_DOOR_GROUP_ID, "DRGRUID", Int32, "door_group_id.id"},
                             {_DOOR_GROUP_NM, "DRGRNM", Text, "door_group_id.name", Joined},
                             {_SCHEDULE_ID, "SCHUID", Int32, "schedule_id.id"},
                             {_SCHEDULE_NM, "SCHNM", Text, "schedule_id.name", Joined}};
  return fields;
}

const Fields& AccessLevel::fields() {
  static const Fields fields{
      {_ID, "ACSLVLUID", Int32, "id", Short | Always},
      {_NAME, "NM", Text, "name", Short, characters(48, "invalid length of name")},
      {_DESCRIPTION, "DSCR", Text, "description", 0, characters(2048, "invalid length of description")},
      {_ACCESS_LEVEL_ITEMS, "", Relation, "access_level_items", 0, part<&AccessLevel::items_>()}};
  return fields;
}

}  // namespace quorvex::data
