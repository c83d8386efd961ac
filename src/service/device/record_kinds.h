#pragma once

#include "database/sync_helper.h"
#include "service/protocol/commands.h"
#include "service/service_task.h"

using quorvex::database::SyncKind;

// With what terminals are sent, asked for and told to delete the records of each kind, and the tasks of the
// service that do so for one kind alone.
struct RecordCommands {
  SyncKind kind;
  std::uint16_t set, get, remove;
  int syncTask = 0, deleteTask = 0;
};

constexpr RecordCommands recordCommands[] = {
    {SyncKind::Users, QX2_CMD_SET_USER, QX2_CMD_GET_USER, QX2_CMD_DEL_USER, TASK_SYNC_USER},
    {SyncKind::AccessGroups, QX2_CMD_SET_ACCESS_GROUP, QX2_CMD_GET_ACCESS_GROUP, QX2_CMD_DEL_ACCESS_GROUP,
     TASK_SYNC_ACCESS_GROUP, TASK_DELETE_ACCESS_GROUP},
    {SyncKind::AccessLevels, QX2_CMD_SET_ACCESS_LEVEL, QX2_CMD_GET_ACCESS_LEVEL, QX2_CMD_DEL_ACCESS_LEVEL,
     TASK_SYNC_ACCESS_LEVEL, TASK_DELETE_ACCESS_LEVEL},
    {SyncKind::Doors, QX2_CMD_SET_DOOR, QX2_CMD_GET_DOOR, QX2_CMD_DEL_DOOR, TASK_SYNC_DOOR, TASK_DELETE_DOOR},
    {SyncKind::Schedules, QX2_CMD_SET_SCHEDULE, QX2_CMD_GET_SCHEDULE, QX2_CMD_DEL_SCHEDULE,
     TASK_SYNC_SCHEDULE, TASK_DELETE_SCHEDULE},
    {SyncKind::HolidayGroups, QX2_CMD_SET_HOLIDAY_GROUP, QX2_CMD_GET_HOLIDAY_GROUP, QX2_CMD_DEL_HOLIDAY_GROUP,
     TASK_SYNC_HOLIDAY_GROUP, TASK_DELETE_HOLIDAY_GROUP},
    {SyncKind::Blacklist, QX2_CMD_SET_BLACK_LIST, QX2_CMD_GET_BLACK_LIST, QX2_CMD_DEL_BLACK_LIST,
     TASK_SYNC_BLACKLIST},
    {SyncKind::RemovalJobs, 0, QX2_CMD_GET_DOOR, QX2_CMD_DEL_DOOR},  // lost doors are deleted like others
};

// The first kind for which the member has that value: null when there is none.
template <class Member, class Value>
constexpr const RecordCommands* findCommands(Member RecordCommands::*member, Value value) {
  for (const RecordCommands& row : recordCommands)
    if (row.*member == value) return &row;
  return nullptr;
}
