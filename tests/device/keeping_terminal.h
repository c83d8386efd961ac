#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "service/protocol/commands.h"
#include "service/protocol/device_packet_parser.h"
#include "support/terminal_simulator.h"

// A terminal that keeps the records that it is sent, by what they are and their ids.
class KeepingTerminal {
 public:
  using Records = std::map<std::string, std::string>;
  // What it makes of a message with records.
  struct Reaction {
    int result = 0;
    bool takes = true;
    bool answers = true;
    bool hangsUp = false;
  };
  using React = std::function<Reaction(const packet_ptr& frame)>;

  explicit KeepingTerminal(TerminalSimulator::Options options, React react = nullptr)
      : id_(options.id), react_(std::move(react)), link_(withEar(std::move(options))) {}

  TerminalSimulator* operator->() { return &link_; }
  // On its own thread: what it hears next is dealt with by this one.
  void set(React react) {
    const std::lock_guard<std::mutex> lock(mutex_);
    react_ = std::move(react);
  }

  // References to what the terminal does not have let nobody pass, and are left out.
  Records records() const {
    const std::lock_guard<std::mutex> lock(mutex_);
    Records texts;
    for (auto [id, record] : records_) {
      keepHeld(record, "access_groups", "id", "64 ");
      keepHeld(record, "access_levels", "id", "66 ");
      keepHeld(record, "access_level_items", "schedule_id.id", "67 ");
      keepHeld(record, "access_level_items", "doors..id", "80 ");
      keepHeld(record, "holiday_schedules", "holiday_group_id.id", "68 ");
      texts[id] = quorvex::writeJson(record, false);
    }
    return texts;
  }
  // A user's record, or "" when there is none.
  std::string user(const std::string& id) const {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto found = records_.find("48 " + id);
    return found == records_.end() ? "" : quorvex::writeJson(found->second, false);
  }
  std::size_t users() const {
    const std::lock_guard<std::mutex> lock(mutex_);
    return std::count_if(records_.begin(), records_.end(),
                         [](const auto& record) { return record.first.rfind("48 ", 0) == 0; });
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

  void keepHeld(quorvex::ptree& record, const char* list, const char* id, const std::string& kind) const {
    const auto rows = record.get_child_optional(list);
    if (!rows) return;
    for (auto row = rows->begin(); row != rows->end();)
      row = records_.count(kind + row->second.get(id, "")) ? std::next(row) : rows->erase(row);
    if (rows->empty()) record.erase(list);
  }

  TerminalSimulator::Options withEar(TerminalSimulator::Options options) {
    options.heard = [this](const packet_ptr& frame) { hear(frame); };
    return options;
  }

  // On the link's thread, before it answers.
  void hear(const packet_ptr& frame) {
    const std::uint16_t command = frame->getUInt16(QX2_CMD);
    const bool question = command % 0x10 == 1;
    if (command < QX2_CMD_SET_USER || command > QX2_CMD_DEL_DOOR || question) return;
    React react;
    {
      const std::lock_guard<std::mutex> lock(mutex_);
      react = react_;
    }
    const Reaction reaction = react ? react(frame) : Reaction();
    link_.reply(command, reaction.result);
    link_.silent(command, !reaction.answers);
    if (reaction.hangsUp) link_.close();
    // Who may pass also stands with each user.
    if (reaction.takes && command != QX2_CMD_SET_ACCESS_GROUP_MEMBERS) take(frame);
  }

  void take(const packet_ptr& frame) {
    const std::uint16_t command = frame->getUInt16(QX2_CMD);
    const bool deletion = command % 0x10 == 2;
    const std::string kind = std::to_string(command / 0x10) + " ";
    const std::lock_guard<std::mutex> lock(mutex_);
    if (deletion && frame->getUInt16(QX2_OPTION) == 1) {
      for (auto record = records_.begin(); record != records_.end();)
        record = record->first.rfind(kind, 0) == 0 ? records_.erase(record) : std::next(record);
    } else if (deletion && command != QX2_CMD_DEL_BLACK_LIST) {
      const std::string_view payload = frame->payload();
      const bool user = command == QX2_CMD_DEL_USER;
      for (std::size_t at = user ? QX2PayloadHeader::SIZE : 0; at < payload.size(); at += user ? 32 : 4)
        records_.erase(kind + (user ? readText(payload, at, 32)
                                    : std::to_string(readNumber<std::uint32_t>(payload, at))));
    } else {
      const std::uint16_t get = command - command % 0x10 + 1;
      const packet_ptr asReply = packet::createResponsePacket(packet::createCommandPacket(get, id_));
      asReply->setUInt32(QX2_PARAM1, frame->getUInt32(QX2_PARAM1));
      asReply->write(std::string(frame->payload()));
      quorvex::ptree found;
      if (!DevicePacketParser(site_).parse(asReply, found)) return ADD_FAILURE() << frame->str();
      const quorvex::ptree& rows =
          command == QX2_CMD_SET_USER ? found.get_child("UserCollection.rows") : found.get_child("rows");
      for (const auto& [key, row] : rows) {
        // A blocked card has no id: all of it is sent also to delete it.
        const std::string card = row.get("card_id", "") + "/" + row.get("issue_count", "");
        const std::string id = kind + row.get("user_id", row.get("id", card));
        deletion ? void(records_.erase(id)) : void(records_[id] = row);
      }
    }
  }

  const std::uint32_t id_;
  const AnySite site_;
  mutable std::mutex mutex_;  // guards what follows
  React react_;
  std::map<std::string, quorvex::ptree> records_;
  TerminalSimulator link_;  // last: its thread uses the others
};
