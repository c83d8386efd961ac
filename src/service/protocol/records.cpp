#include "service/protocol/records.h"

#include "common/logger.h"
#include "service/protocol/cards.h"
#include "service/protocol/payloads.h"

namespace {

const Field id = {"id", 0, As::U32, 0, Rule::Filled};
const Field name = {"name", 4, As::Text, 144, Rule::SendOnly};

void leaveOutEmptyList(std::string_view, ptree& row) {
  if (row.get_child("access_levels").empty()) row.erase("access_levels");
}

// An access level holds schedules, each with its doors, in the JSON and pairs of door and schedule here.
constexpr std::size_t PAIRS_AT = 152;
constexpr std::size_t MAX_PAIRS = 128;

bool buildPairs(const ptree& row, std::string& record) {
  std::size_t count = 0;
  for (const auto& [itemKey, item] : childOf(row, "access_level_items")) {
    for (const auto& [doorKey, door] : childOf(item, "doors")) {
      if (count == MAX_PAIRS) break;
      writeNumber<std::uint32_t>(record, PAIRS_AT + 8 * count, door.get<std::uint32_t>("id", 0));
      writeNumber<std::uint32_t>(record, PAIRS_AT + 8 * count + 4,
                                 item.get<std::uint32_t>("schedule_id.id", 0));
      ++count;
    }
  }
  writeNumber<std::uint8_t>(record, 148, count);
  return true;
}

void parsePairs(std::string_view record, ptree& row) {
  const std::size_t count = std::min<std::size_t>(readNumber<std::uint8_t>(record, 148), MAX_PAIRS);
  ptree& items = putEmpty(row, "access_level_items");
  for (std::size_t i = 0; i < count; ++i) {
    ptree& item = append(items);
    if (const auto doorId = readNumber<std::uint32_t>(record, PAIRS_AT + 8 * i)) {
      append(putEmpty(item, "doors")).put("id", doorId);
    }
    item.put("schedule_id.id", readNumber<std::uint32_t>(record, PAIRS_AT + 8 * i + 4));
  }
}

// One day of a schedule, 24 bytes: u8 count, then up to five periods in minutes of the day.
List timeSegments(std::size_t at) {
  return {"time_segments", at, at + 4, 4, 5, {{{"start_time", 0, As::I16}, {"end_time", 2, As::I16}}}};
}
const Layout day = {{}, {timeSegments(0)}};

// The days of a schedule: seven, or a cycle that begins on a date.
struct Days {
  std::size_t at;
  int most;
};
constexpr Days week = {152, 7};
constexpr Days cycle = {160, 90};
constexpr std::size_t IS_CYCLE_AT = 148;
constexpr std::size_t CYCLE_LENGTH_AT = 156;
const Layout cycleStart = {{{"start_date", 152, As::Time, 0, Rule::Filled}}};

bool buildDays(const ptree& row, std::string& record) {
  const bool isCycle = readNumber<std::uint8_t>(record, IS_CYCLE_AT);
  const Days& days = isCycle ? cycle : week;
  int count = 0;
  for (const auto& [key, entry] : childOf(row, "daily_schedules")) {
    const int index = entry.get("day_index", 0);
    if (index >= days.most) break;
    if (index < 0) {
      log(Warning, "SYS") << "invalid day index: " << index;
      continue;
    }
    encode(day, entry, record, days.at + 24 * index);
    ++count;
  }
  if (isCycle) {
    encode(cycleStart, row, record);
    const int length = row.get("days_of_iteration", 0);
    const bool isKnown = length >= 1 && length <= cycle.most;
    writeNumber<std::uint8_t>(record, CYCLE_LENGTH_AT, isKnown ? length : std::min(count, cycle.most));
  }
  return true;
}

void parseDays(std::string_view record, ptree& row) {
  const bool isCycle = readNumber<std::uint8_t>(record, IS_CYCLE_AT);
  const Days& days = isCycle ? cycle : week;
  int count = week.most;
  if (isCycle) {
    count = std::min<int>(readNumber<std::uint8_t>(record, CYCLE_LENGTH_AT), cycle.most);
    row.put("days_of_iteration", count);
    decode(cycleStart, record, row);
  }
  ptree& entries = putEmpty(row, "daily_schedules");
  for (int i = 0; i < count; ++i) {
    ptree& entry = append(entries);
    entry.put("day_index", i);
    decode(day, record, entry, days.at + 24 * i);
  }
}

const Layout holidays = {
    {}, {{"holidays", 148, 152, 8, 128, {{{"start_date", 0, As::Time}, {"repeat_interval", 4, As::U8}}}}}};

// A holiday without a date never comes, while terminals would have it on the first day of 1970. So would they
// a yearly one that began before: they are given its day in a later year, which has a 29th of February.
bool buildHolidays(const ptree& row, std::string& record) {
  constexpr int yearly = 3;
  ptree dated;
  ptree& entries = putEmpty(dated, "holidays");
  for (const auto& [key, holiday] : childOf(row, "holidays")) {
    const std::string start = holiday.get("start_date", "");
    if (!secondsOf(start)) continue;
    ptree& entry = entries.push_back({"", holiday})->second;
    if (start < "1970" && holiday.get("repeat_interval", 0) == yearly)
      entry.put("start_date", "1972" + start.substr(4));
  }
  encode(holidays, dated, record);
  return true;
}

void parseHolidays(std::string_view record, ptree& row) {
  decode(holidays, record, row);
}

}  // namespace

