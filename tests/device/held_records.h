#pragma once

#include <gtest/gtest.h>

#include <set>

#include "service/protocol/commands.h"
#include "service/protocol/device_packet_parser.h"

// What a terminal makes of the records that it is sent. A record's key says what it is, and its id: that of
// user 1001 is "48 1001", as the command for users is 0x300.
class HeldRecords {
 public:
  using Texts = std::map<std::string, std::string>;
  using Rows = std::map<std::string, quorvex::ptree>;

  // Those that the message sets.
  static Rows rowsOf(const packet_ptr& frame) {
    const std::uint16_t command = frame->getUInt16(QX2_CMD);
    const std::uint16_t get = command - command % 0x10 + 1;
    const packet_ptr asReply = packet::createResponsePacket(packet::createCommandPacket(get, 200));
    asReply->setUInt32(QX2_PARAM1, frame->getUInt32(QX2_PARAM1));
    asReply->write(std::string(frame->payload()));
    quorvex::ptree found;
    Rows rows;
    if (!DevicePacketParser(AnySite()).parse(asReply, found)) {
      ADD_FAILURE() << frame->str();
      return rows;
    }
    for (const auto& [key, row] :
         found.get_child(command == QX2_CMD_SET_USER ? "UserCollection.rows" : "rows")) {
      // A blocked card has no id: all of it is sent also to delete it.
      const std::string card = row.get("card_id", "") + "/" + row.get("issue_count", "");
      rows[kindOf(frame) + row.get("user_id", row.get("id", card))] = row;
    }
    return rows;
  }

  void take(const packet_ptr& frame) {
    const std::uint16_t command = frame->getUInt16(QX2_CMD);
    const std::string_view payload = frame->payload();
    const bool deletion = command % 0x10 == 2;
    if (command == QX2_CMD_SET_ACCESS_GROUP_MEMBERS) {
      takeMembers(payload);
    } else if (deletion && frame->getUInt16(QX2_OPTION) == 1) {
      dropAll(kindOf(frame));
    } else if (deletion && command != QX2_CMD_DEL_BLACK_LIST) {
      const bool user = command == QX2_CMD_DEL_USER;
      for (std::size_t at = user ? QX2PayloadHeader::SIZE : 0; at < payload.size(); at += user ? 32 : 4)
        rows_.erase(kindOf(frame) + (user ? readText(payload, at, 32)
                                          : std::to_string(readNumber<std::uint32_t>(payload, at))));
    } else {
      for (const auto& [key, row] : rowsOf(frame)) deletion ? void(rows_.erase(key)) : void(rows_[key] = row);
    }
  }
  void drop(const std::string& key) { rows_.erase(key); }
  void dropAll(const std::string& kind) {
    for (auto row = rows_.begin(); row != rows_.end();)
      row = row->first.rfind(kind, 0) == 0 ? rows_.erase(row) : std::next(row);
  }

  const Rows& rows() const { return rows_; }
  // References to what is not there let nobody pass, and are left out. Of users only their access groups, if
  // nothing else is wanted.
  Texts texts(bool users = true) const {
    Texts texts;
    for (auto [key, row] : rows_) {
      keepHeld(row, "access_groups", "id", "64 ");
      keepHeld(row, "access_levels", "id", "66 ");
      keepHeld(row, "access_level_items", "schedule_id.id", "67 ");
      keepHeld(row, "access_level_items", "doors..id", "80 ");
      keepHeld(row, "holiday_schedules", "holiday_group_id.id", "68 ");
      const bool user = key.rfind("48 ", 0) == 0;
      std::string groups;
      if (user) {
        for (const std::string& group : groupsOf(row)) groups += group + " ";
        row.erase("access_groups");
      }
      texts[key] = (users || !user ? quorvex::writeJson(row, false) : "") + groups;
    }
    return texts;
  }

 private:
  // Records can be read without a site behind them.
  class AnySite : public StoredData {
   public:
    std::optional<QX2User> user(const std::string&) const override { return {}; }
    bool deviceExists(std::uint32_t) const override { return true; }
    bool scheduleExists(std::uint32_t) const override { return true; }
    std::optional<int> deviceType(std::uint32_t) const override { return 1; }
    std::string deviceTypeName(std::uint32_t) const override { return ""; }
  };

  static std::string kindOf(const packet_ptr& frame) {
    return std::to_string(frame->getUInt16(QX2_CMD) / 0x10) + " ";
  }
  static std::set<std::string> groupsOf(const quorvex::ptree& user) {
    std::set<std::string> groups;
    if (const auto rows = user.get_child_optional("access_groups"))
      for (const auto& [key, group] : *rows) groups.insert(group.get("id", ""));
    return groups;
  }

  // For each access group: u32 id, u32 number of members, their user ids of 32 bytes.
  void takeMembers(std::string_view payload) {
    for (std::size_t at = 0; at < payload.size();) {
      const std::string group = std::to_string(readNumber<std::uint32_t>(payload, at));
      const std::size_t end = at + 8 + 32 * readNumber<std::uint32_t>(payload, at + 4);
      std::set<std::string> members;
      for (at += 8; at < end; at += 32) members.insert("48 " + readText(payload, at, 32));
      for (auto& [key, row] : rows_) {
        if (key.rfind("48 ", 0) != 0) continue;
        std::set<std::string> groups = groupsOf(row);
        members.count(key) ? void(groups.insert(group)) : void(groups.erase(group));
        quorvex::ptree& list = row.put_child("access_groups", quorvex::ptree());
        for (const std::string& each : groups) list.push_back({"", quorvex::ptree()})->second.put("id", each);
      }
    }
  }

  void keepHeld(quorvex::ptree& row, const char* list, const char* id, const std::string& kind) const {
    const auto items = row.get_child_optional(list);
    if (!items) return;
    for (auto item = items->begin(); item != items->end();)
      item = rows_.count(kind + item->second.get(id, "")) ? std::next(item) : items->erase(item);
    if (items->empty()) row.erase(list);
  }

  Rows rows_;
};
