#pragma once

#include "service/protocol/fields.h"
#include "service/protocol/packet.h"

// Records of one size, one after the other: access groups and levels, schedules, holiday groups, doors.
struct RecordKind {
  const char* rows;     // where a request's tree has them
  const char* missing;  // logged when it has none
  std::size_t size;
  Layout layout;
  // What the layout does not carry, each after it. build may refuse a row, which is then left out.
  bool (*build)(const ptree& row, std::string& record);
  void (*parse)(std::string_view record, ptree& row);
};
extern const RecordKind accessGroupKind;
extern const RecordKind accessLevelKind;
extern const RecordKind scheduleKind;
extern const RecordKind holidayGroupKind;
extern const RecordKind doorKind;

bool buildRecords(const RecordKind& kind, packet& frame, const ptree& tree);
// For commands that name records: their ids. No ids stand for all records of the terminal.
bool buildIds(const RecordKind& kind, packet& frame, const ptree& tree);
bool parseRecords(const RecordKind& kind, packet& frame, ptree& result);