const RecordKind accessGroupKind = {
    "AccessGroupCollection.rows",
    "json has no AccessGroupCollection",
    664,
    {{id, name}, {{"access_levels", 148, 152, 4, 128, {{{"id", 0, As::U32}}}}}},
    nullptr,
    leaveOutEmptyList};

const RecordKind accessLevelKind = {"AccessLevelCollection.rows",
                                    "json has no AccessLevelCollection",
                                    1176,
                                    {{id, name}},
                                    buildPairs,
                                    parsePairs};

const RecordKind scheduleKind = {
    "ScheduleCollection.rows",
    "json has no ScheduleCollection",
    2432,
    {{id, name, {"use_daily_iteration", IS_CYCLE_AT, As::Flag}},
     {{"holiday_schedules", 149, 2320, 28, 4, {{{"holiday_group_id.id", 0, As::U32}}, {timeSegments(4)}}}}},
    buildDays,
    parseDays};

const RecordKind holidayGroupKind = {"HolidayGroupCollection.rows",
                                     "json has no HolidayGroupCollection",
                                     1176,
                                     {{id, name}},
                                     buildHolidays,
                                     parseHolidays};

bool buildRecords(const RecordKind& kind, packet& frame, const ptree& tree) {
  const ptree* rows = find(tree, kind.rows, kind.missing);
  if (!rows) return false;
  std::uint32_t count = 0;
  for (const auto& [key, row] : *rows) {
    std::string record(kind.size, '\0');
    encode(kind.layout, row, record);
    if (kind.build && !kind.build(row, record)) continue;
    frame.write(record);
    ++count;
  }
  frame.setUInt32(QX2_PARAM1, count);
  return true;
}

bool buildIds(const RecordKind& kind, packet& frame, const ptree& tree) {
  const ptree* rows = find(tree, kind.rows, kind.missing);
  if (!rows) return false;
  std::string ids(4 * rows->size(), '\0');
  std::size_t at = 0;
  for (const auto& [key, row] : *rows) {
    writeNumber<std::uint32_t>(ids, at, row.get<std::uint32_t>("id", 0));
    at += 4;
  }
  frame.write(ids);
  frame.setUInt32(QX2_PARAM1, rows->size());
  if (rows->empty()) frame.setUInt16(QX2_OPTION, 1);
  return true;
}

bool parseRecords(const RecordKind& kind, packet& frame, ptree& result) {
  ptree& rows = putEmpty(result, "rows");
  while (frame.seek() >= kind.size) {
    const std::string_view record = frame.read(kind.size);
    ptree& row = append(rows);
    decode(kind.layout, record, row);
    if (kind.parse) kind.parse(record, row);
  }
  return true;
}

// For each access group: u32 id, u32 number of members, their user ids of 32 bytes.
bool buildAccessGroupMembers(packet& frame, const ptree& tree, std::uint32_t) {
  const ptree* rows = find(tree, accessGroupKind.rows, accessGroupKind.missing);
  if (!rows) return false;
  for (const auto& [rowKey, row] : *rows) {
    std::string members(8, '\0');
    for (const auto& [userKey, user] : childOf(row, "users")) {
      auto userId = user.get<std::string>("user_id", "");
      if (userId.empty()) continue;
      userId.resize(32);
      members += userId;
    }
    writeNumber<std::uint32_t>(members, 0, row.get<std::uint32_t>("id", 0));
    writeNumber<std::uint32_t>(members, 4, (members.size() - 8) / 32);
    frame.write(members);
  }
  frame.setUInt32(QX2_PARAM1, rows->size());
  return true;
}

// An entry, 34 bytes: a card number and 0, or the id of a user and the issue count of the card.
bool buildBlackList(packet& frame, const ptree& tree, std::uint32_t) {
  const ptree* entries = find(tree, "BlackListCollection", "json has no BlackList");
  if (!entries) return false;
  std::uint32_t count = 0;
  for (const auto& [key, entry] : *entries) {
    const auto issueCount = static_cast<std::uint16_t>(entry.get<std::uint32_t>("issue_count", 0));
    const auto named = entry.get_optional<std::string>(issueCount ? "user_id.user_id" : "card_id.card_id");
    if (!named) {
      log(Warning, "SYS") << (issueCount ? "no user id" : "no card id");
      continue;
    }
    std::string record(34, '\0');
    writeBytes(record, 0, 32, issueCount ? *named : stringToCardId(*named));
    writeNumber<std::uint16_t>(record, 32, issueCount);
    frame.write(record);
    ++count;
  }
  if (count < entries->size()) log(Warning, "SYS") << "black list has empty item";
  frame.setUInt32(QX2_PARAM1, count);
  return true;
}

bool parseBlackList(packet& frame, ptree& result, const StoredData&) {
  ptree& rows = putEmpty(result, "rows");
  while (frame.seek() >= 34) {
    const std::string_view record = frame.read(34);
    ptree& row = append(rows);
    row.put("issue_count", readNumber<std::uint16_t>(record, 32));
    row.put("card_id", cardIdToString(fieldOf(record, 0, 32)));
  }
  return true;
}
